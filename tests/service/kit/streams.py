"""TCP connections, each served by a thread of its own with blocking calls."""

import contextlib
import ctypes
import select
import socket
import struct
import threading
import time

from .wire import Violation

READ_SIZE = 1 << 20
PATIENCE = 5.0  # seconds that a client may leave a piece unread before the next one follows anyway

# The kernel's interface for looking at sockets, from linux/sock_diag.h and linux/inet_diag.h.
NETLINK_SOCK_DIAG = 4
SOCK_DIAG_BY_FAMILY = 20
NLM_F_REQUEST = 1
NETLINK_HEADER = struct.Struct("=IHHII")
ALL_STATES = 0xFFFF_FFFF
NO_COOKIE = b"\xff" * 8
RECEIVE_QUEUE_OFFSET = NETLINK_HEADER.size + 56


def start_thread(function, *arguments):
    """Runs a function beside the others."""
    threading.Thread(target=function, args=arguments, daemon=True).start()


def _unread_bytes(owner, other):
    """What waits in the receive queue of this machine's TCP socket at `owner` that is connected to `other`."""
    request = struct.pack("=BBxxI", socket.AF_INET, socket.IPPROTO_TCP, ALL_STATES)
    request += struct.pack("!HH16s16s4x", owner[1], other[1], socket.inet_aton(owner[0]), socket.inet_aton(other[0]))
    request += NO_COOKIE
    header = NETLINK_HEADER.pack(NETLINK_HEADER.size + len(request), SOCK_DIAG_BY_FAMILY, NLM_F_REQUEST, 0, 0)
    with socket.socket(socket.AF_NETLINK, socket.SOCK_DGRAM, NETLINK_SOCK_DIAG) as kernel:
        kernel.send(header + request)
        reply = kernel.recv(4096)
    if NETLINK_HEADER.unpack_from(reply)[1] != SOCK_DIAG_BY_FAMILY:
        return 0  # The socket is gone.
    return struct.unpack_from("=I", reply, RECEIVE_QUEUE_OFFSET)[0]


class Stream:
    """One end of a TCP connection. One thread may read while another writes."""

    def __init__(self, connected):
        self.socket = connected
        self.socket.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
        self.was_reset = False

    def establish(self):
        """Does what must precede the first read or write: over plain TCP, nothing."""

    def read(self, size=READ_SIZE):
        """The next bytes; none at the end."""
        return self.socket.recv(size)

    def write(self, data):
        """Sends all of the bytes."""
        self.socket.sendall(data)

    def wait_until_read(self):
        """Returns once the peer has taken what was written, so that the next write comes in a read of its own."""
        deadline = time.monotonic() + PATIENCE
        while _unread_bytes(self.socket.getpeername(), self.socket.getsockname()) and time.monotonic() < deadline:
            time.sleep(0.0001)

    def has_peer_left(self):
        """Whether the peer has ended its side, even behind bytes that are still unread."""
        watcher = select.poll()
        watcher.register(self.socket, select.POLLRDHUP)
        return bool(watcher.poll(0))

    def close(self):
        """Ends the sending side in good order."""
        self.cut()

    def cut(self):
        """Ends the sending side with no word from the layers above TCP."""
        with contextlib.suppress(OSError):
            self.socket.shutdown(socket.SHUT_WR)

    def reset(self):
        """Ends the connection with a reset. Threads that wait on it get an error."""
        self.was_reset = True
        # Unlike a close, connecting to no address acts while others use the socket. Python has no spelling for it.
        no_address = struct.pack("=H14x", socket.AF_UNSPEC)
        ctypes.CDLL(None).connect(self.socket.fileno(), no_address, len(no_address))

    def drain(self):
        """Drops whatever comes, until the peer ends the connection."""
        while self.socket.recv(READ_SIZE):
            pass


class Listener:
    """Accepts a stand-in's connections and keeps their counters.

    `make_connection(stream, number)` gives an object whose `run` serves the stream; it is closed when that returns.
    """

    COUNTERS = ("connections", "open", "most-open", "ended")

    def __init__(self, standin, make_connection, make_stream=Stream, window=0):
        self.standin = standin
        self.make_connection = make_connection
        self.make_stream = make_stream
        self.socket = socket.socket()
        if window:
            self.socket.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, window)
        self.socket.bind((standin.settings.host, 0))
        self.socket.listen(socket.SOMAXCONN)
        self.socket.setblocking(False)
        standin.ports.append(self.socket.getsockname()[1])
        standin.loop.add_reader(self.socket, self._accept)

    def _accept(self):
        while True:
            try:
                connected, _ = self.socket.accept()
            except BlockingIOError:
                return
            self._open(self.make_stream(connected))

    def _open(self, stream):
        counters = self.standin.counters
        with self.standin.changed:
            number = counters["connections"]
            counters.update(["connections", "open"])
            counters["most-open"] = max(counters["most-open"], counters["open"])
            start_thread(self._run, stream, self.make_connection(stream, number))

    def _run(self, stream, connection):
        try:
            connection.run()
        except Violation as violation:
            self.standin.report_violation(violation)
        except OSError:
            pass  # A client may leave at any moment.
        finally:
            with self.standin.changed:
                self.standin.count("open", -1)
                self.standin.count("ended")
            stream.socket.close()
