"""Packets as a server writes them, by code that shares nothing with the library.

Reads an expression from its input. That yields a packet or a list of them, and each is written behind its length.
"""

import gzip
import io
import struct
import sys
import zipfile
import zlib

NO_JOB = 2**64 - 1
PROTOBUF_FLAG = 0x80000000


def u32(number):
    return struct.pack('<I', number)


def pack(layout, *values):
    """Little-endian, without padding."""
    return struct.pack('<' + layout, *values)


def varint(number):
    number &= 2**64 - 1
    return bytes([number]) if number < 0x80 else bytes([number & 0x7F | 0x80]) + varint(number >> 7)


def field(tag, value):
    """A protobuf field that is a variable-length number, or bytes."""
    if isinstance(value, int):
        return varint(tag << 3) + varint(value)
    return varint(tag << 3 | 2) + varint(len(value)) + value


def fixed64(tag, value):
    return varint(tag << 3 | 1) + struct.pack('<Q', value)


def plain(emsg, body=b'', target=NO_JOB, source=NO_JOB):
    return struct.pack('<IQQ', emsg, target, source) + body


def client(emsg, body=b'', target=NO_JOB, source=NO_JOB, account=0, session=0):
    return struct.pack('<IBHQQBQi', emsg, 36, 2, target, source, 0xEF, account, session) + body


def proto(emsg, body=b'', header=b''):
    return u32(emsg | PROTOBUF_FLAG) + u32(len(header)) + header + body


def logon(minor):
    """How every logon request in struct form begins: version, two addresses, account."""
    return pack('HHIIQ', minor, 1, 70002, 70003, 5000000000)


def credentials(minor, secret):
    """The fixed body of such a request by the account 'ann', which announces a ticket of two bytes."""
    return logon(minor) + pack('I64s20sI', 2, b'ann', secret, 70009)


def keyvalues(name, value):
    """One node of binary KeyValues; a number beyond 32 bits takes 64. A whole tree ends with one more byte 8."""
    key = name.encode() + b'\0'
    if isinstance(value, dict):
        return b'\0' + key + b''.join(keyvalues(*child) for child in value.items()) + b'\x08'
    if isinstance(value, str):
        return b'\1' + key + value.encode() + b'\0'
    return b'\2' + key + pack('i', value) if value < 2**31 else b'\7' + key + pack('Q', value)


def record(**keys):
    return keyvalues('MessageObject', keys) + b'\x08'


def parts(*packets):
    return b''.join(u32(len(packet)) + packet for packet in packets)


def zip_archive(data):
    archive = io.BytesIO()
    with zipfile.ZipFile(archive, 'w') as writer:
        writer.writestr(zipfile.ZipInfo('z'), data, zipfile.ZIP_DEFLATED)
    return archive.getvalue()


def gzip_member(data):
    return gzip.compress(data, mtime=0)


def struct_multi(block, size=0):
    return plain(1, u32(size) + block)


def proto_multi(block, size=None):
    return proto(1, (b'' if size is None else field(1, size)) + field(2, block))


def multi(form, block, compress=None):
    return form(compress(block), len(block)) if compress else form(block)


def nested(form, depth, packet):
    for _ in range(depth):
        packet = form(parts(packet))
    return packet


def with_ratio(form, ratio, packet):
    """The packet and zeros behind it as the one part. Bytes after the end of the stream bring it to that ratio."""
    block = parts(packet.ljust(ratio * 1000 - 4, b'\0'))
    return form(zlib.compress(block).ljust(1000, b'\0'), len(block))


FORMS = [struct_multi, proto_multi]
COMPRESSIONS = [None, gzip_member, zlib.compress, zip_archive]

if __name__ == '__main__':
    result = eval(sys.stdin.read())
    sys.stdout.buffer.write(parts(*result) if isinstance(result, list) else parts(result))
