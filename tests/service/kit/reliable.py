"""Reliable UDP: the packet, and one side of a connection once both ids are known."""

import collections
import dataclasses
import enum
import struct
import time

from .wire import MAX_MESSAGE_SIZE, Violation

MAGIC = b"ZU01"
HEADER = struct.Struct("<4sHBB7I")
CONNECT_MASK = 0x5A17C0DE
FLAG_NACK = 1
KNOWN_FLAGS = 7

MAX_PAYLOAD = 1164
WINDOW = 8

# Seconds.
RESEND_TIME = 3.0
NACK_TIME = 0.25
ACK_TIME = 0.2
EAGER_TIME = 0.005
EAGER_SPAN = 1.0  # how long after the last reliable packet an eager peer suspects a loss


class Type(enum.IntEnum):
    """What a packet is."""

    CHALLENGE_REQUEST = 1
    CHALLENGE = 2
    CONNECT = 3
    ACCEPT = 4
    DISCONNECT = 5
    DATA = 6
    DATAGRAM = 7


@dataclasses.dataclass(slots=True)
class Packet:
    """A packet's header, in the order of the wire, and its payload."""

    size: int = 0
    type: int = Type.DATA
    flags: int = 0
    source: int = 0
    destination: int = 0
    seq: int = 0
    ack: int = 0
    packets: int = 0
    start: int = 0
    total: int = 0
    payload: bytes = b""

    @classmethod
    def whole(cls, kind, seq, payload=b"", **fields):
        """A packet that holds all of its message. A datagram has the sequence number 0."""
        packets = 1 if payload or kind != Type.DATAGRAM else 0
        size = len(payload)
        return cls(size, kind, seq=seq, packets=packets, start=seq, total=size, payload=payload, **fields)

    @classmethod
    def decode(cls, data):
        """The packet in a datagram."""
        if len(data) < HEADER.size or not data.startswith(MAGIC):
            raise Violation(f"a datagram that is no packet: {data[:HEADER.size].hex()}")
        packet = cls(*HEADER.unpack_from(data)[1:], data[HEADER.size :])
        sizes_agree = packet.size == len(packet.payload) <= MAX_PAYLOAD and packet.total <= MAX_MESSAGE_SIZE
        if not sizes_agree or packet.flags & ~KNOWN_FLAGS:
            raise Violation(f"a malformed header: {data[:HEADER.size].hex()}")
        return packet

    def encode(self):
        """The datagram."""
        route = (self.size, self.type, self.flags, self.source, self.destination)
        place = (self.seq, self.ack, self.packets, self.start, self.total)
        return HEADER.pack(MAGIC, *route, *place) + self.payload


