"""The upload service, with the test as the depot builder."""

import os
import struct
import zlib

from kit import depot, wire
from selftest_client import ANONYMOUS, Story, encrypted_for, fetch


class UploadsTest(Story):
    def setUp(self):
        super().setUp()
        self.client = self.logged_on()
        self.connect()
        self.source = self.service.folder / "source"
        self.source.mkdir()
        (self.source / "data").write_bytes(os.urandom(40 * 100))

    def connect(self):
        self.server = self.beside(self.client, 35, is_encrypted=False)
        token = encrypted_for(self.service, struct.pack("<Q", self.client.pushed[850].fields.number(1)))
        self.assertEqual(self.server.ask(f"5801 1=hex:{token.hex()}", 5802).fields.number(1), 1)
        self.assertEqual([message.id for message in self.server.passed], [5806])

    def begin(self, options=""):
        """Chunks the source, and returns the baseline's id."""
        key = os.urandom(32)
        reply = self.server.ask(f"5809 1=11 2=hex:{encrypted_for(self.service, key).hex()} {options}", 5810).fields
        self.tree = depot.DepotTree(self.service.folder / "builder", 11, wire.unseal(key, reply.data(4)))
        self.manifest = depot.Manifest(11, 0, 1, self.tree.add_folder(self.source, 100))
        return reply.number(3)

    def send_manifest(self, options=""):
        """The reply, and the digests that it asks for."""
        packed = self.manifest.packed(self.tree.key)
        self.server.send(f"5803 1=11 2={len(packed)} {options}")
        self.server.send(f"5805 1=0 2=hex:{packed[:9].hex()}")
        reply = self.server.ask(f"5805 1=9 2=hex:{packed[9:].hex()}", 5804).fields
        bits = depot.unzipped(reply.data(6)) if reply.number(5) else reply.data(6)
        words = struct.unpack(f"<{len(bits) // 4}I", bits)
        return reply, [each for i, each in enumerate(self.manifest.digests()) if words and words[i // 32] >> i % 32 & 1]

    def send_chunks(self, digests, is_description=False, changes=""):
        entries = []
        for digest in digests:
            stored = self.tree.chunk_path(digest).read_bytes()
            data = depot.original_chunk(self.tree.key, stored)
            sizes = f"2={zlib.adler32(data, 0)} 3={len(data)} 5={len(stored)} 6={zlib.crc32(stored)}"
            content = "" if is_description else f"4=hex:{stored.hex()}"
            entries.append(f"2={{ 1=hex:{digest.hex()} {sizes} {content} {changes} }}")
        return self.server.ask(f"5807 1=11 3={int(is_description)} {' '.join(entries)}", 5808).fields.number(1)

    def fetch_manifest(self, manifest_id):
        reply = self.server.ask(f"5818 1=11 2=u64:{manifest_id} 3=5", 5819).fields
        return self.server.expect(5820).fields.data(3) if reply.number(1) == 1 else None

    def test_a_build_survives_a_broken_line_goes_live_and_is_the_next_baseline(self):
        build = self.server.ask("5838 1=10 2=first", 5839).fields.number(2)
        self.assertEqual(self.begin(), wire.NO_JOB)
        reply, missing = self.send_manifest(f"6={build}")
        self.assertEqual(missing, self.manifest.digests())
        self.assertIsNone(self.fetch_manifest(reply.number(2)))
        self.ask("after 1 5807 drop")
        self.assertEqual(self.send_chunks(missing[:33]), 1)
        self.assertRaises(ConnectionAbortedError, self.send_chunks, missing[33:])

        self.connect()
        self.ask("set upload-zip-bits=1")
        reply, rest = self.send_manifest(f"6={build}")
        self.assertEqual((rest, reply.number(3), reply.number(4)), (missing[33:], 40, 7))
        self.assertEqual(self.send_chunks(rest), 1)
        manifest_id, packed = reply.number(2), self.fetch_manifest(reply.number(2))
        self.manifest.id = manifest_id
        self.assertEqual(depot.Manifest.read(packed, self.tree.key), self.manifest)

        self.assertEqual(self.server.ask(f"5840 1={build} 2=10", 5841).fields.number(1), 1)
        customer = self.logged_on("", ANONYMOUS)
        self.assertIn(b'"%d"' % manifest_id, customer.ask("8903 2={ 1=10 }", 8904).fields.messages(1)[0].data(5))
        self.assertEqual(customer.ask("5438 1=11 2=10", 5439).fields.data(3), self.tree.key)
        self.assertEqual(fetch(self.ask("address main"), f"/depot/11/manifest/{manifest_id}/5")[1], packed)

        self.assertEqual(self.begin(), manifest_id)
        reply, missing = self.send_manifest()
        self.assertEqual((reply.number(2), reply.number(7), missing), (manifest_id, 1, []))
        self.assertEqual(self.ask("get uploaded-chunks"), "40")

    def test_wrong_chunks_are_refused(self):
        self.begin()
        first, second, *_ = self.send_manifest()[1]
        for changes in ("2=1", "3=1", "5=1", "6=1", f"1=hex:{second.hex()}"):
            self.assertEqual(self.send_chunks([first], changes=changes), 53, changes)
        self.assertEqual(self.server.ask("5823 1=1 2=ab 3=2 4=0", 5824).fields.number(1), 53)
        self.assertEqual(self.server.ask(f"5823 1=2 2=ab 3=2 4={zlib.crc32(b'ab')}", 5824).fields.number(1), 1)
        self.violations = 6
        self.assertEqual([self.ask("uploaded-chunks"), self.ask("manifests 11")], ["-", "-"])

    def test_a_build_for_a_local_content_server_only_describes_its_chunks(self):
        self.begin("5=1")
        reply, missing = self.send_manifest("9=1")
        self.assertEqual(self.send_chunks(missing, is_description=True), 1)
        stored = depot.Manifest.read(self.fetch_manifest(reply.number(2)), self.tree.key)
        self.assertEqual(stored.files, self.manifest.files)
        self.assertEqual([self.begin("5=1"), self.begin()], [reply.number(2), wire.NO_JOB])
        self.assertEqual(len(self.send_manifest()[1]), 40)
