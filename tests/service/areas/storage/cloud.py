"""Every account's cloud files, and what the CM tells about them. cloud_server.py moves their bytes."""

import collections
import dataclasses
import hashlib
import itertools
import pathlib
import time
from typing import Literal

from core.area import Area, Result, command, handles
from core.records import answer_for, listed
from kit.depot import unzipped, zipped

LIST_REQUEST, LIST, FILE_INFO_REQUEST, FILE_INFO = 5206, 5207, 5230, 5231
ALL_PLATFORMS = 0xFFFF_FFFF

Fault = Literal["none", "damaged", "bad-zip", "wrong-byte", "wrong-digest", "short-digest", "gap", "oversize", "stall", "close"]


@dataclasses.dataclass
class CloudFile:
    """A file, or the trace that an explicit delete leaves. Its bytes lie at `path` as they travel."""

    name: str
    digest: bytes
    size: int
    time: int
    platforms: int
    path: pathlib.Path
    is_deleted: bool = False
    fault: Fault = "none"

    def content(self):
        """The file's own bytes."""
        data = self.path.read_bytes()
        return data if len(data) == self.size else unzipped(data)

    def fields(self, app, first):
        """The six fields that describe it in a reply, numbered from `first` on."""
        digest = self.digest[:-1] if self.fault == "short-digest" else self.digest
        return dict(enumerate([app, self.name, digest, self.time, self.size, self.is_deleted], first))


class Cloud(Area):
    """The files, by account and app, and there by name without regard to case."""

    def start(self):
        self.folders = collections.defaultdict(dict)
        self.file_numbers = itertools.count(1)
        (self.settings.folder / "cloud").mkdir(exist_ok=True)

    def files_of(self, account, app_id):
        """An app's files by lower-case name. An app whose info redirects it shares those of the other app."""
        app = self.service.products.apps.get(app_id)
        redirect = int(app.info.get("ufs", {}).get("appidredirect", 0)) if app else 0
        return self.folders[account, redirect or app_id]

    def find(self, account, app, name):
        """A file or its trace; None if there is neither."""
        return self.files_of(account, app).get(name.lower())

    def store(self, account, app, name, content, travelling, time_stamp, platforms):
        """Enters a file in the place of any other of its name."""
        self.forget(account, app, name)
        path = self.settings.folder / "cloud" / str(next(self.file_numbers))
        path.write_bytes(travelling)
        file = CloudFile(name, hashlib.sha1(content).digest(), len(content), time_stamp, platforms, path)
        self.files_of(account, app)[name.lower()] = file
        return file

    def forget(self, account, app, name):
        """Removes a file without a trace."""
        if file := self.files_of(account, app).pop(name.lower(), None):
            file.path.unlink()

    def delete(self, account, app, name, is_explicit):
        """Removes a file, and returns whether it was there. An explicit delete leaves a trace for other machines."""
        file = self.find(account, app, name)
        if not file or file.is_deleted:
            return False
        if is_explicit:
            file.is_deleted, file.time, file.fault = True, self._time_after(file), "none"
        else:
            self.forget(account, app, name)
        return True

    @staticmethod
    def _time_after(file):
        # A client knows a change by its time stamp, so two changes in one second must differ.
        return max(int(time.time()), file.time + 1 if file else 0)

    @handles(LIST_REQUEST)
    def on_list_request(self, request):
        entries = []
        for app in request.fields.numbers(1):
            files = self.files_of(request.session.account, app).values()
            entries += [file.fields(app, 1) | {7: file.platforms} for file in files]
        request.reply(LIST, {1: entries})

    @handles(FILE_INFO_REQUEST)
    def on_file_info_request(self, request):
        app, name = request.fields.number(1), request.fields.text(2)
        file = self.find(request.session.account, app, name)
        missing = {1: Result.FILE_NOT_FOUND, 2: app, 3: name}
        request.reply(FILE_INFO, {1: Result.OK} | file.fields(app, 2) if file else missing)

    def _named(self, owner, app, name):
        file = self.find(self.service.accounts[owner], app, name)
        if not file:
            raise ValueError(f"no such cloud file: {name}")
        return file

    @command
    def cloud_put(
        self,
        owner: str,
        app: int,
        name: str,
        content: bytes,
        *,
        time: int = None,
        platforms: int = -1,
        zip: bool = False,
    ):
        """Stores a file, as another machine would."""
        account = self.service.accounts[owner]
        time_stamp = self._time_after(self.find(account, app, name)) if time is None else time
        travelling = min(content, zipped(content), key=len) if zip else content
        self.store(account, app, name, content, travelling, time_stamp, platforms & ALL_PLATFORMS)

    @command
    def cloud_fill(self, owner: str, app: int, count: int, size: int = 16):
        """Stores many files, each with bytes of its own."""
        for number in range(count):
            name = f"file{number}.sav"
            self.cloud_put(owner, app, name, hashlib.shake_128(name.encode()).digest(size))

    @command
    def cloud_delete(self, owner: str, app: int, name: str, *, explicit: bool = True):
        """Deletes or forgets a file, as another machine would."""
        if not self.delete(self.service.accounts[owner], app, name, explicit):
            raise ValueError(f"no such cloud file: {name}")

    @command
    def cloud_spoil(self, owner: str, app: int, name: str, fault: Fault):
        """Has a file's downloads go wrong until it is replaced."""
        self._named(owner, app, name).fault = fault

    @command
    def cloud_list(self, owner: str, app: int):
        """The names of an app's files, without the deleted ones."""
        files = self.files_of(self.service.accounts[owner], app).values()
        return listed(sorted(file.name for file in files if not file.is_deleted))

    @command
    def cloud_file(
        self,
        owner: str,
        app: int,
        name: str,
        what: Literal["state", "text", "bytes", "sha", "size", "sent-size", "time", "platforms"],
    ):
        """A property of a file."""
        file = self.find(self.service.accounts[owner], app, name)
        if not file or (file.is_deleted and what != "time"):
            return "deleted" if file else "absent"
        readers = {
            "state": lambda: "present",
            "text": lambda: answer_for(file.content()),
            "bytes": file.content,
            "sha": lambda: file.digest,
            "sent-size": lambda: file.path.stat().st_size,
        }
        return readers[what]() if what in readers else getattr(file, what)
