"""Reading HTTP requests, with their bytes kept exactly as they came."""

import re
from typing import NamedTuple

END_OF_HEAD = b"\r\n\r\n"
ABSOLUTE_TARGET = re.compile(r"https?://(?P<authority>[^/]*)(?P<rest>.*)", re.IGNORECASE)


class Request(NamedTuple):
    """A request. It is not judged: a test looks at the bytes."""

    head: bytes
    body: bytes = b""

    @property
    def method(self):
        """The first word."""
        return self._request_line()[0]

    @property
    def target(self):
        """The second word."""
        return self._request_line()[1]

    def header(self, name):
        """The value of the first header of that name; empty without one."""
        found = re.search(rf"\r\n{name}:[ \t]*([^\r]*)", self.head.decode("latin-1"), re.IGNORECASE)
        return found[1] if found else ""

    def _request_line(self):
        method, _, rest = self.head.partition(b"\r\n")[0].decode("latin-1").partition(" ")
        return method, rest.partition(" ")[0]


class RequestReader:
    """Cuts a stream into requests. At the stream's end it raises ConnectionAbortedError."""

    def __init__(self, stream):
        self.stream = stream
        self.unread = bytearray()

    def read_head(self):
        """The next request, without its body."""
        while END_OF_HEAD not in self.unread:
            self._read_more()
        return Request(self._take(self.unread.index(END_OF_HEAD) + len(END_OF_HEAD)))

    def read_request(self):
        """The next request, with the body that its Content-Length announces."""
        request = self.read_head()
        return request._replace(body=self._take(int(request.header("content-length") or 0)))

    def _take(self, size):
        while len(self.unread) < size:
            self._read_more()
        taken = bytes(self.unread[:size])
        del self.unread[:size]
        return taken

    def _read_more(self):
        data = self.stream.read(64 * 1024)
        if not data:
            raise ConnectionAbortedError
        self.unread += data
