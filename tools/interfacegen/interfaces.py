"""Reads interfaces.tbl. The head of that file tells its form."""

from dataclasses import dataclass, field

from rows import SHORT_TYPES, Row, parse_parameters, read_rows, slot_range


@dataclass
class Part:
    """An object that serves some methods of an interface in place of the interface's own object."""
    row: Row
    getter: str                 # the method of the interface's object that returns it
    optional: bool              # the getter returns a pointer, which may be NULL


@dataclass
class Method:
    row: Row
    slot: int
    name: str
    result: str
    parameters: list
    function_id: int = None     # None if the caller's own process answers
    by_hand: bool = False
    reserved: bool = False
    part: Part = None


@dataclass
class Interface:
    row: Row
    name: str
    id: int = None              # None if it never crosses a pipe
    user: str = None
    object: str = None
    version: str = ''
    methods: list = field(default_factory=list)
    parts: dict = field(default_factory=dict)           # by slot

    @property
    def remoted_methods(self):
        return [method for method in self.methods if method.function_id is not None]

    @property
    def header(self):
        return f'interfaces/{self.name.lower()}.h'


@dataclass
class InterfaceTable:
    wire_types: dict = field(default_factory=dict)      # type name -> 'u32', 'strings', '24' ...
    interfaces: dict = field(default_factory=dict)      # by name

    @property
    def remoted(self):
        return [interface for interface in self.interfaces.values() if interface.id is not None]


def read_interfaces(path):
    table = InterfaceTable()
    interface = None
    function_ids = set()
    for row in read_rows(path):
        keyword = row.text.split()[0]
        if keyword == 'type':
            kind, names = row.match(r'type ([iu](?:8|16|32|64)|\d+|strings|protobuf) (.+)', '"type KIND NAME ..."').groups()
            table.wire_types.update((name, kind) for name in names.split())
        elif keyword == 'interface':
            interface = _parse_interface(row, table)
            table.interfaces[interface.name] = interface
        elif keyword == 'part' and interface:
            _parse_part(row, interface)
        elif not interface:
            raise row.error('expected "type" or "interface"')
        else:
            for method in _parse_methods(row, table.wire_types):
                _check_method(method, interface, table.wire_types, function_ids)
                interface.methods.append(method)

    for interface in table.interfaces.values():
        _give_methods_to_parts(interface)
    return table


def _parse_interface(row, table):
    name, id_, user, object_, version = row.match(
        r'interface (\w+) (?:local|id=(\d+) user=(\w+) object=(\w+))(?: version=(\w+))?',
        '"interface NAME local" or "interface NAME id=N user=CLASS object=CLASS"').groups()
    interface = Interface(row, name, id_ and int(id_), user, object_, version or '')
    if name in table.interfaces or any(other.id == interface.id for other in table.remoted):
        raise row.error('the name or the id of this interface is taken')
    return interface


def _parse_part(row, interface):
    optional, getter, runs = row.match(r'part (optional )?(\w+)((?: \d+(?:-\d+)?)+)', '"part GETTER SLOTS ..."').groups()
    for slot in (slot for run in runs.split() for slot in slot_range(run)):
        if slot in interface.parts:
            raise row.error(f'slot {slot} has a part')
        interface.parts[slot] = Part(row, getter, bool(optional))


def _give_methods_to_parts(interface):
    for slot, part in interface.parts.items():
        if slot >= len(interface.methods) or interface.methods[slot].reserved:
            raise part.row.error(f'{interface.name} has no method in slot {slot}')
        interface.methods[slot].part = part


def _parse_methods(row, wire_types):
    if row.text.endswith(' reserved'):
        slots = slot_range(row.match(r'(\d+(?:-\d+)?) reserved', 'slots before "reserved"')[1])
        return [Method(row, slot, f'ReservedSlot{slot}', 'u64', [], reserved=True) for slot in slots]

    slot, id_, result, name, text, mark = row.match(
        r'(\d+) (\d+|-) (\w+\**) (\w+)\((.*)\)(?: (secret|by hand))?', '"SLOT ID RESULT Name(parameters)"').groups()
    parameters = parse_parameters(row, text, wire_types)
    for parameter in parameters:
        parameter.secret |= mark == 'secret'
    return [Method(row, int(slot), name, result, parameters, None if id_ == '-' else int(id_), mark == 'by hand')]


def _check_method(method, interface, wire_types, function_ids):
    row = method.row
    if method.slot != len(interface.methods):
        raise row.error(f'expected slot {len(interface.methods)}')
    if method.function_id is None:
        return
    if interface.id is None:
        raise row.error('a method of a local interface has "-" for its function id')
    if method.function_id in function_ids or method.function_id == 0:
        raise row.error(f'function id {method.function_id} is taken')
    function_ids.add(method.function_id)

    if not method.by_hand:
        for type_ in [method.result] + [parameter.type for parameter in method.parameters]:
            if type_ not in SHORT_TYPES and type_ not in wire_types:
                raise row.error(f'no "type" row tells how {type_} crosses a pipe')
