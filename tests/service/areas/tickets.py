"""Connect tokens, auth lists, and the verdicts on tickets that one session has issued and another validates."""

import collections
import dataclasses
import enum
import itertools
import os
import zlib
from typing import NamedTuple

from core.area import Area, command, handles
from kit.values import u64
from kit.wire import Violation

CONNECT_TOKENS, AUTH_COMPLETE, AUTH_LIST, AUTH_LIST_ACK = 779, 5429, 5432, 5575
ISSUED, VALIDATING, PRESENTED, DECIDED = range(4)  # the states of an entry
TOKEN_SIZE = 20


class Verdict(enum.IntEnum):
    """The response to a validation."""

    OK = 0
    OWNER_NOT_LOGGED_ON = 1
    CANCELLED = 2
    NOT_THE_OWNERS = 3


class Entry(NamedTuple):
    """A ticket in an auth list. For a validation, the party is the claimed owner."""

    is_validation: bool
    party: int
    game: int
    crc: int
    ticket: bytes

    @classmethod
    def read(cls, fields):
        """The entry in a message."""
        entry = cls(fields.number(1) in (VALIDATING, DECIDED), *map(fields.number, (3, 4, 6)), fields.data(7))
        if entry.crc != zlib.crc32(entry.ticket):
            raise Violation("a ticket whose CRC does not fit its bytes")
        return entry


class Tickets(Area):
    """Judges every validation anew whenever a list or a logon changes, and reports the verdicts that have changed."""

    @dataclasses.dataclass
    class Settings:
        """How many connect tokens follow a logon."""

        tokens: int = 10

    def start(self):
        self.lists = {}  # by session: its entries
        self.verdicts = {}  # by validating session and CRC: the latest that it was told
        self.ever_issued = set()  # pairs of account id and CRC
        self.given_tokens = collections.defaultdict(set)  # by account id
        self.sequence = itertools.count(1)

    def on_logon(self, session):
        if session.is_user and self.settings.tokens:
            self._send_tokens(session, self.settings.tokens)

    def on_logoff(self, session):
        self.lists.pop(session, None)
        self._judge_all()

    @handles(AUTH_LIST)
    def on_auth_list(self, request):
        session, fields = request.session, request.fields
        entries = self.lists[session] = [Entry.read(ticket) for ticket in fields.messages(4)]
        self.ever_issued |= {(session.account_id, entry.crc) for entry in entries if not entry.is_validation}
        session.send(AUTH_LIST_ACK, {1: [entry.crc for entry in entries], 2: fields.numbers(5), 3: fields.number(6)})
        self._judge_all()

    def _judge_all(self):
        # Only the validations that are still listed are carried over, so one that begins again is answered again.
        told, self.verdicts = self.verdicts, {}
        for validator, entries in self.lists.items():
            for entry in filter(lambda each: each.is_validation, entries):
                verdict, issuer = self._judge(entry)
                key = (validator, entry.party, entry.crc)
                self.verdicts[key] = verdict
                if verdict is None or verdict == told.get(key):
                    continue
                if issuer and issuer is not validator:
                    self._report(issuer, entry, validator.account_id, PRESENTED, Verdict.OK)
                self._report(validator, entry, entry.party, DECIDED, verdict)

    def _judge(self, entry):
        """The verdict, or None while it must wait, and the session that holds the ticket as its own."""
        owners = [session for session in self.service.sessions.online() if session.account_id == entry.party]
        if not owners:
            return Verdict.OWNER_NOT_LOGGED_ON, None
        for owner in owners:
            if any(each.crc == entry.crc and not each.is_validation for each in self.lists.get(owner, ())):
                return Verdict.OK, owner
        if (entry.party, entry.crc) in self.ever_issued:
            return Verdict.CANCELLED, None

        # The validator's list may overtake the owner's. A ticket that looks like the owner's waits for that list.
        token = entry.ticket[4 : 4 + TOKEN_SIZE]
        looks_right = token in self.given_tokens[entry.party] or bytes(u64(entry.party)) in entry.ticket
        return (None if looks_right else Verdict.NOT_THE_OWNERS), None

    def _report(self, session, entry, party, state, verdict):
        fields = {1: u64(party), 2: u64(entry.game), 3: state, 4: verdict, 6: entry.crc, 7: next(self.sequence)}
        session.send(AUTH_COMPLETE, fields)

    def _send_tokens(self, session, count):
        tokens = [os.urandom(TOKEN_SIZE) for _ in range(count)]
        self.given_tokens[session.account_id].update(tokens)
        session.send(CONNECT_TOKENS, {1: max(count, self.settings.tokens), 2: tokens})

    @command
    def tokens(self, count: int = 1):
        """Sends more connect tokens."""
        for session in self.service.chosen.to_act_on():
            self._send_tokens(session, count)
