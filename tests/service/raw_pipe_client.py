"""A client of the engine's pipe that builds every byte by hand, and can misbehave. README.md lists its commands."""

import dataclasses
import os
import resource
import select
import socket
import struct
import threading
from concurrent.futures import ThreadPoolExecutor

from kit import commands, control, notation, protobuf, wire
from kit.values import Block, u32

CALL, FETCH, CONNECT_USER, DISCONNECT_USER, RELEASE, PING, PENDING, DEBUG_TEXT, HELLO, TEXT_PENDING = (
    bytes([number]) for number in range(1, 11)
)
USER_KINDS = {"create-global": 1, "global": 2, "local": 3, "attach": 4}
INDIVIDUAL = 1
CALLBACK_HEAD = struct.Struct("<ciii")
STUCK_TIME = 1.0  # seconds without room in the socket, after which the engine is taken to have stopped reading


@dataclasses.dataclass
class Settings(control.Settings):
    """Where the engine listens, and how long a reply may take."""

    to: str = os.environ.get("Tavok3Master", "127.0.0.1:57343")
    patience: float = 60_000


def framed(payload):
    """A payload as it travels."""
    return wire.words(len(payload)) + payload


class RawPipeClient(control.StandIn):
    """One connection at a time. Unlike the servers, it waits for its peer before it answers."""

    SETTINGS = Settings

    def __init__(self, settings, loop):
        super().__init__(settings, loop)
        self.idle_sockets = []
        self.stopping = threading.Event()
        self.looping = None
        self.socket = socket.socket()
        self.do_connect()
        self.ports.append(self.socket.getsockname()[1])

    def execute(self, line):
        (_, name), *arguments = notation.parse(line)
        try:
            return commands.call(getattr(self, "do_" + name.replace("-", "_")), arguments)
        except TimeoutError:
            return "timeout"
        except ConnectionError:
            return "closed"

    def do_set(self, *, rest):
        commands.update(self.settings, rest)
        self.socket.settimeout(self.settings.patience / 1000)

    def do_connect(self):
        """Opens a new connection in place of the present one."""
        self.socket.close()
        self.socket = self._open_socket()
        self.unread = bytearray()
        self.has_pending = False
        self.awaits_text = False
        self.debug_text = b""

    def do_close(self):
        """Closes the socket without a word."""
        self.socket.close()

    def do_release(self):
        """Gives the pipe up."""
        self.socket.sendall(framed(RELEASE))

    def do_hello(self, *, version: int = 1, pid: int = os.getpid()):
        """Introduces this process."""
        reply = self._exchange(HELLO + wire.words(version, pid, threading.get_native_id()), b"")
        return " ".join(str(number) for (number,) in struct.iter_unpack("<I", reply))

    def do_ping(self):
        """Waits for the engine's echo."""
        self._exchange(PING, PING)

    def do_user(self, kind: str, argument: int = INDIVIDUAL):
        """Creates a user, or attaches to one."""
        arguments = {"global": b"", "attach": bytes(u32(argument))}
        tail = arguments[kind] if kind in arguments else bytes([argument])
        reply = self._exchange(CONNECT_USER + bytes([USER_KINDS[kind]]) + tail, CONNECT_USER)
        return struct.unpack("<i", reply)[0] if reply else "none"

    def do_disconnect_user(self, user: int):
        """Detaches from a user."""
        self._exchange(DISCONNECT_USER + bytes(u32(user)), DISCONNECT_USER)

    def do_call(self, interface: int, user: int, function: int, *, rest):
        """Calls a method."""
        head = Block([(None, CALL + bytes([interface])), (None, u32(user)), (None, u32(function))])
        return self._exchange(protobuf.encode(Block(head + rest)), CALL)

    def do_fetch(self):
        """Fetches one run of callbacks."""
        self.socket.sendall(framed(FETCH))
        records = []
        while True:
            frame = self._read_reply()
            self.has_pending = False  # What was announced before this run is in it, or is announced again.
            command, user, callback, size = CALLBACK_HEAD.unpack_from(frame)
            if command != FETCH or size != len(frame) - CALLBACK_HEAD.size:
                raise ValueError(f"{frame.hex()} is no callback record")
            if not (user or callback or size):
                return " ".join(records) or "-"
            records.append(f"{user}:{callback}:{frame[CALLBACK_HEAD.size:].hex()}")

    def do_pending(self):
        """Whether callbacks have been announced."""
        while self.unread or select.select([self.socket], [], [], 0)[0]:
            if not self._takes_notice(frame := self._read_frame()):
                raise ValueError(f"{frame.hex()} came unasked")
        return int(self.has_pending)

    def do_debug_text(self):
        """The text that has come since the last time."""
        text, self.debug_text = self.debug_text, b""
        return notation.escaped(text)

    def do_frame(self, *, rest):
        """Sends a frame."""
        self.socket.sendall(framed(protobuf.encode(rest)))

    def do_write(self, *, rest):
        """Sends bytes."""
        self.socket.sendall(protobuf.encode(rest))

    def do_read(self):
        """The next frame."""
        return self._read_frame()

    def do_flood(self, *, rest):
        """Sends a frame over and over, and never reads."""
        frame = framed(protobuf.encode(rest))
        burst = frame * (65536 // len(frame) + 1)
        sent = 0
        while select.select([], [self.socket], [], STUCK_TIME)[1]:
            sent += self.socket.send(burst[sent % len(frame) :])
        return sent // len(frame)

    def do_loop(self, *, rest):
        """Exchanges a frame over and over, until "stop"."""
        self.stopping.clear()
        self.looping = ThreadPoolExecutor(1).submit(self._loop, protobuf.encode(rest))

    def do_stop(self):
        """Ends the loop and answers the number of its exchanges."""
        self.stopping.set()
        return self.looping.result()

    def do_crowd(self, count: int):
        """Opens idle connections."""
        most = resource.getrlimit(resource.RLIMIT_NOFILE)[1]
        resource.setrlimit(resource.RLIMIT_NOFILE, (most, most))
        self.idle_sockets += [self._open_socket() for _ in range(count)]

    def _open_socket(self):
        host, _, port = self.settings.to.rpartition(":")
        opened = socket.create_connection((host or "127.0.0.1", int(port)), self.settings.patience / 1000)
        opened.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
        return opened

    def _loop(self, payload):
        count = 0
        while not self.stopping.is_set():
            self._exchange(payload, payload[:1])
            count += 1
        return count

    def _exchange(self, payload, command):
        """Sends a request and returns its reply, which must start with `command`, without that byte."""
        self.socket.sendall(framed(payload))
        self.awaits_text = False
        reply = self._read_reply()
        if self.awaits_text:
            self.debug_text += self._read_reply().removeprefix(DEBUG_TEXT).removesuffix(b"\0")
        if not reply.startswith(command):
            raise ValueError(f"{reply[:40].hex()} is no reply to command {payload[0]}")
        return reply[len(command) :]

    def _read_reply(self):
        while self._takes_notice(frame := self._read_frame()):
            pass
        return frame

    def _takes_notice(self, frame):
        self.has_pending |= frame == PENDING
        self.awaits_text |= frame == TEXT_PENDING
        return frame in (PENDING, TEXT_PENDING)

    def _read_frame(self):
        self._fill(4)
        end = 4 + int.from_bytes(self.unread[:4], "little")
        self._fill(end)
        frame = bytes(self.unread[4:end])
        del self.unread[:end]
        return frame

    def _fill(self, size):
        while len(self.unread) < size:
            data = self.socket.recv(1 << 20)
            if not data:
                raise ConnectionAbortedError
            self.unread += data


if __name__ == "__main__":
    RawPipeClient.main()
