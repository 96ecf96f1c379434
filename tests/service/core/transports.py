"""The CM servers' ports. Each connection becomes a link, which carries the whole messages of one session.

A link has `transport`, `host`, `send(message)`, `close()`, `reset()` and `hang()`.
"""

import dataclasses
import itertools
import random
import zlib
from typing import Literal

from kit import wire
from kit.datagrams import Endpoint
from kit.reliable import CONNECT_MASK, Pace, Packet, Peer, Type

from .area import Area
from .sockets import Listener, open_somewhere

TICK = 0.02  # seconds
CHALLENGE_SEQ = 1


class TcpLink:
    """Framed messages on a stream."""

    transport = "tcp"

    def __init__(self, connection, sessions):
        self.connection = connection
        self.host = connection.host
        self.close = connection.close
        self.reset = connection.reset
        self.hang = connection.hang
        self.frames = wire.FrameReader()
        self.session = sessions.open(self)
        connection.on_data = self._on_data
        connection.on_end = self.session.end

    def send(self, message):
        """Sends a message."""
        self.connection.write(wire.frame(message))

    def _on_data(self, data):
        for message in self.frames.feed(data):
            self.session.receive(message)


class UdpLink:
    """A connection of reliable UDP, and the owner of its `Peer`."""

    transport = "udp"

    def __init__(self, port, address, connect):
        self.port = port
        self.address = address
        self.host = port.host
        self.is_open = True
        self.is_mute = False
        self.peer = Peer(self, port.pace, (next(port.link_ids), connect.source), CHALLENGE_SEQ, connect.seq)
        self.peer.send(Type.ACCEPT)
        self.session = port.service.sessions.open(self)
        self._tick()

    def send(self, message):
        """Sends a reliable message."""
        self.peer.send(Type.DATA, message)

    def close(self):
        """Sends the disconnect behind what waits already."""
        self.peer.send(Type.DISCONNECT)

    def reset(self):
        """Never answers again."""
        self.hang()
        self.on_finished()

    def hang(self):
        """Never answers again, but counts as open."""
        self.is_mute = True

    def transmit(self, data):
        """Puts one of the peer's packets on the wire."""
        if self.port.is_answering and not self.is_mute:
            self.port.endpoint.send(data, self.address)

    def count(self, name):
        """The service keeps no counters of packets."""

    def on_message(self, kind, message):
        """Takes a whole message from the peer."""
        if kind == Type.DISCONNECT:
            self.on_finished()
        else:
            self.session.receive(message, is_reliable=kind != Type.DATAGRAM)

    def on_finished(self):
        """The connection is over. It stays known, to acknowledge a repeated disconnect."""
        self.is_open = False
        self.session.end()

    def _tick(self):
        if self.is_open:
            self.port.service.loop.call_later(TICK, self._tick)
            self.peer.tick()


class UdpPort:
    """Answers challenges, accepts connections and routes their packets."""

    def __init__(self, service, address, pace):
        self.service = service
        self.host = address[0]
        self.pace = pace
        self.links = {}
        self.link_ids = itertools.count(0x7000_0100, 0x100)
        self.endpoint = Endpoint(service.loop, self.host, self._on_datagram, address[1])
        self.close = self.endpoint.close

    @property
    def is_answering(self):
        """Whether packets are taken and sent at all."""
        return self.service.settings.udp == "open"

    def _on_datagram(self, data, sender):
        try:
            packet = Packet.decode(data)
            if packet.type == Type.CHALLENGE_REQUEST:
                self.service.count("pings")
            if self.is_answering:
                self._route(packet, sender)
        except wire.Violation as violation:
            self.service.report_violation(violation)

    def _route(self, packet, sender):
        # A client's connections share its socket, so the address alone does not tell them apart.
        client = (sender, packet.source)
        link = self.links.get(client)
        challenge = zlib.crc32(repr(client).encode())
        if packet.type == Type.CHALLENGE_REQUEST:
            if link and not link.is_open:
                del self.links[client]
            answer = Packet.whole(Type.CHALLENGE, CHALLENGE_SEQ, wire.words(challenge, 0), ack=1)
            answer.destination = packet.source
            self.endpoint.send(answer.encode(), sender)
        elif packet.type == Type.CONNECT and link:
            link.peer.resend()
        elif packet.type == Type.CONNECT:
            if packet.payload != wire.words(challenge ^ CONNECT_MASK):
                raise wire.Violation("a wrong answer to the challenge")
            self.links[client] = UdpLink(self, sender, packet)
        elif link and not link.is_mute and packet.destination == link.peer.own_id:
            link.peer.receive(packet)


class Transports(Area):
    """Opens one port number for TCP and UDP on every CM host."""

    @dataclasses.dataclass
    class Settings:
        """How many hosts there are, and which transports answer."""

        hosts: int = 1
        own_hosts: bool = False
        tcp: Literal["open", "refuse", "swallow"] = "open"
        udp: Literal["open", "refuse", "swallow"] = "open"
        speed: float = 1

    def start(self):
        # Every packet is acknowledged at once, so that a client whose clocks a test moves never finds one overdue.
        self.pace = Pace(ack_every=1)
        self.listeners = open_somewhere(self._open_port)
        self.addresses = [listener.address for listener in self.listeners]
        self.on_settings_changed()

    def on_settings_changed(self):
        self.pace.speed = self.settings.speed
        for listener in self.listeners:
            listener.listen(self.settings.tcp != "refuse")

    def _open_port(self, port, keep):
        is_own = self.settings.own_hosts
        network = f"127.{random.randrange(1, 255)}.{random.randrange(256)}" if is_own else "127.0.0"
        addresses = [(f"{network}.{number + 1}", port) for number in range(self.settings.hosts)]
        for address in addresses:
            if is_own:
                self.service.tell_areas("on_own_host", address[0], keep)
            keep(UdpPort(self.service, address, self.pace))
        return [keep(Listener(self.service, address, self._on_connection)) for address in addresses]

    def _on_connection(self, connection):
        if self.settings.tcp == "open":
            TcpLink(connection, self.service.sessions)
