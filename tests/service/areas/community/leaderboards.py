"""Leaderboards with their entries."""

import dataclasses

from core.area import Area, Result, command, handles
from core.people import made_up, named, person, sender_of
from core.records import listed
from kit.values import u64

SET_SCORE, SCORE_SET, FIND, FOUND, GET_ENTRIES, ENTRIES = range(5414, 5420)
SET_UGC, UGC_SET = 5529, 5530

ASCENDING, DESCENDING = 1, 2
GLOBAL, AROUND_USER, FRIENDS, LISTED_USERS = range(4)
FORCE_UPDATE = 2
NO_UGC = -1


@dataclasses.dataclass
class Entry:
    """A user's place on a leaderboard."""

    score: int
    details: bytes = b""
    ugc: int = NO_UGC


@dataclasses.dataclass
class Leaderboard:
    """The entries are kept by user, in the order in which their scores came."""

    id: int
    app: int
    name: str
    sort: int
    display: int
    entries: dict = dataclasses.field(default_factory=dict)

    def sort_key(self, score):
        """Lower for a better score."""
        return score if self.sort == ASCENDING else -score

    def ranks(self):
        """Every user's rank, from 1 on and in that order. Of equal scores the earlier is ahead."""
        users = sorted(self.entries, key=lambda user: self.sort_key(self.entries[user].score))
        return {user: rank for rank, user in enumerate(users, 1)}

    def put(self, user, entry):
        """Replaces a user's entry."""
        self.entries.pop(user, None)
        self.entries[user] = entry


class Leaderboards(Area):
    """All leaderboards, by id."""

    def start(self):
        self.boards = {}

    @handles(FIND)
    def on_find(self, request):
        fields = request.fields
        board = self._find(fields.number(1), fields.text(5))
        if not board and fields.number(4):
            board = self._create(fields.number(1), fields.text(5), fields.signed(2), fields.signed(3))
        if not board:
            request.reply(FOUND, {1: Result.OK, 2: 0})
            return
        body = {1: Result.OK, 2: board.id, 3: len(board.entries), 4: board.sort, 5: board.display, 6: board.name}
        request.reply(FOUND, body)

    @handles(SET_SCORE)
    def on_set_score(self, request):
        fields, user = request.fields, sender_of(request)
        if not (board := self._board_of(request, SCORE_SET)):
            return
        previous_rank, former, score = board.ranks().get(user, 0), board.entries.get(user), fields.signed(3)
        is_better = not former or board.sort_key(score) < board.sort_key(former.score)
        is_taken = is_better or fields.number(5) == FORCE_UPDATE
        if is_taken:
            board.put(user, Entry(score, fields.data(4)))
        body = {1: Result.OK, 2: len(board.entries), 3: is_taken, 4: previous_rank, 5: board.ranks()[user]}
        request.reply(SCORE_SET, body)

    @handles(GET_ENTRIES)
    def on_get_entries(self, request):
        if not (board := self._board_of(request, ENTRIES)):
            return
        ranks = board.ranks()
        rows = []
        for user in self._users_asked_for(request, ranks):
            entry = board.entries[user]
            rows.append({1: u64(user), 2: ranks[user], 3: entry.score, 4: entry.details or None, 5: u64(entry.ugc)})
        request.reply(ENTRIES, {1: Result.OK, 2: len(ranks), 3: rows})

    @handles(SET_UGC)
    def on_set_ugc(self, request):
        if not (board := self._board_of(request, UGC_SET)):
            return
        if entry := board.entries.get(sender_of(request)):
            entry.ugc = request.fields.number(3)
        request.reply(UGC_SET, {1: Result.OK if entry else Result.FAILURE})

    def _users_asked_for(self, request, ranks):
        fields, asker = request.fields, sender_of(request)
        kind = fields.number(5)
        if kind in (FRIENDS, LISTED_USERS):
            friends = {asker, *self.service.friends.friends_of(asker)}
            wanted = set(map(person, fields.numbers(6))) if kind == LISTED_USERS else friends
            return [user for user in ranks if user in wanted]
        origin = ranks.get(asker) if kind == AROUND_USER else 0
        if origin is None:
            return []
        wanted = range(origin + fields.signed(3), origin + fields.signed(4) + 1)
        return [user for user, rank in ranks.items() if rank in wanted]

    def _board_of(self, request, reply_id):
        """The leaderboard that a request names. If its app has none of that id, the request is refused."""
        board = self.boards.get(request.fields.signed(2))
        if board and board.app == request.fields.number(1):
            return board
        request.reply(reply_id, {1: Result.INVALID_PARAMETER})
        return None

    def _find(self, app, name):
        boards = self.boards.values()
        return next((board for board in boards if board.app == app and board.name.lower() == name.lower()), None)

    def _create(self, app, name, sort, display, board_id=0):
        board = Leaderboard(board_id or 1 + max([0, *self.boards]), app, name, sort, display)
        self.boards[board.id] = board
        return board

    @command
    def leaderboard(self, app: int, name: str, *, sort: int = DESCENDING, display: int = 1, number: int = 0):
        """Makes a leaderboard, unless it exists."""
        return (self._find(app, name) or self._create(app, name, sort, display, number)).id

    @command
    def score(self, board_id: int, who: str, score: int = None, *, details: bytes = b"", ugc: int = NO_UGC):
        """Reads or sets a user's entry."""
        board, user = self.boards[board_id], named(self.service, who)
        if score is not None:
            return board.put(user, Entry(score, details, ugc))
        entry = board.entries.get(user)
        return f"{board.ranks()[user]} {entry.score} {entry.details.hex() or '-'} {entry.ugc}" if entry else "absent"

    @command
    def many_scores(self, board_id: int, count: int):
        """Fills a leaderboard with made-up users."""
        for index in range(count):
            self.boards[board_id].put(made_up(self.service, index), Entry(10 * (index + 1)))

    @command
    def scores(self, board_id: int):
        """The scores in the order of rank."""
        board = self.boards[board_id]
        return listed(board.entries[user].score for user in board.ranks())
