"""Servers of whole messages, whatever carries them."""

import dataclasses
import hashlib
from typing import Literal, NamedTuple

from . import control, wire

KEPT_BYTES = 64 * 1024


@dataclasses.dataclass
class MessageSettings(control.Settings):
    """What a server does with the messages that it gets."""

    mode: Literal["echo", "record", "sink", "mirror"] = "echo"


class Record(NamedTuple):
    """What is kept of a received message."""

    size: int
    sha256: str
    start: bytes
    envelope_start: bytes


class Session:
    """A client's conversation with a server.

    Its link is the transport, with `send(*messages)`, `send_datagram(message)` where there are any, and `close()`.
    None of them blocks.
    """

    def __init__(self, server, link):
        self.server = server
        self.link = link

    def start(self):
        """The transport is ready."""

    def is_established(self):
        """Whether what arrives now is the client's own traffic rather than a handshake."""
        return True

    def seal(self, message):
        """A message as it travels."""
        return message

    def unseal(self, envelope):
        """The reverse of `seal`."""
        return envelope

    def send(self, *messages):
        """Sends reliable messages."""
        self.link.send(*map(self.seal, messages))

    def receive(self, envelope, datagram=False):
        """Takes a message from the transport."""
        reply = self.link.send_datagram if datagram else self.link.send
        mode = self.server.settings.mode
        message = envelope if mode == "mirror" else self.unseal(envelope)
        self.server.note(message, envelope)
        if mode == "mirror":
            reply(envelope)
        elif mode == "echo":
            reply(self.seal(message))


class MessageServer(control.StandIn):
    """Records what its clients send, and sends what it is told to the latest of them."""

    COUNTERS = ("connections", "open", "handshakes", "messages", "bytes", "violations")

    def __init__(self, settings, loop):
        super().__init__(settings, loop)
        self.latest_session = None
        self.records = []
        self.digest = hashlib.sha256()
        self.stream_digest = hashlib.sha256()

    @property
    def session(self):
        """The session that commands act on."""
        if self.latest_session is None:
            raise ValueError("no client has connected")
        return self.latest_session

    def make_session(self, link):
        """The kind of session that this server holds."""
        return Session(self, link)

    def open_session(self, link):
        """The session of a new connection, which is to start it once it can send."""
        self.latest_session = self.make_session(link)
        return self.latest_session

    def note(self, message, envelope):
        """Counts a received message, and records it if the mode asks for that."""
        with self.changed:
            self.counters["messages"] += 1
            self.counters["bytes"] += len(message)
            if self.settings.mode not in ("echo", "record"):
                return
            sha256 = hashlib.sha256(message).hexdigest()
            self.records.append(Record(len(message), sha256, message[:KEPT_BYTES], envelope[:KEPT_BYTES]))
            self.digest.update(wire.words(len(message)))
            self.digest.update(message)
            self.stream_digest.update(message)

    def do_send(self, *data):
        """Sends messages."""
        self.session.send(*map(control.parse_data, data))

    def do_send_many(self, count, data):
        """Sends one message many times."""
        envelope = self.session.seal(control.parse_data(data))
        for _ in range(int(count)):
            self.session.link.send(envelope)

    def do_send_clear(self, *data):
        """Sends messages that no session has sealed."""
        self.session.link.send(*map(control.parse_data, data))

    def do_close(self):
        """Ends the connection in good order."""
        self.session.link.close()

    def do_message(self, index):
        """The start of a recorded message."""
        return self.records[int(index)].start

    def do_envelope(self, index):
        """The start of a recorded message as it travelled."""
        return self.records[int(index)].envelope_start

    def do_hash(self, index):
        """The size and hash of a recorded message."""
        record = self.records[int(index)]
        return f"{record.size} {record.sha256}"

    def do_digest(self):
        """One hash of all recorded messages, their sizes and their order."""
        return self.digest.hexdigest()

    def do_stream_digest(self):
        """One hash of all recorded bytes, however they were cut."""
        return self.stream_digest.hexdigest()
