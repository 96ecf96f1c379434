"""Content servers that answer a client's search for its best cell."""

import random

from core.area import Area, command, serves
from core.sockets import open_somewhere
from core.web import Response
from kit import keyvalues, wire
from kit.datagrams import Endpoint

from .content import CONTENT_SERVER_TYPE

PROBE_PORT = 27019
PROBE, PROBE_REPLY = 6201, 6202


def _random_loopback_host():
    return "127.{}.{}.{}".format(*(random.randrange(1, 255) for _ in range(3)))


class CellServer:
    """A server on a loopback address of its own, because clients probe a fixed port."""

    def __init__(self, service, cell, answers_udp, delay):
        self.service = service
        self.cell = cell
        self.answers_udp = answers_udp
        self.delay = delay
        self.endpoint = None

    def open(self, site, host, keep):
        """Takes the port on this host for UDP and HTTP."""
        self.endpoint = keep(Endpoint(self.service.loop, host, self._on_probe, PROBE_PORT))
        keep(self.service.web.add_site(site, (host, PROBE_PORT)))
        return host

    def _on_probe(self, data, sender):
        self.service.count("probes")
        if data != wire.words(PROBE):
            self.service.report_violation(f"{data.hex()} in place of a probe")
        elif self.answers_udp:
            reply = wire.words(PROBE_REPLY, self.cell)
            self.service.loop.call_later(self.delay / 1000, self.endpoint.send, reply, sender)


class Cells(Area):
    """The cell servers, by the names of their sites."""

    def start(self):
        self.servers = {}

    @serves("GET", "/server-status")
    def server_status(self, request):
        server = self.servers.get(request.site)
        if not server:
            return Response(404)
        body = keyvalues.text({"status": {"cell": server.cell}})
        return Response(200, body, {"x-tavok-nonce": request.header("x-tavok-nonce")}, server.delay)

    @command
    def cell_server(self, cell: int, *, udp: bool = True, delay: float = 0):
        """Starts a content server of a cell."""
        site = f"cell{len(self.servers) + 1}"
        server = self.servers[site] = CellServer(self.service, cell, udp, delay)
        host = open_somewhere(lambda host, keep: server.open(site, host, keep), _random_loopback_host)
        self.service.logon.servers.append((CONTENT_SERVER_TYPE, (host, PROBE_PORT)))
        return host
