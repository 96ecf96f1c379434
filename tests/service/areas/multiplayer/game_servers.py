"""Game servers and content servers at the CM: what they report of themselves, and the verdicts on their users."""

import collections
import dataclasses
import struct
from typing import Literal

from core.accounts import AccountType, type_of
from core.area import Area, Result, command, handles
from core.people import account_of, named, person, sessions_of
from core.records import listed
from kit.protobuf import Fields
from kit.values import u64
from kit.wire import Violation

CONTENT_REQUEST, APPROVE, DENY, KICK, STATUS, CONTENT_APPROVE, CONTENT_DENY = 652, 758, 759, 760, 774, 787, 788
PLAYER_LEFT, PLAYER_JOINED, SERVER_TYPE, PLAYER_LIST = 901, 905, 908, 909
PLAY_STATS_REQUEST, PLAY_STATS, GROUP_STATUS_REQUEST, GROUP_STATUS = 918, 919, 920, 923
REPUTATION_REQUEST, REPUTATION, CLAN_REQUEST, CLAN_RESPONSE, COMPATIBILITY_REQUEST, COMPATIBILITY = range(936, 942)
HEARTBEAT, REMOVE = 4331, 4332

FLAG_SECURE = 0x02
BAD_TOKEN, NOT_LOGGED_ON, NO_LICENCE = 2, 3, 4  # reasons to deny
REPUTATION_SCORE = 100
CONTENT_REQUEST_SIZES = (12, 21)


@dataclasses.dataclass
class GameServer:
    """A game server's session. `heartbeat` is its latest one, for as long as it wants to be listed."""

    heartbeat: Fields | None = None
    players: dict = dataclasses.field(default_factory=dict)  # by id: whether the service has approved
    connects: int = 0
    clan: int = 0


