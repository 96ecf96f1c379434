"""TLS on the service's event loop, so that every site also speaks HTTPS."""

import contextlib
import functools
import ssl

from kit.certificates import Certificates
from kit.wire import Violation

from .sockets import READ_SIZE

HANDSHAKE_RECORD = b"\x16"  # the first byte of every TLS connection, and of no HTTP request


@functools.cache
def server_context(folder):
    """Made on first use, because most tests need none and the server's key takes a while."""
    certificates = Certificates(folder)
    context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
    context.load_cert_chain(certificates.path_of("good"), certificates.key_path)
    return context


class TlsConnection:
    """Takes over a `Connection`, and is written and closed like one. `on_data` gets the decrypted bytes."""

    def __init__(self, connection, on_data):
        self.connection = connection
        self.on_data = on_data
        self.incoming, self.outgoing = ssl.MemoryBIO(), ssl.MemoryBIO()
        context = server_context(connection.service.settings.folder)
        self.session = context.wrap_bio(self.incoming, self.outgoing, server_side=True)
        connection.on_data = self.receive

    def receive(self, data):
        """Takes bytes from the wire."""
        self.incoming.write(data)
        try:
            while decrypted := self.session.read(READ_SIZE):
                self.on_data(decrypted)
        except (ssl.SSLWantReadError, ssl.SSLZeroReturnError):
            pass
        except ssl.SSLError as error:
            raise Violation(f"TLS failed: {error}") from error
        self._flush()

    def write(self, data):
        """Sends bytes. After `close` they are dropped."""
        if data and not self.connection.is_closing:
            self.session.write(data)
            self._flush()

    def close(self):
        """Ends the sending side with a close-notify."""
        with contextlib.suppress(ssl.SSLError):
            self.session.unwrap()
        self._flush()
        self.connection.close()

    def _flush(self):
        self.connection.write(self.outgoing.read())
