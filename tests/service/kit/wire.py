"""The service's formats above a transport: frames, the message header and the encrypted envelope."""

import os
import struct

from cryptography.hazmat.primitives.ciphers import Cipher, algorithms, modes

MAX_MESSAGE_SIZE = 12_583_008
FRAME_HEADER = struct.Struct("<I4s")
FRAME_MAGIC = b"ZT01"
MESSAGE_HEADER = struct.Struct("<IQQ")
NO_JOB = 0xFFFF_FFFF_FFFF_FFFF
AES_BLOCK = 16


class Violation(Exception):
    """The peer sent what the protocol does not allow; the text says what."""


def words(*values):
    """Unsigned 32-bit numbers as they travel."""
    return struct.pack(f"<{len(values)}I", *values)


def struct_message(message_id, *fields):
    """A message that belongs to no job, with a body of 32-bit fields."""
    return MESSAGE_HEADER.pack(message_id, NO_JOB, NO_JOB) + words(*fields)


def frame(message):
    """A message as it travels over TCP."""
    return FRAME_HEADER.pack(len(message), FRAME_MAGIC) + message


class FrameReader:
    """Cuts a stream into messages."""

    def __init__(self):
        self.unread = bytearray()

    def feed(self, data):
        """Yields the messages that these bytes complete."""
        self.unread += data
        while len(self.unread) >= FRAME_HEADER.size:
            size, magic = FRAME_HEADER.unpack_from(self.unread)
            if magic != FRAME_MAGIC or size > MAX_MESSAGE_SIZE:
                raise Violation(f"a frame with magic {magic} and size {size}")
            end = FRAME_HEADER.size + size
            if len(self.unread) < end:
                return
            message = bytes(self.unread[FRAME_HEADER.size : end])
            del self.unread[:end]
            yield message


def seal(key, message):
    """The envelope of a message: a fresh IV encrypted as one block, then AES-CBC with PKCS#7 padding."""
    aes = algorithms.AES(key)
    iv = os.urandom(AES_BLOCK)
    pad = AES_BLOCK - len(message) % AES_BLOCK
    head = Cipher(aes, modes.ECB()).encryptor().update(iv)
    return head + Cipher(aes, modes.CBC(iv)).encryptor().update(message + bytes([pad]) * pad)


def unseal(key, envelope):
    """The message in an envelope."""
    if len(envelope) < 2 * AES_BLOCK or len(envelope) % AES_BLOCK:
        raise Violation(f"an envelope of {len(envelope)} bytes")
    aes = algorithms.AES(key)
    iv = Cipher(aes, modes.ECB()).decryptor().update(envelope[:AES_BLOCK])
    padded = Cipher(aes, modes.CBC(iv)).decryptor().update(envelope[AES_BLOCK:])
    pad = padded[-1]
    if not 1 <= pad <= AES_BLOCK or not padded.endswith(bytes([pad]) * pad):
        raise Violation("an envelope with wrong padding")
    return padded[:-pad]
