"""Sentry files, by which the service knows a computer that has given the guard code before."""

import collections
import hashlib
import itertools
import os

from core.area import Area, command

UPDATE_MACHINE_AUTH = 5537
SENTRY_SIZE = 2048


class Sentries(Area):
    """The digests of the files that clients were told to write."""

    def start(self):
        self.digests = collections.defaultdict(set)
        self.job_ids = itertools.count(7001)

    def is_known(self, account, digest):
        """Whether this is the digest of one of the account's sentry files."""
        return digest in self.digests[account]

    def write_file(self, session, name="sentry", content=b"", parts=1):
        """Has a client write a sentry file, and returns the file's digest."""
        content = content or os.urandom(SENTRY_SIZE)
        part_size = -(-len(content) // parts)
        for offset in range(0, len(content), part_size):
            part = content[offset : offset + part_size]
            session.send(UPDATE_MACHINE_AUTH, {1: name, 2: offset, 3: len(part), 4: part}, source=next(self.job_ids))
        digest = hashlib.sha1(content).digest()
        self.digests[session.account].add(digest)
        return digest

    @command
    def sentry(self, account: str, *, name: str = "sentry", content: bytes = b"", parts: int = 1):
        """Has an account's session write a sentry file."""
        sessions = self.service.sessions.online(self.service.accounts[account])
        if not sessions:
            raise ValueError(f"{account} is not logged on")
        return self.write_file(sessions[-1], name, content, parts)
