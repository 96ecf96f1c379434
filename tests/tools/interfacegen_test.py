"""The generator of the interfaces: what it says about a bad row, and what it touches after a changed one."""

import os
import re
import shutil
import sys
import tempfile
import unittest
from pathlib import Path

ROOT = Path(__file__).resolve().parents[2]
sys.path.insert(0, str(ROOT / 'tools/interfacegen'))

from generate import generate, update_folder
from rows import TableError

# The table, a piece of it, what takes its place, and what the generator should say about that line.
BAD_ROWS = [
    ('interfaces', '  93   1206', '  94   1206', 'expected slot 93'),
    ('interfaces', '  93   1206', '  93    863', 'function id 863 is taken'),
    ('interfaces', 'SetRichPresence(AppId_t', 'SetRichPresence(AppID', 'no "type" row tells how AppID crosses a pipe'),
    ('interfaces', 'SetRichPresence(AppId_t app', 'SetRichPresence(AppId_t key', 'two parameters are named key'),
    ('interfaces', 'SetRichPresence(AppId_t app', 'SetRichPresence(AppId_t', 'expected a parameter, found "AppId_t"'),
    ('interfaces', 'dialog[size]', 'dialog[sise]', '[sise] is neither a mark nor an out-value'),
    ('interfaces', 'bytes pixels[last]', 'bytes pixels[first]', '[first] does not apply to pixels'),
    ('interfaces', 'count samples', 'count sample', '"count sample" names no array'),
    ('interfaces', 'part GetMasterServerQueries 40-46', 'part GetMasterServerQueries 40-47',
     'IClientMatchmaking has no method in slot 47'),
    ('interfaces', 'part GetMasterServerQueries 40-46', 'part GetMasterServerQueries 39-46', 'slot 39 has a part'),
    ('interfaces', 'IClientAudio  id=24', 'IClientAudio  id=23', 'the name or the id of this interface is taken'),
    ('adapters', 'CTavokUserV004  25 slots', 'CTavokUserV004  26 slots', '25 slots follow, not 26'),
    ('adapters', 'with interactive=false', 'with interaktiv=false', 'LogOn has no parameter interaktiv'),
    ('adapters', '4        GetLogonState', '4        GetPersonaState',
     'no interface of this version has a method GetPersonaState'),
    ('adapters', '8        GetStat(i32)', '8        GetStat', 'GetStat is overloaded: name the type of its last parameter'),
    ('adapters', 'as 3-6 in 006', 'as 3-7 in 006', 'version 006 has no such slots, or not as many'),
    ('adapters', 'RefreshTavok2Login               by hand', 'Refresh by hand', 'no "hand" line declares Refresh'),
    ('adapters', 'with type=LobbyTypeOf(flag), memberLimit=0', 'with memberLimit=0', 'nothing is passed for type'),
]


class Generator(unittest.TestCase):
    def setUp(self):
        self.folder = Path(self.enterContext(tempfile.TemporaryDirectory()))

    def copy_tables(self):
        for table in (ROOT / 'clientdll/interfaces').glob('*.tbl'):
            shutil.copy(table, self.folder)

    def edit(self, table, old, new):
        """Returns the place of the edit as "file:line"."""
        path = self.folder / f'{table}.tbl'
        without_comments = re.sub(r'(?m)^#.*', '#', path.read_text())
        before, found, after = without_comments.partition(old)
        self.assertTrue(found)
        path.write_text(before + new + after)
        return f'{path}:{before.count(chr(10)) + 1}'

    def test_names_file_and_line_of_a_bad_row(self):
        for table, old, new, message in BAD_ROWS:
            with self.subTest(new):
                self.copy_tables()
                place = self.edit(table, old, new)
                with self.assertRaises(TableError) as raised:
                    generate(self.folder)
                self.assertEqual(str(raised.exception), f'{place}: {message}')

    def test_a_changed_row_touches_only_the_files_of_its_interface(self):
        output = self.folder / 'output'
        self.copy_tables()
        update_folder(output, generate(self.folder))
        files = [path for path in output.rglob('*') if path.is_file()]
        for path in files:
            os.utime(path, (0, 0))

        self.edit('interfaces', 'PlayAudio(u32 song)', 'PlayAudio(u32 song, bool repeat)')
        update_folder(output, generate(self.folder))
        self.assertEqual({path.relative_to(output).as_posix() for path in files if path.stat().st_mtime},
                         {'interfaces/iclientaudio.h', 'library/iclientaudiomap.cpp', 'recording/iclientaudio.h'})


if __name__ == '__main__':
    unittest.main()
