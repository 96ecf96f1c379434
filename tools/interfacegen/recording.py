"""Prints, for the tests, an implementation of an interface that writes down its calls (see tests/recording/recorder.h),
and a list with a sample call of each of its methods."""

from headers import block, header_file, includes
from rows import brackets, cpp_parameters, cpp_type, signature


def record(parameter):
    name = parameter.name
    if parameter.count_of or not name:
        return None
    if parameter.is_array:
        count = str(parameter.fixed_size or parameter.count_name)
        size = '1' if parameter.type == 'bytes' or parameter.in_bytes else f'sizeof( *{name} )'
        return f'm_recorder.{"Buffer" if parameter.out else "Array"}( {name}, {count}, {size} );'
    return f'm_recorder.{"Out" if parameter.out else "In"}( {name} );'


def sample_calls(interface):
    rows = []
    for method in interface.remoted_methods:
        arguments = ('SampleAppID()' if type_ == 'AppId_t' else f'Sample< {type_} >()'
                     for type_, _ in cpp_parameters(method.parameters) if type_ != '...')
        rows.append(f'\tROW( {interface.name}, {method.name}, {brackets(arguments)} )')
    return ['// ROW( interface, method, ( arguments ) ) for each method that crosses pipes.',
            '// The test defines Sample< T >() and SampleAppID().',
            ' \\\n'.join([f'#define FOR_EACH_METHOD_OF_{interface.name}( ROW )'] + rows)]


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
    return header_file(includes(interface.header, 'tests/recording/recorder.h'), lines, sample_calls(interface))
