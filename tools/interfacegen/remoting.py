"""Prints the proxy and the dispatcher of an interface.

This file decides the order of a call's steps. What each step does stands in clientdll/ipc/proxycall.h and dispatchcall.h.
"""

from headers import block, includes, source_file
from rows import brackets, cpp_parameters, cpp_type, declare, signature


def request_order(method):
    """The request as (parameter, part) pairs. An array has the parts 'count' and 'elements'; all else is 'whole'."""
    steps, at_the_end = [], []
    for parameter in method.parameters:
        if parameter.is_array and not parameter.out:
            steps.append((parameter, 'count'))
            (at_the_end if parameter.last else steps).append((parameter, 'elements'))
        elif parameter.has_count or not (parameter.out or parameter.count_of):
            steps.append((parameter, 'whole'))
    return steps + at_the_end


def reply_order(method):
    """The out-values and buffers in the order in which they follow the result."""
    outs = [parameter for parameter in method.parameters if parameter.out]
    order = [parameter for parameter in outs if parameter.first or parameter.counted_by == 'return']
    waiting = []    # a buffer that an out-value counts cannot come before that value
    for parameter in [parameter for parameter in outs if parameter not in order]:
        if parameter.is_array:
            order += waiting
            waiting = []
        (waiting if parameter.counted_by else order).append(parameter)
    return order + waiting


def sent_count(buffer, size_suffix=''):
    """The expression for how many elements of a buffer the reply holds, or None if it holds all."""
    if buffer.counted_by in (None, 'return'):
        return buffer.counted_by and 'returned'
    size = buffer.counted_by + size_suffix
    return f'returned == 0 ? {size} : 0' if buffer.only_on_zero else size


def call(function, *arguments):
    return function + brackets(argument for argument in arguments if argument)


def element_size(parameter):
    return '1' if parameter.type == 'bytes' or parameter.in_bytes else f'sizeof( {cpp_type(parameter.type)} )'


def proxy_put(parameter, part, wire_types):
    name = parameter.name
    if part == 'count':
        return call('ipc.PutCount', parameter.count_name)
    if part == 'elements':
        return call('ipc.PutElements', name, parameter.count_name, element_size(parameter))
    if parameter.out:
        return f'const auto {name}Buffer = ' + call('ipc.PutCapacity', name, parameter.count_name, element_size(parameter))
    kind = wire_types.get(parameter.type, parameter.type)
    function = {'string': 'PutString', 'strings': 'PutStrings', 'protobuf': 'PutMessage'}.get(kind, 'Put')
    return call('ipc.' + function, '*' + name if parameter.optional else name)


def proxy_get(parameter, method):
    name = parameter.name
    if parameter.fixed_size:
        return call('ipc.GetBuffer', f'{{ {name}, {parameter.fixed_size}, {element_size(parameter)} }}')
    if parameter.is_array:
        return call('ipc.GetBuffer', name + 'Buffer', sent_count(parameter, 'Sent'))
    counts_a_buffer = any(other.counted_by == name for other in method.parameters)
    return (f'const auto {name}Sent = ' if counts_a_buffer else '') + call('ipc.GetOut', name)


def proxy_body(method, wire_types):
    if method.function_id is None:
        return ['return m_target.m_hUser;' if method.name == 'GetHTavokUser' else 'return {};  // never crosses a pipe']

    lines = []
    for parameter in method.parameters:
        if parameter.optional:
            lines += [f'if ( !{parameter.name} )', '\treturn;' if method.result == 'void' else '\treturn {};']
    lines.append(f'CProxyCall ipc( m_target, {method.function_id}, "{method.name}" );')
    if method.by_hand:
        return lines + proxy_by_hand(method)

    steps = [proxy_put(parameter, part, wire_types) for parameter, part in request_order(method)] + ['ipc.Send()']
    outs = [proxy_get(parameter, method) for parameter in reply_order(method)]
    get_result = 'ipc.GetString()' if method.result == 'string' else f'ipc.Get< {cpp_type(method.result)} >()'
    if method.result == 'void':
        steps += outs
    elif outs:
        steps += ['const auto returned = ' + get_result, *outs, 'return returned']
    else:
        steps.append('return ' + get_result)
    return lines + [step + ';' for step in steps]


def proxy_by_hand(method):
    names = [name for _, name in cpp_parameters(method.parameters)]
    handed_over = call('Call' + method.name, 'ipc', *(name or 'args' for name in names))
    if all(names):
        return [f'return {handed_over};']
    return ['va_list args;', f'va_start( args, {names[-2]} );', f'const auto returned = {handed_over};', 'va_end( args );',
            'return returned;']


def proxy_class(interface, wire_types):
    name = interface.name + 'Map'
    lines = [f'class {name} final : public {interface.name}', '{', 'public:',
             f'\t{name}( HTavokUser hUser, HTavokPipe hPipe )',
             '\t\t: m_target{ k_pchInterfaceName, k_nInterfaceID, hUser, hPipe } {}']
    for method in interface.methods:
        if not method.reserved:
            head = signature(method.result, method.name, method.parameters, named=method.function_id is not None)
            lines += ['', *block(head + ' override', proxy_body(method, wire_types), indent=1)]
    return lines + ['', 'private:', '\tconst ProxyTarget_t m_target;', '};']


def mask(parameter):
    return 'k_ETraceSecret' if parameter.secret else None


def lies_in_reply(buffer, method):
    """Whether the place and size of a buffer in the reply are known before the call, and it needs no alignment."""
    return (buffer.type == 'bytes' and not buffer.counted_by and reply_order(method)[0] is buffer
            and method.result not in ('void', 'string'))


