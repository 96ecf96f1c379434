"""What selftest.py and stories/ play a test and a client with."""

import collections
import contextlib
import http.client
import os
import pathlib
import select
import socket
import struct
import subprocess
import sys
import tempfile
import time
import unittest
import urllib.parse
import zlib

from cryptography.hazmat.primitives import hashes, serialization
from cryptography.hazmat.primitives.asymmetric import padding

from core.message import Header, Message
from kit import notation, wire
from kit.reliable import CONNECT_MASK, Pace, Packet, Peer, Type

PATIENCE = 60  # seconds
CLIENT_ID = 0x600
ALICE = "50=alice 51=secret"
ANONYMOUS = 10


class Running:
    """A stand-in that runs until its test ends."""

    def __init__(self, test, program, *settings):
        self.folder = pathlib.Path(test.enterContext(tempfile.TemporaryDirectory()))
        command = [sys.executable, pathlib.Path(__file__).with_name(f"{program}.py"), f"folder={self.folder}"]
        pipes = {"stdin": subprocess.PIPE, "stdout": subprocess.PIPE, "text": True}
        self.process = test.enterContext(subprocess.Popen([*command, *settings], **pipes))
        self.ports = [int(word) for word in self.process.stdout.readline().split()[1:]]
        self.port = self.ports[0]

    def ask(self, command):
        """The answer to a command."""
        print(command, file=self.process.stdin, flush=True)
        return self.process.stdout.readline().strip()

    def connect(self, test, kind=socket.SOCK_STREAM, address=None):
        """A client's socket."""
        client = test.enterContext(socket.socket(type=kind))
        client.settimeout(PATIENCE)
        client.connect(address or ("127.0.0.1", self.port))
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

    def send(self, message):
        """Sends a reliable message."""
        self.peer.send(Type.DATA, message)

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


def encrypted_for(server, data):
    """Data under the first public key in the server's configuration file."""
    public_key = bytes.fromhex((server.folder / "tavok_dev.cfg").read_text().split('"')[1])
    assert len(public_key) == 160
    oaep = padding.OAEP(padding.MGF1(hashes.SHA1()), hashes.SHA1(), label=None)
    return serialization.load_der_public_key(public_key).encrypt(data, oaep)


def response_with(key, server):
    """A client's half of the handshake."""
    block = encrypted_for(server, key)
    return wire.struct_message(1304, 1, len(block)) + block + wire.words(zlib.crc32(block), 0)


class TcpClient:
    """Framed messages over TCP."""

    def __init__(self, connected):
        self.socket = connected
        self.frames = wire.FrameReader()
        self.messages = collections.deque()

    def send(self, message):
        """Sends a message."""
        self.socket.sendall(wire.frame(message))

    def receive(self):
        """The next message."""
        while not self.messages:
            data = self.socket.recv(65536)
            if not data:
                raise ConnectionAbortedError
            self.messages.extend(self.frames.feed(data))
        return self.messages.popleft()


class Client:
    """A client of the service, past the handshake."""

    JOB = 0x1234

    def __init__(self, test, service, transport="tcp", address=None, is_encrypted=True):
        connected = service.connect(test, socket.SOCK_STREAM if transport == "tcp" else socket.SOCK_DGRAM, address)
        self.link = TcpClient(connected) if transport == "tcp" else UdpClient(connected)
        self.key = os.urandom(32) if is_encrypted else b""
        self.header = Header()
        self.passed = []  # the messages that `expect` has read past
        if not is_encrypted:
            return
        test.assertEqual(self.link.receive(), wire.struct_message(1303, 1, 2))
        self.link.send(response_with(self.key, service))
        test.assertEqual(self.link.receive(), wire.struct_message(1305, 1))

    def send(self, message):
        """Sends a MESSAGE of the notation, as from a job."""
        self.header.source = self.JOB
        packet = self.header.written_packet(notation.parse(message))
        self.link.send(wire.seal(self.key, packet) if self.key else packet)

    def receive(self):
        """The next message."""
        packet = self.link.receive()
        return Message(None, wire.unseal(self.key, packet) if self.key else packet)

    def expect(self, message_id):
        """The next message of that id."""
        while (message := self.receive()).id != message_id:
            self.passed.append(message)
        return message

    def ask(self, message, reply_id):
        """Sends a request and returns its reply, which must be addressed to the job."""
        self.send(message)
        reply = self.expect(reply_id)
        assert reply.header.target == self.JOB
        return reply

    def log_on(self, fields="", account_type=1):
        """Logs on and returns the response's fields."""
        self.header = Header(account=2 << 56 | account_type << 52)
        response = self.ask(f"5514 1=65576 {fields}", 751)
        self.header = response.header
        self.header.target = wire.NO_JOB
        return response.fields

    def settle(self):
        """Returns the messages that the service has sent so far, and that have not been read."""
        self.passed = []
        self.ask("5549 1=nobody 2=4", 5550)
        return self.passed


def fetch(address, path, form=None, headers=None):
    """The status, body and headers of an HTTP exchange. With a form it is a POST."""
    with contextlib.closing(http.client.HTTPConnection(address, timeout=PATIENCE)) as connection:
        body = None if form is None else urllib.parse.urlencode(form)
        connection.request("GET" if form is None else "POST", path, body, headers or {})
        response = connection.getresponse()
        return response.status, response.read(), response.headers


class Story(unittest.TestCase):
    """The base of stories against the service. Each ends with as many violations as it expects."""

    SETTINGS = ()

    def setUp(self):
        self.service = Running(self, "service", *self.SETTINGS)
        self.violations = 0
        self.ask("account alice")

    def tearDown(self):
        self.assertEqual(self.ask("get violations"), str(self.violations))

    def ask(self, command):
        answer = self.service.ask(command)
        self.assertFalse(answer.startswith("error "), f"{command}: {answer}")
        return answer

    def await_answer(self, command, expected):
        deadline = time.monotonic() + PATIENCE
        while (answer := self.ask(command)) != expected and time.monotonic() < deadline:
            time.sleep(0.002)
        self.assertEqual(answer, expected)

    def logged_on(self, fields=ALICE, account_type=1, transport="tcp"):
        client = Client(self, self.service, transport)
        self.assertEqual(client.log_on(fields, account_type).number(1), 1)
        client.pushed = {message.id: message for message in client.settle()}
        return client

    def beside(self, client, server_type, is_encrypted=True):
        """A connection to the server of that type in a client's server list."""
        (entry,) = (each for each in client.pushed[880].fields.messages(1) if each.number(1) == server_type)
        other = Client(self, self.service, address=("127.0.0.1", entry.number(3)), is_encrypted=is_encrypted)
        other.header.account = client.header.account
        return other
