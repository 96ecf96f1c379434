"""Makes and reads manifests and chunk stores. README.md tells its command lines."""

import hashlib
import os
import sys
import time
from pathlib import Path

from kit import commands
from kit.depot import CHUNK_SIZE, FLAG_EXECUTABLE, FLAG_FOLDER, ChunkStore, DepotTree, Manifest
from kit.keys import ServiceKey


def make(
    source: Path,
    out: Path,
    *,
    depot: int,
    key: str = "",
    manifest_id: int = 1,
    chunk_size: int = CHUNK_SIZE,
    encrypt_names: bool = True,
    signing_key: Path = None,
):
    """Writes a folder's manifest, chunk store and download tree."""
    tree = DepotTree(out, depot, bytes.fromhex(key) or os.urandom(32))
    manifest = Manifest(depot, manifest_id, int(time.time()), tree.add_folder(source, chunk_size))
    packed = manifest.packed(tree.key if encrypt_names else b"", ServiceKey(signing_key).sign if signing_key else None)
    tree.add_manifest(manifest_id, packed)
    (out / f"{depot}_{manifest_id}.manifest").write_bytes(packed)
    tree.write_store(manifest, out / f"{depot}_depotcache_1.csd")
    print(manifest_id, tree.key.hex())


def list_files(manifest: Path, *, key: str = ""):
    """Prints a manifest's files."""
    for file in Manifest.read(manifest.read_bytes(), bytes.fromhex(key)).files:
        print(file.size, hex(file.flags), file.digest.hex(), len(file.chunks), file.name)


def extract(manifest: Path, store: Path, out: Path, *, key: str):
    """Writes a manifest's files from a chunk store."""
    chunks = ChunkStore(store, bytes.fromhex(key))
    for file in Manifest.read(manifest.read_bytes(), chunks.key).files:
        path = (out / file.name.replace("\\", "/")).resolve()
        if not path.is_relative_to(out.resolve()):
            raise ValueError(f"{file.name} lies outside the folder")
        (path if file.flags & FLAG_FOLDER else path.parent).mkdir(parents=True, exist_ok=True)
        if not file.flags & FLAG_FOLDER:
            _write_file(path, file, chunks)


def _write_file(path, file, chunks):
    with path.open("w+b") as writer:
        for chunk in file.chunks:
            writer.seek(chunk.offset)
            writer.write(chunks.read(chunk.digest))
        writer.seek(0)
        if hashlib.file_digest(writer, "sha1").digest() != file.digest:
            raise ValueError(f"the chunks of {file.name} give other bytes")
    if file.flags & FLAG_EXECUTABLE:
        path.chmod(0o755)


def main(action="", *words):
    """Runs one action."""
    actions = {"make": make, "list": list_files, "extract": extract}
    if action not in actions:
        sys.exit(f"usage: depot_maker.py {'|'.join(actions)} ..., see README.md")
    commands.call(actions[action], [word.split("=", 1) if "=" in word else (None, word) for word in words])


if __name__ == "__main__":
    main(*sys.argv[1:])
