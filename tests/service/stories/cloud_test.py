"""Cloud files: the lists at the CM, and the transfers at the cloud file server."""

import hashlib
import os

from kit.depot import zipped
from selftest_client import Story


class CloudTest(Story):
    def setUp(self):
        super().setUp()
        self.client = self.logged_on()
        self.cloud = self.at_cloud(self.client)

    def at_cloud(self, client):
        cloud = self.beside(client, 21)
        self.assertEqual(cloud.ask(f"5213 1=65576 2={client.pushed[850].fields.number(1)}", 5214).fields.number(1), 1)
        return cloud

    def upload(self, name, content, travelling=None, time=100):
        """The result. The first piece asks for a heartbeat."""
        travelling = content if travelling is None else travelling
        digest = "hex:" + hashlib.sha1(content).hexdigest()
        sizes = f"2={len(travelling)} 3={len(content)}"
        response = self.cloud.ask(f'5202 1=10 {sizes} 4={digest} 5={time} 6="{name}"', 5203)
        if response.fields.number(1) != 1:
            return response.fields.number(1)
        for offset in range(0, len(travelling), 10240):
            jobs = f"target={response.header.source} {'source=-1' if offset else ''}"
            self.cloud.send(f"5204 {jobs} 1={digest} 2={offset} 3=hex:{travelling[offset : offset + 10240].hex()}")
        self.cloud.passed = []
        return self.cloud.expect(5205).fields.number(1)

    def listing(self, app=10, client=None):
        files = (client or self.client).ask(f"5206 1={app}", 5207).fields.messages(1)
        return [(file.number(1), file.text(2), file.number(5), file.number(6)) for file in files]

    def test_a_file_goes_up_comes_down_and_belongs_to_its_account(self):
        content = os.urandom(12000) * 3
        packed = zipped(content)
        self.assertEqual(self.upload("A.sav", content, packed), 1)
        self.assertEqual([message.id for message in self.cloud.passed], [5216])
        self.assertEqual(self.ask("cloud-file alice 10 a.sav bytes"), content.hex())
        self.assertEqual(self.upload("A.sav", content, time=200), 29)
        self.assertEqual(self.client.ask("5230 1=10 2=A.sav", 5231).fields.number(5), 200)

        response = self.cloud.ask("5210 1=10 2=A.sav", 5211).fields
        self.assertEqual((response.number(3), response.number(4)), (len(packed), len(content)))
        self.assertEqual(b"".join(self.cloud.expect(5212).fields.data(3) for _ in range(2)), packed)

        self.ask("app 11 ufs/appidredirect=10")
        self.assertEqual(self.listing(11), [(11, "A.sav", 36000, 0)])
        self.ask("account bob")
        bob = self.logged_on("50=bob 51=secret")
        self.assertEqual(self.listing(client=bob), [])
        self.assertEqual(self.at_cloud(bob).ask("5210 1=10 2=A.sav", 5211).fields.number(1), 9)
        stolen = f"5213 1=65576 2={self.client.pushed[850].fields.number(1)}"
        self.assertEqual(self.beside(bob, 21).ask(stolen, 5214).fields.number(1), 15)
        self.violations = 1

    def test_only_an_explicit_delete_leaves_a_trace(self):
        self.assertEqual([self.upload("a", b""), self.upload("b", b"b")], [1, 1])
        requests = ["2=a 3=1", "2=b", "2=b"]
        self.assertEqual([self.cloud.ask(f"5219 1=10 {each}", 5220).fields.number(1) for each in requests], [1, 1, 29])
        self.assertEqual(self.listing(), [(10, "a", 0, 1)])
        self.assertEqual(self.cloud.ask("5210 1=10 2=a", 5211).fields.number(7), 1)
        self.assertEqual([self.ask(f"cloud-file alice 10 {name} state") for name in "ab"], ["deleted", "absent"])

    def test_a_wrong_or_broken_upload_leaves_the_old_file(self):
        self.ask('cloud-put alice 10 a "old"')
        self.assertEqual(self.upload("a", b"new", b"nex"), 53)
        self.violations = 1
        self.ask("after 1 5204 drop")
        self.assertRaises(ConnectionAbortedError, self.upload, "a", bytes(20000))
        self.assertEqual(self.ask("cloud-file alice 10 a text"), "old")
        self.assertEqual([self.ask(f"get {name}") for name in ("cloud-open", "open", "connections")], ["0", "1", "1"])

    def test_spoiled_downloads(self):
        self.ask("set cloud-piece=2")
        self.ask('cloud-put alice 10 a "abcd"')
        digest = hashlib.sha1(b"abcd").digest()
        cases = {
            "damaged": [],
            "bad-zip": [(digest, 0, b"??")],
            "wrong-byte": [(digest, 0, b"`b"), (digest, 2, b"cd")],
            "gap": [(digest, 1, b"ab"), (digest, 2, b"cd")],
            "wrong-digest": [(digest[::-1], 0, b"ab"), (digest, 2, b"cd")],
            "oversize": [(digest, 0, b"ab"), (digest, 2, b"cd!")],
            "stall": [(digest, 0, b"ab")],
        }
        for fault, expected in cases.items():
            self.ask(f"cloud-spoil alice 10 a {fault}")
            self.assertEqual(self.cloud.ask("5210 1=10 2=a", 5211).fields.number(1), 1 if expected else 53)
            self.cloud.passed = []
            self.cloud.ask("5219 1=10 2=other", 5220)
            pieces = [message.fields for message in self.cloud.passed]
            self.assertEqual([(piece.data(1), piece.number(2), piece.data(3)) for piece in pieces], expected, fault)
        self.ask("cloud-resume")
        self.assertEqual(self.cloud.receive().fields.data(3), b"cd")
        self.ask("@cloud drop")
        self.assertRaises(ConnectionAbortedError, self.cloud.receive)
        self.ask("set cloud=refuse")
        self.assertRaises(ConnectionRefusedError, self.beside, self.client, 21)
