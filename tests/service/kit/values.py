"""The values that messages are written with, in Python and in the notation of commands.

A value is an int (a varint), a `Fixed`, a str, bytes, or a `Block` of further values.
"""

import struct
from typing import NamedTuple

FORMATS = {"u8": "<B", "u16": "<H", "u32": "<I", "i32": "<i", "u64": "<Q", "f32": "<f", "f64": "<d"}


class Fixed(NamedTuple):
    """A number of a stated width; the kind is a key of FORMATS."""

    kind: str
    number: int | float

    def __bytes__(self):
        form = FORMATS[self.kind]
        if self.kind.startswith("u") and self.number < 0:
            form = form.lower()
        return struct.pack(form, self.number)


def u32(number):
    """A fixed32 field, or four bytes of a struct."""
    return Fixed("u32", number)


def u64(number):
    """A fixed64 field, or eight bytes of a struct."""
    return Fixed("u64", number)


class Block(list):
    """Pairs of name and value, in order. A name is a field number, a string, or None."""

    @classmethod
    def of(cls, fields):
        """The block for a dict, in which a dict is nested, a list is repeated and None is left out."""
        if isinstance(fields, cls):
            return fields
        block = cls()
        for name, value in fields.items():
            for element in value if type(value) is list else [value]:
                if element is not None:
                    block.append((name, cls.of(element) if isinstance(element, dict) else element))
        return block

    def values(self):
        """The values without their names."""
        return [value for _, value in self]

    def without(self, names):
        """A copy that lacks the items of these names."""
        return Block(item for item in self if item[0] not in names)

    def replaced(self, changes):
        """A copy in which `changes` takes the place of the items of the same names. A change to None removes."""
        kept = self.without({name for name, _ in changes})
        return Block(kept + [item for item in changes if item[1] is not None])


def as_bytes(value):
    """The bytes of a string, a `Fixed` or bytes."""
    if isinstance(value, str):
        return value.encode(errors="surrogateescape")
    if isinstance(value, (bytes, Fixed)):
        return bytes(value)
    raise ValueError(f"{value} has no bytes: a number needs a width, such as u32:")


def as_text(data):
    """The string in front of the first NUL."""
    return data.partition(b"\0")[0].decode(errors="surrogateescape")
