"""A web server that plays scripted bytes."""

import collections
import contextlib
import dataclasses
import re
import time
from typing import NamedTuple

from kit.control import parse_data
from kit.http import ABSOLUTE_TARGET, Request, RequestReader
from kit.streams import Listener, Stream
from kit.tls import TlsServer, TlsSettings

ANY_TARGET = "*"
BIG_TARGET = "/big"
BIG_PERIOD = 251
BIG_WRITE_SIZE = 1 << 20
BIG_PATTERN = memoryview(bytes(range(BIG_PERIOD)) * (BIG_WRITE_SIZE // BIG_PERIOD + 2))
ENDINGS = ("close", "cut", "reset")
LOOK_AT_CLIENT_TIME = 0.01  # seconds


@dataclasses.dataclass
class Settings(TlsSettings):
    """Whether the server speaks HTTPS, and how long it keeps a connection."""

    tls: bool = False
    idle_close: float = 0
    requests_per_connection: int = 0
    big_size: int = 1 << 30


class Step(NamedTuple):
    """One step of a script: "piece" with its bytes, "pause" with its seconds, "wait", or one of ENDINGS."""

    action: str
    argument: bytes | float | None = None


class LogEntry(NamedTuple):
    """A request and the number of the connection that carried it."""

    request: Request
    connection: int


NOT_FOUND = [Step("piece", b"HTTP/1.1 404 Not Found\r\nContent-Length: 0\r\n\r\n")]


def parse_script(words):
    """The steps that a command's words stand for."""
    steps = []
    for word in words:
        action, _, argument = word.partition(":")
        if action == "bytewise":
            steps += [Step("piece", bytes([byte])) for byte in parse_data(argument)]
        elif action == "pause":
            steps.append(Step(action, float(argument) / 1000))
        elif action == "wait" or action in ENDINGS:
            steps.append(Step(action))
        else:
            steps.append(Step("piece", parse_data(word)))
    return steps


class Connection:
    """Answers the requests of one connection, one after the other."""

    def __init__(self, server, stream, number):
        self.server = server
        self.stream = stream
        self.number = number
        self.requests = RequestReader(stream)
        self.answered = 0
        self.ending = False

    def run(self):
        """Serves until either side ends the connection."""
        self.stream.establish()
        try:
            while not self.ending:
                self._serve_request()
        except ConnectionAbortedError:
            self.stream.close()
        # Leaving with unread bytes would turn an orderly close into a reset.
        while self.stream.read():
            pass

    def close_if_idle(self, answered=None):
        """Closes the connection if it waits for a request: any, or the one after that many answers."""
        with self.server.changed:
            if self in self.server.idle and answered in (None, self.answered):
                self.server.idle.remove(self)
                self.ending = True
                self.stream.close()

    def _serve_request(self):
        with self._idling():
            request = self.requests.read_request()
        if self.ending:
            return

        if 0 < self.server.settings.requests_per_connection <= self.answered:
            self.server.count("refused")
            self._end("close")
        elif request.target == BIG_TARGET and BIG_TARGET not in self.server.routes:
            self.server.count("requests")
            self._send_big(request)
        else:
            self._play(self.server.take_request(request, self.number))
        self.answered += 1

    @contextlib.contextmanager
    def _idling(self):
        server = self.server
        with server.changed:
            server.idle.add(self)
        if server.settings.idle_close:
            seconds = server.settings.idle_close / 1000
            server.loop.call_soon_threadsafe(server.loop.call_later, seconds, self.close_if_idle, self.answered)
        try:
            yield
        finally:
            with server.changed:
                server.idle.discard(self)

    def _play(self, script):
        has_written = False
        for action, argument in script:
            if has_written and action in ("piece", "reset"):
                self.stream.wait_until_read()
            if action == "piece":
                self.stream.write(argument)
                has_written = True
            elif action == "pause":
                time.sleep(argument)
            elif action == "wait":
                self.server.wait_for_release(self.stream)
            else:
                self._end(action)

    def _end(self, how):
        self.ending = True
        getattr(self.stream, how)()

    def _send_big(self, request):
        size = self.server.settings.big_size
        first, end = 0, size
        head = "HTTP/1.1 200 OK\r\n"
        if wanted := re.fullmatch(r"bytes=(\d+)-(\d*)", request.header("range")):
            first = int(wanted[1])
            end = min(int(wanted[2] or size) + 1, size)
            head = f"HTTP/1.1 206 Partial Content\r\nContent-Range: bytes {first}-{end - 1}/{size}\r\n"
            if first >= end:
                end = first
                head = f"HTTP/1.1 416 Range Not Satisfiable\r\nContent-Range: bytes */{size}\r\n"

        self.stream.write(f"{head}Content-Length: {end - first}\r\n\r\n".encode())
        if request.method == "HEAD":
            return
        for offset in range(first, end, BIG_WRITE_SIZE):
            start = offset % BIG_PERIOD
            self.stream.write(BIG_PATTERN[start : start + min(BIG_WRITE_SIZE, end - offset)])


class HttpServer(TlsServer):
    """Keeps the scripts and the log."""

    SETTINGS = Settings
    COUNTERS = TlsServer.COUNTERS + Listener.COUNTERS + ("requests", "refused")

    def __init__(self, settings, loop):
        super().__init__(settings, loop)
        self.routes = {}
        self.single_scripts = collections.defaultdict(collections.deque)
        self.log = []
        self.idle = set()
        self.releases = 0
        if settings.tls:
            self.prepare_tls()
        make_stream = self.make_tls_stream if settings.tls else Stream
        Listener(self, lambda stream, number: Connection(self, stream, number), make_stream)

    def take_request(self, request, connection):
        """Logs a request and returns the script that answers it."""
        absolute = ABSOLUTE_TARGET.fullmatch(request.target)
        target = absolute["rest"] if absolute else request.target
        with self.changed:
            self.log.append(LogEntry(request, connection))
            self.count("requests")
            for name in (target, target.partition("?")[0], ANY_TARGET):
                if self.single_scripts.get(name):
                    return self.single_scripts[name].popleft()
                if name in self.routes:
                    return self.routes[name]
        return NOT_FOUND

    def wait_for_release(self, stream):
        """Holds a script until the test lets it go on. One whose client has left takes no release from another."""
        with self.changed:
            while not stream.has_peer_left():
                if self.releases:
                    self.releases -= 1
                    return
                self.changed.wait(LOOK_AT_CLIENT_TIME)
        raise ConnectionAbortedError

    def do_route(self, target, *steps):
        """Sets the script of a target."""
        self.routes[target] = parse_script(steps)

    def do_once(self, target, *steps):
        """Adds a script for one request."""
        self.single_scripts[target].append(parse_script(steps))

    def do_release(self, count="1"):
        """Lets waiting scripts go on."""
        self.releases += int(count)

    def do_close_idle(self):
        """Closes the connections that are between requests."""
        for connection in list(self.idle):
            connection.close_if_idle()

    def do_request(self, index):
        """The bytes of a logged request."""
        request = self.log[int(index)].request
        return request.head + request.body

    def do_target(self, index):
        """The target of a logged request, and its connection."""
        entry = self.log[int(index)]
        return f"{entry.request.target} {entry.connection}"

    def do_forget(self):
        """Starts anew, but for the settings and the connections that are open."""
        self.routes.clear()
        self.single_scripts.clear()
        self.log.clear()
        self.releases = 0
        self.counters = collections.Counter(open=self.counters["open"])


if __name__ == "__main__":
    HttpServer.main()
