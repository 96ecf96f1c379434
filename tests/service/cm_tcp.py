"""A CM server over TCP."""

import dataclasses

from kit.cm import CmServer, CmSettings
from kit.tcp import TcpServer, TcpSettings


@dataclasses.dataclass
class Settings(CmSettings, TcpSettings):
    """Those of the channel and of the stream."""


class CmTcpServer(CmServer, TcpServer):
    """The CM server's sessions on framed streams."""

    SETTINGS = Settings
    COUNTERS = CmServer.COUNTERS + TcpServer.COUNTERS

    def __init__(self, settings, loop):
        super().__init__(settings, loop)
        self.listen()


if __name__ == "__main__":
    CmTcpServer.main()
