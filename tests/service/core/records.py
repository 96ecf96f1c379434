"""The record of what clients have sent, and the commands that read it."""

import copy
import dataclasses
import os
import re
import struct
import sys

from kit.emsg import NAMES, MessageID
from kit.notation import escaped
from kit.protobuf import Fields
from kit.values import FORMATS, Fixed, as_bytes
from kit.wire import Violation

from .area import Area, command
from .message import Message

FIELD = re.compile(r"(\d+)(?:\[(-?\d+)\]|(#))?(?::(signed|float))?")
OFFSET = re.compile(r"(\w+)(?:\[(\d+)\])?@(\d+)")
LARGE = 4096  # bytes
ROOM_FOR_LARGE = 64 << 20  # Beyond this, large messages are recorded without their bytes.


def answer_for(value):
    """A number, bytes or None as the commands that read fields answer it."""
    if value is None:
        return "absent"
    if isinstance(value, Fixed):
        return value.number
    return escaped(value) if isinstance(value, bytes) else value


def listed(values):
    """Several values as one answer."""
    return " ".join(map(str, values)) or "-"


def pairs(keys):
    """The keys of a `KeyValues` section as one answer, in their order: "a=1 b={ c=2 }"."""
    shown = ((name, f"{{ {pairs(value)} }}" if isinstance(value, dict) else value) for name, value in keys.items())
    return escaped(as_bytes(listed(f"{name}={value}" for name, value in shown)))


def look_up(message, path):
    """What a PATH names in a message; None if it is absent."""
    specials = vars(message.header) | {"packet": message.packet, "reliable": int(message.is_reliable)}
    if path in specials:
        return specials[path]
    value = message.body
    for step in filter(None, path.split(".")):
        if value is not None:
            value = message.header_bytes if step == "header" else _take_step(value, step)
    return value


def _take_step(data, step):
    if step == "size":
        return len(data)
    if match := OFFSET.fullmatch(step):
        kind, index, offset = match[1], int(match[2] or 0), int(match[3])
        if kind == "str":
            return _element(data[offset:].split(b"\0")[:-1], index)
        return struct.unpack_from(FORMATS[kind], data, offset)[0]

    match = FIELD.fullmatch(step)
    if not match:
        raise ValueError(f"{step} is no step of a path")
    values = Fields(data).all(int(match[1]))
    if match[3]:
        return len(values)
    value = _element(values, int(match[2] or -1))
    return _reinterpreted(value, match[4]) if match[4] and value is not None else value


def _element(values, index):
    return values[index] if -len(values) <= index < len(values) else None


def _reinterpreted(value, how):
    data = bytes(value if isinstance(value, Fixed) else Fixed("u64", value))
    if how == "signed":
        return int.from_bytes(data, "little", signed=True)
    return struct.unpack(FORMATS[f"f{len(data) * 8}"], data)[0]


def describe(message):
    """A message in the notation. Without a schema, what is nested is a guess."""
    jobs = {"source": message.header.source, "target": message.header.target}
    options = [f"{name}={job}" for name, job in jobs.items() if job + 1 < 1 << 64]
    body = _describe_fields(message.body) if message.is_protobuf else f"struct hex:{message.body.hex() or '-'}"
    return " ".join(filter(None, [str(message.id), *options, body]))


def _describe_fields(data):
    try:
        return " ".join(f"{number}={_describe_value(value)}" for number, value in Fields(data).items)
    except Violation:
        return f"hex:{data.hex()}"


def _describe_value(value):
    if isinstance(value, Fixed):
        return f"{value.kind}:{value.number}"
    if isinstance(value, int):
        return str(value)
    if re.fullmatch(rb"[ -~]*\0*", value):
        return '"' + escaped(value).replace('"', '\\"') + '"'
    nested = _describe_fields(value)
    return nested if nested.startswith("hex:") else f"{{ {nested} }}"


class Records(Area):
    """Every message from a client, in order of arrival."""

    @dataclasses.dataclass
    class Settings:
        """Whether the traffic is printed."""

        trace: bool = os.environ.get("TAVOK_SERVICE_TRACE") == "1"

    def start(self):
        self.messages = []
        self.large_bytes = 0

    def add(self, message):
        """Records a message."""
        self.trace_packet("from", message.session, message.packet)
        if len(message.body) > LARGE:
            self.large_bytes += len(message.body)
            message = copy.copy(message)  # so that the record does not keep the parsed fields too
            if self.large_bytes > ROOM_FOR_LARGE:
                message.body = message.packet = b""
        self.messages.append(message)

    def trace(self, text):
        """Prints a line of the trace, if that is on."""
        if self.settings.trace:
            print(f"service: {text[:400]}", file=sys.stderr, flush=True)

    def trace_packet(self, direction, session, packet):
        """Prints a message in the trace, if that is on."""
        if not self.settings.trace:
            return
        try:
            message = Message(session, packet)
            text = f"{NAMES.get(message.id, 'unknown')}: {describe(message)}"
        except Violation:
            text = f"raw hex:{packet.hex()}"
        self.trace(f"{direction} {session.name or 'a client'}, {text}")

    def chosen(self, message_id=None):
        """The messages that the running command is about."""
        covers = self.service.chosen.covers
        return [each for each in self.messages if message_id in (None, each.id) and covers(each.session)]

    def pick(self, message_id, index):
        """One of those messages."""
        message = _element(self.chosen(message_id), index)
        if not message:
            raise ValueError(f"{self.count(message_id)} messages {message_id} have come, none has the index {index}")
        return message

    @command
    def count(self, message_id: MessageID = None):
        """How many messages have come."""
        return len(self.chosen(message_id))

    @command
    def log(self):
        """The ids of all messages."""
        return listed(message.id for message in self.chosen())

    @command
    def field(self, message_id: MessageID, index: int, path: str):
        """A number or a string in a message."""
        return answer_for(look_up(self.pick(message_id, index), path))

    @command
    def bytes_(self, message_id: MessageID, index: int, path: str = ""):
        """Bytes of a message."""
        value = look_up(self.pick(message_id, index), path)
        if not isinstance(value, bytes):
            raise ValueError(f"{path} is {answer_for(value)}")
        return value

    @command
    def fields(self, message_id: MessageID, index: int, path: str = ""):
        """The field numbers that are present."""
        return listed(number for number, _ in Fields(self.bytes_(message_id, index, path)).items)

    @command
    def show(self, message_id: MessageID, index: int):
        """A whole message."""
        return describe(self.pick(message_id, index))

    @command
    def answer(self, message_id: MessageID, index: int, *, rest):
        """Sends the reply to a recorded request."""
        self.pick(message_id, index).reply_as_written(rest)

    @command
    def forget(self):
        """Empties the records."""
        self.messages.clear()
        self.large_bytes = 0
        self.service.web.requests.clear()
