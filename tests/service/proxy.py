"""An HTTP proxy: tunnels for CONNECT, and plain requests passed on."""

import contextlib
import dataclasses
import http.client
import socket
import threading

from kit import control
from kit.http import ABSOLUTE_TARGET, RequestReader
from kit.streams import Listener, Stream

BAD_GATEWAY = b"HTTP/1.1 502 Bad Gateway\r\nContent-Length: 0\r\n\r\n"


@dataclasses.dataclass
class Settings(control.Settings):
    """The reply to CONNECT, and where connections lead."""

    status: int = http.client.OK
    headers: bytes = b""
    to: int = 0


def carry(source, destination):
    """Copies one direction of a tunnel, and then its end."""
    with contextlib.suppress(OSError):
        while data := source.read():
            destination.write(data)
    destination.close()


class Connection:
    """One client of the proxy."""

    def __init__(self, proxy, stream):
        self.proxy = proxy
        self.stream = stream
        self.requests = RequestReader(stream)

    def run(self):
        """Refuses requests until one may pass; the rest of the connection then belongs to its server."""
        settings = self.proxy.settings
        request = self._read_request()
        while request.method == "CONNECT" and settings.status != http.client.OK:
            if settings.status:
                self._reply()
            request = self._read_request()

        try:
            upstream = socket.create_connection(("127.0.0.1", settings.to or self._port_named_by(request)))
        except ConnectionRefusedError:
            self.stream.write(BAD_GATEWAY)
            return

        with upstream:
            server = Stream(upstream)
            if request.method == "CONNECT":
                self.proxy.count("tunnels")
                self._reply()
            else:
                server.write(request.head)
            server.write(self.requests.unread)
            self._carry_both_ways(server)

    def _read_request(self):
        request = self.requests.read_head()
        with self.proxy.changed:
            self.proxy.log.append(request.head)
            self.proxy.count("requests")
        return request

    def _reply(self):
        settings = self.proxy.settings
        status_line = f"HTTP/1.1 {settings.status} {http.client.responses.get(settings.status, '')}\r\n"
        self.stream.write(status_line.encode() + settings.headers + b"\r\n")

    def _carry_both_ways(self, server):
        downstream = threading.Thread(target=carry, args=(server, self.stream), daemon=True)
        downstream.start()
        carry(self.stream, server)
        downstream.join()

    @staticmethod
    def _port_named_by(request):
        absolute = ABSOLUTE_TARGET.fullmatch(request.target)
        authority = absolute["authority"] if absolute else request.target
        return int(authority.partition(":")[2] or http.client.HTTP_PORT)


class Proxy(control.StandIn):
    """Keeps the log."""

    SETTINGS = Settings
    COUNTERS = Listener.COUNTERS + ("requests", "tunnels")

    def __init__(self, settings, loop):
        super().__init__(settings, loop)
        self.log = []
        Listener(self, lambda stream, _number: Connection(self, stream))

    def do_request(self, index):
        """The head of a request that the proxy itself read."""
        return self.log[int(index)]


if __name__ == "__main__":
    Proxy.main()
