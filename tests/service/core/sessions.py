"""Sessions, the choice among them by a command's prefix, and the commands that act on them."""

import dataclasses
import enum
import gzip
import itertools
from typing import Literal

from kit import cm, protobuf, wire
from kit.values import Block

from .accounts import AccountType, type_of
from .area import Area, command
from .message import ROUTING_APP, Header, Message

MULTI = 1
LOGONS = (5514, 5559)
ACCOUNT_NAME = 50  # a field of the logon


class State(enum.StrEnum):
    """How far a session has come."""

    CONNECTED = "connected"
    ONLINE = "online"
    OFFLINE = "offline"
    CLOSED = "closed"


class Session:
    """One connection to a CM server, from the handshake on.

    `name` and `account_id` are what the client claims in its latest logon. `account` is set once a logon has proved
    it, and stays None for those who log on without one.
    """

    server = ""  # the name of a side server; empty at the CM

    def __init__(self, service, link):
        self.service = service
        self.link = link
        self.state = State.CONNECTED
        self.key = b""
        self.id = 0
        self.name = ""
        self.account_id = 0
        self.account = None
        self.greet()

    def greet(self):
        """Begins the handshake."""
        self.link.send(wire.struct_message(cm.ENCRYPT_REQUEST, cm.PROTOCOL_VERSION, self.service.settings.universe))

    @property
    def is_online(self):
        """Whether it is logged on."""
        return self.state == State.ONLINE

    @property
    def is_user(self):
        """Whether it belongs to a person's account."""
        return bool(self.account) and self.account.type == AccountType.USER

    def header(self, **job_ids):
        """The header of a message to this session."""
        return Header(self.account_id, self.id, **job_ids)

    def send(self, message_id, body, app=None, **job_ids):
        """Sends an area's message, unless it is muted: a protobuf message for a dict, a struct message for bytes.

        With `app` the protobuf header routes the message to that app.
        """
        scripts = self.service.scripts
        if message_id in scripts.muted:
            return
        if isinstance(body, bytes):
            self.send_packet(self.header(**job_ids).struct_packet(message_id, body))
            return
        fields = Block.of(body).replaced(scripts.amendments.get(message_id, ()))
        routing = Block.of({ROUTING_APP: app})
        self.send_packet(self.header(**job_ids).protobuf_packet(message_id, protobuf.encode(fields), routing))

    def send_packet(self, packet):
        """Sends a whole message. After the end of the connection it is dropped."""
        if not self.key:
            raise ValueError("the client has not finished the handshake")
        if self.state != State.CLOSED:
            self.service.records.trace_packet("to", self, packet)
            self.link.send(wire.seal(self.key, packet))

    def go_online(self, session_id, account_id, account):
        """Takes the identity that a logon has proved."""
        self.id = session_id
        self.account_id = account_id
        self.account = account
        self.name = account.name if account else self.name
        self.state = State.ONLINE

    def go_offline(self, state=State.OFFLINE):
        """Ends the logon, if there is one."""
        was_online = self.is_online
        if self.state != State.CLOSED:
            self.state = state
        if was_online and not self.server:
            self.service.tell_areas("on_logoff", self)

    def end(self):
        """The connection is over."""
        self.go_offline(State.CLOSED)

    def receive(self, envelope, is_reliable=True):
        """Takes a message from the link."""
        if not self.key:
            self.key = cm.session_key_in(envelope, self.service.deployment.channel_key)
            self.link.send(wire.struct_message(cm.ENCRYPT_RESULT, cm.RESULT_OK))
            return

        message = Message(self, wire.unseal(self.key, envelope), is_reliable)
        if message.id in LOGONS:
            self._note_claim(message)
        elif self.is_online and message.header.session not in (0, self.id):
            self.service.report_violation(f"message {message.id} with the id of another session")
        self.service.records.add(message)
        self.service.scripts.dispatch(message)

    def _note_claim(self, logon):
        self.go_offline(State.CONNECTED)
        self.account_id = logon.header.account
        names = {AccountType.USER: logon.fields.text(ACCOUNT_NAME).lower(), AccountType.ANONYMOUS_USER: "anonymous"}
        self.name = names.get(type_of(self.account_id), "server")


@dataclasses.dataclass(frozen=True)
class Choice:
    """The sessions that a command is about. In a script it is the session of `request`."""

    sessions: list
    word: str = ""  # the prefix without its "@"
    request: Message | None = None

    def covers(self, session):
        """Whether a session is among them."""
        if self.request:
            return session is self.request.session
        if self.word.lstrip("-").isdigit():
            return session in self.sessions[int(self.word) :][:1]
        kind = "server" if session.account and not session.is_user else ""
        return self.word in ("", "all", session.name, kind, session.server)

    def latest(self):
        """The latest of them, open or not."""
        for session in reversed(self.sessions):
            if self.covers(session):
                return session
        raise ValueError("there is no such session")

    def to_act_on(self):
        """The latest one that is open; all open ones for "@all"."""
        if self.request:
            return [self.request.session]
        candidates = [session for session in self.sessions if session.state != State.CLOSED and self.covers(session)]
        if self.word == "all":
            return candidates
        if not candidates:
            raise ValueError("no such session is open")
        return candidates[-1:]


class Sessions(Area):
    """Every session that there has been."""

    def start(self):
        self.all = []
        self.at_side_servers = {}  # by the server's name; these sessions are not in `all`
        self.service.gauges |= {
            "connections": lambda: len(self.all),
            "tcp-connections": lambda: sum(session.link.transport == "tcp" for session in self.all),
            "udp-connections": lambda: sum(session.link.transport == "udp" for session in self.all),
            "open": lambda: sum(session.state != State.CLOSED for session in self.all),
            "online": lambda: len(self.online()),
        }

    def open(self, link):
        """The session of a new connection."""
        self.all.append(Session(self.service, link))
        return self.all[-1]

    def choice_for(self, word):
        """The sessions that a prefix names."""
        return Choice(self.at_side_servers.get(word, self.all), word)

    def online(self, account=None):
        """The sessions that are logged on; with an account, those of that account."""
        return [session for session in self.all if session.is_online and account in (None, session.account)]

    @command
    def send(self, *, rest):
        """Sends a message."""
        for session in self.service.chosen.to_act_on():
            session.send_packet(session.header().written_packet(rest))

    @command
    def batch(self, *, rest):
        """Sends messages inside one multi-message."""
        messages = rest.values()
        is_packed = messages[:1] == ["gzip"]
        for session in self.service.chosen.to_act_on():
            parts = []
            for message, repeats in itertools.groupby(messages[is_packed:]):
                packet = session.header().written_packet(message)
                parts.append((wire.words(len(packet)) + packet) * len(list(repeats)))
            body = b"".join(parts)
            session.send(MULTI, {1: len(body), 2: gzip.compress(body)} if is_packed else {2: body})

    @command
    def drop(self):
        """Ends a connection in good order."""
        for session in self.service.chosen.to_act_on():
            session.link.close()
            session.end()

    @command
    def reset(self):
        """Ends a connection abruptly."""
        for session in self.service.chosen.to_act_on():
            session.link.reset()

    @command
    def hang(self):
        """Leaves a connection open, without ever answering again."""
        for session in self.service.chosen.to_act_on():
            session.link.hang()

    @command
    def session(self, what: Literal["transport", "host", "state", "id", "account-id", "name"]):
        """A property of the latest session."""
        session = self.service.chosen.latest()
        return getattr(session.link if what in ("transport", "host") else session, what.replace("-", "_"))
