"""Stats and achievements: each game's schema, each user's values, and what the web says about them."""

import collections
import dataclasses
import struct
import time
import zlib

from core.area import Area, Result, command, handles, serves
from core.people import named, person, sender_of
from core.records import listed
from core.web import Response
from kit import images, keyvalues
from kit.values import Block, u32, u64

from .personas import APP_MASK, PICTURES

GET_STATS, STATS, STORE, STORED, UPDATED = 818, 819, 5466, 821, 5467
GET_GLOBAL_STATS, GLOBAL_STATS, GET_PLAYER_COUNT, PLAYER_COUNT = 7901, 7902, 5592, 5593

BITS = 32
TYPE_NAMES = {"1": "INT", "2": "FLOAT", "3": "AVGRATE", "4": "ACHIEVEMENTS", "5": "GROUPACHIEVEMENTS"}
ALL_TIME = 0  # the day that stands for the total
ICON_SIZE = 64
ICON_SHADES = {"icon": 200, "icon_gray": 100}


@dataclasses.dataclass
class Stat:
    """A stat of a schema. One that holds achievements has their keys by bit number."""

    keys: dict
    bits: dict = dataclasses.field(default_factory=dict)
    is_refused: bool = False

    @property
    def type(self):
        """The name of its type, however the schema writes it."""
        written = str(self.keys["type"]).upper()
        return TYPE_NAMES.get(written, written)

    @property
    def is_float(self):
        """Whether its 32 bits are a float."""
        return self.type in ("FLOAT", "AVGRATE")

    def packed(self, number):
        """The 32 bits for a number of a command or of the schema."""
        number = getattr(number, "number", number)
        return struct.unpack("<I", struct.pack("<f", float(number)))[0] if self.is_float else int(number) & 0xFFFF_FFFF

    def unpacked(self, value):
        """The number that 32 bits stand for."""
        return struct.unpack("<f" if self.is_float else "<i", struct.pack("<I", value))[0]

    @property
    def default(self):
        """The 32 bits of a user who has never stored it."""
        return self.packed(self.keys.get("default", 0))


class Game:
    """A schema, and what is known of all its players together."""

    def __init__(self):
        self.version = 0
        self.stats = {}
        self.percentages = {}
        self.days = collections.defaultdict(dict)  # by day and stat id, 64 bits

    def schema(self, game_id):
        """The schema as binary `KeyValues`."""
        stats = {stat_id: stat.keys | {"bits": stat.bits or None} for stat_id, stat in self.stats.items()}
        return keyvalues.binary({game_id: {"version": self.version, "stats": stats}})

    def stat_id(self, word):
        """The id for a stat's name or id."""
        for stat_id, stat in self.stats.items():
            if word.lower() in (str(stat_id), str(stat.keys.get("name", "")).lower()):
                return stat_id
        raise ValueError(f"no such stat: {word}")

    def achievements(self):
        """Yields the stat id, bit number and keys of every achievement."""
        for stat_id, stat in self.stats.items():
            for bit, keys in stat.bits.items():
                yield stat_id, bit, keys

    def place_of(self, name):
        """The stat id and bit number of an achievement."""
        for stat_id, bit, keys in self.achievements():
            if keys["name"].lower() == name.lower():
                return stat_id, bit
        raise ValueError(f"no such achievement: {name}")


class Values:
    """One user's values in one game."""

    def __init__(self):
        self.values = {}
        self.times = {}  # by stat id, 32 unlock times
        self.watchers = set()  # the sessions that have fetched them

    @property
    def crc(self):
        """The checksum, which is 0 while nothing is stored."""
        return zlib.crc32(repr(sorted(self.values.items()) + sorted(self.times.items())).encode()) if self.values else 0

    def put(self, stat_id, stat, value, when=None):
        """Stores a value. Achievements that it unlocks get the time `when`, or the present."""
        self.values[stat_id] = value
        if stat.bits:
            when = int(time.time()) if when is None else when
            times = self.times.get(stat_id, [0] * BITS)
            self.times[stat_id] = [(times[bit] or when) if value >> bit & 1 else 0 for bit in range(BITS)]


def _entries(values):
    return [{1: stat_id, 2: value} for stat_id, value in values.items()]


