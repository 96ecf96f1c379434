"""What users show to each other: name, picture, state and game, and who is told when they change."""

import collections
import dataclasses
import hashlib
import time

from core.accounts import AccountType, type_of
from core.area import Area, Result, command, handles, serves
from core.people import account_of, named, person, sender_of, sessions_of
from core.records import listed
from core.sockets import address_number
from core.web import Response
from kit import commands, images, keyvalues
from kit.notation import escaped
from kit.values import as_bytes, u32, u64
from kit.wire import NO_JOB

CHANGE_STATUS, PERSONA_STATE, REQUEST_DATA, GAMES_PLAYED, SUBSCRIBE, STATUS_CHANGED = 716, 766, 815, 5410, 5512, 5584
GET_PROFILE, PROFILE, GET_NAME_HISTORY, NAME_HISTORY = 5535, 5536, 5570, 5571

# The status flags of a persona state, and the fields that each announces.
STATUS, NAME, SOURCE, AVATAR, LAST_SEEN, CLAN_RANK, GAME, GAME_DATA, CLAN_TAG = 1, 2, 8, 16, 64, 128, 256, 512, 1024
ANNOUNCED = {STATUS: (2, 3, 4, 5, 7, 8), NAME: (15,), SOURCE: (25,), AVATAR: (31,), LAST_SEEN: (45, 46)}
ANNOUNCED |= {CLAN_RANK: (50,), GAME: (55, 56), GAME_DATA: (60,), CLAN_TAG: (65,)}
EVERYTHING = STATUS | NAME | AVATAR | LAST_SEEN | GAME | GAME_DATA

OFFLINE = 0
APP_MASK = 0xFF_FFFF
NO_AVATAR = -1
AVATAR_SIZES = {None: 32, "_medium": 64, "_full": 184}
PICTURES = r"/tavokcommunity/(?:public|beta)/images"  # where the media host has avatars and icons


@dataclasses.dataclass
class Persona:
    """A user as others see him. His client's messages change it, and so does the command "persona"."""

    name: str = ""  # of a user without an account
    avatar: int = NO_AVATAR  # the picture's shade
    state: int = OFFLINE
    game: int = 0
    game_name: str = ""
    game_data: bytes = b""
    server_ip: int = 0
    server_port: int = 0
    last_logon: int = 0
    last_logoff: int = 0


def avatar_hash(shade):
    """The 20 bytes that name a picture."""
    return bytes(20) if shade == NO_AVATAR else hashlib.sha1(b"avatar %d" % shade).digest()


