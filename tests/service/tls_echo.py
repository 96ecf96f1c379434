"""A message server inside TLS."""

import dataclasses

from kit.control import parse_data
from kit.tcp import TcpServer, TcpSettings
from kit.tls import TlsServer, TlsSettings


@dataclasses.dataclass
class Settings(TlsSettings, TcpSettings):
    """Those of TLS and of the stream inside it."""


class TlsEchoServer(TlsServer, TcpServer):
    """Framed or raw messages on TLS streams."""

    SETTINGS = Settings
    COUNTERS = TlsServer.COUNTERS + TcpServer.COUNTERS

    def __init__(self, settings, loop):
        super().__init__(settings, loop)
        self.prepare_tls()
        self.listen(self.make_tls_stream)

    def do_write_clear(self, data):
        """Sends bytes past TLS."""
        link = self.session.link
        link.enqueue(link.stream.write_clear, parse_data(data))


if __name__ == "__main__":
    TlsEchoServer.main()
