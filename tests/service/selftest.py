"""Tries the stand-ins that have logic of their own, so that a failing trial points at the library."""

import hashlib
import os
import pathlib
import random
import re
import select
import socket
import struct
import subprocess
import sys
import tempfile
import time
import unittest
import zlib

from cryptography.hazmat.primitives import hashes, serialization
from cryptography.hazmat.primitives.asymmetric import padding

from kit import depot, notation, protobuf, wire
from kit.reliable import Type
from selftest_client import ALICE, ANONYMOUS, CLIENT_ID, Client, Running, Story, UdpClient
from selftest_client import encrypted_for, fetch, response_with


class PeerTest(unittest.TestCase):
    """The single-purpose peers, driven as the library's tests drive them."""

    def test_encrypted_messages_cross_a_bad_network_whole_once_and_in_order(self):
        server = Running(self, "cm_udp", "encrypted=1", "eager=1")
        relay = Running(self, "relay", f"to={server.port}")
        client = UdpClient(relay.connect(self, socket.SOCK_DGRAM))
        relay.ask("set loss=10 repeat=5 swap=5")

        key = os.urandom(32)
        self.assertEqual(client.receive(), wire.struct_message(1303, 1, 1))
        client.peer.send(Type.DATA, response_with(key, server))
        self.assertEqual(client.receive(), wire.struct_message(1305, 1))

        messages = [random.Random(size).randbytes(size) for size in [0, 300_000, *range(1100, 1200)]]
        for message in messages:
            client.peer.send(Type.DATA, wire.seal(key, message))
        for message in messages:
            self.assertEqual(wire.unseal(key, client.receive()), message)
        client.peer.send(Type.DISCONNECT)
        client.run_until(lambda: client.is_finished)

        sized = b"".join(wire.words(len(message)) + message for message in messages)
        self.assertEqual(server.ask("digest"), hashlib.sha256(sized).hexdigest())
        self.assertEqual([server.ask(f"get {name}") for name in ("violations", "open")], ["0", "0"])
        for name in ("dropped", "repeated", "swapped"):
            self.assertGreater(int(relay.ask(f"get {name}")), 0)

    def test_a_connect_after_a_search_is_accepted_and_eight_packets_fly(self):
        server = Running(self, "cm_udp", "load=7", "speed=0.001")
        client = UdpClient(server.connect(self, socket.SOCK_DGRAM), after_search=True)
        self.assertEqual((client.load, client.accept.type, client.accept.seq, client.accept.ack), (7, 4, 2, 1))

        # The accept is still unacknowledged, and takes one place in the window.
        server.ask("send ab*20000")
        headers = [struct.unpack_from("<4sHBB7I", client.socket.recv(2048)) for _ in range(7)]
        ids = (client.accept.source, CLIENT_ID)
        self.assertEqual(headers, [(b"ZU01", 1164, 6, 0, *ids, seq, 1, 18, 3, 20000) for seq in range(3, 10)])
        self.assertEqual(select.select([client.socket], [], [], 0.1)[0], [])

    def test_the_pieces_of_a_script_never_share_a_read(self):
        server = Running(self, "http_server")
        server.ask("route /a 6162 bytewise:6364 close")
        client = server.connect(self)
        request = b"GET /a?b=c HTTP/1.1\r\nContent-Length: 2\r\n\r\nhi"
        client.sendall(request)
        for piece in (b"ab", b"c", b"d", b""):
            time.sleep(0.02)
            self.assertEqual(client.recv(100), piece)
        self.assertEqual(server.ask("request 0"), request.hex())


def text_of(key, tree):
    """The first value of a key in `KeyValues` text."""
    return re.search(f'"{key}"\\s+"([^"]*)"', tree.decode())[1]


def make_tree(test):
    """A folder with a repeated chunk, an empty file, an empty folder and an executable."""
    folder = pathlib.Path(test.enterContext(tempfile.TemporaryDirectory()))
    (folder / "Bin/empty").mkdir(parents=True)
    (folder / "Bin/run").write_bytes(b"a" * 2000 + b"tail")
    (folder / "Bin/run").chmod(0o755)
    (folder / "nothing").touch()
    return folder


