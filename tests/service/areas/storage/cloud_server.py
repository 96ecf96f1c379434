"""The cloud file server: uploads, downloads and deletes, over a connection of their own."""

import dataclasses
import hashlib
import itertools
import zipfile
import zlib

from core.area import Area, Result, command, handles
from core.message import Message
from core.side_servers import Availability, SideServer
from kit.depot import unzipped
from kit.wire import NO_JOB, Violation

from .cloud import ALL_PLATFORMS
from ..logon import PROTOCOL_VERSION

UPLOAD_REQUEST, UPLOAD_RESPONSE, UPLOAD_PIECE, UPLOAD_FINISHED = range(5202, 5206)
DOWNLOAD_REQUEST, DOWNLOAD_RESPONSE, DOWNLOAD_PIECE, LOGON, LOGON_RESPONSE = range(5210, 5215)
HEARTBEAT, DELETE_REQUEST, DELETE_RESPONSE = 5216, 5219, 5220

SERVER, SERVER_TYPE = "cloud", 21
LARGEST_PIECE = 10240
DIGEST_SIZE = 20


@dataclasses.dataclass
class Upload:
    """A file on its way. `job` is the server's job, to which the pieces are addressed."""

    request: Message
    job: int
    data: bytearray = dataclasses.field(default_factory=bytearray)

    def add(self, piece):
        """Takes the next piece."""
        fields, announced = piece.fields, self.request.fields
        if piece.header.target != self.job or fields.data(1) != announced.data(4):
            raise Violation("a piece of another upload")
        if fields.number(2) != len(self.data) or not 0 < len(fields.data(3)) <= LARGEST_PIECE:
            raise Violation(f"a piece of {len(fields.data(3))} bytes at {fields.number(2)}, after {len(self.data)}")
        self.data += fields.data(3)

    def content(self):
        """The file's own bytes, or None if what came is not what was announced."""
        sent_size, size = self.request.fields.number(2), self.request.fields.number(3)
        try:
            content = self.data if sent_size == size else unzipped(self.data)
        except (zipfile.BadZipFile, zlib.error):
            return None
        fits = len(self.data) == sent_size <= size == len(content)
        return content if fits and hashlib.sha1(content).digest() == self.request.fields.data(4) else None


