"""Writes `KeyValues` trees, given as a `Block` or a dict, and reads the binary ones of clients."""

import struct

from .values import Block, Fixed, as_bytes, as_text, u32
from .wire import Violation

SECTION, STRING, INT, FLOAT, UINT64, END, BINARY = b"\0", b"\1", b"\2", b"\3", b"\7", b"\x08", b"\x09"
FIXED_KINDS = {"u32": INT, "i32": INT, "f32": FLOAT, "u64": UINT64}
NUMBER_FORMATS = {INT: "<i", FLOAT: "<f", UINT64: "<Q"}


def binary(keys):
    """A list in the binary format."""
    records = []
    for name, value in Block.of(keys):
        kind, data = _binary_value(value)
        records.append(kind + as_bytes(str(name)) + b"\0" + data)
    return b"".join(records) + END


def _binary_value(value):
    if isinstance(value, Block):
        return SECTION, binary(value)
    if isinstance(value, int):
        value = Fixed("u32" if value < 1 << 32 else "u64", int(value))
    if isinstance(value, Fixed):
        return FIXED_KINDS[value.kind], bytes(value)
    if isinstance(value, bytes):
        return BINARY, bytes(u32(len(value))) + value
    return STRING, as_bytes(value) + b"\0"


def children(data):
    """The keys under the root of a binary tree of sections, strings and numbers, as a dict. No bytes hold no keys."""
    try:
        return next(iter(read_list(data, 0)[0].values()), {}) if data else {}
    except (ValueError, KeyError, struct.error, RecursionError):
        raise Violation("a KeyValues tree that cannot be read") from None


def read_list(data, offset):
    """A list in the binary format, as a dict, and the offset of what follows it."""
    keys = {}
    while (kind := data[offset : offset + 1]) != END:
        name, offset = _read_string(data, offset + 1)
        if kind in (SECTION, STRING):
            keys[name], offset = (read_list if kind == SECTION else _read_string)(data, offset)
        else:
            (keys[name],) = struct.unpack_from(NUMBER_FORMATS[kind], data, offset)
            offset += struct.calcsize(NUMBER_FORMATS[kind])
    return keys, offset + 1


def _read_string(data, offset):
    end = data.index(b"\0", offset)
    return as_text(data[offset:end]), end + 1


def text(keys):
    """A list in the text format."""
    return as_bytes("".join(_lines(Block.of(keys), "")))


def _lines(block, indent):
    for name, value in block:
        if isinstance(value, Block):
            yield f"{indent}{_quoted(name)}\n{indent}{{\n"
            yield from _lines(value, indent + "\t")
            yield f"{indent}}}\n"
        else:
            yield f"{indent}{_quoted(name)}\t\t{_quoted(value)}\n"


def _quoted(value):
    if isinstance(value, Fixed):
        value = value.number
    if isinstance(value, bytes):
        value = value.hex()
    return '"' + str(value).replace('"', '\\"') + '"'
