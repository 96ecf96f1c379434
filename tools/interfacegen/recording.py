"""Prints, for the tests, an implementation of an interface that writes down its calls: see tests/recording/recorder.h."""

from headers import block, header_file, includes
from rows import cpp_type, signature


def record(parameter):
    name = parameter.name
    if parameter.count_of or not name:
        return None
    if parameter.is_array:
        count = str(parameter.fixed_size or parameter.count_name)
        size = '1' if parameter.type == 'bytes' or parameter.in_bytes else f'sizeof( *{name} )'
        return f'm_recorder.{"Buffer" if parameter.out else "Array"}( {name}, {count}, {size} );'
    return f'm_recorder.{"Out" if parameter.out else "In"}( {name} );'


def recorder_header(interface):
    name = 'CRecording' + interface.name
    lines = [f'class {name} : public {interface.name}', '{', 'public:',
             f'\texplicit {name}( CRecorder &recorder ) : m_recorder( recorder ) {{}}']
    for method in interface.methods:
        if not method.reserved:
            body = [f'm_recorder.Begin( "{method.name}" );', *filter(None, map(record, method.parameters)),
                    f'return m_recorder.End< {cpp_type(method.result)} >();']
            lines += ['', *block(signature(method.result, method.name, method.parameters) + ' override', body, indent=1)]
    lines += ['', 'protected:', '\tCRecorder &m_recorder;', '};']
    return header_file(includes(interface.header, 'tests/recording/recorder.h'), lines)
