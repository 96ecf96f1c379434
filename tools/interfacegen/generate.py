#!/usr/bin/env python3
"""generate.py OUTPUT_FOLDER

Writes the C++ that follows from clientdll/interfaces/interfaces.tbl and adapters.tbl. CMake runs it whenever it
configures. A file whose text stays the same is not touched, so a changed row rebuilds only what depends on it.

    interfaces/   the abstract internal interfaces           published/   the abstract class of every published version
    library/      proxies, dispatchers and adapters          recording/   implementations for the tests
"""

import sys
from pathlib import Path

sys.dont_write_bytecode = True

import forwards
import headers
import publishing
import recording
import remoting
from adapters import read_adapters
from interfaces import read_interfaces
from rows import TableError

ROOT = Path(__file__).resolve().parents[2]


def generate(tables):
    """The text of every generated file, by its path in the output folder."""
    table = read_interfaces(tables / 'interfaces.tbl')
    families = read_adapters(tables / 'adapters.tbl', table)
    types = headers.TypeIndex(ROOT, table.wire_types)

    files = {'interfaces/remoted.h': headers.remoted_list(table)}
    for interface in table.interfaces.values():
        files[interface.header] = headers.interface_header(interface, types)
        files[f'recording/{interface.name.lower()}.h'] = recording.recorder_header(interface)
        if interface.parts:
            files[f'interfaces/{interface.name[1:].lower()}forwards.h'] = forwards.forwards_header(interface)
    for interface in table.remoted:
        files[f'library/{interface.name.lower()}map.cpp'] = remoting.both_ends(interface, table.wire_types)

    files['library/adapters.byhand.h'] = publishing.by_hand_header(families, types)
    files['library/adapters.versions.cpp'] = publishing.version_list(families, table)
    for family in families:
        files[family.header] = publishing.published_header(family, types)
        files[f'library/adapters.{family.name.lower()}.cpp'] = publishing.family_source(family, table)

    # For tests only: whatever includes one of these is rebuilt after any change to the tables.
    for folder in ('interfaces/', 'published/', 'recording/'):
        files[folder + 'all.h'] = headers.header_file(headers.includes(*(name for name in files if name.startswith(folder))))
    return files


def is_generated(path):
    return path.read_bytes().startswith(headers.NOTICE.encode())


def update_folder(folder, files):
    for path in folder.rglob('*'):
        if path.is_file() and path.relative_to(folder).as_posix() not in files and is_generated(path):
            path.unlink()
    for name, text in files.items():
        path = folder / name
        if not path.exists() or path.read_text(encoding='utf-8') != text:
            path.parent.mkdir(parents=True, exist_ok=True)
            path.write_text(text, encoding='utf-8')


def main():
    if len(sys.argv) != 2:
        sys.exit(__doc__)
    try:
        update_folder(Path(sys.argv[1]), generate(ROOT / 'clientdll/interfaces'))
    except TableError as error:
        sys.exit(str(error))


if __name__ == '__main__':
    main()
