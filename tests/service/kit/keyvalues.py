"""Writes `KeyValues` trees, given as a `Block` or a dict."""

from .values import Block, Fixed, as_bytes, u32

SECTION, STRING, INT, FLOAT, UINT64, END, BINARY = b"\0", b"\1", b"\2", b"\3", b"\7", b"\x08", b"\x09"
FIXED_KINDS = {"u32": INT, "i32": INT, "f32": FLOAT, "u64": UINT64}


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
