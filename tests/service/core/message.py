"""Messages with their three kinds of header: reading those of clients, and building those of the service."""

import dataclasses
import functools
import struct

from kit import commands, protobuf, wire
from kit.emsg import MessageID
from kit.values import Block, as_text, u64
from kit.wire import NO_JOB, Violation

PROTOBUF_FLAG = 0x8000_0000
PROTOBUF_PREFIX = struct.Struct("<II")
STRUCT_HEADER = struct.Struct("<IBHQQBQI")
STRUCT_VERSION = 2
CANARY = 0xEF
CANARY_OFFSET = 23
ACCOUNT, SESSION, ROUTING_APP, SOURCE, TARGET = 1, 2, 3, 10, 11  # the fields of a protobuf header


@dataclasses.dataclass
class Header:
    """What all kinds of header say, under the names that the notation has for it."""

    account: int = 0
    session: int = 0
    source: int = NO_JOB
    target: int = NO_JOB

    def protobuf_packet(self, message_id, body, further=()):
        """A packet with a protobuf header; `further` is more fields for that header."""
        jobs = {SOURCE: self.source, TARGET: self.target}
        fields = {ACCOUNT: u64(self.account), SESSION: self.session}
        fields |= {number: u64(job) for number, job in jobs.items() if job != NO_JOB}
        header = protobuf.encode(Block.of(fields).replaced(further))
        return PROTOBUF_PREFIX.pack(message_id | PROTOBUF_FLAG, len(header)) + header + body

    def struct_packet(self, message_id, body):
        """A packet with the 36-byte header."""
        start = (message_id, STRUCT_HEADER.size, STRUCT_VERSION, *self._job_ids(), CANARY)
        return STRUCT_HEADER.pack(*start, self.account, self.session & 0xFFFF_FFFF) + body

    def plain_packet(self, message_id, body):
        """A packet with the 20-byte header."""
        return wire.MESSAGE_HEADER.pack(message_id, *self._job_ids()) + body

    def written_packet(self, items):
        """The packet for a MESSAGE of the notation, whose options override this header."""
        (_, message_id), *rest = items
        if message_id == "raw":
            return protobuf.encode(Block(rest))
        form = rest.pop(0)[1] if rest[:1] in ([(None, "struct")], [(None, "plain")]) else "protobuf"
        options = Block(item for item in rest if isinstance(item[0], str))
        body = protobuf.encode(Block(rest).without(dict(options)))

        changed = dataclasses.replace(self)
        commands.update(changed, options.without(["header", "cut"]))
        further = [value for name, value in options if name == "header"]
        packet = getattr(changed, f"{form}_packet")(MessageID(message_id), body, *further)
        return packet[: len(packet) - dict(options).get("cut", 0)]

    def _job_ids(self):
        return self.target & NO_JOB, self.source & NO_JOB


class Message:
    """A message from a client."""

    def __init__(self, session, packet, is_reliable=True):
        self.session = session
        self.packet = packet
        self.is_reliable = is_reliable
        self.header_bytes = b""  # of a protobuf header
        first_word = int.from_bytes(packet[:4], "little")
        self.id = first_word & ~PROTOBUF_FLAG
        self.is_protobuf = self.id != first_word
        try:
            self.header, header_size = self._read_header()
        except struct.error:
            raise Violation(f"a message that ends inside its header: {packet.hex()}") from None
        self.body = packet[header_size:]

    @functools.cached_property
    def fields(self):
        """The body of a protobuf message."""
        if not self.is_protobuf:
            raise Violation(f"message {self.id} without a protobuf header")
        return protobuf.Fields(self.body)

    @property
    def app(self):
        """The app that a protobuf header routes the message to."""
        return protobuf.Fields(self.header_bytes).number(ROUTING_APP)

    def unpack(self, layout):
        """The numbers that the body of a struct message starts with; `layout` is a format of the module struct."""
        if self.is_protobuf or len(self.body) < struct.calcsize(layout):
            raise Violation(f"message {self.id} without its structure")
        return struct.unpack_from(layout, self.body)

    def strings(self, count):
        """The strings of a struct message that has an empty structure and then exactly so many."""
        parts = self.body[1:].split(b"\0")
        if self.is_protobuf or len(parts) != count + 1 or parts[-1]:
            raise Violation(f"message {self.id} without its {count} strings")
        return [as_text(part) for part in parts[:-1]]

    def reply(self, message_id, body):
        """Sends a message to the job that sent this one."""
        self.session.send(message_id, body, target=self.header.source)

    def refuse(self, message_id, body, why):
        """Replies to a request that a sound client never sends, and raises the `Violation`."""
        self.reply(message_id, body)
        raise Violation(f"message {self.id} with {why}")

    def reply_as_written(self, items):
        """Sends a MESSAGE of the notation to the job that sent this one."""
        self.session.send_packet(self.session.header(target=self.header.source).written_packet(items))

    def _read_header(self):
        packet = self.packet
        if self.is_protobuf:
            size = PROTOBUF_PREFIX.unpack_from(packet)[1]
            (self.header_bytes,) = struct.unpack_from(f"{size}s", packet, PROTOBUF_PREFIX.size)
            fields = protobuf.Fields(self.header_bytes)
            jobs = (fields.number(SOURCE, NO_JOB), fields.number(TARGET, NO_JOB))
            return Header(fields.number(ACCOUNT), fields.number(SESSION), *jobs), PROTOBUF_PREFIX.size + size
        if len(packet) >= STRUCT_HEADER.size and (packet[4], packet[CANARY_OFFSET]) == (STRUCT_HEADER.size, CANARY):
            *_, target, source, _, account, session = STRUCT_HEADER.unpack_from(packet)
            return Header(account, session, source, target), STRUCT_HEADER.size
        _, target, source = wire.MESSAGE_HEADER.unpack_from(packet)
        return Header(source=source, target=target), wire.MESSAGE_HEADER.size
