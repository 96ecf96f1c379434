"""Files that anybody can fetch by their content handle: over HTTP, whole or in ranges."""

import dataclasses
import itertools
import pathlib
import re
from typing import Literal

from core.area import Area, Result, command, handles, serves
from core.records import answer_for, listed
from core.sockets import address_text
from core.web import Refusal, Response
from kit.values import as_bytes, u64

DETAILS_REQUEST, DETAILS, SHARE_REQUEST, SHARE_RESPONSE = 5226, 5227, 5232, 5233
FIRST_HANDLE = 0x7000_0000_0001  # beyond 32 bits, so that a cut handle is not found
RANGE = re.compile(r"bytes=(\d+)-(\d+)")


@dataclasses.dataclass
class SharedFile:
    """The content that a cloud file had when it was shared."""

    handle: int
    creator: int
    app: int
    name: str
    path: pathlib.Path
    url: str = ""

    @property
    def size(self):
        """Its size in bytes."""
        return self.path.stat().st_size


class SharedFiles(Area):
    """The shared files, by handle."""

    @dataclasses.dataclass
    class Settings:
        """The most bytes that one range delivers; 0 is no limit."""

        ugc_range: int = 0

    def start(self):
        self.files = {}
        self.known = {}  # by account, app, name and digest of a cloud file: its shared copy
        self.handles = itertools.count(FIRST_HANDLE)
        (self.settings.folder / "ugc").mkdir(exist_ok=True)

    def add(self, account, app, name, content):
        """Shares these bytes under a new handle."""
        handle = next(self.handles)
        path = self.settings.folder / "ugc" / str(handle)
        path.write_bytes(content)
        self.files[handle] = SharedFile(handle, account.id, app, name, path)
        return self.files[handle]

    def share(self, account, app, name):
        """The shared copy of a cloud file, or None if the cloud lacks it. The same content keeps its handle."""
        file = self.service.cloud.find(account, app, name)
        if not file or file.is_deleted:
            return None
        key = (account, app, file.name, file.digest)
        if key not in self.known:
            self.known[key] = self.add(account, app, file.name, file.content())
        return self.known[key]

    @handles(SHARE_REQUEST)
    def on_share_request(self, request):
        file = self.share(request.session.account, request.fields.number(1), request.fields.text(2))
        request.reply(SHARE_RESPONSE, {1: Result.OK, 2: u64(file.handle)} if file else {1: Result.FILE_NOT_FOUND})

    @handles(DETAILS_REQUEST)
    def on_details_request(self, request):
        file = self.files.get(request.fields.number(1))
        if not file:
            request.reply(DETAILS, {1: Result.FILE_NOT_FOUND})
            return
        url = file.url or f"http://{address_text(self.service.web.main)}/ugc/{file.handle}?key=private"
        request.reply(DETAILS, {1: Result.OK, 2: url, 3: file.app, 4: file.name, 5: u64(file.creator), 6: file.size})

    @serves("GET", r"/ugc/(\d+)")
    def download(self, request, handle):
        file = self.files.get(int(handle))
        if not file:
            return Response(404)
        if not request.header("range"):
            return Response(body=file.path.read_bytes())
        match = RANGE.fullmatch(request.header("range"))
        if not match or not int(match[1]) <= int(match[2]) < file.size:
            raise Refusal(416, f"the range {request.header('range')}")
        first, size = int(match[1]), int(match[2]) - int(match[1]) + 1
        with file.path.open("rb") as reader:
            reader.seek(first)
            body = reader.read(min(size, self.settings.ugc_range or size))
        return Response(206, body, {"content-range": f"bytes {first}-{first + len(body) - 1}/{file.size}"})

    @command
    def ugc_put(
        self, owner: str, app: int, name: str, content: bytes = b"", *, file: pathlib.Path = None, url: str = ""
    ):
        """Shares bytes, or a file where it lies, without the cloud. Answers the handle."""
        shared = self.add(self.service.accounts[owner], app, name, content)
        shared.path, shared.url = file or shared.path, url
        return shared.handle

    @command
    def ugc(self, handle: int, what: Literal["name", "app", "creator", "size", "text", "bytes", "ranges"]):
        """A property of a shared file."""
        file = self.files[handle]
        requests = (each for each in self.service.web.requests if each.path == f"/ugc/{handle}")
        readers = {
            "name": lambda: answer_for(as_bytes(file.name)),
            "text": lambda: answer_for(file.path.read_bytes()),
            "bytes": file.path.read_bytes,
            "ranges": lambda: listed(each.header("range").removeprefix("bytes=") or "whole" for each in requests),
        }
        return readers[what]() if what in readers else getattr(file, what)
