"""The far end of the job storm: answers thousands of jobs in shuffled order, and checks what they send.

Prints its port, serves one connection, and prints a verdict. Each packet follows its length. The byte of a request
says what the job wants done with it.
"""

import random
import socket
import struct
import sys
from pathlib import Path

sys.dont_write_bytecode = True
sys.path.insert(0, str(Path(__file__).parents[2] / 'support'))
from packets import NO_JOB, parts, plain

DEST_JOB_FAILED, KEEP_ALIVE = 113, 123
REQUEST, REPLY, ANSWER, START_JOB, ROUND, END = range(61000, 61006)
WANTS_REPLY, WANTS_SILENCE, WANTS_KEEP_ALIVE, WANTS_FAILURE, WANTS_QUESTION, WILL_IGNORE_QUESTION = range(6)
JOBS_STARTED_BY_MESSAGE = 500


class Peer:
    def __init__(self):
        self.random = random.Random(1)
        self.outbox = [[], []]  # for the next round and the one after
        self.expected = set()  # packets that must come, each exactly once
        self.errors = []
        self.failures = 0
        self.last_job = 0x1122334400000000
        for _ in range(JOBS_STARTED_BY_MESSAGE):
            self.outbox[0].append(self.question(START_JOB, NO_JOB, answered=False))

    def question(self, emsg, target, answered):
        self.last_job += 1
        self.expected.add(plain(ANSWER if answered else DEST_JOB_FAILED, b'\0', self.last_job))
        return plain(emsg, b'\0', target, self.last_job)

    def request(self, job, wish):
        reply = plain(REPLY, bytes([job % 251]), job)
        if wish == WANTS_REPLY:
            self.outbox[0].append(reply)
        elif wish == WANTS_KEEP_ALIVE:
            self.outbox[0].append(plain(KEEP_ALIVE, b'', job, 1))
            self.outbox[1].append(reply)
        elif wish == WANTS_FAILURE:
            self.outbox[0].append(plain(DEST_JOB_FAILED, b'\0', job))
        elif wish != WANTS_SILENCE:
            self.outbox[0].append(self.question(REPLY, job, answered=wish == WANTS_QUESTION))

    def next_round(self):
        packets = self.outbox.pop(0)
        self.outbox.append([])
        self.random.shuffle(packets)
        return parts(*packets, plain(ROUND))

    def serve(self, connection):
        stream = connection.makefile('rb')
        while True:
            packet = stream.read(struct.unpack('<I', stream.read(4))[0])
            emsg, _, source = struct.unpack_from('<IQQ', packet)
            if emsg == END:
                return
            if emsg == ROUND:
                connection.sendall(self.next_round())
            elif emsg == REQUEST:
                self.request(source, packet[20])
            elif packet in self.expected:
                self.expected.remove(packet)
                self.failures += emsg == DEST_JOB_FAILED
            else:
                self.errors.append('unexpected ' + packet.hex())

    def verdict(self):
        errors = self.errors + ['missing ' + packet.hex() for packet in self.expected]
        return f'{len(errors)} errors, first {errors[0]}' if errors else f'{self.failures} failure notices'


with socket.create_server(('127.0.0.1', 0)) as listener:
    print(listener.getsockname()[1], flush=True)
    peer = Peer()
    peer.serve(listener.accept()[0])
    print(peer.verdict(), flush=True)
