"""Servers beside the CM, which a client finds in the server list and logs on to with its session token."""

from typing import Literal

from .message import Message
from .sessions import Session, State
from .sockets import Listener, open_somewhere
from .transports import TcpLink

Availability = Literal["open", "refuse", "swallow", "unlisted"]


class SideSession(Session):
    """A connection to a side server. Records and scripts treat it like a session of the CM."""

    def __init__(self, service, link, server):
        self.server = server
        super().__init__(service, link)

    def log_on_with(self, token, claimed_id):
        """Takes the identity of the CM session that was given this token. Returns whether there is one."""
        owner = self.service.logon.token_owners.get(token)
        if not owner or owner.account_id != claimed_id:
            return False
        self.go_online(0, owner.account_id, owner.account)
        return True


class PlainSideSession(SideSession):
    """A connection without handshake and encryption."""

    def greet(self):
        """The client speaks first."""

    def send_packet(self, packet):
        if self.state != State.CLOSED:
            self.service.records.trace_packet("to", self, packet)
            self.link.send(packet)

    def receive(self, envelope, is_reliable=True):
        message = Message(self, envelope)
        self.service.records.add(message)
        self.service.scripts.dispatch(message)


class SideServer:
    """A TCP port in the server list. The setting of the server's name holds its `Availability`."""

    def __init__(self, service, name, server_type, session_class=SideSession):
        self.service = service
        self.name = name
        self.session_class = session_class
        self.sessions = service.sessions.at_side_servers[name] = []
        self.swallowed = []
        self.listener = open_somewhere(lambda port, _: Listener(service, ("127.0.0.1", port), self._on_connection))
        self.entry = (server_type, self.listener.address)
        service.gauges[f"{name}-connections"] = lambda: len(self.sessions)
        service.gauges[f"{name}-open"] = lambda: sum(each.state != State.CLOSED for each in self.sessions)
        self.follow_settings()

    @property
    def availability(self):
        """The value of the server's setting."""
        return getattr(self.service.settings, self.name)

    def follow_settings(self):
        """Opens or closes the port, and enters it in the server list or takes it out."""
        self.listener.listen(self.availability != "refuse")
        servers = self.service.logon.servers
        if self.availability == "unlisted" and self.entry in servers:
            servers.remove(self.entry)
        elif self.availability != "unlisted" and self.entry not in servers:
            servers.append(self.entry)
        if self.availability == "open":
            for connection in self.swallowed:
                self._on_connection(connection)
            self.swallowed.clear()

    def open(self, link):
        """The session of a new connection."""
        self.sessions.append(self.session_class(self.service, link, self.name))
        return self.sessions[-1]

    def _on_connection(self, connection):
        if self.availability == "swallow":
            self.swallowed.append(connection)
        elif not connection.is_closing:
            TcpLink(connection, self)
