"""The protobuf wire format, by field number and without a schema."""

from .values import Block, Fixed, as_bytes, as_text
from .wire import Violation

VARINT, FIXED64, DELIMITED, FIXED32 = 0, 1, 2, 5
WIRE_TYPES = {4: FIXED32, 8: FIXED64}
FIXED_SIZES = {FIXED32: 4, FIXED64: 8}
ALL_64_BITS = (1 << 64) - 1


def encode(fields):
    """The bytes of a message, given as a `Block` or a dict. Values without a field number go in as they are."""
    return b"".join(_encode_field(number, value) for number, value in Block.of(fields))


def _encode_field(number, value):
    if number is not None and not isinstance(number, int):
        raise ValueError(f"{number} is no field number")
    if number is not None and isinstance(value, int):
        return _varint(number << 3 | VARINT) + _varint(value)
    data = encode(value) if isinstance(value, Block) else as_bytes(value)
    if number is None:
        return data
    if isinstance(value, Fixed):
        return _varint(number << 3 | WIRE_TYPES[len(data)]) + data
    return _varint(number << 3 | DELIMITED) + _varint(len(data)) + data


def _varint(number):
    number &= ALL_64_BITS
    data = bytearray()
    while number > 0x7F:
        data.append(number & 0x7F | 0x80)
        number >>= 7
    data.append(number)
    return bytes(data)


def _read_varint(data, offset):
    number = 0
    for index, byte in enumerate(data[offset : offset + 10]):
        number |= (byte & 0x7F) << 7 * index
        if byte < 0x80:
            return number, offset + index + 1
    raise Violation("a protobuf message that ends inside a number")


def _read_field(data, offset):
    tag, offset = _read_varint(data, offset)
    number, wire_type = tag >> 3, tag & 7
    if number == 0 or wire_type not in (VARINT, DELIMITED, *FIXED_SIZES):
        raise Violation(f"a protobuf message with the tag {tag}")
    if wire_type == VARINT:
        value, offset = _read_varint(data, offset)
        return number, value, offset

    size, offset = _read_varint(data, offset) if wire_type == DELIMITED else (FIXED_SIZES[wire_type], offset)
    value = data[offset : offset + size]
    if len(value) < size:
        raise Violation(f"a protobuf message that ends inside field {number}")
    if wire_type != DELIMITED:
        value = Fixed(f"u{size * 8}", int.from_bytes(value, "little"))
    return number, value, offset + size


class Fields:
    """A received message. Of a field that came more than once, the singular getters return the last."""

    def __init__(self, data=b""):
        self.items = Block()
        offset = 0
        while offset < len(data):
            number, value, offset = _read_field(data, offset)
            self.items.append((number, value))

    def __contains__(self, number):
        return bool(self.all(number))

    def all(self, number):
        """Every occurrence of a field: an int, a `Fixed` or bytes each."""
        return [value for name, value in self.items if name == number]

    def numbers(self, number):
        """A repeated field of any integer type."""
        values = [value.number if isinstance(value, Fixed) else value for value in self.all(number)]
        return self._checked(number, values, int)

    def number(self, number, default=0):
        """A field of any integer type, as unsigned."""
        return [default, *self.numbers(number)][-1]

    def signed(self, number):
        """An int32 or uint32 field, as a signed 32-bit number."""
        return (self.number(number) + (1 << 31)) % (1 << 32) - (1 << 31)

    def data(self, number):
        """A bytes field; empty when it is absent."""
        return [b"", *self._checked(number, self.all(number), bytes)][-1]

    def text(self, number):
        """A string field, up to its first NUL."""
        return as_text(self.data(number))

    def messages(self, number):
        """A repeated field of messages."""
        return [Fields(data) for data in self._checked(number, self.all(number), bytes)]

    @staticmethod
    def _checked(number, values, kind):
        if not all(isinstance(value, kind) for value in values):
            raise Violation(f"field {number} with a wrong wire type")
        return values