class FormatTest(unittest.TestCase):
    """Encoders against bytes that were worked out by hand."""

    def test_the_notation_gives_these_bytes(self):
        cases = {
            "1=150 16=-1": "089601 8001ffffffffffffffffff01",
            '2="a b\\0\\xff\\"" 3=word 4=': "1206 61206200ff22 1a04 776f7264 2200",
            "1=u32:1 2=u64:-1 3=f32:0.5": "0d01000000 11ffffffffffffffff 1d0000003f",
            "2={ 1=7 2={} }*2 hex:12ff*2": "1204 0807 1200 1204 0807 1200 12ff12ff",
            'u8:1*2 u16:0x102 str:"a" str4:b': "0101 0201 6100 62000000",
            "kv:{ r={ s=x i=5 } }": "007200 0173007800 02690005000000 08 08",
        }
        for text, expected in cases.items():
            with self.subTest(text):
                self.assertEqual(protobuf.encode(notation.parse(text)), bytes.fromhex(expected))
        for text in ("1={ 2=3", "1=2 }", '1="open', "7", "x=1"):
            with self.subTest(text), self.assertRaises(ValueError):
                protobuf.encode(notation.parse(text))

    def test_a_manifest_has_these_bytes(self):
        digest = hashlib.sha1(b"abc").digest()
        file = depot.File("Bin\\a.txt", 0, 3, digest, [depot.Chunk(digest, 0x024A0126, 0, 3, 0)])
        expected = """4d494e46 14000000 080a 118877665544332211 1801 2000 2d758f0126
            4d46494c 67000000 0a65 0a0942696e5c612e747874 1214ba15e0b0684f5d290253bb64f629b9adf002bb9c 1800 2003
            2a14a9993e364706816aba3e25717850c26c9cd0d89d
            3228a9993e364706816aba3e25717850c26c9cd0d89d 26014a02 0000000000000000 03000000 00000000
            4d534947 00000000"""
        self.assertEqual(depot.Manifest(10, 0x1122334455667788, 1, [file]).sections(), bytes.fromhex(expected))

    def test_the_depot_maker_gets_a_folder_back_from_its_store(self):
        source, out = make_tree(self), pathlib.Path(self.enterContext(tempfile.TemporaryDirectory()))

        def run(*words, program="depot_maker.py"):
            command = [sys.executable, pathlib.Path(__file__).with_name(program), *words]
            return subprocess.run(command, capture_output=True, text=True, check=True).stdout

        key = "key=" + run("make", source, out, "depot=11", "manifest-id=7", "chunk-size=1000").split()[1]
        manifest, store = out / "11_7.manifest", out / "11_depotcache_1.csd"
        listing = [line.split() for line in run("list", manifest, key).splitlines()]
        self.assertEqual(listing[2], ["2004", "0x20", hashlib.sha1(b"a" * 2000 + b"tail").hexdigest(), "3", "Bin\\run"])
        self.assertEqual(store.with_suffix(".csm").stat().st_size, 16 + 2 * 36)
        self.assertIn("0x20         2004     3  Bin\\run\n", run(manifest, key.removeprefix("key="), program="show.py"))
        self.assertIn("2 chunks of depot 11\n", run(store.with_suffix(".csm"), program="show.py"))
        run("extract", manifest, store, out / "copy", key)
        self.assertEqual(subprocess.run(["diff", "-r", source, out / "copy"], check=False).returncode, 0)


