#pragma once

#include "database/ib_database.h"
#include "platform/files/byte_stream.h"

#include <QMetaType>

struct TBlobID {
    std::int32_t High = 0;
    std::uint32_t Low = 0;
    bool operator==(const TBlobID &) const = default;
};
Q_DECLARE_METATYPE(TBlobID)

// Character sets as the database numbers them. A text's own stands in its column.
enum TCharset : int { csNone = 0, csOctets = 1, csUnicodeFSS = 3, csUTF8 = 4, csWin1251 = 52 };

// Texts without a character set are bytes, and stay them.
inline bool IsConvertedCharset(int charset)
{
    return charset != csNone && charset != csOctets && charset != csWin1251;
}

// Reads a BLOB from its start, segment by segment, a text in code page 1251. The transaction must
// stay active as long as the reader lives.
class TIBBlobReader {
public:
    TIBBlobReader(TIBDatabase &database, TIBTransaction &transaction, TBlobID id, int charset = csNone);
    ~TIBBlobReader();
    TIBBlobReader(const TIBBlobReader &) = delete;
    TIBBlobReader &operator=(const TIBBlobReader &) = delete;

    std::int64_t Size() const { return FSize; }
    std::size_t MaxSegmentSize() const { return FMaxSegmentSize; }
    // The bytes read; less than asked for only at the end.
    std::size_t Read(void *buffer, std::size_t count);

private:
    std::uint32_t FHandle = 0;
    std::int64_t FSize = 0;
    std::size_t FMaxSegmentSize = 0;
};

// Writes a new BLOB, in any number of pieces. Without Finish it comes to nothing.
class TIBBlobWriter {
public:
    TIBBlobWriter(TIBDatabase &database, TIBTransaction &transaction);
    ~TIBBlobWriter();
    TIBBlobWriter(const TIBBlobWriter &) = delete;
    TIBBlobWriter &operator=(const TIBBlobWriter &) = delete;

    void Write(const void *data, std::size_t count);
    TBlobID Finish();

private:
    std::uint32_t FHandle = 0;
    TBlobID FID;
};

// Fetches a BLOB only as far as it is read, so that looking at the head of an image
// does not transfer the whole. What was fetched stays and can be read again.
class TBlobImageReadStream : public TByteStream {
public:
    TBlobImageReadStream(TIBDatabase &database, TIBTransaction &transaction, TBlobID id);

    std::size_t Read(void *buffer, std::size_t count) override;
    void Write(const void *buffer, std::size_t count) override; // raises
    std::int64_t Position() const override { return FPosition; }
    void SetPosition(std::int64_t position) override;
    std::int64_t Size() const override { return FReader.Size(); }
    void SetSize(std::int64_t size) override; // raises
    std::int64_t FetchedSize() const { return FFetched; }

private:
    void FetchUpTo(std::int64_t end);

    TIBBlobReader FReader;
    // Of the full size from the start: memory that is not written to yet costs nothing.
    TByteBuffer FBytes;
    std::int64_t FFetched = 0, FPosition = 0;
};
