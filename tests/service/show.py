#!/usr/bin/python3
"""Prints a binary file of the client as text.

    show.py FILE [KEY]      a manifest's names need the depot's key, in hex

The file is a manifest, the index of a chunk store (.csm), the cache of app or package info, or binary `KeyValues`, as stats
are. docs/formats.md describes them.
"""

import struct
import sys
from pathlib import Path

from kit import keyvalues
from kit.depot import STORE_MARKER, ChunkStore, Manifest

HEAD, RECORD = struct.Struct("<4sII"), struct.Struct("<II")


def manifest(path, key):
    """The files of a manifest, with their flags, sizes and numbers of chunks."""
    found = Manifest.read(path.read_bytes(), key)
    yield f"manifest {found.id} of depot {found.depot}\n"
    for file in found.files:
        yield f"{file.flags:#4x} {file.size:12} {len(file.chunks):5}  {file.name}\n"


def chunk_store(path, key):
    """The digests of a store's chunks, with their places in the data file."""
    store = ChunkStore(path, key)
    yield f"{len(store.entries)} chunks of depot {store.depot}\n"
    for digest, (offset, size, stored_size) in sorted(store.entries.items(), key=lambda entry: entry[1]):
        yield f"{digest.hex()} at {offset}: {size} bytes, stored as {stored_size}\n"


def apps(data):
    """The sections of each app."""
    for app, record in _records(data, end=0):
        flags, change = RECORD.unpack_from(record)
        yield f"app {app}, flags {flags:#x}, change {change}\n"
        offset = 40
        while any(record[offset : offset + 4]):
            tree, offset = keyvalues.read_list(record, offset + RECORD.size)
            yield keyvalues.text(tree).decode()


def packages(data):
    """The tree of each package."""
    for package, record in _records(data, end=0xFFFF_FFFF):
        yield f"package {package}, change {RECORD.unpack_from(record)[0]}\n"
        if record[32:]:
            yield keyvalues.text(keyvalues.read_list(record, 32)[0]).decode()


def _records(data, end):
    offset = HEAD.size
    while (number := struct.unpack_from("<I", data, offset)[0]) != end:
        size = RECORD.unpack_from(data, offset)[1]
        offset += RECORD.size + size
        yield number, data[offset - size : offset]


def shown(path, key=b""):
    """The lines for a file."""
    data = path.read_bytes()
    if data.startswith(b"PK"):
        return manifest(path, key)
    if data.startswith(STORE_MARKER):
        return chunk_store(path, key)
    if data.startswith(b"TVIA"):
        return apps(data)
    if data.startswith(b"TVIP"):
        return packages(data)
    return [keyvalues.text(keyvalues.read_list(data, 0)[0]).decode()]


if __name__ == "__main__":
    if len(sys.argv) not in (2, 3):
        sys.exit(__doc__)
    sys.stdout.writelines(shown(Path(sys.argv[1]), bytes.fromhex("".join(sys.argv[2:]))))
