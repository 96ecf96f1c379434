"""A depot's formats: chunks, manifests and chunk stores. All are both written and read here."""

import base64
import dataclasses
import hashlib
import io
import os
import struct
import zipfile
import zlib
from typing import NamedTuple

from . import protobuf, wire
from .values import as_bytes, as_text, u32, u64

CHUNK_SIZE = 1 << 20
FLAG_EXECUTABLE = 0x20
FLAG_FOLDER = 0x40

SECTION = struct.Struct("<4sI")
CHUNK = struct.Struct("<20sIQII")
STORE_HEAD = struct.Struct("<4sIII")
STORE_ENTRY = struct.Struct("<20sQII")
STORE_MARKER, STORE_VERSION, STORE_IS_ENCRYPTED = b"TVCS", 1, 1


def zipped(data):
    """A ZIP archive with one member."""
    archive = io.BytesIO()
    with zipfile.ZipFile(archive, "w") as writer:
        writer.writestr(zipfile.ZipInfo("z"), data, zipfile.ZIP_DEFLATED, compresslevel=1)
    return archive.getvalue()


def claiming_size(archive, size):
    """An archive of `zipped` in which both headers give this as the size of the unpacked member."""
    changed = bytearray(archive)
    for offset in (22, archive.rindex(b"PK\x01\x02") + 24):
        struct.pack_into("<I", changed, offset, size)
    return bytes(changed)


def unzipped(archive):
    """The first member of a ZIP archive."""
    with zipfile.ZipFile(io.BytesIO(archive)) as reader:
        return reader.read(reader.infolist()[0])


def stored_chunk(key, data):
    """A chunk as it is stored and served."""
    return wire.seal(key, zipped(data))


def original_chunk(key, stored):
    """The reverse of `stored_chunk`."""
    return unzipped(wire.unseal(key, stored))


def folded(name):
    """The form of a file name by which manifests sort and compare."""
    return as_bytes(name).replace(b"/", b"\\").lower()


class Chunk(NamedTuple):
    """A piece of a file, in the order of a manifest's record."""

    digest: bytes
    rolling_sum: int
    offset: int
    size: int
    stored_size: int


@dataclasses.dataclass
class File:
    """A file or folder of a manifest. Its name has backslashes as separators."""

    name: str
    flags: int = 0
    size: int = 0
    digest: bytes = bytes(20)
    chunks: list = dataclasses.field(default_factory=list)


@dataclasses.dataclass
class Manifest:
    """One build of a depot."""

    depot: int
    id: int
    time: int
    files: list

    def digests(self):
        """The distinct chunk digests, sorted."""
        return sorted({chunk.digest for file in self.files for chunk in file.chunks})

    def sections(self, names_key=b"", sign=None):
        """The bytes before packing. With a key the names are encrypted; `sign(bytes)` gives the signature."""
        ordered = sorted(self.files, key=lambda file: folded(file.name))
        files = protobuf.encode({1: [self._file_fields(file, names_key) for file in ordered]})
        info = {1: self.depot, 2: u64(self.id), 3: self.time, 4: bool(names_key), 5: u32(zlib.crc32(files))}
        signed = self._section(b"MINF", protobuf.encode(info)) + self._section(b"MFIL", files)
        return signed + self._section(b"MSIG", sign(signed) if sign else b"")

    def packed(self, names_key=b"", sign=None):
        """The manifest as it is stored and served."""
        return zipped(self.sections(names_key, sign))

    @classmethod
    def read(cls, packed, names_key=b""):
        """The manifest in packed bytes. Without the key, encrypted names stay as they are."""
        unread = io.BytesIO(unzipped(packed))
        info, files, _signature = (cls._read_section(unread, marker) for marker in (b"MINF", b"MFIL", b"MSIG"))
        info = protobuf.Fields(info)
        if unread.read() or info.number(5) != zlib.crc32(files):
            raise ValueError("the manifest has bytes left over or a wrong CRC")
        names_key = names_key if info.number(4) else b""
        files = [cls._read_file(fields, names_key) for fields in protobuf.Fields(files).messages(1)]
        return cls(info.number(1), info.number(2), info.number(3), files)

    @staticmethod
    def _section(marker, data):
        return SECTION.pack(marker, len(data)) + data

    @staticmethod
    def _read_section(unread, expected):
        marker, size = SECTION.unpack(unread.read(SECTION.size))
        data = unread.read(size)
        if (marker, size) != (expected, len(data)):
            raise ValueError(f"the manifest lacks its section {expected}")
        return data

    @staticmethod
    def _file_fields(file, names_key):
        name = base64.b64encode(wire.seal(names_key, as_bytes(file.name))) if names_key else file.name
        chunks = b"".join(CHUNK.pack(*chunk) for chunk in file.chunks)
        name_digest = hashlib.sha1(folded(file.name)).digest()
        return {1: name, 2: name_digest, 3: file.flags, 4: file.size, 5: file.digest, 6: chunks}

    @staticmethod
    def _read_file(fields, names_key):
        name = wire.unseal(names_key, base64.b64decode(fields.data(1))) if names_key else fields.data(1)
        chunks = [Chunk(*record) for record in CHUNK.iter_unpack(fields.data(6))]
        return File(as_text(name), fields.number(3), fields.number(4), fields.data(5), chunks)


