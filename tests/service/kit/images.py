"""Square pictures of one shade of grey, which every decoder turns into exactly that shade."""

import struct

JPEG_BLOCK = 8
DC_SYMBOLS = bytes(range(12))


def tga(size, shade):
    """An uncompressed TGA file with 32 bits a pixel."""
    header = struct.pack("<3B5x4H2B", 0, 0, 2, 0, 0, size, size, 32, 0x28)
    return header + bytes([shade, shade, shade, 255]) * size * size


def jpeg(size, shade):
    """A baseline JPEG file with three components.

    Every block has only its mean value, and a quantiser of 8 makes that the shade minus 128. The code of a difference
    of n bits is n in four bits; the only other code, a single 0, ends a block.
    """
    difference = shade - 128
    width = abs(difference).bit_length()
    digits = f"{difference if difference > 0 else difference + (1 << width) - 1:0{width}b}" if width else ""
    blocks = 3 * (-(-size // JPEG_BLOCK)) ** 2
    bits = f"{width:04b}{digits}0" + "00000" * (blocks - 1)
    bits += "1" * (-len(bits) % 8)
    scan = int(bits, 2).to_bytes(len(bits) // 8, "big").replace(b"\xff", b"\xff\0")

    segments = (
        (0xE0, b"JFIF\0" + struct.pack(">3B2H2B", 1, 1, 0, 1, 1, 0, 0)),
        (0xDB, b"\0" + b"\x08" * 64),
        (0xC0, struct.pack(">BHHB", 8, size, size, 3) + bytes.fromhex("011100 021100 031100")),
        (0xC4, b"\x00" + bytes([0, 0, 0, len(DC_SYMBOLS)]).ljust(16, b"\0") + DC_SYMBOLS),
        (0xC4, b"\x10" + b"\1".ljust(16, b"\0") + b"\0"),
        (0xDA, bytes.fromhex("03 0100 0200 0300 003f00")),
    )
    head = b"".join(struct.pack(">BBH", 0xFF, marker, len(data) + 2) + data for marker, data in segments)
    return b"\xff\xd8" + head + scan + b"\xff\xd9"
