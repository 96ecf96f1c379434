"""The HTTP side: sites, the paths that areas serve, the record of requests, and a test's rules."""

import collections
import dataclasses
import fnmatch
import http
import urllib.parse

from kit import commands
from kit.http import END_OF_HEAD, Request
from kit.values import as_bytes
from kit.wire import Violation

from .area import Area, command
from .records import answer_for, listed
from .sockets import Listener, address_text
from .tls import HANDSHAKE_RECORD, TlsConnection


@dataclasses.dataclass
class Response:
    """What an area answers, and how it travels."""

    status: int = 200
    body: bytes = b""
    headers: dict = dataclasses.field(default_factory=dict)
    delay: float = 0  # milliseconds
    close_after: int | None = None  # bytes

    def __bytes__(self):
        reasons = {status.value: status.phrase for status in http.HTTPStatus}
        headers = {"content-length": len(self.body), "cache-control": "no-store"} | self.headers
        lines = [f"HTTP/1.1 {self.status} {reasons.get(self.status, 'Unknown')}"]
        lines += [f"{name}: {value}" for name, value in headers.items() if value != ""]
        return as_bytes("\r\n".join(lines)) + END_OF_HEAD + self.body


class Refusal(Violation):
    """A request that a sound client never sends, and the status that it gets."""

    def __init__(self, status, what):
        super().__init__(what)
        self.status = status


class WebRequest:
    """A request. `query` and `form` map names to bytes."""

    def __init__(self, site, scheme, request):
        self.site = site
        self.scheme = scheme
        self.method = request.method
        self.target = request.target
        self.body = request.body
        self.header = request.header
        self.path, _, query = self.target.partition("?")
        self.query = self._parameters(query)
        self.form = self._parameters(self.body.decode("latin-1"))
        self.status = 0

    @staticmethod
    def _parameters(text):
        pairs = urllib.parse.parse_qsl(text, keep_blank_values=True, encoding="latin-1")
        return {name: value.encode("latin-1") for name, value in pairs}


@dataclasses.dataclass
class Rule:
    """What a test wants for the requests that match a pattern."""

    pattern: str
    site: str = ""
    after: int = 0
    times: int = -1
    status: int = 0
    body: bytes = None
    header: str = ""
    flip: int = None
    cut: int = 0
    delay: float = 0
    hold: bool = False
    close: int = None

    def takes(self, request):
        """Whether the rule applies to this request, which it counts."""
        if not matches(request, self.pattern, self.site) or self.times == 0:
            return False
        if self.after:
            self.after -= 1
            return False
        self.times -= 1
        return True

    def own_response(self):
        """The response that takes the place of the area's, or None."""
        return Response(self.status or 200, self.body or b"") if self.status or self.body is not None else None

    def spoil(self, response):
        """Applies the rule's changes to a response."""
        body = bytearray(response.body[: len(response.body) - self.cut])
        if self.flip is not None and body:
            body[self.flip % len(body)] ^= 0xFF
        response.body = bytes(body)
        if self.header:
            name, _, value = self.header.partition(":")
            response.headers[name.lower()] = value.strip()
        response.delay += self.delay
        response.close_after = self.close


def matches(request, pattern, site):
    """Whether a request is for such a path, on this site or, without one, on any."""
    return site in ("", request.site) and fnmatch.fnmatchcase(request.path, pattern)


class WebConnection:
    """Reads a connection's requests, and sends the responses in the order of the requests."""

    def __init__(self, web, site, connection):
        self.web = web
        self.site = site
        self.connection = connection
        self.unread = b""
        self.unanswered = collections.deque()
        self.ready = {}
        self.scheme = "http"
        connection.on_data = self._on_first_data

    def respond(self, request, response):
        """Sends a response, once the requests before its own have theirs."""
        self.ready[request] = response
        while self.unanswered and self.unanswered[0] in self.ready:
            response = self.ready.pop(self.unanswered.popleft())
            self.connection.write(bytes(response)[: response.close_after])
            if response.close_after is not None:
                self.connection.close()

    def _on_first_data(self, data):
        if data.startswith(HANDSHAKE_RECORD):
            self.scheme = "https"
            self.connection = TlsConnection(self.connection, self._on_data)
            self.connection.receive(data)
        else:
            self.connection.on_data = self._on_data
            self._on_data(data)

    def _on_data(self, data):
        self.unread += data
        while END_OF_HEAD in self.unread:
            head, _, rest = self.unread.partition(END_OF_HEAD)
            size = int(Request(head).header("content-length") or 0)
            if len(rest) < size:
                return
            self.unread = rest[size:]
            request = WebRequest(self.site, self.scheme, Request(head, rest[:size]))
            self.unanswered.append(request)
            self.web.serve(request, self.respond)


class Web(Area):
    """All HTTP listeners. Every site serves every path; an area tells them apart by `request.site`."""

    def start(self):
        self.sites = {}
        self.requests = []
        self.rules = []
        self.held = []
        self.main = self.add_site("main").address

    def add_site(self, name, address=("127.0.0.1", 0)):
        """Opens a site and returns its listener."""
        self.sites[name] = Listener(self.service, address, lambda connection: WebConnection(self, name, connection))
        return self.sites[name]

    def serve(self, request, respond):
        """Records a request and has it answered, now or later."""
        self.requests.append(request)
        rule = next((rule for rule in reversed(self.rules) if rule.takes(request)), Rule("*"))
        response = rule.own_response() or self._ask_areas(request)
        rule.spoil(response)
        request.status = response.status
        self.service.records.trace(f"{request.site}: {request.method} {request.target} gets {response.status}")

        if rule.hold:
            self.held.append(lambda: respond(request, response))
        elif response.delay:
            self.service.loop.call_later(response.delay / 1000, respond, request, response)
        else:
            respond(request, response)

    def _ask_areas(self, request):
        for handler in self.service.routes:
            method, path = handler.route
            if method == request.method and (match := path.fullmatch(request.path)):
                try:
                    return handler(request, *match.groups())
                except Violation as violation:
                    self.service.report_violation(f"{request.method} {request.target} with {violation}")
                    return Response(violation.status if isinstance(violation, Refusal) else 400)
        return Response(404)

    def _recorded(self, pattern, site=""):
        return [request for request in self.requests if matches(request, pattern, site)]

    @command
    def http(self, pattern: str, *, rest):
        """Adds a rule."""
        rule = Rule(pattern)
        commands.update(rule, rest)
        self.rules.append(rule)

    @command
    def http_clear(self):
        """Removes all rules."""
        self.rules.clear()
        self.http_release()

    @command
    def http_release(self):
        """Sends the responses that are held."""
        while self.held:
            self.held.pop(0)()

    @command
    def http_count(self, pattern: str, *, site: str = ""):
        """How many requests have come."""
        return len(self._recorded(pattern, site))

    @command
    def http_paths(self, pattern: str, *, site: str = ""):
        """The paths of the requests."""
        return listed(request.path for request in self._recorded(pattern, site))

    @command
    def http_field(self, pattern: str, index: int, what: str):
        """A part of a request."""
        request = self._recorded(pattern)[index]
        part, _, name = what.partition(".")
        if part == "header":
            return request.header(name) or "absent"
        value = getattr(request, part)
        return answer_for(value.get(name) if name else value)

    @command
    def address(self, site: str):
        """Where a site listens."""
        return address_text(self.sites[site].address)
