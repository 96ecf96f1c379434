"""Message servers over a TCP stream."""

import contextlib
import dataclasses
import queue
import threading
import time

from . import control, wire
from .messages import MessageServer, MessageSettings
from .streams import READ_SIZE, Listener, Stream


@dataclasses.dataclass
class TcpSettings(MessageSettings):
    """How a server cuts its stream, and how willingly it reads."""

    framed: bool = True
    window: int = 0
    read_size: int = READ_SIZE
    read_pause: float = 0
    reading: bool = True


class TcpLink:
    """A connection with a thread for each direction, so that a client which does not read holds up nobody."""

    def __init__(self, server, stream):
        self.server = server
        self.stream = stream
        self.framed = server.settings.framed
        self.frames = wire.FrameReader()
        self.outbox = queue.SimpleQueue()
        self.session = server.open_session(self)

    def enqueue(self, action, *arguments):
        """Has the writing thread call one of the stream's methods, behind those that wait already."""
        self.outbox.put((action, arguments))

    def send(self, *messages):
        """Sends messages in a single write."""
        pieces = map(wire.frame, messages) if self.framed else messages
        self.enqueue(self.stream.write, b"".join(pieces))

    def close(self):
        """Ends the sending side."""
        self.enqueue(self.stream.close)

    def run(self):
        """Serves the connection until the client has ended its side and has been sent all that is due."""
        self.stream.establish()
        writer = threading.Thread(target=self._write_all, daemon=True)
        writer.start()
        try:
            self.session.start()
            while data := self._read():
                self._receive(data)
        finally:
            self.close()
            self.outbox.put(None)
            writer.join()

    def _read(self):
        settings = self.server.settings
        if settings.read_pause:
            time.sleep(settings.read_pause / 1000)
        self.server.wait_until(lambda: settings.reading or self.stream.was_reset)
        data = self.stream.read(settings.read_size)
        # The stall may have been ordered while this read waited.
        self.server.wait_until(lambda: settings.reading or self.stream.was_reset)
        return data

    def _receive(self, data):
        if self.server.settings.mode == "mirror" and self.session.is_established():
            self.enqueue(self.stream.write, data)
            return
        for message in self.frames.feed(data) if self.framed else [data]:
            self.session.receive(message)

    def _write_all(self):
        with contextlib.suppress(OSError):
            for action, arguments in iter(self.outbox.get, None):
                if not self.stream.was_reset:
                    action(*arguments)


class TcpServer(MessageServer):
    """A message server on a TCP port."""

    COUNTERS = MessageServer.COUNTERS + Listener.COUNTERS

    def listen(self, make_stream=Stream):
        """Opens the port."""
        Listener(self, lambda stream, _number: TcpLink(self, stream), make_stream, self.settings.window)

    def do_write(self, *data):
        """Sends pieces without a frame, each for a read of its own."""
        link = self.session.link
        for piece in map(control.parse_data, data):
            link.enqueue(link.stream.wait_until_read)
            link.enqueue(link.stream.write, piece)

    def do_reset(self):
        """Ends the connection with a reset, at once."""
        self.session.link.stream.reset()
