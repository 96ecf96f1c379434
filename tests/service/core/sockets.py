"""TCP on the service's event loop, and the search for addresses that are free."""

import contextlib
import errno
import random
import socket
import struct

from kit.wire import Violation

READ_SIZE = 1 << 18
# Below the ports that the kernel hands out, so that a port stays ours while its listener refuses.
PORTS = range(10_000, 26_000)
ATTEMPTS = 200


def open_somewhere(open_at, choose=lambda: random.choice(PORTS)):
    """Calls `open_at(choose(), keep)` until it finds its addresses free, and returns what it returns.

    `open_at` passes each thing that it opens through `keep`, so that a failed attempt can be closed again.
    """
    for _ in range(ATTEMPTS):
        with contextlib.ExitStack() as opened:
            try:
                result = open_at(choose(), lambda thing: opened.enter_context(contextlib.closing(thing)))
            except OSError as error:
                if error.errno != errno.EADDRINUSE:
                    raise
            else:
                opened.pop_all()
                return result
    raise OSError(errno.EADDRINUSE, "found no free address")


def address_number(host):
    """An IPv4 address as messages carry it."""
    return int.from_bytes(socket.inet_aton(host), "big")


def address_text(address):
    """A pair of host and port as "host:port"."""
    return "{}:{}".format(*address)


class Listener:
    """A TCP port. `on_connection` gets each new `Connection`."""

    def __init__(self, service, address, on_connection):
        self.service = service
        self.on_connection = on_connection
        self.is_listening = False
        self.socket = socket.socket()
        # Without this the port could not listen again while its earlier connections last.
        self.socket.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
        self.socket.setblocking(False)
        self.socket.bind(address)
        self.address = self.socket.getsockname()
        self.listen(True)

    def listen(self, is_wanted):
        """Opens the port, or has it refuse new connections."""
        if is_wanted and not self.is_listening:
            self.socket.listen(socket.SOMAXCONN)
            self.service.loop.add_reader(self.socket, self._accept)
        elif self.is_listening and not is_wanted:
            self.service.loop.remove_reader(self.socket)
            self.socket.shutdown(socket.SHUT_RD)
        self.is_listening = is_wanted

    def close(self):
        """Gives the port up."""
        self.listen(False)
        self.socket.close()

    def _accept(self):
        with contextlib.suppress(BlockingIOError, ConnectionAbortedError):
            while True:
                self.on_connection(Connection(self.service, self.socket.accept()[0]))


class Connection:
    """An accepted connection. Its owner sets `on_data` and `on_end`; a `Violation` from `on_data` resets it."""

    def __init__(self, service, connected):
        self.service = service
        self.socket = connected
        self.socket.setblocking(False)
        self.socket.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
        self.host = connected.getsockname()[0]
        self.on_data = lambda data: None
        self.on_end = lambda: None
        self.unsent = bytearray()
        self.is_closing = False
        service.loop.add_reader(connected, self._read)

    def write(self, data):
        """Sends bytes behind those that wait already. After `close` they are dropped."""
        if not self.is_closing:
            self.unsent += data
            self._flush()

    def close(self):
        """Ends the sending side, once all that was written has gone out."""
        if not self.is_closing:
            self.is_closing = True
            self._flush()

    def reset(self):
        """Ends the connection at once, with a reset."""
        if self.socket.fileno() >= 0:
            self.socket.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))
            self._end()

    def hang(self):
        """Reads nothing more. So the end of the client's side goes unnoticed, and this side stays open."""
        self.service.loop.remove_reader(self.socket)

    def _flush(self):
        try:
            del self.unsent[: self.socket.send(self.unsent)]
            if self.is_closing and not self.unsent:
                self.socket.shutdown(socket.SHUT_WR)
        except BlockingIOError:
            pass
        except OSError:
            self.unsent.clear()  # The client has left. What it sent before is still to be read.
        if self.unsent:
            self.service.loop.add_writer(self.socket, self._flush)
        else:
            self.service.loop.remove_writer(self.socket)

    def _read(self):
        try:
            data = self.socket.recv(READ_SIZE)
        except BlockingIOError:
            return
        except OSError:
            data = b""
        if not data:
            self._end()
            return
        try:
            self.on_data(data)
        except Violation as violation:
            self.service.report_violation(violation)
            self.reset()

    def _end(self):
        self.is_closing = True
        self.service.loop.remove_reader(self.socket)
        self.service.loop.remove_writer(self.socket)
        self.socket.close()
        self.on_end()
