"""Master servers, which list game servers: over UDP, and through the CM."""

import dataclasses
import pathlib
import re
import struct
from typing import Literal, NamedTuple

from core.area import Area, command, handles
from core.records import answer_for
from core.sockets import address_number, address_text
from kit import commands, keyvalues

from .queried_servers import LOOPBACK, Manner, UdpServer, chosen, noise, send_unasked

QUERY, RESPONSE = 6403, 6404
GAME_MASTER_TYPE = 43
ANY_REGION = 0xFF
NO_ADDRESS = ("0.0.0.0", 0)
UDP_QUERY = re.compile(rb"1(?P<region>.)(?P<seed>[\d.]+:\d+)\0(?P<filter>[^\0]*)\0", re.DOTALL)
UNSERVED_PORT = 9


class Listing(NamedTuple):
    """What a master knows of a game server."""

    address: tuple
    app: int
    region: int = 0
    folder: str = ""
    map: str = ""
    players: int = 0
    max_players: int = 1
    secure: bool = False

    def matches(self, region, filter_text):
        """Whether a query asks for it. Filters that are not named here let everything through."""
        words = filter_text.lower().split("\\")[1:]
        facts = {"appid": self.app, "gamedir": self.folder.lower(), "map": self.map.lower(), "secure": int(self.secure)}
        facts |= {"empty": int(self.players > 0), "full": int(self.players < self.max_players)}
        is_near = region in (ANY_REGION, self.region)
        return is_near and all(str(facts.get(key, value)) == value for key, value in zip(words[::2], words[1::2]))


@dataclasses.dataclass
class Traits(Manner):
    """Which servers a UDP master lists, and how many on a page."""

    servers: str = "all"
    page: int = 150


class Master(UdpServer):
    """A UDP master. `kind` is the name of its section in a client's list of masters."""

    def __init__(self, area, traits, kind):
        super().__init__(area, traits)
        self.kind = kind

    def answer(self, query):
        """The page after the query's seed; None if it is no query."""
        if not (match := UDP_QUERY.fullmatch(query)):
            return None
        region, filter_text = match["region"][0], match["filter"].decode("latin-1")
        listings = self.area.listings(self.traits.servers)
        addresses = [each.address for each in listings if each.matches(region, filter_text)]
        texts, seed = list(map(address_text, addresses)), match["seed"].decode()
        remaining = addresses[texts.index(seed) + 1 :] if seed in texts else addresses
        page = remaining[: self.traits.page] if len(remaining) > self.traits.page else [*remaining, NO_ADDRESS]
        return b"f\n" + b"".join(struct.pack(">IH", address_number(host), port) for host, port in page)


class Masters(Area):
    """The UDP masters, in the order of their making."""

    def start(self):
        self.masters = []
        self.unserved = []

    def listings(self, which="all"):
        """The queried servers of a range; for "all" also every other server that wants to be listed."""
        servers = [each for each in chosen(self.service.queried_servers.servers, which) if each.traits.listed]
        names = Listing._fields[1:]
        listings = [Listing(each.address, *(getattr(each.traits, name) for name in names)) for each in servers]
        if which != "all":
            return listings
        return listings + list(map(self._listing_in, self.service.game_servers.heartbeats())) + self.unserved

    @staticmethod
    def _listing_in(heartbeat):
        region = int(heartbeat.text(10)) if heartbeat.text(10).isdigit() else ANY_REGION
        game = (heartbeat.number(6), region, heartbeat.text(7), heartbeat.text(21))
        state = (len(heartbeat.all(11)), heartbeat.number(12), bool(heartbeat.number(15)))
        return Listing((LOOPBACK, heartbeat.number(3)), *game, *state)

    @handles(QUERY)
    def on_query(self, request):
        fields = request.fields
        region = fields.number(3, ANY_REGION) & 0xFF
        found = [each for each in self.listings() if each.app == fields.number(1)]
        found = [each for each in found if each.matches(region, fields.text(4))][: fields.number(5) or None]
        rows = [{1: address_number(each.address[0]), 2: each.address[1], 3: each.players} for each in found]
        request.reply(RESPONSE, {1: rows})

    @command
    def master(self, kind: Literal["gms", "qv1", "qv2", "rdkf"], *, rest):
        """Starts a UDP master."""
        traits = Traits()
        commands.update(traits, rest)
        master = Master(self, traits, kind)
        self.masters.append(master)
        if kind == "gms":
            self.service.logon.servers.append((GAME_MASTER_TYPE, master.address))
        return address_text(master.address)

    @command
    def master_set(self, which: str, *, rest):
        """Changes masters."""
        for master in chosen(self.masters, which):
            commands.update(master.traits, rest)

    @command
    def master_file(self, path: pathlib.Path):
        """Writes a client's list of masters."""
        sections = {"qv1": {}, "qv2": {}, "rdkf": {}}
        for master in self.masters:
            if (section := sections.get(master.kind)) is not None:
                section[len(section)] = {"addr": address_text(master.address)}
        path.parent.mkdir(parents=True, exist_ok=True)
        path.write_bytes(keyvalues.text({"MasterServers": sections}))

    @command
    def master_count(self, which: str):
        """How many queries the masters have got together."""
        return sum(len(master.queries) for master in chosen(self.masters, which))

    @command
    def master_query(self, master: int, index: int, what: Literal["region", "seed", "filter", "time"]):
        """A part of a query."""
        queries = self.masters[master].queries
        at, query = queries[index]
        if what == "time":
            return at - queries[0][0]
        value = UDP_QUERY.fullmatch(query)[what]
        return value[0] if what == "region" else answer_for(value)

    @command
    def master_send(self, which: str, datagram: bytes, *, wrong_port: bool = False):
        """Sends any datagram to whoever has asked each master last."""
        send_unasked(chosen(self.masters, which), [datagram], wrong_port)

    @command
    def master_noise(self, which: str, count: int, *, seed: int = 1, wrong_port: bool = False):
        """Sends random datagrams likewise."""
        send_unasked(chosen(self.masters, which), noise(count, seed), wrong_port)

    @command
    def list_unserved(self, count: int, *, app: int = 1010):
        """Lists addresses at which nobody listens."""
        for number in range(len(self.unserved), len(self.unserved) + count):
            host = f"127.{200 + (number >> 14)}.{number >> 7 & 0x7F}.{1 + (number & 0x7F)}"
            self.unserved.append(Listing((host, UNSERVED_PORT), app))