class DepotTree:
    """A depot's chunks and manifests as files, laid out under a root like the paths of a download."""

    def __init__(self, root, depot, key):
        self.depot = depot
        self.key = key
        self.folder = root / "depot" / str(depot)
        (self.folder / "chunk").mkdir(parents=True, exist_ok=True)

    def chunk_path(self, digest):
        """Where a stored chunk lies."""
        return self.folder / "chunk" / digest.hex()

    def manifest_path(self, manifest_id):
        """Where a packed manifest lies."""
        return self.folder / "manifest" / str(manifest_id) / "5"

    def add_folder(self, source, chunk_size=CHUNK_SIZE):
        """Stores the chunks of everything below a folder, and returns its files. Links are left out."""
        if not source.is_dir():
            raise ValueError(f"{source} is no folder")
        files = []
        for path in sorted(source.rglob("*")):
            name = str(path.relative_to(source)).replace("/", "\\")
            if not path.is_symlink() and path.is_dir():
                files.append(File(name, FLAG_FOLDER))
            elif not path.is_symlink() and path.is_file():
                files.append(self._add_file(name, path, chunk_size))
        return files

    def add_manifest(self, manifest_id, packed):
        """Stores a packed manifest."""
        path = self.manifest_path(manifest_id)
        path.parent.mkdir(parents=True, exist_ok=True)
        path.write_bytes(packed)

    def write_store(self, manifest, data_path):
        """Writes a manifest's chunks as a chunk store: the data file, and its index beside it."""
        sizes = {chunk.digest: chunk.size for file in manifest.files for chunk in file.chunks}
        index = [STORE_HEAD.pack(STORE_MARKER, STORE_VERSION, self.depot, STORE_IS_ENCRYPTED)]
        with data_path.open("wb") as data:
            for digest, size in sizes.items():
                stored = self.chunk_path(digest).read_bytes()
                index.append(STORE_ENTRY.pack(digest, data.tell(), size, len(stored)))
                data.write(stored)
        data_path.with_suffix(".csm").write_bytes(b"".join(index))

    def _add_file(self, name, path, chunk_size):
        file = File(name, FLAG_EXECUTABLE if path.stat().st_mode & 0o100 else 0)
        whole = hashlib.sha1()
        with path.open("rb") as reader:
            while data := reader.read(chunk_size):
                digest = hashlib.sha1(data).digest()
                stored = self.chunk_path(digest)
                if not stored.exists():
                    stored.write_bytes(stored_chunk(self.key, data))
                # The rolling sum is Adler-32 with both halves starting at 0.
                file.chunks.append(Chunk(digest, zlib.adler32(data, 0), file.size, len(data), stored.stat().st_size))
                file.size += len(data)
                whole.update(data)
        file.digest = whole.digest()
        return file


class ChunkStore:
    """Reads a chunk store, given the path of its data file."""

    def __init__(self, data_path, key):
        self.data_path = data_path
        self.key = key
        index = data_path.with_suffix(".csm").read_bytes()
        marker, version, self.depot, self.flags = STORE_HEAD.unpack_from(index)
        if (marker, version) != (STORE_MARKER, STORE_VERSION):
            raise ValueError(f"{data_path} has no index of a chunk store")
        records = index[STORE_HEAD.size :]
        whole_records = records[: len(records) - len(records) % STORE_ENTRY.size]
        # The first of two equal digests counts.
        self.entries = {digest: place for digest, *place in reversed(list(STORE_ENTRY.iter_unpack(whole_records)))}

    def read(self, digest):
        """A chunk's original bytes, checked against its digest."""
        offset, size, stored_size = self.entries[digest]
        with self.data_path.open("rb") as reader:
            data = os.pread(reader.fileno(), stored_size or size, offset)
        if stored_size:
            data = original_chunk(self.key, data) if self.flags & STORE_IS_ENCRYPTED else unzipped(data)
        if hashlib.sha1(data).digest() != digest:
            raise ValueError(f"chunk {digest.hex()} has other bytes")
        return data