class Stats(Area):
    """Games by their 64-bit id, and values by user and game."""

    @dataclasses.dataclass
    class Settings:
        """Whether a store with an old checksum is turned away, and the number of the present day."""

        check_crc: bool = True
        today: int = 1000

    def start(self):
        self.games = {}
        self.users = collections.defaultdict(Values)
        self.player_counts = {}

    def has_achievement(self, user, game_id, name):
        """Whether a user holds an achievement. An unknown one is not held."""
        try:
            stat_id, bit = self._game(game_id).place_of(name)
        except ValueError:
            return False
        return bool(self.users[person(user), game_id].values.get(stat_id, 0) >> bit & 1)

    @handles(GET_STATS)
    def on_get_stats(self, request):
        fields = request.fields
        game_id = fields.number(1)
        game = self.games.get(game_id)
        if not game:
            request.reply(STATS, {1: u64(game_id), 2: Result.FAILURE})
            return

        held = self.users[person(fields.number(4)), game_id]
        held.watchers.add(request.session)
        body = {1: u64(game_id), 2: Result.OK, 3: held.crc}
        if fields.signed(3) != game.version:
            body[4] = game.schema(game_id)
        if fields.number(2) != held.crc:
            body[5] = _entries({stat_id: value for stat_id, value in held.values.items() if stat_id in game.stats})
            body[6] = [{1: key, 2: list(map(u32, times))} for key, times in held.times.items() if key in game.stats]
        request.reply(STATS, body)

    @handles(STORE)
    def on_store(self, request):
        fields = request.fields
        game_id, user = fields.number(1), person(fields.number(3))
        game, held = self.games.get(game_id), self.users[user, game_id]
        if not game or (request.session.is_user and user != sender_of(request)):
            request.reply(STORED, {1: u64(game_id), 2: Result.ACCESS_DENIED if game else Result.FAILURE})
            return
        if self.settings.check_crc and fields.number(4) != held.crc:
            request.reply(STORED, {1: u64(game_id), 2: Result.OK, 3: held.crc, 5: True})
            return

        taken, reverted = {}, {}
        for stat_id, value in {entry.number(1): entry.number(2) for entry in fields.messages(6)}.items():
            if not (stat := game.stats.get(stat_id)):
                continue
            former = held.values.get(stat_id, stat.default)
            may_fall = fields.number(5) or not int(stat.keys.get("incrementonly", 0))
            if stat.is_refused or (not may_fall and stat.unpacked(value) < stat.unpacked(former)):
                reverted[stat_id] = former
            else:
                taken[stat_id] = value
                held.put(stat_id, stat, value)
        result = Result.INVALID_PARAMETER if reverted else Result.OK
        request.reply(STORED, {1: u64(game_id), 2: result, 3: held.crc, 4: _entries(reverted)})
        self._push(user, game_id, taken, but=request.session)

    @handles(GET_GLOBAL_STATS)
    def on_get_global_stats(self, request):
        game, today = self.games.get(request.fields.number(1)), self.settings.today
        if not game:
            request.reply(GLOBAL_STATS, {1: Result.FAILURE})
            return
        wanted = [day for day in game.days if day == ALL_TIME or 0 <= today - day < request.fields.signed(2)]
        days = [{1: day, 2: _entries(game.days[day])} for day in wanted]
        request.reply(GLOBAL_STATS, {1: Result.OK, 2: u32(int(time.time())), 3: today, 4: days})

    @handles(GET_PLAYER_COUNT)
    def on_get_player_count(self, request):
        app, lists = request.fields.number(1), self.service.personas.games.values()
        playing = sum(any(game.number(2) & APP_MASK == app for game in games) for games in lists)
        request.reply(PLAYER_COUNT, {1: Result.OK, 2: self.player_counts.get(app, playing)})

    @serves("GET", "/ITavokUserStats/GetGlobalAchievementPercentagesForApp/v0001/")
    def get_percentages(self, request):
        game_id = request.query.get("gameid", b"")
        game = self.games.get(int(game_id)) if game_id.isdigit() else None
        if not game or request.query.get("format") != b"vdf":
            return Response(400)
        rows = {index: {"name": name, "percent": share} for index, (name, share) in enumerate(game.percentages.items())}
        return Response(body=keyvalues.text({"achievementpercentages": {"achievements": {"achievement": rows}}}))

    @serves("GET", PICTURES + r"/apps/(\d+)/([^/]+)")
    def get_icon(self, _request, game_id, file_name):
        for _, _, keys in self.games.get(int(game_id), Game()).achievements():
            for key, name in Block.of(keys.get("display", {})):
                if key in ICON_SHADES and name == file_name:
                    draw = images.tga if name.endswith(".tga") else images.jpeg
                    return Response(body=draw(ICON_SIZE, ICON_SHADES[key]))
        return Response(404)

    def _push(self, user, game_id, changes, but=None):
        """Tells the user's own sessions, and the game servers, that have fetched these values."""
        held = self.users[user, game_id]
        for session in held.watchers - {but} if changes else ():
            if session.is_online and (not session.is_user or person(session.account_id) == user):
                about = session.account_id if session.is_user else user
                session.send(UPDATED, {1: u64(about), 2: u64(game_id), 3: held.crc, 4: _entries(changes)})

    def _game(self, game_id):
        if game_id not in self.games:
            raise ValueError(f"no schema for game {game_id}")
        return self.games[game_id]

    def _edit(self, game_id):
        game = self.games.setdefault(game_id, Game())
        game.version += 1
        return game

    def _change(self, user, game_id, stat_id, value, is_pushed, when=None):
        self.users[user, game_id].put(stat_id, self.games[game_id].stats[stat_id], value, when)
        if is_pushed:
            self._push(user, game_id, {stat_id: value})

    @command
    def stat(self, game_id: int, stat_id: int, name: str, *, rest):
        """Defines a stat."""
        self._edit(game_id).stats[stat_id] = Stat({"type": "INT", "name": name} | dict(rest))

    @command
    def achievement(self, game_id: int, stat_id: int, bit: int, name: str, *, group: bool = False, rest):
        """Defines an achievement, and the stat that holds it."""
        holder = Stat({"type": "GROUPACHIEVEMENTS" if group else "ACHIEVEMENTS"})
        self._edit(game_id).stats.setdefault(stat_id, holder).bits[bit] = {"name": name} | dict(rest)

    @command
    def many_stats(self, game_id: int, stats: int, achievements: int):
        """Defines a large schema."""
        for index in range(stats):
            self.stat(game_id, 1 + index, f"stat_{index}", rest=())
        for index in range(achievements):
            self.achievement(game_id, 1 + stats + index // BITS, index % BITS, f"ach_{index}", rest=())

    @command
    def drop_stat(self, game_id: int, word: str):
        """Takes a stat out of the schema."""
        stat_id = self._game(game_id).stat_id(word)
        del self._edit(game_id).stats[stat_id]

    @command
    def schema(self, game_id: int):
        """A schema as it travels."""
        return self._game(game_id).schema(game_id).hex()

    @command
    def refuse_stat(self, game_id: int, word: str, is_refused: bool = True):
        """Has every store of a stat reverted."""
        game = self._game(game_id)
        game.stats[game.stat_id(word)].is_refused = is_refused

    @command
    def user_stat(self, who: str, game_id: int, word: str, number: float = None, *, push: bool = False):
        """Reads or sets a user's stat."""
        user, game = named(self.service, who), self._game(game_id)
        stat_id = game.stat_id(word)
        stat = game.stats[stat_id]
        if number is not None:
            return self._change(user, game_id, stat_id, stat.packed(number), push)
        return f"{stat.unpacked(self.users[user, game_id].values.get(stat_id, stat.default)):.10g}"

    @command
    def user_stats(self, who: str, game_id: int):
        """All stored values of a user."""
        values = self.users[named(self.service, who), game_id].values
        return listed(f"{stat_id}={value}" for stat_id, value in sorted(values.items()))

    @command
    def stats_crc(self, who: str, game_id: int):
        """The checksum of a user's values."""
        return self.users[named(self.service, who), game_id].crc

    @command
    def unlock(self, who: str, game_id: int, name: str, is_held: bool = True, *, at: int = None, push: bool = False):
        """Gives or takes an achievement."""
        user = named(self.service, who)
        stat_id, bit = self._game(game_id).place_of(name)
        others = self.users[user, game_id].values.get(stat_id, 0) & ~(1 << bit)
        self._change(user, game_id, stat_id, others | is_held << bit, push, at)

    @command
    def unlocked(self, who: str, game_id: int):
        """The names of a user's achievements."""
        values = self.users[named(self.service, who), game_id].values
        achievements = self._game(game_id).achievements()
        return listed(sorted(keys["name"] for key, bit, keys in achievements if values.get(key, 0) >> bit & 1))

    @command
    def unlock_time(self, who: str, game_id: int, name: str):
        """When a user has earned an achievement."""
        stat_id, bit = self._game(game_id).place_of(name)
        return self.users[named(self.service, who), game_id].times.get(stat_id, [0] * BITS)[bit]

    @command
    def global_stat(self, game_id: int, word: str, number: str, *, day: int = ALL_TIME):
        """Sets a stat's total over all players, of all time or of one day."""
        game = self._game(game_id)
        stat_id = game.stat_id(word)
        is_float = game.stats[stat_id].is_float
        game.days[day][stat_id] = struct.unpack("<q", struct.pack("<d", float(number)))[0] if is_float else int(number)

    @command
    def percentage(self, game_id: int, name: str, share: str):
        """Sets the share of players that hold an achievement."""
        self._game(game_id).percentages[name] = share

    @command
    def player_count(self, app: int, count: int):
        """Sets how many play an app."""
        self.player_counts[app] = count
