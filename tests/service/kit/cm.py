"""What a CM server does above its transport: the handshake that agrees a key, and the channel under that key."""

import dataclasses
import struct
import zlib
from typing import Literal

from . import keys, wire
from .messages import MessageServer, MessageSettings, Session

ENCRYPT_REQUEST = 1303
ENCRYPT_RESPONSE = 1304
ENCRYPT_RESULT = 1305
RESULT_OK = 1

PROTOCOL_VERSION = 1
KEY_BLOCK_SIZE = 128
SESSION_KEY_SIZE = 32
RESPONSE_START = wire.struct_message(ENCRYPT_RESPONSE, PROTOCOL_VERSION, KEY_BLOCK_SIZE)
RESPONSE = struct.Struct(f"<{len(RESPONSE_START)}s{KEY_BLOCK_SIZE}sII")

# What the server sends at the start, and what after the client's response.
HANDSHAKES = {
    "normal": (["request"], ["result"]),
    "silent": ([], []),
    "result-first": (["result"], []),
    "result-early": (["request", "result"], []),
    "second-request": (["request"], ["request", "result"]),
    "short-request": (["short-request"], []),
    "short-result": (["request"], ["short-result"]),
    "wrong-message": (["response"], []),
    "no-result": (["request"], []),
    "close": (["request"], []),
}


def session_key_in(response, universe_key):
    """The key that a client has chosen, from its half of the handshake."""
    if len(response) != RESPONSE.size or not response.startswith(RESPONSE_START):
        raise wire.Violation(f"{len(response)} bytes in place of the response: {response[:32].hex()}")
    _, block, crc, reserved = RESPONSE.unpack(response)
    if crc != zlib.crc32(block) or reserved != 0:
        raise wire.Violation("a response with a wrong end")
    key = universe_key.decrypt(block)
    if len(key) != SESSION_KEY_SIZE:
        raise wire.Violation(f"a session key of {len(key)} bytes")
    return key


@dataclasses.dataclass
class CmSettings(MessageSettings):
    """Whether the channel is encrypted, and how the server behaves in the handshake."""

    encrypted: bool = False
    version: int = PROTOCOL_VERSION
    universe: int = 1
    result: int = RESULT_OK
    handshake: Literal[tuple(HANDSHAKES)] = "normal"


class EncryptedSession(Session):
    """A session that begins with the handshake."""

    def __init__(self, server, link):
        super().__init__(server, link)
        self.settings = dataclasses.replace(server.settings)
        self.opening, self.ending = HANDSHAKES[self.settings.handshake]
        self.response = b""
        self.key = b""

    def start(self):
        self._play(self.opening)

    def is_established(self):
        return bool(self.key)

    def seal(self, message):
        if not self.key:
            raise ValueError("the client has sent no key")
        return wire.seal(self.key, message)

    def unseal(self, envelope):
        return wire.unseal(self.key, envelope)

    def receive(self, envelope, datagram=False):
        if not self.key or envelope.startswith(RESPONSE_START):
            self._on_response(envelope)
        else:
            super().receive(envelope, datagram)

    def _on_response(self, response):
        with self.server.changed:
            is_first = not self.key
            self.response = response
            self.key = session_key_in(response, self.server.universe_key)
            self.server.count("responses")
            if not is_first:
                return
            self._play(self.ending)
            if self.settings.handshake == "close":
                self.link.close()
            elif self.settings.handshake == "normal" and self.settings.result == RESULT_OK:
                self.server.count("handshakes")

    def _play(self, names):
        request = wire.struct_message(ENCRYPT_REQUEST, self.settings.version, self.settings.universe)
        result = wire.struct_message(ENCRYPT_RESULT, self.settings.result)
        messages = {
            "request": request,
            "short-request": request[:-1],
            "result": result,
            "short-result": result[:-1],
            "response": RESPONSE_START,
        }
        self.link.send(*(messages[name] for name in names))


class CmServer(MessageServer):
    """A message server whose channel may be encrypted."""

    COUNTERS = MessageServer.COUNTERS + ("responses",)

    def __init__(self, settings, loop):
        super().__init__(settings, loop)
        self.universe_key = keys.UniverseKey(settings.folder) if settings.encrypted else None

    def make_session(self, link):
        if not self.settings.encrypted:
            return Session(self, link)
        self.universe_key = self.universe_key or keys.UniverseKey(self.settings.folder)
        return EncryptedSession(self, link)

    def do_response(self):
        """The client's latest response, as it came."""
        return self.session.response

    def do_session_key(self):
        """The key in that response."""
        return self.session.key
