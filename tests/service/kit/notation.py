"""Reads the notation of commands into a `Block`. README.md describes it."""

import re

from . import keyvalues
from .control import parse_data
from .values import FORMATS, Block, Fixed, as_bytes

SEPARATOR = object()  # the value that ";" is read as

QUOTED = r'"(?:[^"\\]|\\.)*"'
WORD = r'[^\s{}=;"]+'
NAME = re.compile(rf"({QUOTED}|{WORD})=")
PREFIX = re.compile(rf"({'|'.join(FORMATS)}|str\d*|hex|kv|kvtext|id):")
ATOM = re.compile(f"{QUOTED}|{WORD}")
REPEAT = re.compile(r"\*(\d+)")
BLANKS = re.compile(r"\s*")
OPENING, CLOSING, SEMICOLON = map(re.compile, (r"\{", r"\}", ";"))
INTEGER = re.compile(r"-?(0x[0-9a-fA-F]+|\d+)")
NUMERAL = re.compile(rf"{INTEGER.pattern}(\.\d+)?(?=$|[\s}};]|\*\d)")
ESCAPES = {b"n": b"\n", b"r": b"\r", b"t": b"\t", b"0": b"\0", b'"': b'"', b"\\": b"\\"}


class Numeral(int):
    """A number that remembers how it was written, because a password such as 007 is read as one too."""

    def __new__(cls, text):
        numeral = super().__new__(cls, text, 16 if "x" in text else 10)
        numeral.text = text
        return numeral


def parse(line, id_of=None):
    """The items of a line. `id_of(name)` gives the number that "id:name" stands for."""
    return _Reader(line.strip(), id_of).read_block(is_nested=False)


def escaped(data):
    """Bytes as one line of an answer."""
    text = re.sub(rb"[^ -~]|\\|^e(?=rror )", _escape, data)
    return text.decode()


def _escape(match):
    letters = {byte: letter for letter, byte in ESCAPES.items()}
    return b"\\" + letters.get(match[0], b"x%02x" % match[0][0])


def _unquoted(atom):
    if not atom.startswith('"'):
        return atom

    def unescape(match):
        return bytes.fromhex(match[1].decode()) if match[1] else ESCAPES[match[2]]

    return re.sub(rb"\\(?:x(..)|(.))", unescape, as_bytes(atom[1:-1])).decode(errors="surrogateescape")


class _Reader:
    def __init__(self, line, id_of):
        self.line = line
        self.id_of = id_of
        self.offset = 0

    def read_block(self, is_nested=True):
        block = Block()
        while self._take(BLANKS) and self.offset < len(self.line):
            if is_nested and self._take(CLOSING):
                return block
            block += self._read_items()
        if is_nested:
            raise ValueError("a } is missing")
        return block

    def _read_items(self):
        if self._take(SEMICOLON):
            return [(None, SEPARATOR)]
        start = self.offset
        name = None
        if named := self._take(NAME):
            name = int(named[1]) if named[1].isdigit() else _unquoted(named[1])
        value = self._read_value()
        if self.offset == start:
            raise ValueError(f"cannot read {self.line[start:start + 20]}")
        repeat = self._take(REPEAT)
        return [(name, value)] * (int(repeat[1]) if repeat else 1)

    def _read_value(self):
        if prefix := self._take(PREFIX):
            return self._read_typed(prefix[1])
        if self._take(OPENING):
            return self.read_block()
        if numeral := self._take(NUMERAL):
            return Numeral(numeral[0]) if INTEGER.fullmatch(numeral[0]) else numeral[0]
        atom = self._read_atom()
        return None if atom == "absent" else _unquoted(atom)

    def _read_typed(self, kind):
        if kind == "hex":
            return parse_data(self._read_atom())
        if kind == "id":
            return Fixed("u64", self.id_of(_unquoted(self._read_atom())))
        if kind.startswith("str"):
            return (as_bytes(_unquoted(self._read_atom())) + b"\0").ljust(int(kind[3:] or 0), b"\0")
        value = self._read_value()
        if kind in FORMATS:
            return Fixed(kind, float(value) if kind.startswith("f") else int(value))
        return keyvalues.binary(value) if kind == "kv" else keyvalues.text(value)

    def _read_atom(self):
        atom = self._take(ATOM)
        return atom[0] if atom else ""

    def _take(self, pattern):
        match = pattern.match(self.line, self.offset)
        if match:
            self.offset = match.end()
        return match
