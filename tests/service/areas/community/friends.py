"""Who is whose friend, and what friends send to each other."""

import collections
import enum
import struct

from core.accounts import AccountType, type_of
from core.area import Area, Result, command, handles
from core.people import account_of, made_up, named, person, sender_of, sessions_of
from core.records import listed
from kit import commands
from kit.values import u64

REMOVE, MESSAGE, FRIENDS_LIST, ADD, ADDED, INVITE_BY_EMAIL, INVITED = 714, 718, 767, 791, 792, 793, 794
IGNORE, IGNORED, MESSAGE_INCOMING, WHO_PLAYS, THESE_PLAY, HIDE, MESSAGE_ECHO = 855, 856, 5427, 5488, 5489, 5552, 5578
INVITE_TO_GAME = 7005


class Relation(enum.IntEnum):
    """What another user is to a user."""

    NONE = 0
    BLOCKED = 1
    REQUEST_RECEIVED = 2
    FRIEND = 3
    REQUEST_SENT = 4
    IGNORED = 5
    IGNORED_FRIEND = 6


FRIENDLY = (Relation.FRIEND, Relation.IGNORED_FRIEND)
DEAF = (Relation.BLOCKED, Relation.IGNORED, Relation.IGNORED_FRIEND)


class Friends(Area):
    """Every user's friends list: by the id of another user, or of a clan, what that one is to him."""

    def start(self):
        self.lists = collections.defaultdict(dict)
        self.service.personas.circles.append(self.friends_of)

    def friends_of(self, user):
        """A user's friends."""
        entries = self.lists[user].items()
        return [other for other, relation in entries if relation in FRIENDLY and type_of(other) != AccountType.CLAN]

    def relation_to(self, user, other):
        """What `other` is to `user`."""
        return self.lists[user].get(other, Relation.NONE)

    def relate(self, user, other, relation):
        """Changes one entry of a user's list, and tells his sessions."""
        self._enter(user, other, relation)
        for session in sessions_of(self.service, user):
            session.send(FRIENDS_LIST, {1: True, 2: {1: u64(other), 2: relation}})

    def send_list(self, session):
        """Sends a session its whole list, and all that a client needs again after that."""
        entries = self.lists[person(session.account_id)].items()
        session.send(FRIENDS_LIST, {1: False, 2: [{1: u64(other), 2: relation} for other, relation in entries]})
        self.service.friend_groups.send_lists(session)
        self.service.clans.introduce(session)
        self.service.personas.introduce(session)

    @handles(ADD)
    def on_add(self, request):
        user, other = sender_of(request), self._addressee(request.fields)
        result = self._judge_request(user, other)
        name = self.service.personas.name_of(other) if result == Result.OK else None
        request.reply(ADDED, {1: result, 2: u64(other), 3: name})
        if result != Result.OK:
            return
        if self.relation_to(user, other) == Relation.REQUEST_RECEIVED:
            self._befriend(user, other)
        else:
            self.relate(user, other, Relation.REQUEST_SENT)
            self.relate(other, user, Relation.REQUEST_RECEIVED)

    @handles(REMOVE)
    def on_remove(self, request):
        self._part(sender_of(request), person(request.fields.number(1)))

    @handles(HIDE)
    def on_hide(self, request):
        user, other = sender_of(request), person(request.fields.number(1))
        if request.fields.number(2):
            self._part(user, other)
        else:
            self.relate(user, other, self.relation_to(user, other))

    @handles(IGNORE)
    def on_ignore(self, request):
        _, other, is_ignored = request.unpack("<QQ?")
        user, other = sender_of(request), person(other)
        choices = FRIENDLY if self.relation_to(user, other) in FRIENDLY else (Relation.NONE, Relation.IGNORED)
        self._enter(user, other, choices[is_ignored])
        request.reply(IGNORED, struct.pack("<QI", other, Result.OK))

    @handles(INVITE_BY_EMAIL)
    def on_invite_by_email(self, request):
        request.reply(INVITED, struct.pack("<QI", request.unpack("<QI")[0], Result.OK))

    @handles(MESSAGE)
    def on_message(self, request):
        fields, user = request.fields, sender_of(request)
        other = person(fields.number(1))
        entry = {2: fields.signed(2), 3: request.session.is_user and request.session.account.limited, 4: fields.data(3)}
        for session in self._hearers(other, user):
            session.send(MESSAGE_INCOMING, {1: u64(user)} | entry)
        for session in sessions_of(self.service, user):
            if session is not request.session:
                session.send(MESSAGE_ECHO, {1: u64(other)} | entry)

    @handles(INVITE_TO_GAME)
    def on_invite_to_game(self, request):
        user, other = sender_of(request), person(request.fields.number(1))
        for session in self._hearers(other, user):
            session.send(INVITE_TO_GAME, {1: u64(other), 2: u64(user), 3: request.fields.data(3)}, app=request.app)

    @handles(WHO_PLAYS)
    def on_who_plays(self, request):
        (game,) = request.unpack("<Q")
        players = [each for each in self.friends_of(sender_of(request)) if game in self.service.personas.played[each]]
        request.reply(THESE_PLAY, struct.pack(f"<IQI{len(players)}Q", Result.OK, game, len(players), *players))

    def _hearers(self, user, speaker):
        return [] if self.relation_to(user, speaker) in DEAF else sessions_of(self.service, user)

    def _addressee(self, fields):
        if 1 in fields:
            return person(fields.number(1))
        word = fields.text(2).lower()
        return next((each.id for each in self.service.accounts if word in (each.name, each.email.lower())), 0)

    def _judge_request(self, user, other):
        if other == user:
            return Result.INVALID_PARAMETER
        if self.relation_to(user, other) in FRIENDLY:
            return Result.DUPLICATE_NAME
        if self.relation_to(other, user) in DEAF:
            return Result.ACCESS_DENIED
        is_known = account_of(self.service, other) or self.relation_to(user, other)
        return Result.OK if is_known else Result.ACCOUNT_NOT_FOUND

    def _enter(self, user, other, relation):
        self.lists[user][other] = relation
        if relation == Relation.NONE:
            del self.lists[user][other]

    def _befriend(self, first, second):
        personas = self.service.personas
        for user, other in ((first, second), (second, first)):
            self.relate(user, other, Relation.FRIEND)
            personas.show(personas.listeners(user), [other])

    def _part(self, user, other):
        self.relate(user, other, Relation.NONE)
        self.relate(other, user, Relation.IGNORED if self.relation_to(other, user) in DEAF else Relation.NONE)

    @command
    def friends(self, who: str, other: str = ""):
        """Lists a user's friends, or makes two users friends."""
        user = named(self.service, who)
        return self._befriend(user, named(self.service, other)) if other else listed(sorted(self.friends_of(user)))

    @command
    def relation(self, who: str, other: str, relation: int = None):
        """Reads or sets one entry of a user's list."""
        pair = named(self.service, who), named(self.service, other)
        return int(self.relation_to(*pair)) if relation is None else self.relate(*pair, relation)

    @command
    def many_friends(self, who: str, count: int, *, rest):
        """Gives a user made-up friends, and his sessions the whole list."""
        user = named(self.service, who)
        for index in range(count):
            other = made_up(self.service, index)
            self.lists[user][other] = self.lists[other][user] = Relation.FRIEND
            commands.update(self.service.personas.personas[other], rest)
        for session in sessions_of(self.service, user):
            self.send_list(session)

    @command
    def made_up(self, index: int):
        """The id of a made-up user."""
        return made_up(self.service, index)
