"""Reads adapters.tbl. The head of that file tells its form."""

import re
from dataclasses import dataclass, field, replace

from interfaces import Method
from rows import Row, parse_parameters, read_rows, slot_range, split_list

ENGINE = 'IClientEngine'


@dataclass
class Slot:
    """One public method. It calls a method, asks for an adapter, returns a constant, or is written by hand."""
    name: str
    result: str
    parameters: list
    interface: str = None
    method: Method = None
    values: dict = field(default_factory=dict)      # what it passes for the method's parameters that are not public
    adapter_family: str = None
    constant: str = None
    by_hand: bool = False


@dataclass
class Version:
    row: Row
    strings: list
    adapter_class: str
    slot_count: int
    interfaces: list
    abstract: str = None
    any_getter: bool = False
    exported: bool = False
    slots: list = field(default_factory=list)

    @property
    def number(self):
        return int(self.strings[-1][-3:])

    @property
    def numbered_class(self):
        """The name of the abstract class: ITavokUser004 for CTavokUserV004."""
        return re.sub(r'V(\d+)$', r'\1', re.sub(r'^C(Adapter)?', 'I', self.adapter_class))


@dataclass
class Family:
    name: str
    versions: list = field(default_factory=list)
    by_hand: dict = field(default_factory=dict)     # slots by name

    @property
    def header(self):
        return f'published/itavok{self.name.lower()}.h'


