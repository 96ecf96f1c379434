"""Lobbies: members, data, owner and chat, and the search for them."""

import collections
import dataclasses
import itertools
import operator
import re

from core.accounts import AccountType, make_id
from core.area import Area, Result, command, handles
from core.people import made_up, named, person, sender_of, sessions_of
from core.records import listed, pairs
from kit import keyvalues
from kit.values import Block, Fixed, u64
from kit.wire import Violation

from ..community.chat_rooms import INVITE as CHAT_INVITE
from ..community.chat_rooms import Entry

CREATE, CREATED, JOIN, JOINED, LEAVE, LEFT, GET_LIST, LIST, SET_DATA, DATA_SET, GET_DATA, DATA = range(6601, 6613)
SEND_CHAT, CHAT, SET_OWNER, OWNER_SET, SET_SERVER, SERVER_SET, USER_JOINED, USER_LEFT, INVITE = range(6613, 6622)
SET_LINKED = 6624

PUBLIC, INVISIBLE = 2, 3  # the types that a search finds
TYPE_FLAGS = {0: 3, 1: 1, 2: 0}
NOT_JOINABLE = 8
LOBBY_INSTANCE = 0x60000
LOBBY_ROOM = 3  # the room type of an invitation
FIRST_NUMBER = 30_001

STRING_FILTER, NUMBER_FILTER, SLOTS_FILTER, NEAR_FILTER, COUNT_FILTER = 0, 1, 2, 3, 5
COMPARISONS = {-2: operator.le, -1: operator.lt, 0: operator.eq, 1: operator.gt, 2: operator.ge, 3: operator.ne}


def _number_in(text):
    match = re.match(r"-?\d+", text)
    return int(match[0]) if match else 0


def _tree(keys):
    """Lobby data as they travel; all values are text."""
    return keyvalues.binary({"": Block((name, str(getattr(value, "text", value))) for name, value in Block.of(keys))})


@dataclasses.dataclass
class Member:
    """A member of a lobby."""

    name: str
    data: bytes = b""


@dataclasses.dataclass
class Lobby:
    """A lobby. Its data are kept as they came."""

    id: int
    app: int
    owner: int
    limit: int
    type: int
    flags: int
    data: bytes = b""
    linked: int = 0
    members: dict = dataclasses.field(default_factory=dict)

    @property
    def head(self):
        """The fields that every message about it starts with."""
        return {1: self.app, 2: u64(self.id)}

    def state(self):
        """The body of a lobby data message; but for field 3 also that of a join's reply."""
        members = [{1: u64(user), 2: member.name, 3: member.data} for user, member in self.members.items()]
        fields = {3: len(members), 4: self.limit, 5: self.type, 6: self.flags, 7: u64(self.owner), 8: self.data}
        return self.head | fields | {9: members}

    def value_of(self, key):
        """The text under a key, or None. Data that cannot be read have no keys."""
        try:
            keys = keyvalues.children(self.data)
        except Violation:
            return None
        return next((str(value) for name, value in keys.items() if name.lower() == key.lower()), None)

    def passes(self, condition):
        """Whether a filter of a search lets it through."""
        kind, wanted = condition.number(4), condition.text(2)
        if kind not in (STRING_FILTER, NUMBER_FILTER):
            return kind != SLOTS_FILTER or self.limit - len(self.members) >= _number_in(wanted)
        value, compare = self.value_of(condition.text(1)), COMPARISONS.get(condition.signed(3), operator.eq)
        if kind == STRING_FILTER:
            return compare(value or "", wanted)
        return value is not None and compare(_number_in(value), _number_in(wanted))


