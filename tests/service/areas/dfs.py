"""The DFS server, from which the service has a client fetch a file: by file transfer, or else over HTTP."""

import dataclasses
import hashlib
import struct
import urllib.parse
from typing import Literal

from core.area import Area, Result, command, serves
from core.message import Header, Message
from core.sockets import Listener, address_number, address_text, open_somewhere
from core.web import Response
from kit import wire
from kit.values import as_bytes, as_text

TRANSFER_START, TRANSFER_PIECE, TRANSFER_END = 1201, 1202, 1203
FILE_TO_DOWNLOAD, FILE_REQUEST = 5412, 5605
NAME_SIZE = 128
HTTP_PORT_DISTANCE = 4


class DfsConnection:
    """A client's connection. The client frames its messages; the server's go out bare."""

    name = server = "dfs"  # With `account` it makes this a session to the records, under the prefix "@dfs".
    account = None

    def __init__(self, dfs, connection):
        self.dfs = dfs
        self.connection = connection
        self.frames = wire.FrameReader()
        connection.on_data = self._on_data

    def _on_data(self, data):
        for packet in self.frames.feed(data):
            message = Message(self, packet)
            self.dfs.service.records.add(message)
            if message.id == FILE_REQUEST:
                self._transfer(as_text(message.body[:NAME_SIZE]))

    def _transfer(self, name):
        settings = self.dfs.settings
        behaviour, content = settings.dfs, self.dfs.files.get(name)
        refusals = {"busy": Result.SERVICE_UNAVAILABLE, "denied": Result.ACCESS_DENIED}
        if behaviour == "busy":
            settings.dfs = "normal"
        if behaviour in refusals or content is None:
            self._send(TRANSFER_START, struct.pack("<IQ", refusals.get(behaviour, Result.FILE_NOT_FOUND), 0))
            return

        self._send(TRANSFER_START, struct.pack("<IQ", Result.OK, len(content)))
        sent = content + b"!" if behaviour == "oversize" else content
        for offset in range(0, len(sent), settings.dfs_piece):
            piece = sent[offset : offset + settings.dfs_piece]
            self._send(TRANSFER_PIECE, struct.pack("<QI", offset, len(piece)) + piece)
            if behaviour == "close":
                self.connection.close()
            if behaviour in ("stall", "close"):
                return
        digest = hashlib.sha1(content + b"!" if behaviour == "wrong-digest" else content).digest()
        self._send(TRANSFER_END, wire.words(Result.OK) + digest)

    def _send(self, message_id, body):
        self.connection.write(Header().plain_packet(message_id, body))


class Dfs(Area):
    """The files by name. The server starts with the first command that needs it."""

    @dataclasses.dataclass
    class Settings:
        """How the file transfer goes."""

        dfs: Literal["normal", "refuse", "busy", "denied", "wrong-digest", "oversize", "stall", "close"] = "normal"
        dfs_piece: int = 65536

    def start(self):
        self.files = {}
        self.listener = None

    def on_settings_changed(self):
        if self.listener:
            self.listener.listen(self.settings.dfs != "refuse")

    def _address(self):
        if not self.listener:
            self.listener = open_somewhere(self._open_ports)
            self.on_settings_changed()
        return self.listener.address

    def _open_ports(self, port, keep):
        keep(self.service.web.add_site("dfs", ("127.0.0.1", port + HTTP_PORT_DISTANCE)))
        return keep(Listener(self.service, ("127.0.0.1", port), lambda connection: DfsConnection(self, connection)))

    @serves("GET", "/dfs/download/(.*)/")
    def download(self, _request, name):
        content = self.files.get(urllib.parse.unquote_plus(name))
        return Response(404) if content is None else Response(body=content)

    @serves("POST", "/dfs/download/.*/")
    def take_report(self, _request):
        return Response()

    @command
    def dfs(self, name: str, content: bytes = None):
        """Tells a session to fetch a file, which is put on the server if its content is given."""
        if content is not None:
            self.files[name] = content
        host, port = self._address()
        for session in self.service.chosen.to_act_on():
            session.send(FILE_TO_DOWNLOAD, struct.pack(f"<IH{NAME_SIZE}s", address_number(host), port, as_bytes(name)))

    @command
    def dfs_address(self):
        """Where the DFS server listens."""
        return address_text(self._address())
