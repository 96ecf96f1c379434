"""The sources that depots are downloaded from: content servers, CDN edges and local content servers."""

import dataclasses
import hashlib
import re
import secrets
import struct
import time
from typing import Literal

from core.area import Area, Result, command, handles, serves
from core.sockets import address_text
from core.web import Refusal, Response
from kit import commands, keyvalues
from kit.cm import SESSION_KEY_SIZE

CONTENT_SERVER_TYPE = 36
CDN_TOKEN_REQUEST, CDN_TOKEN = 5546, 5547
AUTH_HEADER = re.compile(r"sessionid=(\d+);req-counter=(\d+);hash=([0-9a-fA-F]{40});")
ANY_DEPOT = None


@dataclasses.dataclass
class DownloadSession:
    """A client's session with one content server."""

    site: str
    id: int
    key: bytes
    first_counter: int
    is_anonymous: bool
    used_counters: set = dataclasses.field(default_factory=set)
    depots: set = dataclasses.field(default_factory=set)

    def check(self, request, counter, digest):
        """Refuses a request whose counter or digest is wrong. Requests may overtake each other."""
        if counter <= self.first_counter or counter in self.used_counters:
            raise Refusal(401, f"the used counter {counter}")
        self.used_counters.add(counter)
        if digest != hashlib.sha1(struct.pack("<QQ", self.id, counter) + self.key + request.path.encode()).hexdigest():
            raise Refusal(401, "a wrong digest")


class Content(Area):
    """The server list, and the checks that each type of source makes."""

    @dataclasses.dataclass
    class Settings:
        """Whether the server list puts clients off, and the seconds for which a CDN token holds."""

        deferred: bool = False
        token_life: int = 7 * 24 * 3600

    def start(self):
        self.types = {}  # by site, for the sources in the server list
        self.sessions = {}
        self.cdn_tokens = {}  # by token: the depot and the virtual host that it is for
        self._list_sources(["cs"])
        self.service.logon.servers.append((CONTENT_SERVER_TYPE, self.service.web.main))

    def _list_sources(self, types):
        self.types = {f"source{index + 1}": kind for index, kind in enumerate(types)}
        for site in self.types.keys() - self.service.web.sites.keys():
            self.service.web.add_site(site)

    @serves("GET", r"/serverlist/(\d+)/(\d+)/")
    def server_list(self, _request, cell, most):
        if self.settings.deferred:
            return Response(body=keyvalues.text({"serverlist": {"deferred": 1}}))
        entries = {}
        for index, (site, kind) in enumerate(list(self.types.items())[: int(most)]):
            hosts = {"host": address_text(self.service.web.sites[site].address), "vhost": f"{site}.example"}
            loads = {"load": 0, "weightedload": 0}
            entries[index] = {"type": kind.upper(), "sourceid": index + 1, **hosts, "cell": cell, **loads}
        return Response(body=keyvalues.text({"serverlist": entries}))

    @serves("POST", "/initsession/")
    def init_session(self, request):
        key = self.service.deployment.channel_key.decrypt(request.form.get("sessionkey", b""))
        if len(key) != SESSION_KEY_SIZE:
            raise Refusal(400, f"a session key of {len(key)} bytes")
        is_anonymous = "anonymoususer" in request.form
        session = DownloadSession(request.site, secrets.randbits(64), key, secrets.randbits(40), is_anonymous)
        self.sessions[session.id] = session
        reply = {"sessionid": session.id, "req-counter": session.first_counter}
        return Response(body=keyvalues.text({"response": reply}))

    @serves("POST", "/authdepot/")
    def authorise_depot(self, request):
        session = self._session_of(request)
        if not session.is_anonymous:
            # A client with an account names neither itself nor the depot. The depot's key is all that keeps it out.
            session.depots.add(ANY_DEPOT)
            return self._in_session(session, Response())
        depot = int(request.form.get("depotid", 0))
        if depot not in self.service.products.packages[self.settings.anonymous_package].depots:
            return self._in_session(session, Response(403))
        session.depots.add(depot)
        return self._in_session(session, Response())

    @serves("GET", r"/depot/(\d+)/(chunk/[0-9a-fA-F]{40}|manifest/\d+/5)")
    def download(self, request, depot, name):
        kind = self.types.get(request.site, "lcs")
        if kind == "cdn":
            self._check_token(request, int(depot))
        session = self._session_of(request) if kind == "cs" else None
        if session and session.depots.isdisjoint([int(depot), ANY_DEPOT]):
            raise Refusal(403, "a depot that was not authorised")

        path = self.settings.folder / "depot" / depot / name.lower()
        response = Response(body=path.read_bytes()) if path.exists() else Response(404)
        return self._in_session(session, response) if session else response

    def _session_of(self, request):
        header = AUTH_HEADER.fullmatch(request.header("x-tavok-auth"))
        session = header and self.sessions.get(int(header[1]))
        if not session or session.site != request.site:
            raise Refusal(401, "no session")
        session.check(request, int(header[2]), header[3].lower())
        return session

    @staticmethod
    def _in_session(session, response):
        response.headers["x-tavok-sid"] = session.id
        return response

    def _check_token(self, request, depot):
        # A client that bypasses caches appends a second "?" and the time.
        token = request.query.get("token", b"").partition(b"?")[0].decode("latin-1")
        if self.cdn_tokens.get(token) != (depot, request.header("host")):
            raise Refusal(403, "no token for this depot and host")

    @handles(CDN_TOKEN_REQUEST)
    def on_cdn_token_request(self, request):
        depot, host = request.fields.number(1), request.fields.text(2)
        if depot not in self.service.licences.depots_of(request.session):
            request.reply(CDN_TOKEN, {1: Result.ACCESS_DENIED})
            return
        token = secrets.token_hex(16)
        self.cdn_tokens[token] = (depot, host)
        request.reply(CDN_TOKEN, {1: Result.OK, 2: f"?token={token}", 3: int(time.time()) + self.settings.token_life})

    @command
    def sources(self, *, rest):
        """Sets the server list."""
        self._list_sources([commands.convert(kind, Literal["cs", "cdn", "lcs", "proxy"]) for kind in rest.values()])
