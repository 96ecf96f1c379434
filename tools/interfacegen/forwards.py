"""Prints the base class of an object whose interface is served by several classes: it passes some methods to the parts."""

from headers import block, header_file, includes
from rows import brackets, cpp_parameters, signature


def forward(method):
    """The method, as a call of the part. Without a part, the result is 0."""
    part = method.part
    call = f'{method.name}{brackets(name for _, name in cpp_parameters(method.parameters))};'
    body = [f'return Owner().{part.getter}().{call}']
    if part.optional:
        body = [f'if ( auto *pPart = Owner().{part.getter}() )', f'\treturn pPart->{call}']
        if method.result != 'void':
            body.append('return {};')
    return block(signature(method.result, method.name, method.parameters) + ' final', body, indent=1) + ['']


def forwards_header(interface):
    name = f'C{interface.name[1:]}Forwards'
    comment = [f'// The base of the object that implements {interface.name}: class {interface.object} : public {name}< {interface.object} >.',
               '// It passes these methods to the parts that serve them. They are private, so that the library\'s own code calls the part.']
    methods = [line for method in interface.methods if method.part for line in forward(method)]
    return header_file(
        includes(interface.header),
        comment + ['template < class TOwner >', f'class {name} : public {interface.name}', '{', *methods,
                   '\tTOwner &Owner() { return static_cast< TOwner & >( *this ); }', '',
                   'protected:', f'\t~{name}() = default;', '};'])
