"""A CM server over reliable UDP."""

import dataclasses
import itertools
import os
import zlib
from typing import Literal

from kit import control, wire
from kit.cm import CmServer, CmSettings
from kit.datagrams import Endpoint
from kit.reliable import CONNECT_MASK, Pace, Packet, Peer, Type

TICK = 0.002  # seconds
KEPT_PACKETS = 10_000
FIRST_CONNECTION_ID = 0x7000_0100
CONNECTION_ID_STEP = 0x100
STRANGER_ID = 0x6666_6600
CHALLENGE_SEQ = 1


@dataclasses.dataclass
class Settings(CmSettings, Pace):
    """How the server answers a connect, and who else does."""

    answer: Literal["all", "challenge", "none"] = "all"
    delay: float = 0
    load: int = 0
    challenge_size: int = 8
    intruder: str = ""
    intruder_seq: int = 1
    intruder_host: str = "127.0.0.2"


@dataclasses.dataclass(frozen=True)
class Client:
    """What tells one connection from another: a client's connections share its socket."""

    address: tuple
    connection_id: int


class UdpLink:
    """An accepted connection: the link of a session, and the owner of a peer."""

    def __init__(self, server, client, own_id, connect):
        self.server = server
        self.client = client
        self.count = server.count
        self.is_open = True
        # The challenge needed no state, but it took this side's first sequence number.
        self.peer = Peer(self, server.settings, (own_id, client.connection_id), CHALLENGE_SEQ, connect.seq)
        self.session = server.open_session(self)
        self.count("connections")
        self.count("open")
        self.peer.send(Type.ACCEPT)
        self.session.start()

    def send(self, *messages):
        """Queues reliable messages."""
        for message in messages:
            self.peer.send(Type.DATA, message)

    def send_datagram(self, message):
        """Sends an unreliable message."""
        self.peer.send_datagram(message)

    def close(self):
        """Queues the disconnect."""
        self.peer.send(Type.DISCONNECT)

    def transmit(self, data):
        """Puts one of the peer's packets on the wire."""
        if self.server.settings.answer != "none":
            self.server.endpoint.send(data, self.client.address)

    def on_message(self, kind, message):
        """Takes a whole message from the peer."""
        if kind == Type.DISCONNECT:
            self.count("disconnects")
            self.peer.send_datagram()
            self.on_finished()
        elif kind in (Type.DATA, Type.DATAGRAM):
            self.session.receive(message, datagram=kind == Type.DATAGRAM)
        else:
            raise wire.Violation(f"a message of type {kind} on an open connection")

    def on_finished(self):
        """The connection is over. It stays known, to acknowledge a repeated disconnect."""
        if self.is_open:
            self.is_open = False
            self.count("open", -1)


