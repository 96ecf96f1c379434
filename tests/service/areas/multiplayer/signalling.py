"""Carries the candidate addresses of P2P sessions, networking sockets and voice calls from one user to another."""

import dataclasses
import re
import struct
from typing import Literal

from core.area import Area, handles
from core.people import person, sender_of, sessions_of
from kit.wire import Violation

INTRODUCER, CONNECTION_INFO, CONNECTION_FAILED = 813, 5434, 5435

INTRODUCER_BODY = struct.Struct("<QI1450sI")  # sender, routing, payload and its length
TRACKER = struct.Struct("<H4Q")  # kind, two users, two keys
LOCAL_CANDIDATES, REFUSAL, REMOTE_CANDIDATES = range(3)
BLOB_OFFSET = 49
LEAST_SIZES = {LOCAL_CANDIDATES: BLOB_OFFSET, REFUSAL: TRACKER.size}
# Three strings, port and preference, two strings, the type, one string, generation and NAT type.
CANDIDATE = re.compile(rb"(?:[^\0]*\0){3}.{6}(?:[^\0]*\0){2}([^\0]*)\0[^\0]*\0.{5}", re.DOTALL)


class Signalling(Area):
    """Vouches for the sender. A message for a user who is not logged on is dropped."""

    @dataclasses.dataclass
    class Settings:
        """Which types of candidate pass."""

        candidates: Literal["all", "relay", "direct", "none"] = "all"

    def _passes(self, candidate):
        if self.settings.candidates in ("all", "none"):
            return self.settings.candidates == "all"
        match = CANDIDATE.fullmatch(candidate)
        if not match:
            raise Violation(f"a malformed candidate: {candidate.hex()}")
        return (match[1] == b"relay") == (self.settings.candidates == "relay")

    @staticmethod
    def _check_sender(request, *claims):
        if any(person(claim) != sender_of(request) for claim in claims):
            raise Violation(f"message {request.id} in the name of another user")

    @handles(CONNECTION_INFO, CONNECTION_FAILED)
    def on_session_message(self, request):
        fields = request.fields
        self._check_sender(request, fields.number(2))
        if request.id == CONNECTION_INFO and not self._passes(fields.data(4)):
            return
        for session in sessions_of(self.service, person(fields.number(1))):
            session.send(request.id, fields.items, app=request.app or None)

    @handles(INTRODUCER)
    def on_introducer_message(self, request):
        if len(request.body) != INTRODUCER_BODY.size:
            raise Violation(f"an introducer message of {len(request.body)} bytes")
        sender, routing, payload, size = INTRODUCER_BODY.unpack(request.body)
        kind, source, target, own_key, other_key = TRACKER.unpack_from(payload)
        self._check_sender(request, sender, source)
        if kind not in LEAST_SIZES or not LEAST_SIZES[kind] <= size <= len(payload):
            raise Violation(f"an introducer payload of kind {kind} with {size} bytes")
        if kind == LOCAL_CANDIDATES:
            if not self._passes(payload[BLOB_OFFSET:size]):
                return
            payload = TRACKER.pack(REMOTE_CANDIDATES, target, source, other_key, own_key) + payload[TRACKER.size :]
        for session in sessions_of(self.service, person(target)):
            session.send(INTRODUCER, INTRODUCER_BODY.pack(sender, routing, payload, size))
