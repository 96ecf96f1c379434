"""An area is one part of the service: its state, the messages and paths that it answers, and its commands.

    class Mail(Area):
        @dataclasses.dataclass
        class Settings:                            # joins the service's settings
            mail_limit: int = 10

        def start(self):
            self.boxes = collections.defaultdict(list)

        @command                                   # "mail alice text=hello"
        def mail(self, account: str, *, text: str = ""):
            self.boxes[account].append(text)

        @handles(9001)                             # a message from a session that is logged on
        def on_list(self, request):
            texts = self.boxes[request.session.name][: request.fields.number(1)]
            request.reply(9002, {1: Result.OK, 2: [{1: text} for text in texts]})

        @serves("GET", r"/mail/(\\w+)")             # on every site
        def get_count(self, request, account):
            return Response(body=b"%d" % len(self.boxes[account]))

Everything runs on one thread and nothing may block. A handler that meets what the protocol forbids raises `Violation`.
A body is a dict by field number for a protobuf message (kit/values.py), or bytes for a struct message. Each area is an
attribute of the service under its module's name: `self.service.licences`. kit/commands.py tells how a command gets its
arguments; it returns its answer (None for "ok"), and `self.service.chosen` holds the sessions that its prefix names.
"""

import dataclasses
import enum
import re


class Result(enum.IntEnum):
    """The values of `EResult` that the service gives."""

    OK = 1
    FAILURE = 2
    INVALID_PASSWORD = 5
    LOGGED_IN_ELSEWHERE = 6
    INVALID_PROTOCOL = 7
    INVALID_PARAMETER = 8
    FILE_NOT_FOUND = 9
    DUPLICATE_NAME = 14
    ACCESS_DENIED = 15
    ACCOUNT_NOT_FOUND = 18
    SERVICE_UNAVAILABLE = 20
    DUPLICATE_REQUEST = 29
    NO_MATCH = 42
    DATA_CORRUPTION = 53
    ACCOUNT_LOGON_DENIED = 63
    INVALID_LOGIN_AUTH_CODE = 65


class Area:
    """The base of all areas. Each of its methods is a hook that does nothing."""

    @dataclasses.dataclass
    class Settings:
        """The area's settings, with their defaults."""

    def __init__(self, service):
        self.service = service
        self.settings = service.settings

    def start(self):
        """Sets the area up. The areas that are listed before it have started."""

    def on_own_host(self, host, keep):
        """A CM server takes an address of its own. The area opens its fixed ports there, as in `open_somewhere`.

        This comes before `start`.
        """

    def on_settings_changed(self):
        """A command has changed settings."""

    def on_logon(self, session):
        """A session has logged on and has been told so."""

    def on_logoff(self, session):
        """A session that was logged on has logged off, or its connection has ended."""


def _mark(**marks):
    def decorate(method):
        vars(method).update(marks)
        return method

    return decorate


def command(method):
    """Makes a method the command of its name, with dashes for underscores."""
    return _mark(command_name=method.__name__.strip("_").replace("_", "-"))(method)


def handles(*message_ids, needs_logon=True, server=""):
    """Makes a method the usual handling of these messages: at the CM, or at the `SideServer` of that name."""
    return _mark(message_ids=message_ids, needs_logon=needs_logon, server=server)


def serves(http_method, path):
    """Makes a method answer the paths that match a regular expression. It also gets the expression's groups."""
    return _mark(route=(http_method, re.compile(path)))
