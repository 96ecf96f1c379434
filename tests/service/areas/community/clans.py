"""Clans: their members and ranks, invitations, counts and events."""

import dataclasses
import enum
import itertools
import struct

from core.accounts import AccountType, make_id
from core.area import Area, Result, command, handles
from core.people import named, person, sender_of, sessions_of
from kit import commands
from kit.values import u64

from .personas import CLAN_RANK, CLAN_TAG, EVERYTHING, NO_AVATAR, OFFLINE, SOURCE, avatar_hash

INVITE, ACKNOWLEDGE, REMOVED_FROM_SOURCE, CLAN_STATE = 744, 745, 808, 822
GET_OFFICERS, OFFICERS, GET_COUNTS, COUNTS = 5531, 5532, 5554, 5555
FIRST_NUMBER = 7001


class Standing(enum.IntEnum):
    """What a clan is to a user, in his friends list."""

    NONE = 0
    INVITED = 2
    MEMBER = 3


class Rank(enum.IntEnum):
    """What a member is in his clan."""

    NONE = 0
    OWNER = 1
    OFFICER = 2
    MEMBER = 3
    MODERATOR = 4


@dataclasses.dataclass
class Clan:
    """A clan. The members of a large one do not hear of each other."""

    id: int
    name: str
    tag: str = ""
    avatar: int = NO_AVATAR
    public: bool = True
    large: bool = False
    ranks: dict = dataclasses.field(default_factory=dict)
    events: list = dataclasses.field(default_factory=list)


class Clans(Area):
    """All clans, by id."""

    def start(self):
        self.clans = {}
        self.event_ids = itertools.count(1)
        self.service.personas.circles.append(self._fellows_of)

    def __getitem__(self, clan_id):
        """The clan of an id; an empty one that is not kept, if there is none."""
        return self.clans.get(clan_id) or Clan(clan_id, f"clan{clan_id & 0xFFFF_FFFF}")

    def rank_of(self, clan_id, user):
        """A user's rank in a clan; None if he is no member."""
        return self[clan_id].ranks.get(person(user))

    def introduce(self, session):
        """Tells a session of its user's clans and of their members."""
        for clan in self._clans_of(person(session.account_id)):
            self._send_state([session], clan)
            self._show_members([session], clan, () if clan.large else clan.ranks)

    @handles(INVITE)
    def on_invite(self, request):
        user, clan_id = request.unpack("<QQ")
        if self.rank_of(clan_id, sender_of(request)) and not self.rank_of(clan_id, user):
            self.service.friends.relate(person(user), clan_id, Standing.INVITED)

    @handles(ACKNOWLEDGE)
    def on_acknowledge(self, request):
        clan_id, is_accepted = request.unpack("<Q?")
        if self.service.friends.relation_to(sender_of(request), clan_id) == Standing.INVITED:
            self._set_rank(self[clan_id], sender_of(request), Rank.MEMBER if is_accepted else Rank.NONE)

    @handles(GET_OFFICERS)
    def on_get_officers(self, request):
        clan = self[request.fields.number(1)]
        officers = [user for user, rank in clan.ranks.items() if rank in (Rank.OWNER, Rank.OFFICER)]
        self._show_members([request.session], clan, officers)
        request.reply(OFFICERS, {1: Result.OK, 2: u64(clan.id), 3: len(officers)})

    @handles(GET_COUNTS)
    def on_get_counts(self, request):
        for clan_id in request.fields.numbers(1):
            if clan_id in self.clans:
                self._send_state([request.session], self.clans[clan_id])
        request.reply(COUNTS, {1: Result.OK})

    def _clans_of(self, user):
        return [clan for clan in self.clans.values() if user in clan.ranks]

    def _fellows_of(self, user):
        return [fellow for clan in self._clans_of(user) if not clan.large for fellow in clan.ranks]

    def _send_state(self, sessions, clan, news=None):
        online = [each for each in map(self.service.personas.personas.__getitem__, clan.ranks) if each.state != OFFLINE]
        chatting = self.service.chat_rooms.count_in_room_of(clan.id)
        counts = {1: len(clan.ranks), 2: len(online), 3: chatting, 4: sum(bool(each.game) for each in online)}
        body = {1: u64(clan.id), 3: clan.public | clan.large << 1, 4: {1: clan.name, 2: avatar_hash(clan.avatar)}}
        for session in sessions:
            session.send(CLAN_STATE, body | {5: counts} | (news or {6: clan.events}))
        self.service.personas.show(sessions, [clan.id] if clan.tag else [], CLAN_TAG)

    def _show_members(self, sessions, clan, users):
        flags = EVERYTHING | SOURCE | CLAN_RANK
        self.service.personas.show(sessions, users, flags, lambda user: {25: u64(clan.id), 50: clan.ranks[user]})

    def _set_rank(self, clan, user, rank):
        was_member = clan.ranks.pop(user, None)
        fellows = [] if clan.large else sessions_of(self.service, *clan.ranks)
        self.service.friends.relate(user, clan.id, Standing.MEMBER if rank else Standing.NONE)
        if rank:
            clan.ranks[user] = rank
            own = sessions_of(self.service, user)
            self._send_state(own, clan)
            self._show_members(own, clan, () if clan.large else clan.ranks)
            self._show_members(fellows, clan, [user])
        elif was_member:
            for session in fellows:
                session.send(REMOVED_FROM_SOURCE, struct.pack("<QQ", clan.id, user))

    def named(self, word):
        """The clan for a word of a command, which is its name or id."""
        for clan in self.clans.values():
            if word in (clan.name, str(clan.id)):
                return clan
        raise ValueError(f"no such clan: {word}")

    @command
    def clan(self, word: str, *, rest):
        """Makes or changes a clan."""
        if not any(word in (clan.name, str(clan.id)) for clan in self.clans.values()):
            clan_id = make_id(self.settings.universe, AccountType.CLAN, FIRST_NUMBER + len(self.clans), instance=0)
            self.clans[clan_id] = Clan(clan_id, word)
        clan = self.named(word)
        commands.update(clan, rest)
        if rest:
            self._send_state(sessions_of(self.service, *clan.ranks), clan)
        return clan.id

    @command
    def clan_rank(self, word: str, who: str, rank: int = None):
        """Reads or sets a user's rank."""
        clan, user = self.named(word), named(self.service, who)
        return int(clan.ranks.get(user, Rank.NONE)) if rank is None else self._set_rank(clan, user, rank)

    @command
    def clan_event(self, word: str, headline: str, *, at: int = 0, game: int = 0, announcement: bool = False):
        """Posts an event or an announcement."""
        clan, event_id = self.named(word), next(self.event_ids)
        event = {1: u64(event_id), 2: at, 3: headline, 4: u64(game)}
        if not announcement:
            clan.events.append(event)
        self._send_state(sessions_of(self.service, *clan.ranks), clan, {7 if announcement else 6: event | {5: True}})
        return event_id
