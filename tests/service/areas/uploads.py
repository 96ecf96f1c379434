"""The upload service, to which a depot builder sends manifests and chunks. The content servers serve what it stores."""

import collections
import dataclasses
import hashlib
import secrets
import zipfile
import zlib
from typing import Literal

from core.area import Area, Result, command, handles
from core.records import listed
from core.side_servers import Availability, PlainSideSession, SideServer
from kit import wire
from kit.depot import CHUNK_SIZE, Manifest, original_chunk, zipped
from kit.values import u64
from kit.wire import Violation

from .depot_keys import KEY_SIZE
from .publishing import Options

LOGON, LOGON_RESPONSE, MANIFEST_REQUEST, MANIFEST_RESPONSE, MANIFEST_PIECE, HEARTBEAT = range(5801, 5807)
CHUNKS, CHUNKS_RESPONSE, INIT_REQUEST, INIT_RESPONSE = range(5807, 5811)
FETCH_REQUEST, FETCH_RESPONSE, FETCH_PIECE, RATE_TEST, RATE_TEST_RESPONSE = 5818, 5819, 5820, 5823, 5824
REGISTER_REQUEST, REGISTER_RESPONSE, FINISH_REQUEST, FINISH_RESPONSE = range(5838, 5842)

SERVER, SERVER_TYPE = "upload", 35
NO_MANIFEST = (1 << 64) - 1
MANIFEST_VERSION = 5
UNREADABLE = (Violation, ValueError, zipfile.BadZipFile, zlib.error)


@dataclasses.dataclass
class AppBuild:
    """A registered build, with the manifest of each depot that has been uploaded for it."""

    app: int
    description: str
    state: str = "open"
    manifests: dict = dataclasses.field(default_factory=dict)


@dataclasses.dataclass
class Incomplete:
    """A manifest that waits for chunks. `missing` holds their records by digest."""

    manifest: Manifest
    build_id: int
    is_local: bool
    missing: dict


def contents_of(manifest):
    """What makes two manifests the same build: all but the id, the time and the stored sizes."""
    return {each.name: (each.flags, each.size, each.digest, [c[:-1] for c in each.chunks]) for each in manifest.files}