class _Reader:
    def __init__(self, table):
        self.table = table
        self.families = []
        self.interfaces = []
        self.bound = {}

    def read(self, row):
        keyword, _, rest = row.text.partition(' ')
        if keyword == 'family':
            self.families.append(Family(row.match(r'\w+', 'the name of a family', rest)[0]))
            self.interfaces, self.bound = [], {}
        elif not self.families:
            raise row.error('expected "family"')
        elif keyword == 'over':
            self.interfaces = [self.interface(row, name) for name in split_list(rest)]
        elif keyword == 'bind':
            self.bound = self.values(row, rest)
        elif keyword == 'hand':
            result, name, text = row.match(r'(\w+) (\w+)\((.*)\)', '"RESULT Name(parameters)"', rest).groups()
            self.families[-1].by_hand[name] = Slot(name, result, self.parameters(row, text), by_hand=True)
        elif keyword == 'version':
            self.families[-1].versions.append(self.version(row))
        else:
            self.add_slots(row)

    def interface(self, row, name):
        if name not in self.table.interfaces:
            raise row.error(f'interfaces.tbl has no {name}')
        return self.table.interfaces[name]

    def parameters(self, row, text):
        return parse_parameters(row, text, self.table.wire_types)

    def values(self, row, text):
        return dict(row.match(r'(\w+)=(\S+)', '"parameter=value"', item).groups() for item in split_list(text))

    def version(self, row):
        strings, adapter_class, count, abstract, any_getter, exported = row.match(
            r'version (\w+\d{3}(?:, \w+\d{3})*) (\w+) (\d+) slots(?: abstract (\w+))?( any getter)?( exported)?',
            '"version STRING CLASS N slots"').groups()
        taken = {string for family in self.families for version in family.versions for string in version.strings}
        if taken.intersection(split_list(strings)):
            raise row.error('this version string is taken')
        return Version(row, split_list(strings), adapter_class, int(count), self.interfaces, abstract,
                       bool(any_getter), bool(exported))

    def add_slots(self, row):
        numbers, text = row.match(r'(\d+(?:-\d+)?) (.+)', 'a keyword, or slots and what they do').groups()
        if not self.families[-1].versions:
            raise row.error('expected "version"')
        slots = self.families[-1].versions[-1].slots
        if slot_range(numbers)[0] != len(slots):
            raise row.error(f'expected slot {len(slots)}')

        if text.startswith('as '):
            slots += self.copies(row, numbers, text)
        else:
            slots += [self.slot(row, text.replace('##', str(number))) for number in slot_range(numbers)]

    def copies(self, row, numbers, text):
        source, number = row.match(r'as (?:(\d+(?:-\d+)?) )?in (\d{3})', '"as [SLOTS] in NNN"', text).groups()
        wanted = slot_range(source or numbers)
        version = next((each for each in self.families[-1].versions[:-1] if each.number == int(number)), None)
        if not version or wanted[-1] >= len(version.slots) or len(wanted) != len(slot_range(numbers)):
            raise row.error(f'version {number} has no such slots, or not as many')

        slots = [version.slots[index] for index in wanted]
        for slot in slots:
            if slot.interface not in [None, ENGINE] + [interface.name for interface in self.interfaces]:
                raise row.error(f'{slot.name} needs {slot.interface}, which this version does not hold')
        return slots

    def slot(self, row, text):
        name, overload, takes, returns, target, values, family, by_hand = row.match(
            r'(\w+)(?:\((\w+)\))?(?: takes \(([^)]*)\))?(?: returns (bool|void))?(?: = (\S+))?'
            r'(?: with (.+)| adapter (\w+)|( by hand))?', 'a slot', text).groups()
        public = None if takes is None else self.parameters(row, takes)

        if by_hand:
            if name not in self.families[-1].by_hand:
                raise row.error(f'no "hand" line declares {name}')
            return self.families[-1].by_hand[name]
        if family:
            public = public or self.parameters(row, 'HTavokUser user, HTavokPipe pipe, string version')
            return Slot(name, 'void*', public, adapter_family=family)
        if name == 'reserved' or (target and target[0] in '"0123456789'):
            constant = target or '0'
            return Slot(name, 'string' if constant[0] == '"' else 'float' if '.' in constant else 'u64', [], constant=constant)

        interface, method = self.method(row, target or name, overload)
        names = [parameter.name for parameter in method.parameters]
        given = self.values(row, values or '')
        values = {**{key: value for key, value in self.bound.items() if key in names}, **given}
        if public is None:
            public = [parameter for parameter in method.parameters
                      if parameter.name not in values or parameter.name in re.findall(r'\w+', values[parameter.name])]

        for unknown in set(given) - set(names):
            raise row.error(f'{method.name} has no parameter {unknown}')
        for missing in set(names) - set(values) - {parameter.name for parameter in public}:
            raise row.error(f'nothing is passed for {missing}')
        return Slot(name, returns or method.result, public, interface.name, method, values)

    def method(self, row, name, overload):
        owner, _, name = name.rpartition('::')
        if owner not in ('', ENGINE):
            raise row.error(f'only {ENGINE} may stand before "::"')
        for interface in [self.interface(row, owner)] if owner else self.interfaces:
            found = [method for method in interface.methods
                     if method.name == name and (not overload or method.parameters[-1].type == overload)]
            if len(found) > 1:
                raise row.error(f'{name} is overloaded: name the type of its last parameter')
            if found:
                return interface, found[0]
        raise row.error(f'no interface of this version has a method {name}')


def _named_slots(version):
    """Gives each slot a name that C++ can tell from the others of its class."""
    seen = set()
    for number, slot in enumerate(version.slots):
        key = (slot.name, *(type_ for parameter in slot.parameters for type_, _ in parameter.cpp()))
        if slot.name == 'reserved':
            slot = replace(slot, name=f'ReservedSlot{number}')
        elif key in seen:
            slot = replace(slot, name=f'{slot.name}AtSlot{number}')
        seen.add(key)
        yield slot


def read_adapters(path, table):
    reader = _Reader(table)
    for row in read_rows(path):
        reader.read(row)

    for version in (version for family in reader.families for version in family.versions):
        if len(version.slots) != version.slot_count:
            raise version.row.error(f'{len(version.slots)} slots follow, not {version.slot_count}')
        version.slots = list(_named_slots(version))
    return reader.families
