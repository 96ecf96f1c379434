"""Tries the stand-ins that have logic of their own, so that a failing trial points at the library."""

import collections
import hashlib
import os
import pathlib
import random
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

from kit import wire
from kit.reliable import CONNECT_MASK, Pace, Packet, Peer, Type

PATIENCE = 60  # seconds
CLIENT_ID = 0x600


class Running:
    """A stand-in that runs until its test ends."""

    def __init__(self, test, program, *settings):
        self.folder = pathlib.Path(test.enterContext(tempfile.TemporaryDirectory()))
        command = [sys.executable, pathlib.Path(__file__).with_name(f"{program}.py"), f"folder={self.folder}"]
        pipes = {"stdin": subprocess.PIPE, "stdout": subprocess.PIPE, "text": True}
        self.process = test.enterContext(subprocess.Popen([*command, *settings], **pipes))
        self.port = int(self.process.stdout.readline().split()[1])

    def ask(self, command):
        """The answer to a command."""
        print(command, file=self.process.stdin, flush=True)
        return self.process.stdout.readline().strip()

    def connect(self, test, kind=socket.SOCK_STREAM):
        """A client's socket."""
        client = test.enterContext(socket.socket(type=kind))
        client.settimeout(PATIENCE)
        client.connect(("127.0.0.1", self.port))
        return client


class UdpClient:
    """The connecting side of reliable UDP, as the owner of a peer."""

    def __init__(self, connected, after_search=False):
        self.socket = connected
        self.transmit = connected.send
        self.messages = collections.deque()
        self.is_finished = False

        ping = Packet(type=Type.CHALLENGE_REQUEST, source=CLIENT_ID, seq=1)
        challenge, self.load = struct.unpack("<II", self._exchange(ping).payload)
        seq = 1 if after_search else 2
        answer = wire.words(challenge ^ CONNECT_MASK)
        self.accept = self._exchange(Packet.whole(Type.CONNECT, seq, answer, source=CLIENT_ID, ack=1))
        self.peer = Peer(self, Pace(eager=True), (CLIENT_ID, self.accept.source), seq, self.accept.seq)

    def count(self, name):
        """The client keeps no counters."""

    def on_message(self, _kind, message):
        """Keeps a message for `receive`."""
        self.messages.append(message)

    def on_finished(self):
        """The server has acknowledged the disconnect."""
        self.is_finished = True

    def run_until(self, condition):
        """Keeps the connection going."""
        deadline = time.monotonic() + PATIENCE
        while not condition():
            if time.monotonic() > deadline:
                raise TimeoutError
            if select.select([self.socket], [], [], 0.002)[0]:
                self.peer.receive(Packet.decode(self.socket.recv(2048)))
            else:
                self.peer.tick()

    def receive(self):
        """The next message."""
        self.run_until(lambda: self.messages)
        return self.messages.popleft()

    def _exchange(self, packet):
        self.transmit(packet.encode())
        return Packet.decode(self.socket.recv(2048))


def response_with(key, server):
    """A client's half of the handshake, under the public key in the server's configuration file."""
    public_key = bytes.fromhex((server.folder / "tavok_dev.cfg").read_text().split('"')[1])
    assert len(public_key) == 160
    oaep = padding.OAEP(padding.MGF1(hashes.SHA1()), hashes.SHA1(), label=None)
    block = serialization.load_der_public_key(public_key).encrypt(key, oaep)
    return wire.struct_message(1304, 1, len(block)) + block + wire.words(zlib.crc32(block), 0)


class StandInTest(unittest.TestCase):
    """Each test drives stand-ins as the library's tests do."""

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


if __name__ == "__main__":
    unittest.main()
