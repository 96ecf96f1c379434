"""Chat rooms, also those of clans."""

import dataclasses
import enum
import itertools
import struct

from core.accounts import AccountType, make_id
from core.area import Area, Result, command, handles
from core.people import made_up, named, person, sender_of, sessions_of
from core.records import listed
from kit import keyvalues
from kit.values import as_bytes, as_text, u32, u64

from .clans import Rank

ACTION, MESSAGE, INVITE, JOIN, MEMBER_INFO, ENTER, CREATE, CREATED = 597, 799, 800, 801, 802, 807, 809, 810
ACTION_RESULT, ROOM_INFO = 814, 4026

CHAT_ROOM = 2  # a room type
STATE_CHANGE, INFO_UPDATE, MEMBER_LIMIT = 1, 2, 3  # the info types
ENTERED, LEFT, DISCONNECTED, KICKED, BANNED, SPEAKING, SILENT = 1, 2, 4, 8, 16, 0x1000, 0x2000
LOCKED, HIDDEN, MODERATED = 1, 2, 4  # a room's flags
CLOSED = 1
DONE, FAILED, NOT_PERMITTED = 1, 2, 3  # the results of an action

KICK, BAN, UNBAN, START_SPEAKING, END_SPEAKING, CLOSE = 2, 3, 4, 5, 6, 9
FLAG_ACTIONS = {7: (LOCKED, True), 8: (LOCKED, False), 13: (HIDDEN, True), 14: (HIDDEN, False)}
FLAG_ACTIONS |= {15: (MODERATED, True), 16: (MODERATED, False)}

DETAILS = {Rank.OWNER: 0x01, Rank.OFFICER: 0x02, Rank.MEMBER: 0x04, Rank.MODERATOR: 0x10}
ADMINISTRATORS = (Rank.OWNER, Rank.OFFICER, Rank.MODERATOR)
CLAN_INSTANCE = 0x80000
FIRST_NUMBER = 9001
CREATE_BODY = "<IQQIIIIBQQ"
MESSAGE_BODY = "<QQI"


class Entry(enum.IntEnum):
    """The answers to a wish to enter a room or a lobby."""

    SUCCESS = 1
    DOES_NOT_EXIST = 2
    NOT_ALLOWED = 3
    FULL = 4
    BANNED = 6


@dataclasses.dataclass
class Room:
    """A room. It stays when its last member has left."""

    id: int
    name: str
    owner: int = 0
    clan: int = 0
    friend: int = 0
    type: int = CHAT_ROOM
    flags: int = 0
    limit: int = 0
    permissions: tuple = (0x37B, 0xA)  # of an administrator, and of the others
    members: dict = dataclasses.field(default_factory=dict)  # by user, his session; None for one without a client
    speakers: set = dataclasses.field(default_factory=set)
    invited: set = dataclasses.field(default_factory=set)
    banned: set = dataclasses.field(default_factory=set)

    def tell(self, message_id, body, but=None):
        """Sends a message to the members."""
        for user, session in self.members.items():
            if session and user != but:
                session.send(message_id, body)

    def change_of(self, user, flags, maker):
        """The body of the message for a change of a member's state."""
        return struct.pack("<QIQIQ", self.id, STATE_CHANGE, user, flags, maker)


