#pragma once

#include "platform/files/byte_stream.h"

#include <QString>

// A message on its way in or out. Large ones lie in a temporary file, so that the
// number of associations and the sizes that peers send don't decide on our memory.
class TPDUStream : public TByteStream {
public:
    TPDUStream();
    ~TPDUStream() override;
    TPDUStream(const TPDUStream &) = delete;
    TPDUStream &operator=(const TPDUStream &) = delete;

    std::size_t Read(void *buffer, std::size_t count) override { return Current().Read(buffer, count); }
    void Write(const void *buffer, std::size_t count) override;
    std::int64_t Position() const override { return Current().Position(); }
    void SetPosition(std::int64_t position) override { Current().SetPosition(position); }
    std::int64_t Size() const override { return Current().Size(); }
    void SetSize(std::int64_t size) override { Current().SetSize(size); }
    bool IsFile() const override { return FFile != nullptr; }

    TByteSpan Memory() const { return FMemory.Bytes(); } // all of it, unless it is a file
    void MoveToFile();
    QString ReleaseFile(); // the caller deletes it

private:
    TByteStream &Current() { return FFile ? static_cast<TByteStream &>(*FFile) : FMemory; }
    const TByteStream &Current() const { return FFile ? static_cast<const TByteStream &>(*FFile) : FMemory; }
    bool FitsIntoMemory(std::int64_t size);
    void Count(std::int64_t size);

    TMemoryStream FMemory;
    std::unique_ptr<TFileStream> FFile;
    QString FFileName;
    std::int64_t FCounted = 0;
};
