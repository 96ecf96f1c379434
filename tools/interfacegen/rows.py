"""What both tables are made of: rows that know their place, and parameter lists."""

import re
from dataclasses import dataclass

# The tables' short type names. Every other name is the same in C++.
SHORT_TYPES = {
    'void': 'void', 'bool': 'bool', 'char': 'char', 'float': 'float', 'double': 'double',
    'u8': 'uint8', 'u16': 'uint16', 'u32': 'uint32', 'u64': 'uint64',
    'i8': 'int8', 'i16': 'int16', 'i32': 'int32', 'i64': 'int64',
    'bytes': 'void', 'string': 'const char *',
}


class TableError(Exception):
    """A mistake in a table. The text begins with the file and the line."""


@dataclass
class Row:
    path: str
    line: int
    text: str

    def error(self, message):
        return TableError(f'{self.path}:{self.line}: {message}')

    def match(self, pattern, expected, text=None):
        """Matches the whole row, or a piece of it. `expected` tells the reader of an error what should stand there."""
        text = self.text if text is None else text
        found = re.fullmatch(pattern, text)
        if not found:
            raise self.error(f'expected {expected}, found "{text}"')
        return found


def read_rows(path):
    """The rows of a table, without comments. An indented line that does not begin with a slot continues the row above."""
    rows = []
    with open(path, encoding='utf-8') as file:
        for number, line in enumerate(file, 1):
            text = ' '.join(line.split())
            if not text or text.startswith('#'):
                continue
            if rows and line[0].isspace() and not text[0].isdigit():
                rows[-1].text += ' ' + text
            else:
                rows.append(Row(str(path), number, text))
    return rows


def split_list(text):
    """Splits at the commas that stand outside brackets."""
    return [item.strip() for item in re.findall(r'(?:[^,\[(]|\[[^\]]*\]|\([^)]*\))+', text)]


def slot_range(text):
    """The slots that "7" or "11-13" stands for."""
    first, _, last = text.partition('-')
    return range(int(first), int(last or first) + 1)


def cpp_type(name):
    stars = len(name) - len(name.rstrip('*'))
    base = SHORT_TYPES.get(name.rstrip('*'), name.rstrip('*'))
    return pointer_to(base) + '*' * (stars - 1) if stars else base


def pointer_to(type_):
    return type_ + ('*' if type_.endswith('*') else ' *')


def declare(type_, name):
    return type_ + ('' if type_.endswith('*') or not name else ' ') + name


def brackets(items):
    items = list(items)
    return f'( {", ".join(items)} )' if items else '()'


@dataclass
class Parameter:
    name: str
    type: str                       # as the table writes it
    out: bool = False
    optional: bool = False
    secret: bool = False
    by_address: bool = False        # a string list or a message: C++ passes its address
    initial: str = None             # an out-value's value before the call
    is_array: bool = False          # an array, or with `out` a buffer
    fixed_size: int = None          # a buffer without a capacity parameter
    count_apart: bool = False       # a `count` entry gives the count its place
    count_of: 'Parameter' = None    # this is such an entry
    last: bool = False
    first: bool = False
    never_null: bool = False
    in_bytes: bool = False
    counted_by: str = None          # 'return', or the name of an out-value
    only_on_zero: bool = False      # [size if return is 0]

    @property
    def has_count(self):
        return self.is_array and self.fixed_size is None

    @property
    def count_name(self):
        prefix = 'cch' if self.type == 'char' else 'cub' if self.type in ('bytes', 'u8') or self.in_bytes else 'c'
        return prefix + self.name[0].upper() + self.name[1:]

    def cpp(self):
        """The (type, name) pairs that this entry stands for in C++."""
        if self.count_of:
            return [('int32', self.count_of.count_name)]
        if self.type == '...':
            return [('...', '')]
        type_ = cpp_type(self.type)
        if self.out:
            type_ = pointer_to(type_)
        elif self.is_array or self.optional or self.by_address:
            type_ = 'const ' + pointer_to(type_)
        count = [('int32', self.count_name)] if self.has_count and not self.count_apart else []
        return [(type_, self.name)] + count


def cpp_parameters(parameters):
    return [pair for parameter in parameters for pair in parameter.cpp()]


def signature(result, name, parameters, named=True):
    """A C++ declaration without its end; `result` is a type as the table writes it."""
    return declare(cpp_type(result), name) + brackets(
        declare(type_, parameter if named else '') for type_, parameter in cpp_parameters(parameters))


def parse_parameters(row, text, wire_types):
    items = split_list(text)
    parameters = {}
    for item in items:
        if not item.startswith('count '):
            parameter = _parse_parameter(row, item, wire_types)
            if any(other.name == parameter.name for other in parameters.values()) or items.count(item) > 1:
                raise row.error(f'two parameters are named {parameter.name}')
            parameters[item] = parameter

    by_name = {parameter.name: parameter for parameter in parameters.values()}
    for item in items:
        if item not in parameters:
            array = by_name.get(item.split()[1])
            if not array or not array.has_count:
                raise row.error(f'"{item}" names no array')
            array.count_apart = True
            parameters[item] = Parameter(array.count_name, 'i32', count_of=array)

    for parameter in by_name.values():
        size = by_name.get(parameter.counted_by)
        if parameter.counted_by not in (None, 'return') and not (size and size.out and not size.is_array):
            raise row.error(f'[{parameter.counted_by}] is neither a mark nor an out-value')
    return [parameters[item] for item in items]


def _parse_parameter(row, text, wire_types):
    if text == '...':
        return Parameter('', '...')
    secret, mode, type_, name, marks, initial = row.match(
        r'(secret )?(out |optional )?(\w+\**) (\w+)(?:\[(.*)\])?(?: = (-?\d+))?', 'a parameter', text).groups()
    parameter = Parameter(name, type_, out=mode == 'out ', optional=mode == 'optional ', secret=bool(secret), initial=initial,
                          is_array=marks is not None, by_address=wire_types.get(type_) in ('strings', 'protobuf'))
    for mark in split_list(marks or ''):
        if mark.isdigit():
            parameter.fixed_size = int(mark)
        elif mark in ('last', 'first', 'never null', 'in bytes'):
            setattr(parameter, mark.replace(' ', '_'), True)
        else:
            parameter.counted_by, condition = row.match(r'(\w+)( if return is 0)?', 'a mark', mark).groups()
            parameter.only_on_zero = bool(condition)
        if (mark == 'last') == parameter.out:
            raise row.error(f'[{mark}] does not apply to {name}')
    return parameter
