"""The stand-in service: everything that a client talks to, on loopback. README.md is its manual.

This file only joins the areas and runs commands. core/area.py tells how an area is written.
"""

import ctypes
import dataclasses
import sys
import traceback

import areas
from core.accounts import Accounts
from core.area import command
from core.deployment import Deployment
from core.records import Records, answer_for, listed
from core.scripts import Scripts
from core.sessions import Choice, Sessions
from core.transports import Transports
from core.web import Web
from kit import commands, control, notation
from kit.values import as_bytes

AREAS = (Accounts, Sessions, Records, Scripts, Transports, Web, Deployment, *areas.ALL)


class Service(control.StandIn):
    """The areas, with the tables of their commands, message handlers and HTTP paths."""

    SETTINGS = dataclasses.make_dataclass("Settings", [], bases=(control.Settings, *{each.Settings for each in AREAS}))
    COUNTERS = ("logons", "pings", "probes", "violations")

    def __init__(self, settings, loop):
        super().__init__(settings, loop)
        self.commands = {}
        self.handlers = {}
        self.routes = []
        self.gauges = {}  # counters that are worked out when asked for, by name
        self.chosen = None
        self.areas = [area_class(self) for area_class in AREAS]

        self._register(self)
        for area in self.areas:
            setattr(self, type(area).__module__.rpartition(".")[2], area)
            self._register(area)
        self.tell_areas("start")
        self.ports += [self.transports.addresses[0][1], self.web.main[1]]
        loop.set_exception_handler(self._on_own_fault)

    def tell_areas(self, hook, *arguments):
        """Calls one of the hooks of `Area` on every area."""
        for area in self.areas:
            getattr(area, hook)(*arguments)

    def execute(self, line):
        items = notation.parse(line, lambda name: self.accounts[name].id)
        return self.run(items, Choice(self.sessions.all))

    def run(self, items, choice):
        """Runs a command, on the sessions of `choice` unless it has a prefix."""
        (_, name), *arguments = items
        if str(name).startswith("@"):
            return self.run(arguments, self.sessions.choice_for(name[1:].lower()))
        if name not in self.commands:
            raise ValueError(f"no such command: {name}")
        outer_choice, self.chosen = self.chosen, choice
        try:
            return commands.call(self.commands[name], arguments)
        finally:
            self.chosen = outer_choice

    @command
    def set(self, *, rest):
        """Changes settings."""
        commands.update(self.settings, rest)
        self.tell_areas("on_settings_changed")

    @command
    def get(self, name: str, account_property: str = ""):
        """A counter, a setting, or a property of an account."""
        if not account_property and name in self.gauges:
            return self.gauges[name]()
        if not account_property and name in self.COUNTERS:
            return self.counters[name]
        owner = self.accounts[name] if account_property else self.settings
        value = getattr(owner, (account_property or name).replace("-", "_"))
        return int(value) if isinstance(value, int) else answer_for(as_bytes(str(value)))

    @command
    def help(self):
        """The names of all commands."""
        return listed(sorted(self.commands))

    def _register(self, owner):
        for name, function in vars(type(owner)).items():
            if hasattr(function, "command_name"):
                self._enter(self.commands, function.command_name, getattr(owner, name))
            for message_id in getattr(function, "message_ids", ()):
                self._enter(self.handlers, message_id, getattr(owner, name))
            if hasattr(function, "route"):
                self.routes.append(getattr(owner, name))

    @staticmethod
    def _enter(table, key, method):
        if table.setdefault(key, method) != method:
            raise ValueError(f"two areas claim {key}")

    def _on_own_fault(self, _loop, context):
        # Counted as a violation, so that a test which looks at that counter cannot pass over it.
        self.count("violations")
        traceback.print_exception(context.get("exception") or RuntimeError(context["message"]))


def keep_large_blocks():
    """Has the C library reuse large blocks instead of mapping each one anew.

    Where page faults are slow, those would take most of the time of an upload.
    """
    trim_threshold, mmap_threshold = -1, -3  # from malloc.h
    libc = ctypes.CDLL(None)
    libc.mallopt(mmap_threshold, 1 << 26)
    libc.mallopt(trim_threshold, 1 << 28)


if __name__ == "__main__":
    keep_large_blocks()
    sys.stdin.reconfigure(encoding="utf-8", errors="surrogateescape")
    Service.main()
