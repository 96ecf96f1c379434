"""Turns a folder into a build of an app."""

import dataclasses
import hashlib
import hmac
import itertools
import pathlib
import secrets
import time
from typing import Literal

from core.area import Area, command
from core.records import listed
from kit import commands, wire
from kit.depot import CHUNK_SIZE, DepotTree, Manifest, claiming_size, original_chunk, zipped
from kit.values import Block, as_bytes

from .products import merge


@dataclasses.dataclass
class Options:
    """The options of "publish"."""

    depot: int
    name: str = ""
    installdir: str = ""
    owner: str = "anonymous"
    branch: str = "public"
    password: str = ""
    chunk_size: int = CHUNK_SIZE
    flags: Block = ()
    rename: Block = ()
    resize: Block = ()
    signature: Literal["good", "none", "wrong"] = "good"
    encrypt_names: bool = True


def password_envelope(password, data):
    """Data encrypted and authenticated under a password."""
    key = hashlib.sha256(as_bytes(password)).digest()
    envelope = wire.seal(key, data)
    return envelope + hmac.digest(key, envelope, "sha1")


class Publishing(Area):
    """The builds, by manifest id. Their chunks and manifests lie in the service's folder, under "depot"."""

    def start(self):
        self.builds = {}
        self.build_ids = itertools.count(1)

    def tree_of(self, depot):
        """Where a depot's content lies."""
        return DepotTree(self.settings.folder, depot, self.service.depot_keys.keys[depot])

    @command
    def publish(self, app_id: int, folder: pathlib.Path, *, rest):
        """Makes a build with all that a client needs to install it."""
        options = Options(depot=app_id + 1)
        commands.update(options, rest)
        manifest = self._make_build(folder, options)
        self.go_live(app_id, manifest, next(self.build_ids), options)
        return manifest.id

    @command
    def set_live(self, app_id: int, manifest_id: int, *, rest):
        """Makes a manifest that the service holds the current one of its depot."""
        manifest = self.builds[manifest_id]
        options = Options(manifest.depot)
        commands.update(options, rest)
        self.go_live(app_id, manifest, next(self.build_ids), options)

    def go_live(self, app_id, manifest, build_id, options):
        """Enters a manifest in an app's info, and licenses the app and the depot."""
        self._describe(app_id, manifest, build_id, options)
        self._license(app_id, options)

    def packed(self, manifest, signature="good", encrypt_names=True):
        """A manifest as it is served."""
        keys = self.service.deployment
        sign = {"good": keys.manifest_key.sign, "wrong": keys.channel_key.sign, "none": None}[signature]
        return manifest.packed(self.service.depot_keys.keys[manifest.depot] if encrypt_names else b"", sign)

    def store(self, manifest, packed):
        """Hands a manifest to the content servers."""
        self.tree_of(manifest.depot).add_manifest(manifest.id, packed)
        self.builds[manifest.id] = manifest

    def _make_build(self, folder, options):
        tree = self.tree_of(options.depot)
        files = {file.name.replace("\\", "/"): file for file in tree.add_folder(folder, options.chunk_size)}
        for name, flags in options.flags:
            files[name].flags |= flags
        for name, size in options.resize:
            files[name].size = size
        for name, new_name in options.rename:
            files[name].name = new_name

        manifest = Manifest(options.depot, secrets.randbits(64), int(time.time()), list(files.values()))
        self.store(manifest, self.packed(manifest, options.signature, options.encrypt_names))
        return manifest

    def _describe(self, app_id, manifest, build_id, options):
        info = self.service.products.edit_app(app_id).info
        installdir = options.installdir or info.get("config", {}).get("installdir", f"app{app_id}")
        manifest_id = str(manifest.id)
        encrypted_id = password_envelope(options.password, manifest_id.encode()).hex()
        depot, branch = f"depots/{options.depot}", options.branch
        keys = {
            "config/installdir": installdir,
            f"{depot}/maxsize": str(sum(file.size for file in manifest.files)),
            f"{depot}/manifests/{branch}": None if options.password else manifest_id,
            f"{depot}/encryptedmanifests/{branch}": encrypted_id if options.password else None,
            f"depots/branches/{branch}/buildid": build_id,
        }
        merge(info, Block(keys.items()))
        if options.name:
            info["common"]["name"] = options.name

    def _license(self, app_id, options):
        if options.owner == "nobody":
            return
        is_free = options.owner == "anonymous"
        package = self.service.products.edit_package(self.settings.anonymous_package if is_free else app_id)
        package.apps = list(dict.fromkeys([*package.apps, app_id]))
        package.depots = list(dict.fromkeys([*package.depots, options.depot]))
        if not is_free:
            self.service.licences.grant(self.service.accounts[options.owner], package.id)

    @command
    def chunks(self, manifest_id: int):
        """The chunk digests of a build."""
        return listed(digest.hex() for digest in self.builds[manifest_id].digests())

    @command
    def spoil_chunk(self, manifest_id: int, how: Literal["wrong-bytes", "huge-size"]):
        """Replaces a build's first chunk by one that decrypts well, and unpacks to other bytes or claims 4 GB."""
        manifest = self.builds[manifest_id]
        tree = self.tree_of(manifest.depot)
        path = tree.chunk_path(manifest.digests()[0])
        data = original_chunk(tree.key, path.read_bytes())
        archive = zipped(data[::-1]) if how == "wrong-bytes" else claiming_size(zipped(data), 4_000_000_000)
        path.write_bytes(wire.seal(tree.key, archive))

    @command
    def save_manifest(self, manifest_id: int, path: pathlib.Path):
        """Writes a build's manifest to a file."""
        path.write_bytes(self.tree_of(self.builds[manifest_id].depot).manifest_path(manifest_id).read_bytes())

    @command
    def save_chunk_store(self, manifest_id: int, path: pathlib.Path):
        """Writes a build's chunks as a chunk store."""
        manifest = self.builds[manifest_id]
        self.tree_of(manifest.depot).write_store(manifest, path.with_suffix(".csd"))
