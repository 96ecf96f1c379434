"""UDP sockets on a stand-in's event loop."""

import contextlib
import socket

LARGEST_DATAGRAM = 65_535
BUFFER_SIZE = 4 << 20
READS_PER_TURN = 64  # so that a flood starves neither timers nor commands


class Endpoint:
    """A UDP socket on a free port, unless one is given. Each datagram goes to `on_datagram(data, sender)`."""

    def __init__(self, loop, host, on_datagram, port=0):
        self.loop = loop
        self.on_datagram = on_datagram
        self.socket = socket.socket(type=socket.SOCK_DGRAM)
        self.socket.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, BUFFER_SIZE)
        self.socket.bind((host, port))
        self.port = self.socket.getsockname()[1]
        loop.add_reader(self.socket, self._receive)

    def send(self, data, address):
        """Sends one datagram."""
        self.socket.sendto(data, address)

    def close(self):
        """Gives the port up."""
        self.loop.remove_reader(self.socket)
        self.socket.close()

    def _receive(self):
        with contextlib.suppress(BlockingIOError):
            for _ in range(READS_PER_TURN):
                self.on_datagram(*self.socket.recvfrom(LARGEST_DATAGRAM, socket.MSG_DONTWAIT))
