"""Calls a function with the items of a command."""

import inspect
import pathlib
import typing

from . import protobuf
from .notation import Numeral
from .values import Block, Fixed


def call(function, items):
    """Calls `function` with the items as its arguments, each converted to the type that its parameter states.

    Items without a name fill the positional parameters, and "some-name=" the keyword-only parameter `some_name`. The
    keyword-only parameter `rest`, if there is one, gets all other items as a `Block`.
    """
    parameters = dict(inspect.signature(function).parameters)
    takes_rest = parameters.pop("rest", None) is not None
    positional = [parameter for parameter in parameters.values() if parameter.kind != parameter.KEYWORD_ONLY]
    keywords = {name.replace("_", "-"): each for name, each in parameters.items() if each not in positional}

    arguments = {}
    rest = Block()
    for name, value in items:
        parameter = positional.pop(0) if name is None and positional else keywords.get(name)
        if parameter:
            arguments[parameter.name] = convert(value, parameter.annotation)
        else:
            rest.append((name, value))

    if takes_rest:
        return function(**arguments, rest=rest)
    if rest:
        raise ValueError(f"no use for {rest[0][0] or rest[0][1]}")
    return function(**arguments)


def convert(value, kind):
    """A value of the notation as an int, bool, float, `MessageID`, str, path, bytes, `Block` or one of a Literal's strings."""
    if kind is bytes:
        return protobuf.encode(Block([(None, value)]))
    if isinstance(value, Fixed):
        value = value.number
    if isinstance(kind, type) and issubclass(kind, (int, float)):
        return bool(int(value)) if kind is bool else kind(value)
    if kind is Block and isinstance(value, Block):
        return value

    text = value.text if isinstance(value, Numeral) else value
    choices = typing.get_args(kind)
    if not isinstance(text, str) or kind is Block or (choices and text not in choices):
        raise ValueError(f"{value} is no {choices or kind.__name__}")
    return pathlib.Path(text) if kind is pathlib.Path else text


def update(record, items):
    """Stores named items in the fields of a dataclass."""
    for name, value in items:
        field = record.__dataclass_fields__.get(str(name).replace("-", "_"))
        if not field:
            raise ValueError(f"no such setting: {name or value}")
        setattr(record, field.name, convert(value, field.type))
