"""Writes and reads image records of the archive, independently of the program.

make WORD WIDTH HEIGHT BITS [KINO_PACK]  pixels (rows bottom-up) or a JPEG file in, a record out
read                                     a record of the current layout in, its fields and pixels out
"""
import struct
import sys
import zlib

STATE = struct.pack("<5i2b2BHbB2i", 900, 10, 300, 1064, -1024, 0, 0, 0, 0, 0, 0, 0, 0, 0)
SCALES = struct.pack("<2d", 0.5, 0.25)


def lzw(data):
    codes, table, bits, out, text = [(256, 9)], {}, 9, 0, b""
    next_code = 258
    for i in data:
        longer = text + bytes([i])
        if len(longer) == 1 or longer in table:
            text = longer
            continue
        codes.append((table[text] if len(text) > 1 else text[0], bits))
        if next_code < 4096:
            table[longer] = next_code
            # The reader knows an entry one code later than the writer.
            if next_code == 1 << bits and bits < 12:
                bits += 1
            next_code += 1
        elif len(codes) % 9000 == 0:
            codes.append((256, bits))
            table, bits, next_code = {}, 9, 258
        text = bytes([i])
    codes.append((table[text] if len(text) > 1 else text[0], bits))
    if next_code == 1 << bits and bits < 12:
        bits += 1
    codes.append((257, bits))
    shift, packed = 0, bytearray()
    for code, width in codes:
        out |= code << shift
        shift += width
        while shift >= 8:
            packed.append(out & 255)
            out >>= 8
            shift -= 8
    packed.append(out & 255)
    return bytes(packed)


def planes(pixels):
    return pixels[0::2] + pixels[1::2]


def make(word, width, height, bits, kino_pack=0):
    data = sys.stdin.buffer.read()
    colors = 256 if bits in (8, 16) else 0
    row = (width * bits + 31) // 32 * 4
    dib = struct.pack("<IiiHHIiiiii", 40, width, height, 1, bits, 3 if bits == 16 else 0, row * height,
                      4000, 2000, colors, colors) + b"".join(bytes([i, i, i, 0]) for i in range(colors))
    record = struct.pack("<HiBBHi", word, row * height, 0, 0, 0, 0)
    if word in (19780, 19833, 19841):
        record += struct.pack("<4i", 900, 10, 300, 40)
    elif word not in (19778, 19779, 19831, 19832):
        record += STATE
    no_text, no_list = struct.pack("<i", 0), struct.pack("<i", 0)
    if word == 19857:
        return record + SCALES + 3 * no_list + dib + data
    if word == 19858:
        frames = len(data) // (row * height)
        if kino_pack == 3:  # one JPEG file, shown three times
            return (record + SCALES + no_text + 3 * no_list + dib
                    + struct.pack("<idii", 3, 12.5, 0, kino_pack) + 3 * (struct.pack("<i", len(data)) + data))
        if kino_pack == 5:
            size = row * height
            data = b"".join(planes(data[i:i + size]) if bits == 16 else data[i:i + size]
                            for i in range(0, len(data), size))
        pack = {0: bytes, 1: lzw, 5: zlib.compress}[kino_pack]
        return (record + SCALES + no_text + 3 * no_list + dib
                + struct.pack("<idii", frames, 12.5, 0, kino_pack) + pack(data))
    if word in (19782, 19783, 19842):
        record += SCALES + no_text + 3 * no_list
    elif word in (19784, 19785, 19786, 19787, 19843):
        record += SCALES + no_text + 4 * no_list
    if word in (19785, 19786, 19787):
        record += bytes(255 - i for i in range(256))
    if word > 19830:
        return record + data
    if word in (19783, 19784, 19785, 19787) and bits == 16:
        data = planes(data)
    return record + {19786: bytes, 19787: zlib.compress}.get(word, lzw)(dib + data)


def read():
    data = sys.stdin.buffer.read()
    place = 0

    def take(form):
        nonlocal place
        values = struct.unpack_from("<" + form, data, place)
        place += struct.calcsize("<" + form)
        return values

    word, size, pack, kino_pack, _, _ = take("HiBBHi")
    length, = take("i")
    _, width, height, _, bits, compression, _, _, _, colors, _ = take("IiiHHIiiiii")
    place += 4 * colors
    assert length == 40 + 4 * colors
    state = take("5i2b2BHbB2i")
    scales = take("2d")
    text, = take("i")
    assert text == 0 or data[place + 128:place + 132] == b"DICM"
    place += text
    lut = data[place:place + 256] if colors else b""
    place += len(lut)
    assert take("4i") == (0, 0, 0, 0)
    frames = take("idi")[0] if pack in (3, 4) else 1
    assert take("Hi") == (0, 0)
    print(word, pack, kino_pack, width, height, bits, *state[:5], *scales, sum(lut), frames)
    if pack == 1 or kino_pack == 5:
        pixels = zlib.decompress(data[place:])
        for i in range(0, len(pixels), size):
            frame = pixels[i:i + size]
            if compression == 3:
                frame = bytes(b for pair in zip(frame[:size // 2], frame[size // 2:]) for b in pair)
            print(frame.hex())
    else:
        print(data[place:place + 2].hex())


if sys.argv[1] == "make":
    sys.stdout.buffer.write(make(*map(int, sys.argv[2:])))
else:
    read()