class CloudServer(Area):
    """A file changes only when its upload is complete and has the announced digest."""

    @dataclasses.dataclass
    class Settings:
        """Whether the server can be reached, and the bytes in one piece of a download."""

        cloud: Availability = "open"
        cloud_piece: int = LARGEST_PIECE

    def start(self):
        self.server = SideServer(self.service, SERVER, SERVER_TYPE)
        self.uploads = {}  # by session
        self.stalled = []  # pairs of a request and the pieces that it has not been sent
        self.jobs = itertools.count(0x5000_0001)

    def on_settings_changed(self):
        self.server.follow_settings()

    @handles(LOGON, needs_logon=False, server=SERVER)
    def on_logon_request(self, request):
        if request.fields.number(1) != PROTOCOL_VERSION:
            request.refuse(LOGON_RESPONSE, {1: Result.INVALID_PROTOCOL}, "another protocol version")
        if not request.session.log_on_with(request.fields.number(2), request.header.account):
            request.refuse(LOGON_RESPONSE, {1: Result.ACCESS_DENIED}, "a token that is not its account's")
        request.reply(LOGON_RESPONSE, {1: Result.OK})

    @handles(UPLOAD_REQUEST, server=SERVER)
    def on_upload_request(self, request):
        session, fields = request.session, request.fields
        digest = fields.data(4)
        if len(digest) != DIGEST_SIZE or not fields.text(6):
            request.refuse(UPLOAD_RESPONSE, {1: Result.INVALID_PARAMETER, 2: digest}, "no digest or no name")
        held = self.service.cloud.find(session.account, fields.number(1), fields.text(6))
        if held and held.digest == digest and not held.is_deleted and held.fault == "none":
            held.time, held.platforms = fields.number(5), fields.number(8, ALL_PLATFORMS)
            request.reply(UPLOAD_RESPONSE, {1: Result.DUPLICATE_REQUEST, 2: digest})
            return
        upload = self.uploads[session] = Upload(request, next(self.jobs))
        session.send(UPLOAD_RESPONSE, {1: Result.OK, 2: digest}, target=request.header.source, source=upload.job)
        self._finish_if_complete(upload)

    @handles(UPLOAD_PIECE, server=SERVER)
    def on_upload_piece(self, piece):
        upload = self.uploads.get(piece.session)
        if not upload:
            raise Violation("a piece without an upload")
        upload.add(piece)
        if piece.header.source != NO_JOB:
            piece.reply(HEARTBEAT, {})
        self._finish_if_complete(upload)

    def _finish_if_complete(self, upload):
        request, fields = upload.request, upload.request.fields
        if len(upload.data) < fields.number(2):
            return
        del self.uploads[request.session]
        content = upload.content()
        if content is None:
            request.refuse(UPLOAD_FINISHED, {1: Result.DATA_CORRUPTION}, "a size or digest that its bytes do not have")
        place = (request.session.account, fields.number(1), fields.text(6))
        self.service.cloud.store(*place, content, upload.data, fields.number(5), fields.number(8, ALL_PLATFORMS))
        request.reply(UPLOAD_FINISHED, {1: Result.OK, 2: fields.data(4)})

    @handles(DOWNLOAD_REQUEST, server=SERVER)
    def on_download_request(self, request):
        app = request.fields.number(1)
        file = self.service.cloud.find(request.session.account, app, request.fields.text(2))
        if not file or file.fault == "damaged":
            request.reply(DOWNLOAD_RESPONSE, {1: Result.DATA_CORRUPTION if file else Result.FILE_NOT_FOUND, 2: app})
            return
        if file.is_deleted:
            request.reply(DOWNLOAD_RESPONSE, {1: Result.OK, 2: app, 5: file.digest, 6: file.time, 7: True})
            return

        data = b"?" * (file.size // 2) if file.fault == "bad-zip" else file.path.read_bytes()
        if file.fault == "wrong-byte":
            data = bytes([data[0] ^ 1]) + data[1:]
        digest = file.digest[:-1] if file.fault == "short-digest" else file.digest
        request.reply(DOWNLOAD_RESPONSE, {1: Result.OK, 2: app, 3: len(data), 4: file.size, 5: digest, 6: file.time})
        pieces = self._pieces(data, digest, file.fault)
        self._send(request, itertools.islice(pieces, 1 if file.fault in ("stall", "close") else None))
        if file.fault == "stall":
            self.stalled.append((request, pieces))
        elif file.fault == "close":
            request.session.link.close()
            request.session.end()

    def _pieces(self, data, digest, fault):
        size = self.settings.cloud_piece
        for offset in range(0, len(data), size):
            piece = {1: digest, 2: offset, 3: data[offset : offset + size]}
            if offset == 0:
                piece |= {"wrong-digest": {1: digest[::-1]}, "gap": {2: 1}}.get(fault, {})
            if offset + size >= len(data) and fault == "oversize":
                piece[3] += b"!"
            yield piece

    @staticmethod
    def _send(request, pieces):
        for piece in pieces:
            request.reply(DOWNLOAD_PIECE, piece)

    @handles(DELETE_REQUEST, server=SERVER)
    def on_delete_request(self, request):
        app, name, is_explicit = request.fields.number(1), request.fields.text(2), request.fields.number(3)
        was_there = self.service.cloud.delete(request.session.account, app, name, is_explicit)
        request.reply(DELETE_RESPONSE, {1: Result.OK if was_there else Result.DUPLICATE_REQUEST, 2: name})

    @command
    def cloud_resume(self):
        """Sends the rest of the downloads that have stalled."""
        while self.stalled:
            self._send(*self.stalled.pop(0))
