"""Game servers as a server browser sees them: UDP ports that answer queries, well or badly."""

import contextlib
import dataclasses
import itertools
import random
import re
import resource
import struct
from typing import Literal

from core.accounts import AccountType, make_id
from core.area import Area, command
from core.records import listed
from core.sockets import address_text
from game_server import SINGLE, Options, split
from kit import commands
from kit.datagrams import Endpoint
from kit.values import as_bytes

LOOPBACK = "127.0.0.1"
DETAILS_QUERY = SINGLE + b"TKalder Engine Query\0"
KINDS = {b"T": "details", b"U": "players", b"V": "rules"}
GAME_PORT, SERVER_ID, SPECTATOR, TAGS, GAME_ID = 0x80, 0x10, 0x40, 0x20, 0x01
NO_FLAGS = -1
FIRST_NUMBER = 800_001
# Those of the ports that browsers broadcast to which no other area takes.
LAN_PORTS = (26900, 26901, 26902, 26903, 26904, 26905, 27215, 27016, 27017, 27018, 27020, 27015, 4242)
WHICH = re.compile(r"(\d+)(?:-(\d+)(?:/(\d+))?)?")


def chosen(items, which):
    """The items that a word names by their indices: "all", "7", "0-99", or every tenth of those with "0-99/10"."""
    if which == "all":
        return items
    if not (match := WHICH.fullmatch(which)):
        raise ValueError(f"{which} is no range")
    return items[int(match[1]) : int(match[2] or match[1]) + 1 : int(match[3] or 1)]


def _strings(*texts):
    return b"".join(as_bytes(text) + b"\0" for text in texts)


@dataclasses.dataclass
class Manner:
    """How a UDP server delivers its answers."""

    delay: float = 0
    silent: bool = False
    skip: int = 0  # so many of the next queries get no answer
    form: Literal["single", "nine", "ten", "bzip2"] = "single"
    parts: int = 3
    cut: int = 0
    raw: bytes = b""
    wrong_port: bool = False


class UdpServer:
    """A port that records queries. A subclass has `answer(query)`, which gives the message without its prefix."""

    def __init__(self, area, traits, host=LOOPBACK, port=0):
        self.area = area
        self.traits = traits
        self.endpoint = Endpoint(area.service.loop, host, self._on_query, port)
        self.address = (LOOPBACK, self.endpoint.port)
        self.queries = []  # pairs of the time in milliseconds and the datagram
        self.asker = None
        self.split_ids = itertools.count(1)

    def send(self, datagram, to, is_from_stranger):
        """Sends a datagram from its own port, or from one that nobody has asked."""
        (self.area.service.queried_servers.stranger() if is_from_stranger else self.endpoint).send(datagram, to)

    def _on_query(self, query, sender):
        loop, traits = self.area.service.loop, self.traits
        if (message := self.answer(query)) is None:
            return  # from another program, for whoever had this port before
        self.queries.append((int(loop.time() * 1000), query))
        self.asker = sender
        if traits.silent or traits.skip:
            traits.skip = max(0, traits.skip - 1)
            return
        message = traits.raw or message[: max(0, len(message) - traits.cut)]
        options = Options(form=traits.form, id=next(self.split_ids), parts=traits.parts)
        datagrams = [SINGLE + message] if traits.form == "single" else list(split(message, options))
        loop.call_later(traits.delay / 1000, self._deliver, datagrams, sender, traits.wrong_port)

    def _deliver(self, datagrams, to, is_from_stranger):
        for datagram in datagrams:
            self.send(datagram, to, is_from_stranger)


@dataclasses.dataclass
class Traits(Manner):
    """What a game server says of itself."""

    name: str = ""
    map: str = "harbour"
    folder: str = "game"
    description: str = "A Game"
    version: str = "1.0.2.3"
    protocol: int = 17
    app: int = 1010
    players: int = 2
    max_players: int = 16
    bots: int = 0
    kind: str = "d"
    password: bool = False
    secure: bool = True
    layout: Literal["I", "m"] = "I"
    mod: bool = False
    flags: int = GAME_PORT | SERVER_ID | TAGS | GAME_ID
    game_port: int = 0
    id: int = 0
    spectator_port: int = 0
    spectator_name: str = ""
    tags: str = ""
    rules: int = 2
    challenge: int = 0x1234_5678
    region: int = 0
    listed: bool = True