class Lobbies(Area):
    """All lobbies, by id."""

    @dataclasses.dataclass
    class Settings:
        """How long a member without a session stays, and whether members other than the owner may change a lobby."""

        lobby_grace: int = 60_000
        lobby_owner_only: bool = True

    def start(self):
        self.lobbies = {}
        self.numbers = itertools.count(FIRST_NUMBER)
        self.timers = {}  # by user without a session, the timer that takes him out of his lobbies
        self.missed = collections.defaultdict(list)  # by such a user, the messages that wait for him

    def on_logoff(self, session):
        user = person(session.account_id)
        if self._lobbies_of(user) and not sessions_of(self.service, user):
            self.timers[user] = self.service.loop.call_later(self.settings.lobby_grace / 1000, self._give_up, user)

    def on_logon(self, session):
        user = person(session.account_id)
        if timer := self.timers.pop(user, None):
            timer.cancel()
            for message_id, body in self.missed.pop(user, ()):
                session.send(message_id, body, app=body[1])

    @handles(CREATE)
    def on_create(self, request):
        fields, user = request.fields, sender_of(request)
        lobby = self._create(fields.number(1), user, fields.signed(2), fields.signed(3), fields.number(4))
        lobby.data = fields.data(7)
        lobby.members[user] = Member(fields.text(8))
        request.reply(CREATED, lobby.head | {3: Result.OK})

    @handles(JOIN)
    def on_join(self, request):
        lobby, user = self._named_in(request), sender_of(request)
        entry = self._judge(lobby, user)
        if entry != Entry.SUCCESS:
            request.reply(JOINED, self._head_of(request) | {3: entry})
            return
        self._admit(lobby, user, request.fields.text(3))
        request.reply(JOINED, lobby.state() | {3: entry})

    @handles(LEAVE)
    def on_leave(self, request):
        if lobby := self._joined(request):
            self._remove(lobby, sender_of(request))
        request.reply(LEFT, self._head_of(request) | {3: Result.OK if lobby else Result.FAILURE})

    @handles(GET_LIST)
    def on_get_list(self, request):
        app, conditions = request.fields.number(1), request.fields.messages(6)
        found = [each for each in self.lobbies.values() if each.app == app and each.type in (PUBLIC, INVISIBLE)]
        found = [each for each in found if self._judge(each, 0) == Entry.SUCCESS and all(map(each.passes, conditions))]
        near = [(each.text(1), _number_in(each.text(2))) for each in conditions if each.number(4) == NEAR_FILTER]
        found.sort(key=lambda lobby: [abs(_number_in(lobby.value_of(key) or "") - aim) for key, aim in near])
        counts = [_number_in(each.text(2)) for each in conditions if each.number(4) == COUNT_FILTER]
        rows = []
        for lobby in found[: min([count for count in counts if count >= 0], default=None)]:
            row = {1: u64(lobby.id), 2: lobby.limit, 3: lobby.type, 4: lobby.flags, 5: lobby.data}
            rows.append(row | {6: len(lobby.members), 7: Fixed("f32", 0), 8: 0})
        request.reply(LIST, {1: app, 3: Result.OK, 4: rows})

    @handles(SET_DATA)
    def on_set_data(self, request):
        fields, lobby, user = request.fields, self._joined(request), sender_of(request)
        member = person(fields.number(3))
        is_allowed = lobby and (member == user if member else self._may_change(lobby, user))
        request.reply(DATA_SET, self._head_of(request) | {3: Result.OK if is_allowed else Result.ACCESS_DENIED})
        if not is_allowed:
            if lobby:
                request.session.send(DATA, lobby.state(), app=lobby.app)  # takes the client's own change back
            return
        if member:
            lobby.members[user].data = fields.data(7)
        else:
            lobby.limit, lobby.type, lobby.flags = fields.signed(4), fields.signed(5), fields.number(6)
            lobby.data = fields.data(7)
        self._tell(lobby, DATA, lobby.state())

    @handles(GET_DATA)
    def on_get_data(self, request):
        lobby = self._named_in(request)
        request.reply(DATA, lobby.state() if lobby else self._head_of(request))

    @handles(SEND_CHAT)
    def on_send_chat(self, request):
        if lobby := self._joined(request):
            self._tell(lobby, CHAT, lobby.head | {3: u64(sender_of(request)), 4: request.fields.data(4)})

    @handles(SET_OWNER)
    def on_set_owner(self, request):
        lobby, heir = self._joined(request), person(request.fields.number(3))
        is_allowed = lobby and lobby.owner == sender_of(request) and heir in lobby.members
        request.reply(OWNER_SET, self._head_of(request) | {3: Result.OK if is_allowed else Result.ACCESS_DENIED})
        if is_allowed:
            lobby.owner = heir
            self._tell(lobby, DATA, lobby.state())

    @handles(SET_SERVER)
    def on_set_server(self, request):
        fields, lobby = request.fields, self._joined(request)
        if lobby and self._may_change(lobby, sender_of(request)):
            server = {3: fields.number(3), 4: fields.number(4), 5: u64(fields.number(5))}
            self._tell(lobby, SERVER_SET, lobby.head | server)

    @handles(SET_LINKED)
    def on_set_linked(self, request):
        if (lobby := self._joined(request)) and lobby.owner == sender_of(request):
            lobby.linked = request.fields.number(3)

    @handles(INVITE)
    def on_invite(self, request):
        guest = person(request.fields.number(3))
        if lobby := self.lobbies.get(request.fields.number(2)):
            body = {1: u64(guest), 2: u64(lobby.id), 3: u64(sender_of(request)), 4: LOBBY_ROOM, 7: u64(lobby.app)}
            for session in sessions_of(self.service, guest):
                session.send(CHAT_INVITE, body)

    @staticmethod
    def _head_of(request):
        return {1: request.fields.number(1), 2: u64(request.fields.number(2))}

    @staticmethod
    def _judge(lobby, user):
        if not lobby:
            return Entry.DOES_NOT_EXIST
        if user in lobby.members:
            return Entry.SUCCESS
        if lobby.flags & NOT_JOINABLE:
            return Entry.NOT_ALLOWED
        return Entry.FULL if 0 < lobby.limit <= len(lobby.members) else Entry.SUCCESS

    def _may_change(self, lobby, user):
        return user == lobby.owner or not self.settings.lobby_owner_only

    def _named_in(self, request):
        lobby = self.lobbies.get(request.fields.number(2))
        return lobby if lobby and lobby.app == request.fields.number(1) else None

    def _joined(self, request):
        """The lobby that a request names, if its sender is a member."""
        lobby = self._named_in(request)
        return lobby if lobby and sender_of(request) in lobby.members else None

    def _lobbies_of(self, user):
        return [lobby for lobby in self.lobbies.values() if user in lobby.members]

    def _create(self, app, owner, limit, lobby_type, flags):
        lobby_id = make_id(self.settings.universe, AccountType.CHAT, next(self.numbers), LOBBY_INSTANCE)
        self.lobbies[lobby_id] = Lobby(lobby_id, app, owner, limit, lobby_type, flags)
        return self.lobbies[lobby_id]

    def _admit(self, lobby, user, name):
        if user not in lobby.members:
            self._tell(lobby, USER_JOINED, lobby.head | {3: u64(user), 4: name})
            lobby.members[user] = Member(name)

    def _remove(self, lobby, user):
        member = lobby.members.pop(user)
        self._tell(lobby, USER_LEFT, lobby.head | {3: u64(user), 4: member.name})
        if not lobby.members:
            del self.lobbies[lobby.id]
        elif lobby.owner == user:
            lobby.owner = next(iter(lobby.members))
            self._tell(lobby, DATA, lobby.state())

    def _give_up(self, user):
        self.timers.pop(user, None)
        self.missed.pop(user, None)
        for lobby in self._lobbies_of(user):
            self._remove(lobby, user)

    def _tell(self, lobby, message_id, body):
        for session in sessions_of(self.service, *lobby.members):
            session.send(message_id, body, app=lobby.app)
        for user in lobby.members.keys() & self.timers.keys():
            self.missed[user].append((message_id, body))

    def _existing(self, lobby_id):
        if lobby_id not in self.lobbies:
            raise ValueError(f"no such lobby: {lobby_id}")
        return self.lobbies[lobby_id]

    @command
    def lobby(self, app: int, owner: str, *, kind: int = PUBLIC, limit: int = 4, data: Block = Block()):
        """Makes a lobby whose only member is its owner."""
        user = named(self.service, owner)
        lobby = self._create(app, user, limit, kind, TYPE_FLAGS.get(kind, 2))
        lobby.data = _tree(data)
        lobby.members[user] = Member(self.service.personas.name_of(user))
        return lobby.id

    @command
    def many_lobbies(self, app: int, count: int, *, data: Block = Block()):
        """Makes public lobbies of made-up users, each with its index under the key "index"."""
        for index in range(count):
            self.lobby(app, str(made_up(self.service, index)), data=Block([*data, ("index", index)]))

    @command
    def lobbies_of(self, app: int):
        """The ids of an app's lobbies."""
        return listed(lobby.id for lobby in self.lobbies.values() if lobby.app == app)

    @command
    def lobby_get(self, lobby_id: int, what: str):
        """A property of a lobby."""
        value = getattr(self._existing(lobby_id), what)
        if what == "data":
            return pairs(keyvalues.children(value))
        return listed(value) if what == "members" else value

    @command
    def lobby_member_data(self, lobby_id: int, who: str):
        """A member's data."""
        return pairs(keyvalues.children(self._existing(lobby_id).members[named(self.service, who)].data))

    @command
    def lobby_set(self, lobby_id: int, *, member: str = "", owner: str = "", data: Block = None, raw: bytes = None):
        """Replaces the data of a lobby or of a member, or the owner, and tells the members."""
        lobby = self._existing(lobby_id)
        holder = lobby.members[named(self.service, member)] if member else lobby
        if data is not None or raw is not None:
            holder.data = _tree(data) if raw is None else raw
        if owner:
            lobby.owner = named(self.service, owner)
        self._tell(lobby, DATA, lobby.state())

    @command
    def lobby_join(self, lobby_id: int, who: str):
        """Has a user without a client join."""
        user = named(self.service, who)
        self._admit(self._existing(lobby_id), user, self.service.personas.name_of(user))

    @command
    def lobby_leave(self, lobby_id: int, who: str):
        """Has a member leave."""
        self._remove(self._existing(lobby_id), named(self.service, who))

    @command
    def lobby_say(self, lobby_id: int, who: str, text: bytes):
        """Has a user write to a lobby."""
        lobby = self._existing(lobby_id)
        self._tell(lobby, CHAT, lobby.head | {3: u64(named(self.service, who)), 4: text})
