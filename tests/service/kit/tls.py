"""The server's side of TLS. It runs over memory buffers, so that a handshake can stop at any byte."""

import contextlib
import dataclasses
import ssl
import threading
from typing import Literal

from . import control
from .certificates import CERTIFICATES, Certificates
from .streams import READ_SIZE, Stream

VERSIONS = {"1.2": ssl.TLSVersion.TLSv1_2, "1.3": ssl.TLSVersion.TLSv1_3}


@dataclasses.dataclass
class TlsSettings(control.Settings):
    """Which certificate a server shows, and how far its handshakes get."""

    certificate: Literal[tuple(CERTIFICATES)] = "good"
    tls_version: Literal[tuple(VERSIONS)] = "1.3"
    stall: Literal["none", "hello", "certificate"] = "none"


class TlsServer(control.StandIn):
    """A stand-in that can speak TLS: it calls `prepare_tls` and gives `make_tls_stream` to its listener."""

    COUNTERS = ("hellos", "handshakes", "close-notifies")

    server_name = None
    cipher = None

    def prepare_tls(self):
        """Makes the authority and the first certificate."""
        self.certificates = Certificates(self.settings.folder)
        self.contexts = {}
        self._current_context()

    def make_tls_stream(self, connected):
        """A stream under the present settings, its handshake still to come."""
        return TlsStream(connected, self, self._current_context())

    def do_server_name(self):
        """The name in the latest hello."""
        return self.server_name or control.NO_BYTES

    def do_cipher(self):
        """The version and suite of the latest handshake."""
        return self.cipher or control.NO_BYTES

    def _current_context(self):
        choice = (self.settings.certificate, self.settings.tls_version)
        if choice not in self.contexts:
            context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
            context.load_cert_chain(self.certificates.path_of(self.settings.certificate), self.certificates.key_path)
            context.maximum_version = VERSIONS[self.settings.tls_version]
            context.sni_callback = self._on_hello
            self.contexts[choice] = context
        return self.contexts[choice]

    def _on_hello(self, _session, server_name, _context):
        self.server_name = server_name


class TlsStream(Stream):
    """A stream inside TLS. Its reader calls `establish` before anyone reads or writes."""

    def __init__(self, connected, server, context):
        super().__init__(connected)
        self.server = server
        self.stall = server.settings.stall
        self.incoming = ssl.MemoryBIO()
        self.outgoing = ssl.MemoryBIO()
        self.session = context.wrap_bio(self.incoming, self.outgoing, server_side=True)
        self.session_lock = threading.Lock()  # never held while the socket blocks
        self.established = False
        self.notified = False

    def establish(self):
        """Runs the handshake, or stalls in it for as long as the client stays."""
        while not self.outgoing.pending:
            self._advance_handshake()
        self.server.count("hellos")

        if self.stall != "none":
            answer = self.outgoing.read()
            if self.stall == "certificate":
                self.write_clear(answer[:-1])
            self.drain()
            raise ConnectionAbortedError

        self.write_clear(self.outgoing.read())
        while not self.established:
            self._advance_handshake()
            self.write_clear(self.outgoing.read())
        self.server.cipher = f"{self.session.version()} {self.session.cipher()[0]}"
        self.server.count("handshakes")

    def read(self, size=READ_SIZE):
        while not self.notified:
            plaintext = self._decrypt(size)
            if plaintext or self.notified:
                return plaintext
            ciphertext = self.socket.recv(size)
            if not ciphertext:
                return b""
            with self.session_lock:
                self.incoming.write(ciphertext)
        return b""

    def write(self, data):
        with self.session_lock:
            unwritten = memoryview(data)
            while unwritten:
                unwritten = unwritten[self.session.write(unwritten) :]
            ciphertext = self.outgoing.read()
        self.write_clear(ciphertext)

    def write_clear(self, data):
        """Sends bytes past TLS."""
        super().write(data)

    def close(self):
        if self.established:
            with self.session_lock:
                with contextlib.suppress(ssl.SSLError):  # It would like to wait for the peer's close-notify.
                    self.session.unwrap()
                close_notify = self.outgoing.read()
            with contextlib.suppress(OSError):
                self.write_clear(close_notify)
        self.cut()

    def _advance_handshake(self):
        ciphertext = self.socket.recv(READ_SIZE)
        if not ciphertext:
            raise ConnectionAbortedError
        self.incoming.write(ciphertext)
        try:
            self.session.do_handshake()
            self.established = True
        except ssl.SSLWantReadError:
            pass
        except ssl.SSLError:
            self.write_clear(self.outgoing.read())  # the alert
            raise

    def _decrypt(self, size):
        try:
            with self.session_lock:
                plaintext = self.session.read(size)
        except ssl.SSLWantReadError:
            return b""
        except ssl.SSLZeroReturnError:
            plaintext = b""
        if not plaintext:
            self.notified = True
            self.server.count("close-notifies")
        return plaintext
