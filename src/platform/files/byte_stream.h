#pragma once

#include "platform/byte_buffer.h"

#include <QString>

#include <memory>
#include <vector>

class QFile;

// The one byte stream of the system. Positions and sizes are 64 bits wide.
// Read may return less than asked for only at the end of the data.
class TByteStream {
public:
    virtual ~TByteStream() = default;

    virtual std::size_t Read(void *buffer, std::size_t count) = 0;
    virtual void Write(const void *buffer, std::size_t count) = 0; // all of it, or raises
    virtual std::int64_t Position() const = 0;
    virtual void SetPosition(std::int64_t position) = 0;
    virtual std::int64_t Size() const = 0;
    virtual void SetSize(std::int64_t size) = 0;
    virtual bool IsFile() const { return false; }

    // Raises "Stream read error" when the stream holds fewer bytes.
    void ReadExactly(void *buffer, std::size_t count);
    // Checks the length against what is left before it allocates.
    TByteBuffer ReadBuffer(std::uint64_t count);
    std::int64_t BytesLeft() const { return Size() - Position(); }
};

// Copies what is left of the source.
void CopyRest(TByteStream &source, TByteStream &target);
// The target is replaced whole, or stays as it was.
void CopyWholeFile(const QString &source, const QString &target);

// Grows as it is written.
class TMemoryStream : public TByteStream {
public:
    TMemoryStream() = default;
    explicit TMemoryStream(std::vector<std::uint8_t> bytes) : FBytes(std::move(bytes)) {}

    std::size_t Read(void *buffer, std::size_t count) override;
    void Write(const void *buffer, std::size_t count) override;
    std::int64_t Position() const override { return FPosition; }
    void SetPosition(std::int64_t position) override;
    std::int64_t Size() const override { return static_cast<std::int64_t>(FBytes.size()); }
    void SetSize(std::int64_t size) override;

    const std::vector<std::uint8_t> &Bytes() const { return FBytes; }
    std::vector<std::uint8_t> TakeBytes();

private:
    std::vector<std::uint8_t> FBytes;
    std::int64_t FPosition = 0;
};

// Reads bytes that belong to somebody else; writing raises.
class TViewStream : public TByteStream {
public:
    explicit TViewStream(TByteSpan bytes) : FBytes(bytes) {}

    std::size_t Read(void *buffer, std::size_t count) override;
    void Write(const void *buffer, std::size_t count) override;
    std::int64_t Position() const override { return FPosition; }
    void SetPosition(std::int64_t position) override;
    std::int64_t Size() const override { return static_cast<std::int64_t>(FBytes.size()); }
    void SetSize(std::int64_t size) override;
    TByteSpan Bytes() const { return FBytes; }

private:
    TByteSpan FBytes;
    std::int64_t FPosition = 0;
};

// Replace writes beside the old file, which stays whole and readable until
// Commit puts the new one in its place; without Commit nothing has happened. Commit waits
// until the disk has the file. ReplaceUnsynced does not: for temporary files, and for a
// batch that ends with SyncFolder.
enum class TFileMode { OpenRead, OpenReadWrite, Create, Replace, ReplaceUnsynced };

// In one piece, tens of megabytes take the system up to ten times as long: it looks for blocks of memory
// that are as large.
inline constexpr std::size_t LargestWrite = 1 << 20;

void WriteWholeFile(const QString &fileName, TByteSpan bytes, TFileMode mode = TFileMode::Replace);
inline void WriteWholeFile(const QString &fileName, const QByteArray &bytes,
                           TFileMode mode = TFileMode::Replace)
{
    WriteWholeFile(
        fileName,
        {reinterpret_cast<const std::uint8_t *>(bytes.constData()), static_cast<std::size_t>(bytes.size())},
        mode);
}

// Buffered; Create truncates. Failures raise with the file's name and the reason.
class TFileStream : public TByteStream {
public:
    TFileStream(const QString &fileName, TFileMode mode);
    ~TFileStream() override;

    std::size_t Read(void *buffer, std::size_t count) override;
    void Write(const void *buffer, std::size_t count) override;
    std::int64_t Position() const override;
    void SetPosition(std::int64_t position) override;
    std::int64_t Size() const override;
    void SetSize(std::int64_t size) override;
    bool IsFile() const override { return true; }

    // Writes what is buffered and raises when that fails: a full disk shows here.
    void Flush();
    void Commit(); // ends a Replace
    const QString &FileName() const { return FFileName; }

private:
    std::size_t ReadBuffered(std::uint8_t *target, std::size_t count);
    void WriteBuffer(); // and empties it
    std::size_t ReadFile(std::uint8_t *target, std::size_t count);
    void WriteFile(std::int64_t position, const std::uint8_t *bytes, std::size_t count);
    [[noreturn]] void RaiseError(const char *action) const;

    const QString FFileName;
    std::unique_ptr<QFile> FFile;
    std::int64_t FPosition = 0;
    // One piece of the file: as read, or waiting to be written. Formats with lengths
    // jump about in small steps; these must not cost a system call each.
    TByteBuffer FBuffer;
    std::int64_t FBufferStart = 0;
    std::size_t FBuffered = 0;
    bool FUnwritten = false;
};
