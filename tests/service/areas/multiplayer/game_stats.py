"""Sessions of play, with the rows and attributes that games record in them."""

import dataclasses
import io
import itertools
import struct
from typing import Literal

from core.area import Area, Result, command, handles
from kit.notation import escaped
from kit.wire import Violation

BEGIN_REQUEST, BEGIN_RESPONSE, END_REQUEST, END_RESPONSE, ROW = range(5490, 5495)
NUMBERS = {1: ("", "<i"), 2: ("f32:", "<f"), 4: ("i64:", "<q")}  # by type code: the prefix in answers, and the format
STRING = 3


class Reader(io.BytesIO):
    """The body of a struct message."""

    def numbers(self, form):
        """The next numbers."""
        data = self.read(struct.calcsize(form))
        if len(data) < struct.calcsize(form):
            raise Violation("a game stats message that ends inside a number")
        return struct.unpack(form, data)

    def text(self):
        """The next string, escaped."""
        return escaped(b"".join(iter(lambda: self.numbers("c")[0], b"\0")))

    def attributes(self, count):
        """The attributes that fill the rest of the body, each as "name=value"."""
        pairs = [f"{self.text()}={self._value()}" for _ in range(count)]
        if self.read():
            raise Violation("a game stats message with bytes left over")
        return pairs

    def _value(self):
        (code,) = self.numbers("B")
        if code == STRING:
            return f'"{self.text()}"'
        if code not in NUMBERS:
            raise Violation(f"an attribute of type {code}")
        prefix, form = NUMBERS[code]
        return f"{prefix}{self.numbers(form)[0]}"


@dataclasses.dataclass
class PlaySession:
    """A session, with each part in the form in which the command answers it."""

    begin: str
    rows: list = dataclasses.field(default_factory=list)
    end: str = "open"


class GameStats(Area):
    """The sessions, by id."""

    @dataclasses.dataclass
    class Settings:
        """The two flags that a new session gets."""

        collecting: bool = True
        collecting_aux: bool = False

    def start(self):
        self.sessions = {}
        self.session_ids = itertools.count(9001)

    @handles(BEGIN_REQUEST)
    def on_begin_request(self, request):
        body, session_id = Reader(request.body), next(self.session_ids)
        self.sessions[session_id] = PlaySession(" ".join(map(str, body.numbers("<bQiI"))))
        flags = (self.settings.collecting, self.settings.collecting_aux)
        request.reply(BEGIN_RESPONSE, struct.pack("<I??Q", Result.OK, *flags, session_id))

    @handles(ROW)
    def on_row(self, request):
        body = Reader(request.body)
        session_id, count = body.numbers("<QI")
        row = " ".join([f'"{body.text()}"', *body.attributes(count)])
        if session_id in self.sessions:
            self.sessions[session_id].rows.append(row)

    @handles(END_REQUEST)
    def on_end_request(self, request):
        body = Reader(request.body)
        session_id, time, reason, count = body.numbers("<QIiI")
        end = " ".join([str(time), str(reason), *body.attributes(count)])
        if session := self.sessions.get(session_id):
            session.end = end
        request.reply(END_RESPONSE, struct.pack("<I", Result.OK if session else Result.FILE_NOT_FOUND))

    @command
    def play_session(self, session_id: int, what: Literal["begin", "rows", "end"]):
        """A part of a session."""
        session = self.sessions[session_id]
        return ("; ".join(session.rows) or "-") if what == "rows" else getattr(session, what)