def dispatch_buffer(buffer, method):
    in_reply = lies_in_reply(buffer, method)
    flags = {'k_EOutBufferNeverNull': buffer.never_null, 'k_EOutBufferInBytes': buffer.in_bytes, 'k_EOutBufferInReply': in_reply}
    return call(f'COutBuffer< {cpp_type(buffer.type)} > {buffer.name}', 'ipc', ' | '.join(filter(flags.get, flags)),
                in_reply and f'sizeof( {cpp_type(method.result)} )')


def dispatch_get(parameter, part, method, wire_types):
    name, type_ = parameter.name, cpp_type(parameter.type)
    kind = wire_types.get(parameter.type, parameter.type)
    if part == 'count':
        return [f'CInArray< {type_} > {name}( ipc )']
    if part == 'elements':
        return [call(name + '.GetElements', 'ipc', mask(parameter))]
    if parameter.out:
        return [dispatch_buffer(parameter, method)]
    if parameter.optional:
        return [f'{type_} {name}Storage', f'const auto {name} = ipc.GetOptional( {name}Storage )']
    if kind == 'strings':
        return [f'CUtlMemory< const char * > {name}Storage', f'const auto {name} = ipc.GetStrings( {name}Storage )']
    if kind == 'protobuf':
        return [f'{type_} {name}', f'ipc.GetMessage( {name} )']
    return [f'const auto {name} = ' + call('ipc.GetString' if kind == 'string' else f'ipc.Get< {type_} >', mask(parameter))]


def dispatch_storage(parameter):
    type_ = cpp_type(parameter.type)
    size = f'[{parameter.fixed_size}]' if parameter.fixed_size else ''
    return f'{declare(type_, parameter.name)}{size} = ' + (f'{type_}( {parameter.initial} )' if parameter.initial else '{}')


def dispatch_arguments(parameter):
    name = parameter.name
    if parameter.count_of:
        return [parameter.count_of.name + '.Count()']
    if parameter.has_count:
        return [name + '.Base()'] + [name + '.Count()'] * (not parameter.count_apart)
    return ['&' + name if parameter.by_address or (parameter.out and not parameter.is_array) else name]


def dispatch_put(parameter):
    if parameter.fixed_size:
        return call('ipc.PutFixedText', parameter.name, str(parameter.fixed_size), mask(parameter))
    if parameter.is_array:
        count = sent_count(parameter) or (parameter.secret and parameter.name + '.Count()')
        return call('ipc.PutBuffer', parameter.name, count, mask(parameter))
    return call('ipc.Put', parameter.name, mask(parameter))


def dispatch_body(method, wire_types):
    lines = [f'ipc.Begin( "{method.name}" );']
    if method.by_hand:
        return lines + [f'Serve{method.name}( impl, ipc );']

    for parameter, part in request_order(method):
        lines += [step + ';' for step in dispatch_get(parameter, part, method, wire_types)]
    lines += [dispatch_storage(parameter) + ';' for parameter in method.parameters if parameter.out and not parameter.has_count]
    if any(parameter.has_count for parameter in method.parameters):
        lines += ['if ( ipc.BRefused() )', '\treturn;']

    invocation = call('impl.' + method.name, *(each for parameter in method.parameters for each in dispatch_arguments(parameter)))
    if method.result == 'void':
        lines += [invocation + ';', 'ipc.PutNoResult();']
    else:
        lines += [f'const auto returned = {invocation};', 'ipc.PutResult( returned );']
    return lines + [dispatch_put(parameter) + ';' for parameter in reply_order(method)]


def dispatcher(interface, wire_types):
    """One function for each method, so that a stack trace names the call; then the switch over the function ids."""
    name = interface.name
    functions, cases = [], []
    for method in interface.remoted_methods:
        function = f'Serve{method.name}_{method.function_id}'
        functions.append(block(f'static void {function}( {name} &impl, CDispatchCall &ipc )', dispatch_body(method, wire_types)))
        cases.append(f'case {method.function_id}: return {function}( *pImpl, ipc );')
    entry = block(f'void Dispatch{name}( {name} *pImpl, CUtlBuffer &bufRequest, CUtlBuffer &bufReply )',
                  [f'CDispatchCall ipc( {name}::k_pchInterfaceName, bufRequest, bufReply );',
                   'switch ( ipc.GetFunctionID() )', '{', *cases, '}'])
    return functions + [entry]


def size_checks(interface, wire_types):
    """Values travel as they lie in memory, so each C++ type must have the size that its "type" row gives."""
    used = {type_ for method in interface.remoted_methods
            for type_ in [method.result] + [each.type for each in method.parameters]}
    return [f'static_assert( sizeof( {name} ) == {kind if kind.isdigit() else int(kind[1:]) // 8} );'
            for name, kind in wire_types.items() if name in used and kind not in ('strings', 'protobuf')]


def both_ends(interface, wire_types):
    name = interface.name
    has_message = any(wire_types.get(parameter.type) == 'protobuf'
                      for method in interface.methods for parameter in method.parameters)
    messages = ['iclient_objects.pb.h'] if has_message else []
    return source_file(
        includes(interface.header),
        includes('clientdll/ipc/byhand.h', 'clientdll/ipc/dispatchcall.h', 'clientdll/ipc/proxycall.h', *messages),
        size_checks(interface, wire_types),
        proxy_class(interface, wire_types),
        block(f'{name} *Create{name}Map( HTavokUser hUser, HTavokPipe hPipe )', [f'return new {name}Map( hUser, hPipe );']),
        block(f'void DestroyProxy( {name} *pProxy )', [f'delete static_cast< {name}Map * >( pProxy );']),
        *dispatcher(interface, wire_types))