def packets_for(size):
    """How many packets a message takes; an empty one takes one."""
    return max(1, -(-size // MAX_PAYLOAD))


@dataclasses.dataclass
class Pace:
    """How soon a peer acknowledges and repeats."""

    speed: float = 1
    ack_every: int = 4
    eager: bool = False


@dataclasses.dataclass(slots=True)
class InFlight:
    """A packet that waits for its acknowledgement."""

    packet: Packet
    sent_at: float = 0


class Peer:
    """Numbers, acknowledges, repeats and reassembles. It owns neither socket nor timer: call `tick` often.

    The owner has `transmit(data)`, `count(name)`, `on_message(kind, message)` and `on_finished()`, the last for when
    the other side has acknowledged a disconnect.
    """

    def __init__(self, owner, pace, ids, last_sent=0, last_received=0):
        self.owner = owner
        self.pace = pace
        self.own_id, self.remote_id = ids

        self.next_seq = last_sent + 1
        self.last_sent = last_sent
        self.unsent = collections.deque()
        self.in_flight = collections.deque()

        self.received = last_received  # in order
        self.acknowledged = last_received
        self.nacked = 0
        self.held = {}
        self.fragments = []
        self.progress_at = time.monotonic()
        self.heard_at = 0
        self.gap_since = 0
        self.asked_at = 0

    @property
    def pending(self):
        """The number of own packets that are not acknowledged."""
        return len(self.unsent) + len(self.in_flight)

    def send(self, kind, message=b""):
        """Queues a reliable message."""
        start = self.next_seq
        count = packets_for(len(message))
        for index in range(count):
            payload = message[index * MAX_PAYLOAD : (index + 1) * MAX_PAYLOAD]
            place = {"seq": start + index, "packets": count, "start": start, "total": len(message)}
            self.unsent.append(Packet(len(payload), kind, payload=payload, **place))
        self.next_seq += count
        self._fill_window()

    def send_datagram(self, message=b"", flags=0):
        """Sends an unreliable message; without one, an acknowledgement."""
        self._transmit(Packet.whole(Type.DATAGRAM, 0, message, flags=flags))

    def resend(self, age=0):
        """Repeats the unacknowledged packets that were last sent at least so many seconds ago."""
        now = time.monotonic()
        for flight in self.in_flight:
            if now - flight.sent_at >= age:
                flight.sent_at = now
                self._transmit(flight.packet)
                self.owner.count("resent")

    def receive(self, packet):
        """Takes a packet of this connection."""
        if packet.ack > self.last_sent:
            raise Violation(f"an acknowledgement of {packet.ack}, with {self.last_sent} sent")
        if packet.type == Type.DATAGRAM:
            self._on_datagram(packet)
        else:
            self._on_reliable(packet)
        self._on_ack(packet.ack)
        if packet.flags & FLAG_NACK:
            self.resend()

    def tick(self):
        """Does what has become due."""
        now = time.monotonic()
        pace = self.pace
        self.resend(EAGER_TIME if pace.eager else RESEND_TIME / pace.speed)

        # An eager peer does not ask at every tick. Each answer causes one, so the questions would multiply.
        waited = now - self.progress_at
        if pace.eager and min(waited, now - self.asked_at) >= EAGER_TIME and now - self.heard_at < EAGER_SPAN:
            self.asked_at = now
            self.send_datagram(flags=FLAG_NACK)
        elif self.held and self.nacked < self.received and now - self.gap_since >= NACK_TIME / pace.speed:
            self.nacked = self.received
            self.send_datagram(flags=FLAG_NACK)
        elif self.acknowledged < self.received and waited >= ACK_TIME / pace.speed:
            self.send_datagram()

    def _transmit(self, packet):
        packet.source = self.own_id
        packet.destination = self.remote_id
        packet.ack = self.acknowledged = self.received
        self.owner.transmit(packet.encode())

    def _fill_window(self):
        while self.unsent and len(self.in_flight) < WINDOW:
            packet = self.unsent.popleft()
            self.last_sent = packet.seq
            self.in_flight.append(InFlight(packet, time.monotonic()))
            self._transmit(packet)

    def _on_ack(self, ack):
        while self.in_flight and self.in_flight[0].packet.seq <= ack:
            if self.in_flight.popleft().packet.type == Type.DISCONNECT:
                self.owner.on_finished()
        self._fill_window()

    def _on_datagram(self, packet):
        if (packet.seq, packet.start, packet.total, packet.packets) != (0, 0, packet.size, min(packet.size, 1)):
            raise Violation(f"a datagram whose fields disagree: {packet}")
        if packet.payload:
            self.owner.count("datagrams")
            self.owner.on_message(Type.DATAGRAM, packet.payload)
        else:
            self.owner.count("nacks" if packet.flags & FLAG_NACK else "acks")

    def _on_reliable(self, packet):
        now = self.heard_at = time.monotonic()
        if packet.seq > self.acknowledged + WINDOW:
            raise Violation(f"packet {packet.seq} outside the window, with {self.acknowledged} acknowledged")
        if packet.seq <= self.received or packet.seq in self.held:
            self.owner.count("duplicates")
            if packet.seq <= self.received:
                self.send_datagram()
            return

        if not self.held:
            self.gap_since = now
        self.held[packet.seq] = packet
        while self.received + 1 in self.held:
            self.received += 1
            self.progress_at = now
            self._reassemble(self.held.pop(self.received))
        if self.received >= self.acknowledged + self.pace.ack_every:
            self.send_datagram()

    def _reassemble(self, packet):
        index = len(self.fragments)
        expected = (packet.seq - index, packets_for(packet.total), min(MAX_PAYLOAD, packet.total - index * MAX_PAYLOAD))
        if (packet.start, packet.packets, packet.size) != expected:
            self.fragments = []
            raise Violation(f"packet {packet.seq}, which does not fit its message")

        self.fragments.append(packet.payload)
        if len(self.fragments) == packet.packets:
            message = b"".join(self.fragments)
            self.fragments = []
            self.owner.on_message(packet.type, message)