class ServiceTest(Story):
    """The core, and the areas of logon and content. The other areas have their stories in stories/."""

    def test_both_transports_log_on_and_a_second_logon_ousts_the_first(self):
        first = self.logged_on(transport="udp")
        self.assertEqual(list(first.pushed), [5501, 880, 768, 5456, 5430, 5528, 5507, 767, 850, 780, 779])
        self.assertEqual(str(first.header.account), self.ask("get alice id"))
        second = self.logged_on()
        self.assertEqual(first.expect(757).fields.number(1), 6)
        self.assertEqual(list(self.logged_on("", ANONYMOUS).pushed), [5501, 880])

        second.send("706")
        self.await_answer("@alice session state", "offline")
        self.assertEqual([self.ask(f"get {name}") for name in ("logons", "online", "udp-connections")], ["3", "1", "1"])
        self.ask("@all drop")
        self.assertEqual(self.ask("get open"), "0")
        self.assertRaises(ConnectionAbortedError, second.receive)

    def test_guard_code_sentry_file_and_login_key(self):
        self.ask("account alice guard-code=007")
        refusals = {"50=alice 51=no": 5, "50=bob 51=secret": 5, "60=nokey": 5, ALICE: 63, f'{ALICE} 84="7"': 65}
        for fields, result in refusals.items():
            self.assertEqual(Client(self, self.service).log_on(fields).number(1), result, fields)

        client = self.logged_on(f'{ALICE} 8=1 84=str20:"007"')
        key = client.pushed[5463].fields
        client.send(f"5464 1={key.number(1)}")
        self.await_answer("get alice login-key", key.text(2))
        self.logged_on(f'60=str20:"{key.text(2)}"')
        self.logged_on(f"{ALICE} 83=hex:{hashlib.sha1(client.pushed[5537].fields.data(4)).hexdigest()}")

    def test_what_a_test_sends_arrives_byte_for_byte(self):
        client = self.logged_on()
        ids = struct.pack("<QI", client.header.account, client.header.session).hex()
        header = f"f3020000 24 0200 {'ff' * 8} 03{'00' * 7} ef {ids}"
        cases = {
            "768 target=5 session=9 account=1 1=7": "00030080 14000000 090100000000000000 1009 590500000000000000 0807",
            "755 struct source=3 u32:5 u32:1 cut=1": f"{header} 05000000 010000",
            "1201 plain u8:1": f"b1040000 {'ff' * 16} 01",
            "raw hex:0102": "0102",
        }
        for text, expected in cases.items():
            self.ask(f"@alice send {text}")
            self.assertEqual(wire.unseal(client.key, client.link.receive()), bytes.fromhex(expected), text)

        self.ask("batch gzip { raw hex:0102 }*500")
        multi = client.expect(1).fields
        self.assertEqual((multi.number(1), zlib.decompress(multi.data(2), 31)), (3000, b"\2\0\0\0\1\2" * 500))

    def test_a_test_reads_any_field(self):
        client = self.logged_on()
        client.send('9001 header={ 3=440 } 1=-2 4={ 6=1 } 4={ 6=u32:2 } 7={ u8:0 str:"a\\n" str:b }')
        client.send("9002 struct u16:7 u32:-1")
        self.await_answer("@alice log", "5514 5549 9001 9002")
        cases = {
            "field 9001 0 1:signed": "-2",
            "field 9001 0 4#": "2",
            "field 9001 -1 4[0].6": "1",
            "field 9001 0 4.6": "2",
            "field 9001 0 5.1": "absent",
            "field 9001 0 7.str@1": "a\\n",
            "field 9001 0 7.str[1]@1": "b",
            "field 9001 0 header.3": "440",
            "field 9002 0 source": str(Client.JOB),
            "field 9002 0 i32@2": "-1",
            "field 9002 0 size": "6",
            "fields 9001 0": "1 4 4 7",
            "bytes 9002 0": "0700ffffffff",
            "show 5514 0": '5514 source=4660 1=65576 50="alice" 51="secret"',
            "@anonymous count 5514": "0",
            "field ClientLogon 0 50": "alice",
        }
        self.assertEqual({command: self.ask(command) for command in cases}, cases)
        self.assertTrue(self.service.ask("field 9001 1 1").startswith("error "))

    def test_scripts_play_in_order_and_only_for_their_sessions(self):
        for command in ("@bob on 5514 drop", "once 5514 reply 751 1=20", "once 5514 hold; pause 1; usual"):
            self.ask(command)
        self.ask("amend 751 3=1 11=absent")
        self.ask("mute ClientLicenseList")
        client = Client(self, self.service)
        self.assertEqual(client.log_on(ALICE).number(1), 20)
        client.send(f"5514 1=65576 {ALICE}")
        self.await_answer("count 5514", "2")
        self.assertEqual(self.ask("get online"), "0")
        self.ask("release 5514")
        response = client.expect(751).fields
        self.assertEqual((response.number(1), response.number(3), 11 in response), (1, 1, False))
        self.assertNotIn(780, [message.id for message in client.settle()])

        self.ask("on 5438 unavailable")
        client.send("5438 1=1")
        self.assertEqual(client.expect(5500).body, struct.pack("<QII", Client.JOB, 5438, 41))
        self.ask("answer 5438 0 ClientGetDepotDecryptionKeyResponse 1=9")
        self.assertEqual(client.expect(5439).header.target, Client.JOB)
        self.ask("on 5438")
        self.assertEqual(client.ask("5438 1=1", 5439).fields.number(1), 15)
        self.assertRaises(ConnectionAbortedError, Client(self, self.service).log_on, "50=bob 51=x")
        for mistake in ("on 5438 reply 5439 7", "count NoSuchMessage"):
            self.assertTrue(self.service.ask(mistake).startswith("error "))

    def test_transports_refuse_or_swallow_and_come_back(self):
        kept = self.logged_on()
        self.ask("set tcp=refuse udp=swallow")
        self.assertRaises(ConnectionRefusedError, self.service.connect, self)
        probe = self.service.connect(self, socket.SOCK_DGRAM)
        probe.settimeout(0.05)
        self.assertRaises(TimeoutError, UdpClient, probe)
        self.await_answer("get pings", "1")
        self.ask("set tcp=open udp=open")
        self.logged_on("", ANONYMOUS, "tcp")
        self.logged_on("", ANONYMOUS, "udp")
        self.ask("@alice reset")
        self.assertRaises(ConnectionResetError, kept.receive)

    def test_account_requests_change_the_accounts(self):
        anonymous = self.logged_on("", ANONYMOUS)
        create = "5462 struct u8:0 str:carol str:first str:c@example.org str:why str:because"
        self.assertEqual([anonymous.ask(create, 5403).body for _ in range(2)], [wire.words(1), wire.words(14)])
        carol = self.logged_on("50=carol 51=first")
        for current, result in (("wrong", 5), ("first", 1)):
            reply = carol.ask(f'5457 struct u8:0 str:{current} str:second str:""', 805)
            self.assertEqual(reply.body, wire.words(result))
        self.assertEqual(carol.ask("5544 1=second 2=alice@example.org 4=1", 5545).fields.number(1), 1)
        self.assertEqual(carol.ask("5549 1=alice@example.org 2=3", 5550).fields.number(4), 2)
        self.assertEqual(self.ask("get carol password"), "second")

    def test_a_web_logon_takes_a_nonce_once(self):
        client = self.logged_on()
        key, nonce = os.urandom(32), client.ask("5585", 5586).fields.data(11)
        form = {"tavokid": client.header.account, "sessionkey": encrypted_for(self.service, key)}
        form["encrypted_loginkey"] = wire.seal(key, nonce.ljust(20, b"\0"))
        path = "/ITavokUserAuth/AuthenticateUser/v0001/"
        first, second = (fetch(self.ask("address main"), path, form) for _ in range(2))
        self.assertEqual((first[0], text_of("token", first[1]), second[0]), (200, self.ask("web-token alice"), 403))
        self.assertEqual(self.ask("http-field /ITavok* 0 form.tavokid"), self.ask("get alice id"))

    def test_product_info_follows_licences_tokens_and_changes(self):
        client = self.logged_on()
        before = self.ask("get change-number")
        self.ask('app 10 token=77 common/name="A Game" config={ installdir=game }')
        self.ask("package 5 apps={ 10 } depots={ 11 }")
        changes = client.ask(f"8901 1={before} 2=1 3=1", 8902).fields
        self.assertEqual([[each.number(1) for each in changes.messages(field)] for field in (4, 5)], [[5], [10]])

        reply = client.ask("8903 2={ 1=10 } 2={ 1=99 }", 8904).fields
        self.assertEqual((reply.messages(1)[0].number(3), reply.numbers(2)), (1, [99]))
        self.assertNotIn(b"installdir", reply.messages(1)[0].data(5))
        self.assertEqual(client.ask("8905 2=10", 8906).fields.numbers(4), [10])
        self.ask("licence alice 5 7=64")
        licences = client.expect(780).fields.messages(2)
        self.assertEqual([(each.number(1), each.number(7)) for each in licences], [(0, 0), (5, 64)])
        self.assertEqual(client.ask("8905 2=10", 8906).fields.messages(3)[0].number(2), 77)
        self.assertEqual(client.ask("5438 1=11", 5439).fields.data(3).hex(), self.ask("depot-key 11"))

        self.ask("set per-response=1")
        first, second = client.ask("8903 1={ 1=5 } 2={ 1=10 2=77 }", 8904).fields, client.expect(8904).fields
        self.assertEqual((first.number(6), second.number(6)), (1, 0))
        self.assertEqual(text_of("installdir", first.messages(1)[0].data(5)), "game")
        buffer = second.messages(3)[0].data(5)
        self.assertTrue(buffer.startswith(b"\1\0\0\0\x005\0") and b"\0appids\0\x020\0\x0a\0\0\0\x08" in buffer)

        self.assertEqual(client.ask("833 1=5", 834).fields.messages(1)[0].data(4), buffer)
        sections = client.ask("840 1={ 1=10 2=2 } 2=1", 841).fields.messages(1)[0].messages(3)
        self.assertEqual((sections[1].number(1), sections[1].data(2)), (4, b"\0config\0\1installdir\0game\0\x08\x08"))
        client.send(f"866 1={before} 2=1")
        self.assertEqual(client.expect(867).fields.numbers(3), [10])

    def test_a_ticket_is_judged_between_two_clients(self):
        self.ask("account bob")
        alice, bob = self.logged_on(), self.logged_on("50=bob 51=secret")

        def entry(state, party, ticket):
            return f"4={{ 1={state} 3=u64:{party} 4=u64:10 6={zlib.crc32(ticket)} 7=hex:{ticket.hex()} }}"

        def verdict(client):
            return tuple(map(client.expect(5429).fields.number, (1, 3, 4)))

        ticket = wire.words(20) + alice.pushed[779].fields.all(2)[0] + bytes(28)
        bob.send("5432 " + entry(1, alice.header.account, ticket))
        self.assertEqual([message.id for message in bob.settle()], [5575])
        alice.send("5432 5=10 " + entry(0, 0, ticket))
        self.assertEqual(alice.expect(5575).fields.numbers(1), [zlib.crc32(ticket)])
        self.assertEqual([verdict(alice), verdict(bob)], [(bob.header.account, 2, 0), (alice.header.account, 3, 0)])
        alice.send("5432 5=10")
        self.assertEqual(verdict(bob)[2], 2)
        bob.send("5432 " + entry(1, alice.header.account, bytes(52)))
        self.assertEqual(verdict(bob)[2], 3)
        self.ask("@alice drop")
        self.assertEqual(verdict(bob)[2], 1)

    def test_a_cell_server_answers_both_probes(self):
        host = self.ask("cell-server 12")
        listed = self.logged_on().pushed[880].fields.messages(1)[-1]
        self.assertEqual((listed.number(1), socket.inet_ntoa(listed.number(2).to_bytes(4))), (36, host))
        probe = self.service.connect(self, socket.SOCK_DGRAM, (host, 27019))
        probe.send(wire.words(6201))
        self.assertEqual(probe.recv(100), wire.words(6202, 12))
        _, body, headers = fetch(f"{host}:27019", "/server-status", headers={"x-tavok-nonce": "5"})
        self.assertEqual((text_of("cell", body), headers["x-tavok-nonce"]), ("12", "5"))

    def test_a_published_folder_comes_from_a_content_server_that_checks_its_session(self):
        manifest_id = self.ask(f'publish 10 "{make_tree(self)}" chunk-size=1000')
        client = self.logged_on("", ANONYMOUS)
        info = client.ask("8903 2={ 1=10 }", 8904).fields.messages(1)[0].data(5)
        self.assertEqual(text_of("public", info), manifest_id)
        depot_key = client.ask("5438 1=11 2=10", 5439).fields.data(3)

        host = text_of("host", fetch(self.ask("address main"), "/serverlist/0/20/")[1])
        key = os.urandom(32)
        opened = fetch(host, "/initsession/", {"sessionkey": encrypted_for(self.service, key), "anonymoususer": 1})[1]
        session, first = int(text_of("sessionid", opened)), int(text_of("req-counter", opened))

        def signed(step, path, form=None, signed_path=None):
            digest = hashlib.sha1(struct.pack("<QQ", session, first + step) + key + (signed_path or path).encode())
            auth = f"sessionid={session};req-counter={first + step};hash={digest.hexdigest()};"
            return fetch(host, path, form, {"x-tavok-auth": auth})

        path = f"/depot/11/manifest/{manifest_id}/5"
        self.assertEqual(signed(1, path)[0], 403)
        self.assertEqual([signed(step, "/authdepot/", {"depotid": step})[0] for step in (12, 11)], [403, 200])
        self.assertEqual([signed(11, path)[0], signed(2, path, signed_path="/")[0]], [401, 401])
        self.violations = 3

        packed = signed(3, path)[1]
        sections, settings = depot.unzipped(packed), (self.service.folder / "tavok_dev.cfg").read_text()
        public_key = bytes.fromhex(re.search('@ManifestKeyUniverseBeta "(.*)"', settings)[1])
        signed_bytes, signature = sections[:-136], sections[-128:]
        serialization.load_der_public_key(public_key).verify(signature, signed_bytes, padding.PKCS1v15(), hashes.SHA1())
        tail = depot.Manifest.read(packed, depot_key).files[2].chunks[2]
        _, stored, headers = signed(4, f"/depot/11/chunk/{tail.digest.hex().upper()}")
        self.assertEqual((depot.original_chunk(depot_key, stored), headers["x-tavok-sid"]), (b"tail", str(session)))
        self.assertEqual((tail.offset, tail.stored_size, tail.rolling_sum >> 16), (2000, len(stored), 1073))

    def test_a_cdn_wants_its_token_and_rules_spoil_its_answers(self):
        manifest_id = self.ask(f'publish 10 "{make_tree(self)}" owner=alice branch=beta password=open')
        self.ask("sources cs cdn")
        client = self.logged_on()
        info = client.ask("8903 2={ 1=10 }", 8904).fields.messages(1)[0].data(5)
        envelope = bytes.fromhex(text_of("beta", info))[:-20]
        self.assertEqual(wire.unseal(hashlib.sha256(b"open").digest(), envelope).decode(), manifest_id)

        path = "/depot/11/chunk/" + self.ask(f"chunks {manifest_id}")
        token = client.ask("5546 1=11 2=source2.example", 5547).fields.text(2)

        def get(suffix=token):
            return fetch(self.ask("address source2"), path + suffix, headers={"host": "source2.example"})[:2]

        self.assertEqual(get("?token=0")[0], 403)
        self.violations = 1
        good = get()[1]
        self.ask("http /depot/*/chunk/* site=source1 status=404")
        self.ask("http /depot/*/chunk/* after=1 times=1 status=503")
        self.assertEqual([get()[0] for _ in range(3)], [200, 503, 200])
        self.ask("http * times=1 flip=0 cut=1")
        self.assertEqual(get()[1], bytes([good[0] ^ 0xFF]) + good[1:-1])

        self.ask('http /held hold=1 body="late"')
        held = self.service.connect(self, address=("127.0.0.1", self.service.ports[1]))
        held.sendall(b"GET /held HTTP/1.1\r\n\r\n")
        self.await_answer("http-count /held site=main", "1")
        self.assertEqual(select.select([held], [], [], 0)[0], [])
        self.ask("http-release")
        self.assertTrue(held.recv(1000).endswith(b"\r\n\r\nlate"))

    def test_the_dfs_server_sends_a_file_in_pieces_and_over_http(self):
        client = self.logged_on()
        self.ask("set dfs=busy dfs-piece=2")
        self.ask('dfs "a b" "abc"')
        _, port, name = struct.unpack("<IH128s", client.expect(5412).body)
        connection = self.service.connect(self, address=("127.0.0.1", port))
        connection.sendall(wire.frame(client.header.struct_packet(5605, name + wire.words(1))) * 2)
        expected = wire.struct_message(1201, 20, 0, 0) + wire.struct_message(1201, 1, 3, 0)
        expected += wire.struct_message(1202, 0, 0, 2) + b"ab" + wire.struct_message(1202, 2, 0, 1) + b"c"
        expected += wire.struct_message(1203, 1) + hashlib.sha1(b"abc").digest()
        self.assertEqual(self.enterContext(connection.makefile("rb")).read(len(expected)), expected)
        self.assertEqual(self.ask("field 5605 1 str@0"), "a b")

        self.ask("set dfs=refuse")
        self.assertRaises(ConnectionRefusedError, self.service.connect, self, address=("127.0.0.1", port))
        self.assertEqual(fetch(f"127.0.0.1:{port + 4}", "/dfs/download/a%20b/?tavokid=1")[:2], (200, b"abc"))


