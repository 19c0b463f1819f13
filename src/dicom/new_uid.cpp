/*
 * Makes UIDs by writing a UUID as a decimal number behind a fixed prefix. A random UUID serves new
 * objects, while one hashed from a text gives the same UID each time. JoinUIDParts uses the latter
 * when the joined parts grow too long.
 */
#include "dicom/new_uid.h"

#include <QUuid>

#include <algorithm>

namespace {

constexpr std::size_t MaxUIDLength = 64;

// PS3.5 B.2: the UUID as one decimal number.
std::string UIDFromUUID(const QUuid &uuid)
{
    QByteArray number = uuid.toRfc4122();
    std::string digits;
    // Each pass divides the big number by 10, byte by byte from the highest, and leaves the last
    // digit in rest: bytes 1 and 4, which are 260, become 0 and 26 with digit 0. Digits thus come
    // lowest first and are reversed below.
    while (std::ranges::any_of(number, [](char byte) { return byte != 0; })) {
        unsigned rest = 0;
        for (char &byte : number) {
            rest = rest << 8 | static_cast<unsigned char>(byte);
            byte = static_cast<char>(rest / 10);
            rest %= 10;
        }
        digits += static_cast<char>('0' + rest);
    }
    std::ranges::reverse(digits);
    return "2.25." + digits;
}

} // namespace

std::string NewUID()
{
    return UIDFromUUID(QUuid::createUuid());
}

std::string UIDOfText(std::string_view text)
{
    // The ISO OID name space of RFC 4122.
    static constexpr QUuid objectIdentifiers(0x6ba7b812, 0x9dad, 0x11d1, 0x80, 0xb4, 0x00, 0xc0, 0x4f, 0xd4,
                                             0x30, 0xc8);
    return UIDFromUUID(
        QUuid::createUuidV5(objectIdentifiers, QByteArray(text.data(), static_cast<qsizetype>(text.size()))));
}

std::string JoinUIDParts(std::initializer_list<std::string> parts)
{
    std::string uid;
    for (const std::string &part : parts)
        uid += (uid.empty() ? "" : ".") + part;
    // The replacement always fits: 128 bits make at most 39 digits, 44 characters with the prefix.
    return uid.size() <= MaxUIDLength ? uid : UIDOfText(uid);
}