class QueriedServer(UdpServer):
    """A game server."""

    def answer(self, query):
        """The reply to a query; None if it is none."""
        if query == DETAILS_QUERY:
            return self._details() if self.traits.layout == "I" else self._older_details()
        if len(query) != 9 or query[:5] not in (SINGLE + b"U", SINGLE + b"V"):
            return None
        if query[5:] != (challenge := struct.pack("<I", self.traits.challenge)):
            return b"A" + challenge
        return self._players() if query[4:5] == b"U" else self._rules()

    def _details(self):
        t = self.traits
        reply = b"I" + bytes([t.protocol]) + _strings(t.name, t.map, t.folder, t.description)
        reply += struct.pack("<H3B", t.app & 0xFFFF, t.players, t.max_players, t.bots)
        reply += as_bytes(t.kind) + b"l" + bytes([t.password, t.secure]) + _strings(t.version)
        if t.flags == NO_FLAGS:
            return reply
        extras = {
            GAME_PORT: struct.pack("<H", t.game_port or self.endpoint.port),
            SERVER_ID: struct.pack("<Q", t.id),
            SPECTATOR: struct.pack("<H", t.spectator_port) + _strings(t.spectator_name),
            TAGS: _strings(t.tags),
            GAME_ID: struct.pack("<Q", t.app),
        }
        return reply + bytes([t.flags]) + b"".join(data for flag, data in extras.items() if t.flags & flag)

    def _older_details(self):
        t = self.traits
        reply = b"m" + _strings(address_text(self.address), t.name, t.map, t.folder, t.description)
        reply += bytes([t.players, t.max_players, t.protocol]) + as_bytes(t.kind) + b"l" + bytes([t.password, t.mod])
        if t.mod:
            reply += _strings("http://example.org/mod", "http://example.org/get", "")
            reply += struct.pack("<ii2B", 1, 2, 0, 1)
        return reply + bytes([t.secure, t.bots])

    def _players(self):
        indices = range(self.traits.players)
        rows = (bytes([n]) + _strings(f"player {n}") + struct.pack("<if", 10 * n, n + 0.5) for n in indices)
        return b"D" + bytes([len(indices)]) + b"".join(rows)

    def _rules(self):
        indices = range(self.traits.rules)
        return b"E" + struct.pack("<h", len(indices)) + b"".join(_strings(f"rule_{n}", f"value {n}") for n in indices)


class QueriedServers(Area):
    """The servers, in the order of their making."""

    def start(self):
        self.servers = []
        self._stranger = None

    def stranger(self):
        """A port that no client knows."""
        self._stranger = self._stranger or Endpoint(self.service.loop, LOOPBACK, lambda *_: None)
        return self._stranger

    def _open_on_lan(self, traits):
        for port in LAN_PORTS:
            with contextlib.suppress(OSError):
                return QueriedServer(self, traits, "0.0.0.0", port)
        raise ValueError("no LAN port is free")

    def _queries_at(self, which, kind):
        """For each chosen server, the times of its queries of a kind."""
        servers = chosen(self.servers, which)
        return [[at for at, query in each.queries if kind in ("", KINDS.get(query[4:5]))] for each in servers]

    @command
    def queried(self, count: int, *, lan: bool = False, rest):
        """Starts game servers."""
        _, most = resource.getrlimit(resource.RLIMIT_NOFILE)
        resource.setrlimit(resource.RLIMIT_NOFILE, (most, most))
        first = len(self.servers)
        for index in range(first, first + count):
            server_id = make_id(self.settings.universe, AccountType.ANONYMOUS_GAME_SERVER, FIRST_NUMBER + index)
            traits = Traits(name=f"Server {index}", id=server_id, listed=not lan)
            commands.update(traits, rest)
            self.servers.append(self._open_on_lan(traits) if lan else QueriedServer(self, traits))
        return first

    @command
    def queried_set(self, which: str, *, rest):
        """Changes servers."""
        for server in chosen(self.servers, which):
            commands.update(server.traits, rest)

    @command
    def queried_ports(self, which: str):
        """The servers' ports."""
        return listed(server.endpoint.port for server in chosen(self.servers, which))

    @command
    def queried_count(self, which: str, kind: Literal["details", "players", "rules"] = ""):
        """How many queries the servers have got together."""
        return sum(map(len, self._queries_at(which, kind)))

    @command
    def queried_counts(self, which: str, kind: Literal["details", "players", "rules"] = ""):
        """How many queries each server has got."""
        return listed(map(len, self._queries_at(which, kind)))

    @command
    def queried_times(self, which: str):
        """When the queries came, in milliseconds after the first."""
        times = sorted(itertools.chain(*self._queries_at(which, "")))
        return listed(at - times[0] for at in times)

    @command
    def queried_send(self, which: str, datagram: bytes, *, wrong_port: bool = False):
        """Sends any datagram to whoever has asked each server last."""
        send_unasked(chosen(self.servers, which), [datagram], wrong_port)

    @command
    def queried_noise(self, which: str, count: int, *, seed: int = 1, wrong_port: bool = False):
        """Sends random datagrams likewise."""
        send_unasked(chosen(self.servers, which), noise(count, seed), wrong_port)


def send_unasked(servers, datagrams, is_from_stranger):
    """Sends datagrams from each of the servers that has ever been asked."""
    asked = [server for server in servers if server.asker]
    if not asked:
        raise ValueError("nobody has asked")
    for server, datagram in itertools.product(asked, datagrams):
        server.send(datagram, server.asker, is_from_stranger)


def noise(count, seed):
    """Random datagrams, most of which begin like a reply."""
    dice = random.Random(seed)
    starts = [b"", b"\xfe\xff\xff\xff", *(SINGLE + bytes([letter]) for letter in b"ImADEf")]
    return [dice.choice(starts) + dice.randbytes(dice.choice((0, 1, 7, 40, 400))) for _ in range(count)]
