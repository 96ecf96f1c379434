"""A game server's answers: single datagrams and split messages, sound or not."""

import bz2
import dataclasses
import zlib
from typing import Literal

from kit import control
from kit.datagrams import Endpoint
from kit.wire import words

SINGLE = words(0xFFFF_FFFF)
SPLIT = words(0xFFFF_FFFE)
COMPRESSED = 0x8000_0000
SENDERS = 2


@dataclasses.dataclass
class Settings(control.Settings):
    """Whom to answer."""

    client: int = 0


@dataclasses.dataclass
class Options:
    """How a message is sent."""

    sender: int = 0
    form: Literal["nine", "ten", "bzip2"] = "nine"
    id: int = 1
    parts: int = 3
    order: str = ""
    cut: int | None = None
    marker: bool = True
    size: int | None = None
    crc: int | None = None
    joined: int | None = None


def joined_bytes(message, options):
    """What the parts of a split message add up to."""
    content = SINGLE + message if options.marker else message
    if options.form == "bzip2":
        size = len(content) if options.size is None else options.size
        crc = zlib.crc32(content) if options.crc is None else options.crc
        content = words(size, crc) + bz2.compress(content)
    return content[: options.joined]


def part_header(number, options):
    """The bytes ahead of one part."""
    if options.form == "nine":
        return SPLIT + words(options.id) + bytes([number << 4 | options.parts])
    split_id = options.id | COMPRESSED if options.form == "bzip2" else options.id
    return SPLIT + words(split_id) + bytes([options.parts, number])


def split(message, options):
    """Yields the datagrams of a split message, in the order asked for."""
    content = joined_bytes(message, options)
    part_size = -(-len(content) // options.parts)
    numbers = map(int, options.order.split(",")) if options.order else range(options.parts)
    for number in numbers:
        yield part_header(number, options) + content[number * part_size : (number + 1) * part_size]


class GameServer(control.StandIn):
    """Two senders that answer when told."""

    SETTINGS = Settings
    COUNTERS = ("queries",)

    def __init__(self, settings, loop):
        super().__init__(settings, loop)
        self.senders = [Endpoint(loop, settings.host, self._on_query) for _ in range(SENDERS)]
        self.ports += [sender.port for sender in self.senders]
        self.queries = []
        self.asker = None

    def do_single(self, data, *choices):
        """Sends a message in one datagram."""
        self._send([SINGLE + control.parse_data(data)], control.assign(Options(), choices))

    def do_write(self, data, *choices):
        """Sends any bytes."""
        self._send([control.parse_data(data)], control.assign(Options(), choices))

    def do_split(self, data, *choices):
        """Sends a message in parts."""
        options = control.assign(Options(), choices)
        self._send(split(control.parse_data(data), options), options)

    def do_query(self, index):
        """A datagram that arrived."""
        return self.queries[int(index)]

    def _on_query(self, data, sender):
        self.queries.append(data)
        self.asker = sender
        self.count("queries")

    def _send(self, datagrams, options):
        client = ("127.0.0.1", self.settings.client) if self.settings.client else self.asker
        if client is None:
            raise ValueError("nobody has asked")
        for datagram in datagrams:
            self.senders[options.sender].send(datagram[: options.cut], client)


if __name__ == "__main__":
    GameServer.main()
