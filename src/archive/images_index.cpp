/*
 * Keeps the index of a study's local images in a map by ImageDBID and stores it as a signature, a
 * count and the entries in sorted order. Refresh takes the file's state into the map,
 * SaveToIndexFile writes the map back, and both note a hash of the file's content, by which
 * Refresh sees that nothing is new. FChanged tells that the map has something the file lacks.
 * Temporary images stay in the map and are left out of the file.
 */
#include "archive/images_index.h"

#include "platform/files/record_fields.h"
#include "platform/text/string_fields.h"

#include <QFile>

#include <algorithm>
#include <functional>
#include <stdexcept>
#include <string_view>
#include <tuple>

namespace {

// The only mark of the file's layout: the entries carry no version, field names or lengths by
// which a different layout could be told.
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

// Fields count from left to right, so within one serial number entries without Kino come before
// those with it. ImageDBID is last and unique in the map, which makes the order independent of the
// map's own.
bool StandsBefore(const TldbImageData &a, const TldbImageData &b)
{
    const auto key = [](const TldbImageData &entry) {
        return std::tie(entry.ProtocolSerialNumber, entry.Kino, entry.MGIndex, entry.NumberSerii,
                        entry.SeriesUID, entry.ImageDateTime, entry.NumberIsobr, entry.ImageDBID);
    };
    return key(a) < key(b);
}

// Serves only for comparison inside the running program and is not written to the file.
std::size_t HashOf(TByteSpan bytes)
{
    return std::hash<std::string_view>()({reinterpret_cast<const char *>(bytes.data()), bytes.size()});
}

} // namespace

// Fields have to be read in exactly the order in which SaveToStream writes them; one too many or
// too few shifts all that follow.
void TldbImageData::LoadFromStream(TByteStream &stream)
{
    ProtocolSerialNumber = ReadValue<std::int32_t>(stream);
    ImageDataStartPos = ReadValue<std::int64_t>(stream);
    ImageDataSize = ReadValue<std::int64_t>(stream);
    ImageDBID = StreamReadUnicodeStr(stream);
    NumberSerii = ReadValue<std::int32_t>(stream);
    NumberIsobr = ReadValue<std::int32_t>(stream);
    Kino = ReadValue<std::uint8_t>(stream) == 1;
    // The name is in the file only when the byte before was 1, as SaveToStream writes it under the
    // same condition.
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
    // Fills the place of the string that LoadFromStream reads and drops at the end of an entry.
    StreamWriteUnicodeStr(stream, {});
}

bool TldbImageDataList::Refresh()
{
    std::vector<TldbImageData> entries;
    std::size_t hash = 0;
    bool isSound = QFile::exists(FImagesIndexFile);
    if (isSound) {
        TFileStream file(FImagesIndexFile, TFileMode::OpenRead);
        const TByteBuffer content = file.ReadBuffer(static_cast<std::uint64_t>(file.Size()));
        hash = HashOf(content.Span());
        // Equal content is enough only without unsaved changes; with them the file is read again
        // so that they are dropped.
        if (hash == FFileContent && !FChanged)
            return true;
        try {
            TViewStream stream(content.Span());
            entries = ReadEntries(stream);
        } catch (const std::exception &) {
            // Entries are collected apart from FItems, so a file that breaks off in the middle
            // adds none of its images.
            entries.clear();
            isSound = false;
        }
    }
    // With temporary T and stored A and B in the map, a file of B and C leaves T, B and C. An
    // entry of the file with the ID of a temporary one replaces it.
    std::erase_if(FItems, [](const auto &item) { return item.second.ImageState != isImportedTemporary; });
    for (TldbImageData &entry : entries)
        AddImage(std::move(entry));
    FFileContent = hash;
    // Has to follow the loop, since AddImage sets the mark for the entries just read.
    FChanged = false;
    return isSound;
}

// Rewritten in place: a file that a crash cut off is found to be damaged, and the images
// come from elsewhere again. Waiting for the disk would hold up every load.
void TldbImageDataList::SaveToIndexFile()
{
    // These leave the map too, while temporary ones are only kept out of the list to be written.
    // Of five entries, one not to be synchronized and one temporary, three reach the file and four
    // stay in the map.
    std::erase_if(FItems, [](const auto &item) { return !item.second.SynchronizeDB; });
    std::vector<const TldbImageData *> entries = SortedItems();
    std::erase_if(entries,
                  [](const TldbImageData *entry) { return entry->ImageState == isImportedTemporary; });
    TMemoryStream content;
    content.Write(Signature.data(), Signature.size());
    WriteValue<std::int32_t>(content, static_cast<std::int32_t>(entries.size()));
    for (const TldbImageData *entry : entries)
        entry->SaveToStream(content);
    // If writing fails, the hash no longer stands for the old content and FChanged is still set,
    // so the next Refresh does not take the file for known.
    FFileContent = 0;
    TFileStream file(FImagesIndexFile, TFileMode::Create);
    file.Write(content.Bytes().data(), content.Bytes().size());
    file.Flush();
    FFileContent = HashOf(content.Bytes());
    FChanged = false;
}

std::vector<const TldbImageData *> TldbImageDataList::SortedItems() const
{
    std::vector<const TldbImageData *> sorted;
    sorted.reserve(FItems.size());
    // The pointers lead into the map. They survive the insertion of other entries, but not the
    // erasure of their own.
    for (const auto &[id, entry] : FItems)
        sorted.push_back(&entry);
    std::ranges::sort(sorted, [](const auto *a, const auto *b) { return StandsBefore(*a, *b); });
    return sorted;
}

void TldbImageDataList::AddImage(TldbImageData entry)
{
    // A temporary image alone gives no reason to save, but it does not clear a mark set earlier
    // either.
    FChanged |= entry.ImageState != isImportedTemporary;
    // Copied first, because the entry that holds the ID is moved away in the next statement.
    const QString id = entry.ImageDBID;
    FItems.insert_or_assign(id, std::move(entry));
}

void TldbImageDataList::DeleteImage(const QString &imageDBID)
{
    // An unknown ID changes nothing and so causes no save.
    if (FItems.erase(imageDBID) > 0)
        FChanged = true;
}

// Null when there is no such entry. Changes made through the pointer go unnoticed here, so the
// caller reports them with SetChanged.
TldbImageData *TldbImageDataList::FindImageData(const QString &imageDBID)
{
    const auto found = FItems.find(imageDBID);
    return found == FItems.end() ? nullptr : &found->second;
}

void TldbImageDataList::Clear()
{
    // Temporary images go as well. A save after this writes a sound index with a count of 0.
    FItems.clear();
    FChanged = true;
}
