"""The STUN server and the relay, which clients expect on fixed ports of their CM server's address.

Both speak the early form of STUN: a 20-byte header and attributes without padding, all big-endian.
"""

import contextlib
import dataclasses
import socket
import struct
from typing import Literal

from core.area import Area
from kit.datagrams import Endpoint

STUN_PORT, RELAY_PORT = 3478, 4380
HEADER = struct.Struct(">HH16s")  # type, size of the attributes, transaction id
ATTRIBUTE = struct.Struct(">HH")  # type, size
ADDRESS = struct.Struct(">HH4s")  # family 1, port, host
ALLOCATE, SEND, BINDING_RESPONSE, ALLOCATE_RESPONSE, SEND_RESPONSE, DATA_INDICATION = 3, 4, 0x101, 0x103, 0x104, 0x115
MAPPED_ADDRESS, LIFETIME, COOKIE, DESTINATION, SOURCE, DATA, OPTIONS = 1, 0xD, 0xF, 0x11, 0x12, 0x13, 0x8001
COOKIE_VALUE = bytes.fromhex("72c64bc6")
LOCK = struct.pack(">I", 1)
SECONDS = struct.pack(">I", 600)


def packed(kind, transaction, attributes):
    """A message, from its attributes by type."""
    body = b"".join(ATTRIBUTE.pack(name, len(value)) + value for name, value in attributes.items())
    body += bytes(-len(body) % 4)  # libnice drops a message of any other size. Only the last attribute may be odd.
    return HEADER.pack(kind, len(body), transaction) + body


def unpacked(data):
    """The type, transaction id and attributes of a message. Bytes that are no message give the type None."""
    if len(data) < HEADER.size or HEADER.unpack_from(data)[1] != len(data) - HEADER.size:
        return None, b"", {}
    kind, _, transaction = HEADER.unpack_from(data)
    attributes, offset = {}, HEADER.size
    while offset + ATTRIBUTE.size <= len(data):
        name, size = ATTRIBUTE.unpack_from(data, offset)
        offset += ATTRIBUTE.size + size
        attributes.setdefault(name, data[offset - size : offset])
    return kind, transaction, attributes


def address_value(address):
    """A pair of host and port as the value of an attribute."""
    return ADDRESS.pack(1, address[1], socket.inet_aton(address[0]))


class Allocation:
    """A port of the relay that stands for one client. Datagrams from and to the `locked` address travel bare."""

    def __init__(self, relay, client):
        self.relay = relay
        self.client = client
        self.locked = None
        self.endpoint = Endpoint(relay.service.loop, relay.host, self._on_datagram)

    def send(self, data, address):
        """Passes on what the client has sent."""
        self.relay.service.count("relayed")
        with contextlib.suppress(OSError):  # A candidate may name an address that loopback cannot reach.
            self.endpoint.send(data, address)

    def _on_datagram(self, data, sender):
        if not self.relay.is_open:
            return
        self.relay.service.count("relayed")
        if sender == self.locked:
            self.relay.endpoint.send(data, self.client)
        else:
            self.relay.tell(self.client, DATA_INDICATION, bytes(16), {SOURCE: address_value(sender), DATA: data})


class Relay:
    """The two ports on one host."""

    def __init__(self, service, host, keep):
        self.service = service
        self.host = host
        self.allocations = {}  # by the client's address
        self.stun = keep(Endpoint(service.loop, host, self._on_stun_request, STUN_PORT))
        self.endpoint = keep(Endpoint(service.loop, host, self._on_datagram, RELAY_PORT))

    @property
    def is_open(self):
        """Whether the relay passes and answers anything."""
        return self.service.settings.relay == "open"

    def tell(self, client, kind, transaction, attributes):
        """Sends a message of the relay."""
        self.endpoint.send(packed(kind, transaction, {COOKIE: COOKIE_VALUE} | attributes), client)

    def _on_stun_request(self, data, sender):
        self.service.count("stun-requests")
        kind, transaction, _ = unpacked(data)
        if kind is not None and self.service.settings.stun == "open":
            self.stun.send(packed(BINDING_RESPONSE, transaction, {MAPPED_ADDRESS: address_value(sender)}), sender)

    def _on_datagram(self, data, client):
        if not self.is_open:
            return
        kind, transaction, attributes = unpacked(data)
        allocation = self.allocations.get(client)
        # The checks that peers send each other are STUN messages too, but have no cookie.
        if attributes.get(COOKIE) != COOKIE_VALUE and allocation and allocation.locked:
            allocation.send(data, allocation.locked)
        elif kind == ALLOCATE:
            self._allocate(client, transaction)
        elif kind == SEND and allocation and len(attributes.get(DESTINATION, b"")) == ADDRESS.size:
            self._send(allocation, transaction, attributes)
        elif kind == SEND:
            self.service.report_violation("a relay request without an allocation or a destination")

    def _allocate(self, client, transaction):
        if client not in self.allocations:
            self.allocations[client] = Allocation(self, client)
            self.service.count("allocations")
        own_address = address_value((self.host, self.allocations[client].endpoint.port))
        self.tell(client, ALLOCATE_RESPONSE, transaction, {MAPPED_ADDRESS: own_address, LIFETIME: SECONDS})

    def _send(self, allocation, transaction, attributes):
        _, port, host = ADDRESS.unpack(attributes[DESTINATION])
        destination = (socket.inet_ntoa(host), port)
        allocation.send(attributes.get(DATA, b""), destination)
        if attributes.get(OPTIONS) == LOCK:
            allocation.locked = destination
            self.tell(allocation.client, SEND_RESPONSE, transaction, {OPTIONS: LOCK})


class StunRelay(Area):
    """Runs on every CM host of a service that has addresses of its own."""

    @dataclasses.dataclass
    class Settings:
        """Whether each of the two answers."""

        stun: Literal["open", "swallow"] = "open"
        relay: Literal["open", "swallow"] = "open"

    def start(self):
        for name in ("stun-requests", "allocations", "relayed"):
            self.service.gauges[name] = lambda name=name: self.service.counters[name]

    def on_own_host(self, host, keep):
        Relay(self.service, host, keep)