class Personas(Area):
    """Personas by user.

    `circles` holds a function for each way of knowing each other. It gives the users that a user knows that way.
    """

    @dataclasses.dataclass
    class Settings:
        """How many users one persona state tells of."""

        personas_per_message: int = 100

    def start(self):
        self.personas = collections.defaultdict(Persona)
        self.circles = []
        self.states = {}  # by session, once its client has named a state
        self.games = {}  # by session
        self.played = collections.defaultdict(set)  # by user, every game that he has ever been in
        self.feeds = collections.defaultdict(set)  # by session, the users that it has subscribed to
        self.former_names = collections.defaultdict(list)  # pairs of time and name, the latest first
        self.profiles = {}
        self.shades = {avatar_hash(shade).hex(): shade for shade in range(256)}

    def name_of(self, user):
        """A user's persona name."""
        account = account_of(self.service, user)
        return account.persona if account else self.personas[user].name or f"user{user & 0xFFFF_FFFF}"

    def games_of(self, session):
        """The elements of the session's latest list of running games."""
        return self.games.get(session, [])

    def listeners(self, *users):
        """The sessions of these users, but not those that have signed out of friends."""
        return [session for session in sessions_of(self.service, *users) if self.states.get(session) != OFFLINE]

    def show(self, sessions, users, flags=EVERYTHING, further=lambda user: {}):
        """Tells sessions of users or clans. `further(user)` gives fields that only the caller knows."""
        if not sessions:
            return
        numbers = {1}.union(*(numbers for flag, numbers in ANNOUNCED.items() if flags & flag))
        described = (sorted((self._fields_of(user) | further(user)).items()) for user in users)
        entries = [{number: value for number, value in fields if number in numbers} for fields in described]
        size = self.settings.personas_per_message
        for start in range(0, len(entries), size):
            for session in sessions:
                session.send(PERSONA_STATE, {1: flags, 2: entries[start : start + size]})

    def introduce(self, session):
        """Tells a session of everybody that its user knows and who is not offline."""
        known = self._known_to(person(session.account_id))
        self.show([session], [user for user in known if self.personas[user].state != OFFLINE])

    def on_logon(self, session):
        if session.is_user:
            self.personas[person(session.account_id)].last_logon = int(time.time())

    def on_logoff(self, session):
        self.feeds.pop(session, None)
        had_state, had_games = self.states.pop(session, OFFLINE), self.games.pop(session, None)
        user = person(session.account_id)
        if (had_state or had_games) and not sessions_of(self.service, user):
            kept = self.personas[user]
            self.personas[user] = Persona(avatar=kept.avatar, last_logon=kept.last_logon, last_logoff=int(time.time()))
            self._announce(user)

    @handles(CHANGE_STATUS)
    def on_change_status(self, request):
        session, fields, user = request.session, request.fields, sender_of(request)
        if not session.is_user:
            return
        former = self.states.get(session)
        is_awaited = request.header.source != NO_JOB
        # A client's first report can leave before it has heard its name, and then holds one that it has made up.
        if fields.text(2) and (is_awaited or former is not None or not fields.number(3)):
            self._rename(user, fields.text(2))
        self.states[session] = self.personas[user].state = fields.number(1)
        if is_awaited:
            request.reply(STATUS_CHANGED, {1: Result.OK, 2: self.name_of(user)})
        self._announce(user)
        if fields.number(1) == OFFLINE:
            self.service.chat_rooms.disconnect(session)
        elif former == OFFLINE:
            self.introduce(session)

    @handles(GAMES_PLAYED)
    def on_games_played(self, request):
        user = sender_of(request)
        games = self.games[request.session] = request.fields.messages(1)
        self.played[user].update(game.number(2) for game in games)
        shown = {"game": 0, "game_name": "", "game_data": b"", "server_ip": 0, "server_port": 0}
        for game in games[:1]:
            shown = dict(zip(shown, (game.number(2), game.text(7), game.data(8), game.number(3), game.number(4))))
        vars(self.personas[user]).update(shown)
        if self.personas[user].state != OFFLINE:
            self._announce(user)

    @handles(REQUEST_DATA)
    def on_request_data(self, request):
        self.show([request.session], map(person, request.fields.numbers(2)), request.fields.number(1))

    @handles(SUBSCRIBE)
    def on_subscribe(self, request):
        feed = self.feeds[request.session]
        entries = {person(entry.number(1)): entry.number(2) for entry in request.fields.messages(1)}
        wanted = [user for user, is_wanted in entries.items() if is_wanted]
        feed.difference_update(entries)
        feed.update(wanted)
        self.show([request.session], wanted)

    @handles(GET_PROFILE)
    def on_get_profile(self, request):
        user = person(request.fields.number(1))
        request.reply(PROFILE, {1: Result.OK, 2: u64(user)} | self.profiles.get(user, {}))

    @handles(GET_NAME_HISTORY)
    def on_get_name_history(self, request):
        answers = []
        for entry in request.fields.messages(2):
            names = self.former_names[person(entry.number(1))]
            answers.append({1: Result.OK, 2: u64(entry.number(1)), 3: [{1: u32(at), 2: name} for at, name in names]})
        request.reply(NAME_HISTORY, {2: answers})

    @serves("GET", PICTURES + r"/avatars/(\w\w)/(\1\w{38})(_medium|_full)?\.jpg")
    def get_avatar(self, _request, _folder, digits, suffix):
        return self._picture(digits, AVATAR_SIZES[suffix])

    @serves("GET", r".*/gid/\d+/clientavatar/\.jpg")
    def get_clan_avatar(self, request):
        size = request.query.get("size", b"")
        return self._picture(request.query.get("avatar", b"").decode(), int(size) if size.isdigit() else 184)

    def _picture(self, digits, size):
        shade = self.shades.get(digits.lower())
        return Response(404) if shade is None else Response(body=images.jpeg(size, shade))

    def _fields_of(self, user):
        if type_of(user) == AccountType.CLAN:
            clan = self.service.clans[user]
            return {1: u64(user), 15: clan.name, 31: avatar_hash(clan.avatar), 65: clan.tag}
        persona = self.personas[user]
        is_online = persona.state != OFFLINE
        fields = {1: u64(user), 2: persona.state, 7: is_online, 8: is_online, 15: self.name_of(user)}
        fields |= {31: avatar_hash(persona.avatar), 45: persona.last_logoff, 46: persona.last_logon}
        if is_online:
            fields |= {3: persona.game & APP_MASK, 4: persona.server_ip, 5: persona.server_port}
            fields |= {55: persona.game_name, 56: u64(persona.game), 60: persona.game_data}
        return fields

    def _known_to(self, user):
        return sorted({other for circle in self.circles for other in circle(user)} - {user})

    def _announce(self, user):
        subscribers = [session for session, feed in self.feeds.items() if user in feed]
        sessions = sessions_of(self.service, user) + self.listeners(*self._known_to(user)) + subscribers
        self.show(list(dict.fromkeys(sessions)), [user])

    def _rename(self, user, name):
        if name != self.name_of(user):
            self.former_names[user].insert(0, (int(time.time()), name))
        self.personas[user].name = name
        if account := account_of(self.service, user):
            account.persona = name

    @command
    def persona(self, who: str, *, name: str = "", server: str = "", lobby: int = 0, rest):
        """Changes a persona and tells those who know the user."""
        user = named(self.service, who)
        persona = self.personas[user]
        commands.update(persona, rest)
        self.played[user].add(persona.game)
        if name:
            self._rename(user, name)
        if server:
            host, port = server.split(":")
            persona.server_ip, persona.server_port = address_number(host), int(port)
        if lobby:
            persona.game_data = keyvalues.binary({"gamedata": {"lobby": u64(lobby)}})
        self._announce(user)

    @command
    def persona_of(self, who: str, what: str):
        """A property of a persona."""
        user = named(self.service, who)
        persona = self.personas[user]
        if what == "name":
            return escaped(as_bytes(self.name_of(user)))
        if what == "avatar-hash":
            return avatar_hash(persona.avatar).hex()
        if what == "lobby":
            return keyvalues.children(persona.game_data).get("lobby", 0)
        value = getattr(persona, what.replace("-", "_"))
        return value if isinstance(value, int) else escaped(as_bytes(value))

    @command
    def former_name(self, who: str, name: str, since: int):
        """Appends a name to a user's history."""
        self.former_names[named(self.service, who)].append((since, name))

    @command
    def profile(self, who: str, *, rest):
        """Sets the fields of a user's profile."""
        self.profiles[named(self.service, who)] = dict(rest)

    @command
    def feed(self):
        """The users that a session has subscribed to."""
        return listed(sorted(self.feeds[self.service.chosen.latest()]))
