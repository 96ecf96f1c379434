"""Signalling between two users, STUN and the relay."""

import socket
import struct

from selftest_client import PATIENCE, Running, Story

COOKIE = "000f0004 72c64bc6"
TRANSACTION = "ab" * 16


def candidate(kind):
    return b"name\0udp\x001.2.3.4\0" + bytes(6) + b"user\0\0" + kind + b"\0eth0\0" + bytes(5)


def address_hex(address):
    return f"0008 0001 {address[1]:04x} {socket.inet_aton(address[0]).hex()}"


class SignallingTest(Story):
    def setUp(self):
        super().setUp()
        self.ask("account bob")
        self.alice, self.bob = self.logged_on(), self.logged_on("50=bob 51=secret")
        self.ids = (self.alice.header.account, self.bob.header.account)

    def delivered(self):
        self.alice.settle()
        return self.bob.settle()

    def test_candidates_pass_by_their_type_and_only_in_the_senders_name(self):
        cases = {"all": [b"local", b"relay"], "relay": [b"relay"], "direct": [b"local"], "none": []}
        for setting, expected in cases.items():
            self.ask(f"set candidates={setting}")
            for kind in (b"local", b"relay"):
                ids = "2=u64:%d 1=u64:%d" % self.ids
                self.alice.send(f"5434 header={{ 3=10 }} {ids} 3=10 4=hex:{candidate(kind).hex()}")
            found = [(each.app, each.fields.data(4)) for each in self.delivered()]
            self.assertEqual(found, [(10, candidate(kind)) for kind in expected], setting)
        self.alice.send(f"5435 1=u64:{self.ids[1]} 2=u64:{self.ids[1]} 4=1")
        self.assertEqual(self.delivered(), [])
        self.violations = 1

    def test_the_introducer_turns_candidates_round_and_passes_a_refusal(self):
        alice, bob = self.ids
        rest = b"\1" + bytes(12) + b"\3\0abc"
        cases = {(0, alice, bob, 5, 6): (2, bob, alice, 6, 5), (1, alice, bob, 5, 6): (1, alice, bob, 5, 6)}
        for sent, expected in cases.items():
            payloads = [struct.pack("<H4Q", *each) + rest for each in (sent, expected)]
            bodies = [struct.pack("<QI1450sI", alice, 2, payload, 52) for payload in payloads]
            self.alice.send(f"813 struct hex:{bodies[0].hex()}")
            self.assertEqual([each.body for each in self.delivered()], bodies[1:])


class RelayTest(Story):
    SETTINGS = ("own-hosts=1",)

    @staticmethod
    def host_of(service):
        return (service.folder / "tavok.cfg").read_text().split('"')[1].split(":")[0]

    def udp(self):
        opened = self.enterContext(socket.socket(type=socket.SOCK_DGRAM))
        opened.settimeout(PATIENCE)
        opened.bind(("127.0.0.1", 0))
        return opened

    def expect(self, receiver, data, sender):
        self.assertEqual(receiver.recvfrom(2000), (bytes.fromhex(data), sender))

    def test_stun_and_relay_on_an_address_that_no_other_service_has(self):
        host = self.host_of(self.service)
        self.assertNotEqual(self.host_of(Running(self, "service", *self.SETTINGS)), host)
        stun, relay = (host, 3478), (host, 4380)
        client, peer, stranger = self.udp(), self.udp(), self.udp()
        client.sendto(bytes.fromhex(f"0001 0000 {TRANSACTION}"), stun)
        self.expect(client, f"0101 000c {TRANSACTION} 0001 {address_hex(client.getsockname())}", stun)

        client.sendto(bytes.fromhex(f"0003 0008 {TRANSACTION} {COOKIE}"), relay)
        reply = client.recv(2000)
        own = (host, int.from_bytes(reply[34:36], "big"))
        attributes = f"{COOKIE} 0001 {address_hex(own)} 000d0004 00000258"
        self.assertEqual(reply, bytes.fromhex(f"0103 001c {TRANSACTION} {attributes}"))

        attributes = f"{COOKIE} 0011 {address_hex(peer.getsockname())} 00130001 aa 80010004 00000001"
        client.sendto(bytes.fromhex(f"0004 0021 {TRANSACTION} {attributes}"), relay)
        self.expect(peer, "aa", own)
        self.expect(client, f"0104 0010 {TRANSACTION} {COOKIE} 80010004 00000001", relay)
        client.sendto(bytes.fromhex(f"0001 0000 {TRANSACTION}"), relay)
        self.expect(peer, f"0001 0000 {TRANSACTION}", own)
        peer.sendto(b"\xbb", own)
        self.expect(client, "bb", relay)
        stranger.sendto(b"\xcc", own)
        attributes = f"{COOKIE} 0012 {address_hex(stranger.getsockname())} 00130001 cc 000000"
        self.expect(client, f"0115 001c {'00' * 16} {attributes}", relay)
        self.assertEqual([self.ask("get relayed"), self.ask("get allocations")], ["4", "1"])
