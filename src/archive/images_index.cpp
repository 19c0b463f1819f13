#include "archive/images_index.h"

#include "platform/record_fields.h"
#include "platform/string_fields.h"

#include <algorithm>
#include <functional>
#include <stdexcept>
#include <string_view>
#include <tuple>

namespace {

constexpr std::string_view Signature = "HXIMGLDB20160916";

std::vector<TldbImageData> ReadEntries(TByteStream &stream)
{
    char signature[Signature.size()];
    stream.ReadExactly(signature, sizeof signature);
    if (std::string_view(signature, sizeof signature) != Signature)
        throw std::runtime_error("Неизвестный формат локальной базы данных изображений.");
    std::vector<TldbImageData> entries;
    for (auto count = ReadValue<std::int32_t>(stream); count > 0; --count)
        entries.emplace_back().LoadFromStream(stream);
    return entries;
}

bool StandsBefore(const TldbImageData &a, const TldbImageData &b)
{
    const auto key = [](const TldbImageData &entry) {
        return std::tie(entry.ProtocolSerialNumber, entry.Kino, entry.MGIndex, entry.NumberSerii,
                        entry.SeriesUID, entry.ImageDateTime, entry.NumberIsobr, entry.ImageDBID);
    };
    return key(a) < key(b);
}

std::size_t HashOf(TByteSpan bytes)
{
    return std::hash<std::string_view>()({reinterpret_cast<const char *>(bytes.data()), bytes.size()});
}

} // namespace

void TldbImageData::LoadFromStream(TByteStream &stream)
{
    ProtocolSerialNumber = ReadValue<std::int32_t>(stream);
    ImageDataStartPos = ReadValue<std::int64_t>(stream);
    ImageDataSize = ReadValue<std::int64_t>(stream);
    ImageDBID = StreamReadUnicodeStr(stream);
    NumberSerii = ReadValue<std::int32_t>(stream);
    NumberIsobr = ReadValue<std::int32_t>(stream);
    Kino = ReadValue<std::uint8_t>(stream) == 1;
    if (Kino)
        KinoFileName = StreamReadUnicodeStr(stream);
    ImageDateTime = ReadValue<double>(stream);
    ImageProps = StreamReadAnsiStr(stream);
    ImageState = static_cast<TldbImageState>(ReadValue<std::uint8_t>(stream));
    MGIndex = ReadValue<std::int32_t>(stream);
    SeriesUID = StreamReadUnicodeStr(stream);
    StreamReadUnicodeStr(stream); // the name of an archive file, no longer used
}

void TldbImageData::SaveToStream(TByteStream &stream) const
{
    WriteValue<std::int32_t>(stream, ProtocolSerialNumber);
    WriteValue<std::int64_t>(stream, ImageDataStartPos);
    WriteValue<std::int64_t>(stream, ImageDataSize);
    StreamWriteUnicodeStr(stream, ImageDBID);
    WriteValue<std::int32_t>(stream, NumberSerii);
    WriteValue<std::int32_t>(stream, NumberIsobr);
    WriteValue<std::uint8_t>(stream, Kino);
    if (Kino)
        StreamWriteUnicodeStr(stream, KinoFileName);
    WriteValue<double>(stream, ImageDateTime);
    StreamWriteAnsiStr(stream, ImageProps);
    WriteValue<std::uint8_t>(stream, ImageState);
    WriteValue<std::int32_t>(stream, MGIndex);
    StreamWriteUnicodeStr(stream, SeriesUID);
    StreamWriteUnicodeStr(stream, {});
}

void TldbImageDataList::Refresh()
{
    std::vector<TldbImageData> entries;
    bool isSound = true;
    try {
        TFileStream file(FImagesIndexFile, TFileMode::OpenRead);
        const TByteBuffer content = file.ReadBuffer(static_cast<std::uint64_t>(file.Size()));
        const std::size_t hash = HashOf(content.Span());
        if (hash == FFileContent)
            return;
        TViewStream stream(content.Span());
        entries = ReadEntries(stream);
        FFileContent = hash;
    } catch (const std::exception &) {
        isSound = false;
    }
    std::swap(entries, FItems);
    // Images of this object that wait to be saved are nobody else's business.
    for (TldbImageData &old : entries)
        if (old.ImageState == isImportedTemporary && !FindImageData(old.ImageDBID))
            AddImage(std::move(old));
    if (!isSound)
        SaveToIndexFile();
    FOpenSuccessfully = isSound;
}

// Rewritten in place: a file that a crash cut off is found to be damaged, and the images
// come from elsewhere again. Waiting for the disk would hold up every load.
void TldbImageDataList::SaveToIndexFile()
{
    std::erase_if(FItems, [](const TldbImageData &entry) { return !entry.SynchronizeDB; });
    TMemoryStream content;
    content.Write(Signature.data(), Signature.size());
    WriteValue<std::int32_t>(content, static_cast<std::int32_t>(FItems.size()));
    for (const TldbImageData &entry : FItems)
        entry.SaveToStream(content);
    TFileStream file(FImagesIndexFile, TFileMode::Create);
    file.Write(content.Bytes().data(), content.Bytes().size());
    file.Flush();
    FFileContent = HashOf(content.Bytes());
    FOpenSuccessfully = true;
    FChanged = false;
}

void TldbImageDataList::AddImage(TldbImageData entry)
{
    FItems.insert(std::ranges::upper_bound(FItems, entry, StandsBefore), std::move(entry));
    FChanged = true;
}

bool TldbImageDataList::DeleteImage(const QString &imageDBID)
{
    const auto found = std::ranges::find(FItems, imageDBID, &TldbImageData::ImageDBID);
    if (found == FItems.end())
        return false;
    FItems.erase(found);
    FChanged = true;
    return true;
}

TldbImageData *TldbImageDataList::FindImageData(const QString &imageDBID)
{
    const auto found = std::ranges::find(FItems, imageDBID, &TldbImageData::ImageDBID);
    return found == FItems.end() ? nullptr : &*found;
}

void TldbImageDataList::Clear()
{
    FItems.clear();
    FChanged = true;
}
