"""The control channel: settings from the command line, commands on the input, answers on the output."""

import asyncio
import collections
import dataclasses
import os
import pathlib
import sys
import threading
import typing

NO_BYTES = "-"


def parse_data(word):
    """The bytes of a DATA word: hex, "-", "@path" or "hex*count", or several joined by "+"."""
    return b"".join(_parse_term(term) for term in word.split("+"))


def _parse_term(term):
    if term == NO_BYTES:
        return b""
    if term.startswith("@"):
        return pathlib.Path(term[1:]).read_bytes()
    digits, _, count = term.partition("*")
    return bytes.fromhex(digits) * int(count or 1)


def assign(record, words):
    """Stores "name=value" words in a dataclass, each converted to its field's type, and returns it."""
    types = {field.name: field.type for field in dataclasses.fields(record)}
    for word in words:
        name, _, text = word.partition("=")
        name = name.replace("-", "_")
        if name not in types:
            raise ValueError(f"no such setting: {word}")
        setattr(record, name, _convert(text, types[name]))
    return record


def _convert(text, kind):
    if typing.get_origin(kind) is typing.Literal:
        if text not in typing.get_args(kind):
            raise ValueError(f"{text} is none of {typing.get_args(kind)}")
        return text
    if kind is bool:
        return bool(int(text))
    if kind is bytes:
        return parse_data(text)
    if kind in (int, int | None):
        return int(text, 0)
    return kind(text)


@dataclasses.dataclass
class Settings:
    """The settings of every stand-in; each adds its own by deriving."""

    host: str = "127.0.0.1"
    folder: pathlib.Path = pathlib.Path()


class StandIn:
    """A server that a test drives.

    The method do_send_many is the command "send-many". It gets the line's words, must not wait for the client, and
    returns its answer (None for "ok"). Commands, timers and datagrams run on one event loop. Threads that serve
    connections take `changed` to touch what commands see; it is held during each command and notified afterwards.
    """

    SETTINGS = Settings
    COUNTERS = ()

    def __init__(self, settings, loop):
        self.settings = settings
        self.loop = loop
        self.changed = threading.Condition()
        self.counters = collections.Counter()
        self.ports = []

    @classmethod
    def main(cls):
        """Runs the stand-in as a program, until its input closes."""
        settings = assign(cls.SETTINGS(), sys.argv[1:])
        loop = asyncio.new_event_loop()
        standin = cls(settings, loop)
        print("port", *standin.ports, flush=True)
        threading.Thread(target=standin._read_commands, daemon=True).start()
        loop.run_forever()
        # Threads may be blocked on a client that the test has left behind.
        os._exit(0)

    def count(self, name, amount=1):
        """Adds to a counter, from any thread."""
        with self.changed:
            self.counters[name] += amount

    def wait_until(self, condition):
        """Holds a connection's thread until a command has made the condition true."""
        with self.changed:
            self.changed.wait_for(condition)

    def report_violation(self, what):
        """Notes that the client broke the protocol."""
        self.count("violations")
        print(f"{type(self).__name__}: the client sent {what}", file=sys.stderr, flush=True)

    def execute(self, line):
        """Runs one line of input and returns its answer."""
        name, *words = line.split()
        command = getattr(self, "do_" + name.replace("-", "_"))
        with self.changed:
            self.changed.notify_all()
            return command(*words)

    def do_set(self, *words):
        """Changes settings."""
        assign(self.settings, words)

    def do_get(self, name):
        """A counter's value."""
        if name not in self.COUNTERS:
            raise ValueError(f"no such counter: {name}")
        return self.counters[name]

    def _read_commands(self):
        for line in sys.stdin:
            self._run_after_sockets(self._answer, line)
        self._run_after_sockets(self.loop.stop)

    def _run_after_sockets(self, function, *arguments):
        # Timers run behind the sockets that are ready, so a command finds the connection that its test has just made.
        self.loop.call_soon_threadsafe(self.loop.call_later, 0, function, *arguments)

    def _answer(self, line):
        try:
            answer = self.execute(line)
        except Exception as error:  # The test waits for a line, whatever went wrong.
            answer = f"error {error!r}"
        if answer is None:
            answer = "ok"
        if isinstance(answer, bytes):
            answer = answer.hex() or NO_BYTES
        print(answer, flush=True)