class RawPipeClientTest(unittest.TestCase):
    """The test plays the engine: it writes the replies first, and then reads what the command has sent."""

    def test_commands_send_and_read_these_bytes(self):
        listener = self.enterContext(socket.create_server(("127.0.0.1", 0)))
        client = Running(self, "raw_pipe_client", "to=127.0.0.1:%d" % listener.getsockname()[1])
        engine = self.enterContext(listener.accept()[0])
        cases = [  # the command, what it sends, the engine's frames, the answer
            ("ping", "06", ["07", "06"], "ok"),
            ("user local 10", "03030a", ["0302000000"], "2"),
            ("user attach 300", "03042c010000", ["03"], "none"),
            ("call 4 0 1453 u8:1", "010400000000ad05000001", ["0a", "0102000000", "08686900"], "02000000"),
            ("fetch", "02", ["02 01000000 65000000 01000000 00", "02" + "00" * 12], "1:101:00"),
        ]
        for command, request, frames, answer in cases:
            engine.sendall(b"".join(wire.words(len(frame)) + frame for frame in map(bytes.fromhex, frames)))
            self.assertEqual(client.ask(command), answer)
            self.assertEqual(engine.recv(100), wire.words(len(request) // 2) + bytes.fromhex(request))
        self.assertEqual([client.ask("debug-text"), client.ask("pending")], ["hi", "0"])

        engine.sendall(wire.words(12, 7, 8, 9))
        self.assertEqual(client.ask("hello pid=5"), "7 8 9")
        self.assertEqual(engine.recv(100)[:13], wire.words(13) + b"\x09" + wire.words(1, 5))
        client.ask("set patience=20")
        self.assertEqual(client.ask("ping"), "timeout")
        self.assertGreater(int(client.ask("flood u8:6")), 1000)
        engine.close()
        self.assertEqual(client.ask("read"), "closed")


if __name__ == "__main__":
    unittest.main()