class CmUdpServer(CmServer):
    """Answers challenges, accepts connections and routes their packets."""

    SETTINGS = Settings
    COUNTERS = CmServer.COUNTERS + ("packets", "pings", "datagrams", "acks", "nacks", "duplicates", "resent")
    COUNTERS += ("disconnects", "pending")

    def __init__(self, settings, loop):
        super().__init__(settings, loop)
        self.endpoint = Endpoint(loop, settings.host, self._on_datagram)
        self.stranger = Endpoint(loop, settings.intruder_host, lambda _data, _sender: None)
        self.ports.append(self.endpoint.port)
        self.secret = os.urandom(16)
        self.connection_ids = itertools.count(FIRST_CONNECTION_ID, CONNECTION_ID_STEP)
        self.links = {}
        self.latest_client = None
        self.packet_log = []
        self._tick()

    def do_get(self, name):
        self.counters["pending"] = sum(link.peer.pending for link in self._open_links())
        return super().do_get(name)

    def do_send_datagram(self, data):
        """Sends an unreliable message."""
        self.session.link.send_datagram(self.session.seal(control.parse_data(data)))

    def do_packet(self, *words):
        """Sends a packet with chosen fields."""
        fields = [word for word in words if "=" in word and not word.startswith("stranger=")]
        payload = b"".join(control.parse_data(word) for word in words if "=" not in word)
        packet = Packet.whole(Type.DATA, CHALLENGE_SEQ, payload, destination=self.latest_client.connection_id)
        if link := self.links.get(self.latest_client):
            packet.source = link.peer.own_id
            packet.seq = link.peer.next_seq
            packet.ack = link.peer.received

        # The message starts at the chosen sequence number, unless its start is chosen too.
        packet.start = control.assign(packet, fields).seq
        endpoint = self.stranger if "stranger=1" in words else self.endpoint
        endpoint.send(control.assign(packet, fields).encode(), self.latest_client.address)

    def do_write(self, data):
        """Sends any bytes."""
        self.endpoint.send(control.parse_data(data), self.latest_client.address)

    def do_received(self, index):
        """A packet as it arrived."""
        return self.packet_log[int(index)]

    def _open_links(self):
        return [link for link in self.links.values() if link.is_open]

    def _tick(self):
        self.loop.call_later(TICK, self._tick)
        for link in self._open_links():
            link.peer.tick()

    def _on_datagram(self, data, sender):
        self.count("packets")
        if len(self.packet_log) < KEPT_PACKETS:
            self.packet_log.append(data)
        try:
            packet = Packet.decode(data)
            self.latest_client = Client(sender, packet.source)
            self._route(packet, self.latest_client)
        except wire.Violation as violation:
            self.report_violation(violation)

    def _route(self, packet, client):
        link = self.links.get(client)
        if packet.type == Type.CHALLENGE_REQUEST:
            self._on_challenge_request(client, link)
        elif self.settings.answer == "none":
            return
        elif packet.type == Type.CONNECT:
            self._on_connect(packet, client, link)
        elif link and packet.destination == link.peer.own_id:
            link.peer.receive(packet)
        elif link and packet.type != Type.DATAGRAM:
            # Only acknowledgements may be sent without this side's id.
            raise wire.Violation(f"a packet for connection {packet.destination:#x}")

    def _on_challenge_request(self, client, link):
        self.count("pings")
        if link and not link.is_open:
            del self.links[client]
        self._intrude(client)
        if self.settings.answer == "none":
            return
        body = wire.words(self._challenge_for(client), self.settings.load)[: self.settings.challenge_size]
        challenge = Packet.whole(Type.CHALLENGE, CHALLENGE_SEQ, body, destination=client.connection_id, ack=1)
        self.loop.call_later(self.settings.delay / 1000, self.endpoint.send, challenge.encode(), client.address)

    def _on_connect(self, packet, client, link):
        if packet.payload != wire.words(self._challenge_for(client) ^ CONNECT_MASK):
            raise wire.Violation("a wrong answer to the challenge")
        # After a search the connect is the client's first reliable packet, otherwise its second.
        if packet.seq not in (1, 2) or packet.ack != CHALLENGE_SEQ:
            raise wire.Violation(f"a connect with number {packet.seq} that acknowledges {packet.ack}")
        if link:
            self.count("duplicates")
            link.peer.resend()
        elif self.settings.answer == "all":
            self.links[client] = UdpLink(self, client, next(self.connection_ids), packet)

    def _challenge_for(self, client):
        return zlib.crc32(self.secret + repr(client).encode())

    def _intrude(self, client):
        bodies = {Type.CHALLENGE: wire.words(0, 0), Type.DATA: b"intruder", Type.DATAGRAM: b"intruder"}
        for name in filter(None, self.settings.intruder.split(",")):
            kind = Type[name.upper()]
            seq = 0 if kind == Type.DATAGRAM else self.settings.intruder_seq
            packet = Packet.whole(kind, seq, bodies.get(kind, b""), source=STRANGER_ID)
            packet.destination = client.connection_id
            self.stranger.send(packet.encode(), client.address)


if __name__ == "__main__":
    CmUdpServer.main()