class Uploads(Area):
    """A manifest is signed and stored once its last chunk has come.

    Builds for a local content server only describe their chunks. They have baselines and known chunks of their own.
    """

    @dataclasses.dataclass
    class Settings:
        """Whether the server can be reached, and the form of its replies."""

        upload: Availability = "open"
        upload_heartbeats: int = 1
        upload_chunk_size: int = CHUNK_SIZE
        upload_zip_bits: bool = False
        upload_piece: int = 65536
        upload_reverse: bool = False
        upload_signature: Literal["good", "none", "wrong"] = "good"
        upload_owner: str = "anonymous"

    def start(self):
        self.server = SideServer(self.service, SERVER, SERVER_TYPE, PlainSideSession)
        self.app_builds = {}
        self.arriving = {}  # by session: the request that announced a manifest, and the bytes so far
        self.incomplete = {}  # by depot
        self.described = collections.defaultdict(dict)  # by depot and digest: the stored size of a local chunk
        self.local_manifests = set()  # their ids
        self.received = []  # pairs of digest and stored size, for every chunk that has come
        self.service.gauges["uploaded-chunks"] = lambda: len(self.received)
        self.service.gauges["uploaded-bytes"] = lambda: sum(size for _, size in self.received)

    def on_settings_changed(self):
        self.server.follow_settings()

    def _reply(self, request, message_id, body):
        for _ in range(self.settings.upload_heartbeats):
            request.reply(HEARTBEAT, {})
        request.reply(message_id, body)

    def _decrypted(self, block):
        try:
            return self.service.deployment.channel_key.decrypt(block)
        except Violation:
            return b""

    def _baseline(self, depot, is_local):
        builds = [each for each in self.service.publishing.builds.values() if each.depot == depot]
        return next((each for each in reversed(builds) if (each.id in self.local_manifests) == is_local), None)

    def _stored_size(self, tree, digest, is_local):
        """The size of a chunk that the service knows, else None."""
        if is_local:
            return self.described[tree.depot].get(digest)
        path = tree.chunk_path(digest)
        return path.stat().st_size if path.exists() else None

    @handles(LOGON, needs_logon=False, server=SERVER)
    def on_logon_request(self, request):
        token = self._decrypted(request.fields.data(1))
        if len(token) != 8 or not request.session.log_on_with(int.from_bytes(token, "little"), request.header.account):
            request.refuse(LOGON_RESPONSE, {1: Result.ACCESS_DENIED}, "a token that is not its account's")
        self._reply(request, LOGON_RESPONSE, {1: Result.OK})

    @handles(REGISTER_REQUEST, server=SERVER)
    def on_register_request(self, request):
        build_id = next(self.service.publishing.build_ids)
        self.app_builds[build_id] = AppBuild(request.fields.number(1), request.fields.text(2))
        self._reply(request, REGISTER_RESPONSE, {1: Result.OK, 2: build_id})

    @handles(INIT_REQUEST, server=SERVER)
    def on_init_request(self, request):
        depot, key = request.fields.number(1), self._decrypted(request.fields.data(2))
        if len(key) != KEY_SIZE:
            request.refuse(INIT_RESPONSE, {1: Result.INVALID_PARAMETER}, f"a key of {len(key)} bytes")
        baseline = None if request.fields.number(6) else self._baseline(depot, bool(request.fields.number(5)))
        reply = {1: Result.OK, 2: self.settings.upload_chunk_size, 3: u64(baseline.id if baseline else NO_MANIFEST)}
        self._reply(request, INIT_RESPONSE, reply | {4: wire.seal(key, self.service.depot_keys.keys[depot])})

    @handles(FETCH_REQUEST, server=SERVER)
    def on_fetch_request(self, request):
        publishing, settings = self.service.publishing, self.settings
        manifest = publishing.builds.get(request.fields.number(2))
        if not manifest or (manifest.depot, MANIFEST_VERSION) != (request.fields.number(1), request.fields.number(3)):
            self._reply(request, FETCH_RESPONSE, {1: Result.FILE_NOT_FOUND})
            return
        if settings.upload_signature == "good":
            packed = publishing.tree_of(manifest.depot).manifest_path(manifest.id).read_bytes()
        else:
            packed = publishing.packed(manifest, settings.upload_signature)
        self._reply(request, FETCH_RESPONSE, {1: Result.OK, 3: len(packed)})
        offsets = range(0, len(packed), settings.upload_piece)
        for offset in reversed(offsets) if settings.upload_reverse else offsets:
            request.reply(FETCH_PIECE, {1: offset, 3: packed[offset : offset + settings.upload_piece]})

    @handles(MANIFEST_REQUEST, server=SERVER)
    def on_manifest_request(self, request):
        self.arriving[request.session] = (request, bytearray())

    @handles(MANIFEST_PIECE, server=SERVER)
    def on_manifest_piece(self, piece):
        request, packed = self.arriving.get(piece.session, (None, b""))
        if not request or piece.fields.number(1) != len(packed):
            raise Violation("a piece of a manifest that is not the next one")
        packed += piece.fields.data(2)
        if len(packed) >= request.fields.number(2):
            del self.arriving[piece.session]
            self._take_manifest(request, self._read_manifest(request, packed))

    def _read_manifest(self, request, packed):
        depot = request.fields.number(1)
        try:
            manifest = Manifest.read(packed, self.service.depot_keys.keys[depot])
            if (manifest.depot, len(packed)) != (depot, request.fields.number(2)):
                raise ValueError("another depot or size than announced")
        except UNREADABLE as error:
            request.refuse(MANIFEST_RESPONSE, {1: Result.INVALID_PARAMETER}, f"a bad manifest: {error}")
        return manifest

    def _take_manifest(self, request, manifest):
        build_id, is_local = request.fields.number(6), bool(request.fields.number(9))
        digests = manifest.digests()
        baseline = self._baseline(manifest.depot, is_local)
        if baseline and contents_of(baseline) == contents_of(manifest):
            self._add_to_build(build_id, baseline)
            self._reply(request, MANIFEST_RESPONSE, {1: Result.OK, 2: u64(baseline.id), 3: len(digests), 4: 0, 7: True})
            return

        manifest.id = secrets.randbits(63)
        tree = self.service.publishing.tree_of(manifest.depot)
        records = {chunk.digest: chunk for file in manifest.files for chunk in file.chunks}
        missing = {each: records[each] for each in digests if self._stored_size(tree, each, is_local) is None}
        bits = sum(1 << index for index, digest in enumerate(digests) if digest in missing)
        words = bits.to_bytes((len(digests) + 31) // 32 * 4, "little")
        reply = {1: Result.OK, 2: u64(manifest.id), 3: len(digests), 4: len(missing)}
        reply |= {5: len(words), 6: zipped(words)} if self.settings.upload_zip_bits else {6: words}
        self.incomplete[manifest.depot] = Incomplete(manifest, build_id, is_local, missing)
        self._store_if_complete(tree)
        self._reply(request, MANIFEST_RESPONSE, reply)

    @handles(CHUNKS, server=SERVER)
    def on_chunks(self, request):
        tree = self.service.publishing.tree_of(request.fields.number(1))
        try:
            for chunk in request.fields.messages(2):
                self._take_chunk(tree, chunk, bool(request.fields.number(3)))
        except UNREADABLE as error:
            request.refuse(CHUNKS_RESPONSE, {1: Result.DATA_CORRUPTION}, f"a bad chunk: {error}")
        self._store_if_complete(tree)
        request.reply(CHUNKS_RESPONSE, {1: Result.OK})

    def _take_chunk(self, tree, chunk, is_description):
        digest, stored = chunk.data(1), chunk.data(4)
        sum_and_size = (chunk.number(2), chunk.number(3))
        waiting = self.incomplete.get(tree.depot)
        record = waiting and waiting.missing.get(digest)
        if record and (sum_and_size != (record.rolling_sum, record.size) or is_description != waiting.is_local):
            raise ValueError("it differs from the manifest's record")
        if is_description:
            self.described[tree.depot][digest] = chunk.number(5)
        else:
            if (len(stored), zlib.crc32(stored)) != (chunk.number(5), chunk.number(6)):
                raise ValueError("its stored size or CRC is wrong")
            data = original_chunk(tree.key, stored)
            if hashlib.sha1(data).digest() != digest or (zlib.adler32(data, 0), len(data)) != sum_and_size:
                raise ValueError("its digest, rolling sum or size is wrong")
            if not tree.chunk_path(digest).exists():  # Stored manifests name the size of the copy that is there.
                tree.chunk_path(digest).write_bytes(stored)
        self.received.append((digest, len(stored)))
        if record:
            del waiting.missing[digest]

    def _store_if_complete(self, tree):
        waiting = self.incomplete.get(tree.depot)
        if not waiting or waiting.missing:
            return
        del self.incomplete[tree.depot]
        manifest, is_local = waiting.manifest, waiting.is_local
        for file in manifest.files:
            file.chunks = [c._replace(stored_size=self._stored_size(tree, c.digest, is_local)) for c in file.chunks]
        if is_local:
            self.local_manifests.add(manifest.id)
        self.service.publishing.store(manifest, self.service.publishing.packed(manifest))
        self._add_to_build(waiting.build_id, manifest)

    def _add_to_build(self, build_id, manifest):
        if build_id in self.app_builds:
            self.app_builds[build_id].manifests[manifest.depot] = manifest

    @handles(RATE_TEST, server=SERVER)
    def on_rate_test(self, request):
        data = request.fields.data(2)
        if (len(data), zlib.crc32(data)) != (request.fields.number(3), request.fields.number(4)):
            request.refuse(RATE_TEST_RESPONSE, {1: Result.DATA_CORRUPTION}, "a wrong size or CRC")
        request.reply(RATE_TEST_RESPONSE, {1: Result.OK, 2: request.fields.number(1)})

    @handles(FINISH_REQUEST, server=SERVER)
    def on_finish_request(self, request):
        build_id, only_finish = request.fields.number(1), request.fields.number(6)
        build = self.app_builds.get(build_id)
        if not build or build.app != request.fields.number(2):
            self._reply(request, FINISH_RESPONSE, {1: Result.INVALID_PARAMETER, 2: "The app has no such build"})
            return
        build.state = "finished" if only_finish else "live"
        for depot, manifest in () if only_finish else build.manifests.items():
            options = Options(depot, owner=self.settings.upload_owner, branch=request.fields.text(3) or "public")
            self.service.publishing.go_live(build.app, manifest, build_id, options)
        self._reply(request, FINISH_RESPONSE, {1: Result.OK})

    @command
    def app_build(self, build_id: int, what: Literal["app", "description", "state", "manifests"]):
        """A property of a registered build."""
        build = self.app_builds[build_id]
        return listed(each.id for each in build.manifests.values()) if what == "manifests" else getattr(build, what)

    @command
    def manifests(self, depot: int):
        """The ids of a depot's stored manifests, oldest first."""
        return listed(each.id for each in self.service.publishing.builds.values() if each.depot == depot)

    @command
    def manifest_files(self, manifest_id: int):
        """The names in a stored manifest."""
        files = self.service.publishing.builds[manifest_id].files
        return listed(sorted(file.name.replace("\\", "/") for file in files))

    @command
    def uploaded_chunks(self):
        """The digests of the chunks that have come, in order of arrival."""
        return listed(digest.hex() for digest, _ in self.received)
