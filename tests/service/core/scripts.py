"""Decides who answers a message: a test's script, or the area that handles its id."""

import collections
import itertools
import struct
from typing import NamedTuple

from kit import commands
from kit.emsg import MessageID
from kit.notation import SEPARATOR
from kit.values import Block
from kit.wire import Violation

from .area import Area, command
from .message import Header
from .sessions import Choice

SERVER_UNAVAILABLE = 5500
SOME_BACK_END = 41  # any server type but 0 fails the job, and 3 would fail the logon too


class Script(NamedTuple):
    """Commands that take the place of the usual handling, on the sessions of a choice."""

    choice: Choice
    steps: list


class Scripts(Area):
    """Scripts, and the changes that a test makes to what the areas send."""

    def start(self):
        self.standing = collections.defaultdict(list)
        self.single = collections.defaultdict(list)
        self.held = collections.defaultdict(list)
        self.amendments = {}
        self.muted = set()

    def dispatch(self, request):
        """Plays the message's script, or has it handled as usual."""
        single = self.single[request.id]
        for script in single + self.standing[request.id]:
            if script.choice.covers(request.session):
                single[:] = [each for each in single if each is not script]
                self._play(request, script.steps)
                return
        self._handle(request)

    def _handle(self, request):
        handler = self.service.handlers.get(request.id)
        if not handler or (handler.needs_logon and not request.session.is_online):
            return
        try:
            if handler.server != request.session.server:
                raise Violation(f"message {request.id} to the wrong server")
            handler(request)
        except Violation as violation:
            self.service.report_violation(violation)

    def _play(self, request, steps):
        choice = Choice(self.service.sessions.all, request=request)
        for index, step in enumerate(steps):
            (_, name), *arguments = step
            remaining = steps[index + 1 :]
            if name == "hold":
                self.held[request.id].append((request, remaining))
                return
            if name == "pause":
                delay = commands.convert(arguments[0][1], float) / 1000
                self.service.loop.call_later(delay, self._play, request, remaining)
                return
            self.service.run(step, choice)

    def _script_of(self, items):
        groups = itertools.groupby(items, lambda item: item[1] is SEPARATOR)
        steps = [Block(group) for is_separator, group in groups if not is_separator]
        # A script's mistakes would otherwise show only when a client's message plays it.
        for (_, name), *arguments in steps:
            if name not in ("hold", "pause", *self.service.commands) and not str(name).startswith("@"):
                raise ValueError(f"no such command: {name}")
            if name in ("send", "reply"):
                Header().written_packet(arguments)
        return Script(self.service.chosen, steps)

    @property
    def _request(self):
        if not self.service.chosen.request:
            raise ValueError("this command is for scripts")
        return self.service.chosen.request

    @command
    def on(self, message_id: MessageID, *, rest):
        """Sets or removes the script for every message of an id."""
        script = self._script_of(rest)
        others = [each for each in self.standing[message_id] if each.choice.word != script.choice.word]
        self.standing[message_id] = [script, *others] if script.steps else others

    @command
    def once(self, message_id: MessageID, *, rest):
        """Adds a script for one message."""
        self.single[message_id].append(self._script_of(rest))

    @command
    def after(self, count: int, message_id: MessageID, *, rest):
        """Adds a script for the message that follows so many usual ones."""
        self.single[message_id] += [self._script_of([(None, "usual")]) for _ in range(count)]
        self.once(message_id, rest=rest)

    @command
    def release(self, message_id: MessageID):
        """Goes on with the scripts that wait at a "hold"."""
        waiting = self.held.pop(message_id, None)
        if not waiting:
            raise ValueError(f"no message {message_id} is held")
        for request, steps in waiting:
            self._play(request, steps)

    @command
    def amend(self, message_id: MessageID, *, rest):
        """Replaces fields in a message of the areas."""
        self.amendments[message_id] = rest

    @command
    def mute(self, *, rest):
        """Keeps the areas from sending messages."""
        self.muted.update(map(MessageID, rest.values()))

    @command
    def unmute(self, *, rest):
        """Undoes "mute"."""
        self.muted.difference_update(map(MessageID, rest.values()))

    @command
    def reply(self, *, rest):
        """In a script: answers the request."""
        self._request.reply_as_written(rest)

    @command
    def silence(self):
        """In a script: does nothing."""

    @command
    def usual(self):
        """In a script: has the request's area handle it."""
        self._handle(self._request)

    @command
    def unavailable(self, server_type: int = SOME_BACK_END):
        """In a script: tells the client that nobody will answer the request."""
        request = self._request
        request.session.send(SERVER_UNAVAILABLE, struct.pack("<QII", request.header.source, request.id, server_type))