class ChatRooms(Area):
    """All rooms, by id. A clan's room is made when it is first named."""

    def start(self):
        self.rooms = {}
        self.numbers = itertools.count(FIRST_NUMBER)
        self.service.personas.circles.append(self._company_of)

    def count_in_room_of(self, clan_id):
        """How many are in a clan's room."""
        return sum(len(room.members) for room in self.rooms.values() if room.clan == clan_id)

    def disconnect(self, session):
        """Takes a session out of its rooms."""
        user = person(session.account_id)
        for room in self.rooms.values():
            if room.members.get(user) is session:
                self._remove(room, user, DISCONNECTED, user)

    def on_logoff(self, session):
        self.disconnect(session)

    @handles(CREATE)
    def on_create(self, request):
        room_type, _, _, first, second, _, limit, flags, friend, _ = request.unpack(CREATE_BODY)
        name, user = as_text(request.body[struct.calcsize(CREATE_BODY) :]), sender_of(request)
        room = self._create(name, owner=user, friend=friend, type=room_type, flags=flags, limit=limit)
        room.permissions = (first, second)
        request.reply(CREATED, struct.pack("<IQIQ", Result.OK, room.id, room_type, friend))
        self._admit(room, user, request.session)

    @handles(JOIN)
    def on_join(self, request):
        room_id, is_speaking = request.unpack("<Q?")
        room, user = self._find(room_id), sender_of(request)
        entry = self._judge(room, user)
        if entry != Entry.SUCCESS:
            request.reply(ENTER, self._enter_message(room or Room(room_id, ""), entry, []))
            return
        self._admit(room, user, request.session)
        if is_speaking:
            self._set_speaking(room, user, True, user)

    @handles(MESSAGE)
    def on_message(self, request):
        _, room_id, entry_type = request.unpack(MESSAGE_BODY)
        if room := self._room_of(request, room_id):
            self._say(room, sender_of(request), entry_type, request.body[struct.calcsize(MESSAGE_BODY) :])

    @handles(MEMBER_INFO)
    def on_member_info(self, request):
        room_id, info_type, _, flags, _ = request.unpack("<QIQIQ")
        if (room := self._room_of(request, room_id)) and (info_type, flags) == (STATE_CHANGE, LEFT):
            self._remove(room, sender_of(request), LEFT, sender_of(request))

    @handles(INVITE)
    def on_invite(self, request):
        guest = person(request.fields.number(1))
        if room := self._room_of(request, request.fields.number(2)):
            room.invited.add(guest)
            body = {1: u64(guest), 2: u64(room.id), 3: u64(sender_of(request)), 4: CHAT_ROOM, 6: room.name}
            for session in sessions_of(self.service, guest):
                session.send(INVITE, body)

    @handles(ACTION)
    def on_action(self, request):
        room_id, target, action = request.unpack("<QQI")
        room, user = self._room_of(request, room_id), sender_of(request)
        result = self._judge_action(room, user, person(target), action)
        request.reply(ACTION_RESULT, struct.pack("<QQII", room_id, target, action, result))
        if result == DONE:
            self._act(room, user, person(target), action)

    def _judge(self, room, user):
        if not room:
            return Entry.DOES_NOT_EXIST
        if user in room.banned:
            return Entry.BANNED
        is_closed = room.flags & LOCKED or (room.clan and not self.service.clans[room.clan].public)
        if is_closed and not (self._rank(room, user) or user in room.invited):
            return Entry.NOT_ALLOWED
        return Entry.FULL if user not in room.members and 0 < room.limit <= len(room.members) else Entry.SUCCESS

    def _judge_action(self, room, user, target, action):
        if not room or (action in (KICK, START_SPEAKING, END_SPEAKING) and target not in room.members):
            return FAILED
        if action in (START_SPEAKING, END_SPEAKING) and target == user:
            return DONE
        return DONE if self._rank(room, user) in ADMINISTRATORS else NOT_PERMITTED

    def _act(self, room, user, target, action):
        if action in (START_SPEAKING, END_SPEAKING):
            self._set_speaking(room, target, action == START_SPEAKING, user)
        elif action in (KICK, BAN):
            if action == BAN:
                room.banned.add(target)
            self._remove(room, target, KICKED if action == KICK else BANNED, user)
        elif action == UNBAN:
            room.banned.discard(target)
        elif action == CLOSE:
            room.tell(ROOM_INFO, struct.pack("<QII", room.id, STATE_CHANGE, CLOSED))
            del self.rooms[room.id]
        elif action in FLAG_ACTIONS:
            flag, is_set = FLAG_ACTIONS[action]
            room.flags = room.flags | flag if is_set else room.flags & ~flag
            room.tell(ROOM_INFO, struct.pack("<QIIQ", room.id, INFO_UPDATE, room.flags, user))

    def _admit(self, room, user, session):
        personas = self.service.personas
        if user not in room.members:
            personas.show([each for each in room.members.values() if each], [user])
            room.tell(MEMBER_INFO, room.change_of(user, ENTERED, user) + self._record(room, user))
        room.members[user] = session
        room.invited.add(user)  # so that a member of a locked room can come back after a broken line
        if session:
            personas.show([session], [other for other in room.members if other != user])
            session.send(ENTER, self._enter_message(room, Entry.SUCCESS, room.members))
            for speaker in room.speakers - {user}:
                session.send(MEMBER_INFO, room.change_of(speaker, SPEAKING, speaker))

    def _remove(self, room, user, flags, maker):
        if user in room.members:
            room.tell(MEMBER_INFO, room.change_of(user, flags, maker), but=None if flags & (KICKED | BANNED) else user)
            del room.members[user]
            room.speakers.discard(user)
            if flags != DISCONNECTED:
                room.invited.discard(user)

    @staticmethod
    def _set_speaking(room, user, is_speaking, maker):
        room.speakers = room.speakers | {user} if is_speaking else room.speakers - {user}
        # A client takes no change of its own state but a kick or a ban.
        room.tell(MEMBER_INFO, room.change_of(user, SPEAKING if is_speaking else SILENT, maker), but=user)

    @staticmethod
    def _say(room, user, entry_type, text):
        room.tell(MESSAGE, struct.pack(MESSAGE_BODY, user, room.id, entry_type) + text, but=user)

    def _enter_message(self, room, entry, members):
        head = (room.id, room.friend, room.type, room.owner, room.clan, room.flags, entry, len(members))
        records = b"".join(self._record(room, user) for user in members)
        return struct.pack("<QQIQQBII", *head) + as_bytes(room.name) + b"\0" + records + bytes(u32(room.limit))

    def _record(self, room, user):
        rank = self._rank(room, user)
        keys = {"TavokID": u64(user), "Permissions": room.permissions[rank not in ADMINISTRATORS]}
        return keyvalues.binary({"MessageObject": keys | {"Details": DETAILS.get(rank, 0)}})

    def _rank(self, room, user):
        return Rank.OWNER if user == room.owner else self.service.clans.rank_of(room.clan, user)

    def _company_of(self, user):
        return [other for room in self.rooms.values() if user in room.members for other in room.members]

    def _room_of(self, request, room_id):
        """The room, if the sender is in it."""
        room = self.rooms.get(room_id)
        return room if room and sender_of(request) in room.members else None

    def _create(self, name, **properties):
        room_id = make_id(self.settings.universe, AccountType.CHAT, next(self.numbers), instance=0)
        self.rooms[room_id] = Room(room_id, name, **properties)
        return self.rooms[room_id]

    def _id_for(self, clan):
        return make_id(self.settings.universe, AccountType.CHAT, clan.id & 0xFFFF_FFFF, CLAN_INSTANCE)

    def _find(self, room_id):
        for clan in self.service.clans.clans.values():
            if self._id_for(clan) == room_id:
                return self.rooms.setdefault(room_id, Room(room_id, clan.name, clan=clan.id))
        return self.rooms.get(room_id)

    def _existing(self, room_id):
        if not (room := self._find(room_id)):
            raise ValueError(f"no such room: {room_id}")
        return room

    @command
    def room(self, name: str, *, owner: str = "", flags: int = 0, limit: int = 0, lobby: bool = False):
        """Makes an empty room."""
        owner_id = named(self.service, owner) if owner else 0
        return self._create(name, owner=owner_id, flags=flags, limit=limit, type=CHAT_ROOM + lobby).id

    @command
    def clan_room(self, clan: str):
        """The id of a clan's room."""
        return self._id_for(self.service.clans.named(clan))

    @command
    def room_members(self, room_id: int):
        """The members of a room, in the order of their coming."""
        return listed(self._existing(room_id).members)

    @command
    def room_flags(self, room_id: int):
        """The flags of a room."""
        return self._existing(room_id).flags

    @command
    def room_enter(self, room_id: int, who: str):
        """Has a user without a client enter."""
        self._admit(self._existing(room_id), named(self.service, who), None)

    @command
    def room_fill(self, room_id: int, count: int):
        """Puts made-up users into a room, without a word to its members."""
        self._existing(room_id).members.update((made_up(self.service, index), None) for index in range(count))

    @command
    def room_leave(self, room_id: int, who: str, *, flags: int = LEFT):
        """Has a member leave."""
        user = named(self.service, who)
        self._remove(self._existing(room_id), user, flags, user)

    @command
    def room_say(self, room_id: int, who: str, text: bytes, *, kind: int = 1):
        """Has a user write to a room."""
        self._say(self._existing(room_id), named(self.service, who), kind, text)

    @command
    def room_act(self, room_id: int, who: str, action: int, whom: str = "0"):
        """Has a user take an action, whatever his rights."""
        self._act(self._existing(room_id), named(self.service, who), named(self.service, whom), action)

    @command
    def room_limit(self, room_id: int, limit: int):
        """Changes how many members a room takes."""
        room = self._existing(room_id)
        room.limit = limit
        room.tell(ROOM_INFO, struct.pack("<QIQI", room.id, MEMBER_LIMIT, room.owner, limit))
