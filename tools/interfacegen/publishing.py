"""Prints the published versions: their abstract classes, their adapters, and the list of them all.

The helpers that the printed code calls are in clientdll/interfaces/adapter.h.
"""

from adapters import ENGINE
from headers import abstract_class, block, header_file, includes, source_file
from rows import brackets, cpp_parameters, cpp_type, declare, signature

HELD = 'const HeldInterfaces_t &held'


def usage(family):
    """The head of a published header: how a game gets the newest version."""
    newest = next((version for version in family.versions if version.abstract), family.versions[-1])
    name = newest.abstract or newest.numbered_class
    if newest.exported:
        return [f'// The client object, through which a game gets every other interface. {name} is the newest version:', '//',
                f'//\tauto *pClient = static_cast< {name} * >( CreateInterface( {name}::k_pchInterfaceVersion, NULL ) );']
    return [f'// {name} is the newest version. A game gets it from the client object (published/itavokclient.h):', '//',
            f'//\tauto *p = static_cast< {name} * >(',
            f'//\t\tpClient->GetITavokGenericInterface( hUser, hPipe, {name}::k_pchInterfaceVersion ) );']


def declaration(slot):
    """Names the method behind a slot if it has another name, because only the method is documented."""
    comment = f'  // {slot.method.name}' if slot.method and slot.method.name != slot.name else ''
    return f'virtual {signature(slot.result, slot.name, slot.parameters)} = 0;{comment}'


def published_header(family, types):
    classes = []
    for version in family.versions:
        name = version.abstract or version.numbered_class
        members = [f'static constexpr const char *k_pchInterfaceVersion = "{version.strings[-1]}";']
        members += [declaration(slot) for slot in version.slots]
        alias = [f'using {version.numbered_class} = {name};'] if name != version.numbered_class else []
        classes.append(abstract_class(name, members) + alias)
    return header_file(usage(family), *types.preamble([slot for version in family.versions for slot in version.slots]), *classes)


def arguments(parameter, value):
    """What a slot passes for one of its method's parameters; `value` is None for a public one."""
    if value is None:
        return [name for _, name in parameter.cpp()]
    if value == 'current':
        return ['GetDefaultGameID()' + ('' if parameter.type == 'CGameID' else '.AppID()')]
    if value == 'dropped':
        return ['&' + parameter.name]
    if value.isdigit():
        return [f'{cpp_type(parameter.type)}( {value} )']
    return [value, '0'] if parameter.has_count else [value]


def forwarding_body(slot):
    method = slot.method
    lines = [f'{cpp_type(parameter.type)} {parameter.name} = {{}};'
             for parameter in method.parameters if slot.values.get(parameter.name) == 'dropped']
    target = 'ClientEngine().' if slot.interface == ENGINE else f'm_held.m_p{slot.interface}->'
    call = target + method.name + brackets(
        argument for parameter in method.parameters for argument in arguments(parameter, slot.values.get(parameter.name)))

    if slot.result == 'void':
        return lines + [call + ';']
    if slot.result != method.result:
        call += ' == k_EResultOK' if method.result == 'EResult' else ' != 0'
    return lines + [f'return {call};']


def slot_body(slot):
    names = [name for _, name in cpp_parameters(slot.parameters)]
    if slot.constant:
        return [f'return {slot.constant};']
    if slot.by_hand:
        return [f'return ByHand::{slot.name}{brackets(["m_held"] + names)};']
    if slot.adapter_family:
        user = 'user' if 'user' in names else 'k_hTavokUserInvalid'
        family = 'NULL' if slot.adapter_family == 'any' else f'"{slot.adapter_family}"'
        return [f'return GetOrCreateAdapter( {user}, pipe, version, {family} );']
    return forwarding_body(slot)


def adapter_class(version):
    name = version.adapter_class
    lines = [f'class {name} final : public {version.numbered_class}', '{', 'public:',
             f'\texplicit constexpr {name}( {HELD} ) : m_held( held ) {{}}']
    for slot in version.slots:
        lines += ['', *block(signature(slot.result, slot.name, slot.parameters) + ' override', slot_body(slot), indent=1)]
    return lines + ['', 'private:', '\tconst HeldInterfaces_t m_held;', '};']


def factory_head(version):
    return f'void *Create{version.adapter_class}( {HELD} )'


def factory(version):
    name = version.adapter_class
    if not version.exported:
        return block(factory_head(version), [f'return NewAdapter< {name} >( held );'])
    return [f'static constinit {name} s_{name}( {{ .m_nVersion = {version.number} }} );'] + [
        f'static CInterfaceRegistration s_Register{string}( []() -> void * {{ return &s_{name}; }}, "{string}" );'
        for string in version.strings]


def family_source(family, table):
    used = sorted({table.interfaces[slot.interface].header
                   for version in family.versions for slot in version.slots if slot.interface})
    return source_file(
        includes(family.header),
        includes('clientdll/interfaces/adapter.h', 'core1/interface.h', *used, 'library/adapters.byhand.h'),
        ['// Some old versions take parameters that no method wants any more.',
         '#pragma GCC diagnostic ignored "-Wunused-parameter"'],
        *(each for version in family.versions for each in (adapter_class(version), factory(version))))


def by_hand_header(families, types):
    slots = [slot for family in families for slot in family.by_hand.values()]
    declarations = [declare(cpp_type(slot.result), slot.name)
                    + brackets([HELD] + [declare(*pair) for pair in cpp_parameters(slot.parameters)]) + ';' for slot in slots]
    return header_file(*types.preamble(slots), ['struct HeldInterfaces_t;'], ['namespace ByHand', '{', *declarations, '}'])


def fetch_name(version):
    return 'BFetch' + '_'.join(interface.name for interface in version.interfaces)


def fetch_function(version):
    """Asks the engine for the interfaces that a version holds."""
    lines = []
    for interface in version.interfaces:
        user = '' if interface.user == 'none' else 'hUser, '
        getter = f'ClientEngine().Get{interface.name}( {user}hPipe, "{interface.version}" )'
        lines += [f'if ( !( held.m_p{interface.name} = {getter} ) )', '\treturn false;']
    parameters = '[[maybe_unused]] HTavokUser hUser, HTavokPipe hPipe, HeldInterfaces_t &held'
    return block(f'static bool {fetch_name(version)}( {parameters} )', lines + ['return true;'])


def version_list(families, table):
    listed = [(family, version) for family in families for version in family.versions if not version.exported]
    rows = []
    for family, version in listed:
        getter = 'NULL' if version.any_getter else f'"{family.name}"'
        rows += [f'\t{{ "{string}", {getter}, {version.number}, {fetch_name(version)}, Create{version.adapter_class} }},'
                 for string in version.strings]
    return source_file(
        includes('clientdll/interfaces/adapter.h', table.interfaces[ENGINE].header),
        [factory_head(version) + ';' for _, version in listed],
        *{fetch_name(version): fetch_function(version) for _, version in listed}.values(),
        ['static constexpr PublishedVersion_t k_rgVersions[] = {', *rows, '};'],
        block('std::span< const PublishedVersion_t > GetPublishedVersions()', ['return k_rgVersions;']))