class GameServers(Area):
    """The game servers that are logged on, by session."""

    @dataclasses.dataclass
    class Settings:
        """What happens to a player whom a server reports."""

        players: Literal["check", "approve", "ignore"] = "check"

    def start(self):
        self.servers = collections.defaultdict(GameServer)
        self.dislikes = set()  # pairs of who dislikes and who is disliked
        self.service.gauges["listed-servers"] = lambda: len(self.heartbeats())

    def on_logoff(self, session):
        self.servers.pop(session, None)

    def heartbeats(self):
        """The latest heartbeat of every server that wants to be listed."""
        return [server.heartbeat for server in self.servers.values() if server.heartbeat]

    def _server_of(self, request):
        if request.session.is_user:
            raise Violation(f"message {request.id} from a user")
        return self.servers[request.session]

    @handles(SERVER_TYPE)
    def on_server_type(self, request):
        self._server_of(request)
        request.session.send(STATUS, {1: bool(request.fields.number(2) & FLAG_SECURE)})

    @handles(HEARTBEAT, REMOVE)
    def on_heartbeat(self, request):
        if request.fields.number(1) != request.session.account_id:
            raise Violation(f"message {request.id} with the id of another server")
        self._server_of(request).heartbeat = request.fields if request.id == HEARTBEAT else None

    @handles(PLAYER_JOINED)
    def on_player_joined(self, request):
        self._admit(request, request.fields)

    @handles(PLAYER_LIST)
    def on_player_list(self, request):
        self._server_of(request).players.clear()
        for player in request.fields.messages(1):
            self._admit(request, player)

    @handles(PLAYER_LEFT)
    def on_player_left(self, request):
        self._server_of(request).players.pop(request.fields.number(1), None)

    def _admit(self, request, fields):
        server, player = self._server_of(request), fields.number(1)
        server.players[player] = False
        server.connects += 1
        if self.settings.players == "ignore":
            return
        sessions = sessions_of(self.service, person(player))
        tokens = self.service.tickets.given_tokens
        if self.settings.players == "approve" or any(fields.data(3) in tokens[each.account_id] for each in sessions):
            server.players[player] = True
            request.session.send(APPROVE, {1: u64(player)})
        elif sessions:
            request.session.send(DENY, {1: u64(player), 2: BAD_TOKEN, 3: "Invalid token"})
        else:
            request.session.send(DENY, {1: u64(player), 2: NOT_LOGGED_ON, 3: "Not logged on"})

    @handles(PLAY_STATS_REQUEST)
    def on_play_stats_request(self, request):
        connects = self._server_of(request).connects
        rank = 1 + sum(other.connects > connects for other in self.servers.values())
        request.reply(PLAY_STATS, struct.pack("<4I", Result.OK, rank, connects, 0))

    @handles(REPUTATION_REQUEST)
    def on_reputation_request(self, request):
        account = request.session.account
        is_banned = bool(account and account.banned)
        request.reply(REPUTATION, struct.pack("<IIBIHQI", Result.OK, REPUTATION_SCORE, is_banned, 0, 0, 0, 0))

    @handles(GROUP_STATUS_REQUEST)
    def on_group_status_request(self, request):
        user, clan = request.unpack("<QQ")
        rank = self.service.clans.rank_of(clan, person(user))
        request.session.send(GROUP_STATUS, struct.pack("<QQIi", user, clan, 0, rank or 0))

    @handles(CLAN_REQUEST)
    def on_clan_request(self, request):
        clan = request.fields.number(1)
        is_clan = type_of(clan) == AccountType.CLAN
        if is_clan:
            self._server_of(request).clan = clan
        request.reply(CLAN_RESPONSE, {1: u64(clan), 2: Result.OK if is_clan else Result.INVALID_PARAMETER})

    @handles(COMPATIBILITY_REQUEST)
    def on_compatibility_request(self, request):
        server, candidate = self._server_of(request), person(request.fields.number(1))
        players = set(map(person, server.players))
        critics = {who for who, whom in self.dislikes if whom == candidate}
        disliked = {whom for who, whom in self.dislikes if who == candidate}

        def is_member(user):
            return bool(server.clan) and self.service.clans.rank_of(server.clan, user) is not None

        counts = {4: len(players & critics), 5: len(players & disliked), 6: sum(map(is_member, critics))}
        request.reply(COMPATIBILITY, {1: u64(request.fields.number(1)), 2: Result.OK, 3: is_member(candidate)} | counts)

    @handles(CONTENT_REQUEST)
    def on_content_request(self, request):
        if len(request.body) not in CONTENT_REQUEST_SIZES:
            raise Violation(f"a content request of {len(request.body)} bytes")
        user, content = request.unpack("<QI")
        sessions, licences = sessions_of(self.service, person(user)), self.service.licences
        if any(content in licences.depots_of(each) | licences.apps_of(each) for each in sessions):
            request.session.send(CONTENT_APPROVE, request.body[:12])
        else:
            reason = NO_LICENCE if sessions else NOT_LOGGED_ON
            request.session.send(CONTENT_DENY, request.body[:12] + struct.pack("<I", reason))

    def _chosen(self):
        sessions = [session for session in self.servers if self.service.chosen.covers(session)]
        if not sessions:
            raise ValueError("no such game server has reported")
        return sessions[-1]

    @command
    def server_players(self, which: Literal["all", "approved"] = "all"):
        """The players that a game server has reported."""
        players = self.servers[self._chosen()].players
        accounts = {each: account_of(self.service, person(each)) for each in players if players[each] or which == "all"}
        return listed(account.name if account else player for player, account in accounts.items())

    @command
    def server_kick(self, who: str, reason: int):
        """Tells a game server to remove a player."""
        self._chosen().send(KICK, {1: u64(named(self.service, who)), 2: reason})

    @command
    def dislike(self, who: str, whom: str):
        """Enters a dislike, for the compatibility counts."""
        self.dislikes.add((named(self.service, who), named(self.service, whom)))
