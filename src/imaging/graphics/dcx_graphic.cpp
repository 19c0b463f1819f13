/*
 * Reads and writes files that hold several PCX pages behind a table of 32-bit offsets, which count
 * from the start of the stream and end with a 0. Loading walks the table to the wanted page and
 * hands its bytes to LoadPage. Saving writes a table with one entry and then the page through
 * TPcxGraphic; appending puts a page at the end and then enters it in the table.
 */
#include "dicom/kit_messages.h"
#include "imaging/graphics/graphic_error.h"
#include "imaging/graphics/pcx_graphic.h"
#include "platform/files/record_fields.h"

#include <limits>

namespace {

constexpr std::uint32_t Signature = 987654321;
constexpr std::int64_t EntrySize = 4;
constexpr std::uint32_t FirstPage = 4100; // behind the signature and 1024 entries

[[noreturn]] void RaiseInvalid()
{
    throw EDcxError(MsgDcxHeaderInvalid);
}

// Raising at the end of the stream also ends the loops that look for the closing 0.
std::uint32_t ReadEntry(TByteStream &stream)
{
    if (stream.BytesLeft() < EntrySize)
        RaiseInvalid();
    return ReadValue<std::uint32_t>(stream);
}

void WriteEntry(TByteStream &stream, std::uint32_t value)
{
    WriteValue<std::uint32_t>(stream, value);
}

void CheckSignature(TByteStream &stream)
{
    if (ReadEntry(stream) != Signature)
        RaiseInvalid();
}

} // namespace

bool TDcxGraphic::CanLoadFromStream(TByteStream &stream) const
{
    const std::int64_t start = stream.Position();
    const bool isDcx = stream.BytesLeft() >= EntrySize && ReadEntry(stream) == Signature;
    stream.SetPosition(start);
    return isDcx;
}

int TDcxGraphic::GetImageCount(TByteStream &stream) const
{
    CheckSignature(stream);
    int count = 0;
    while (ReadEntry(stream) != 0)
        ++count;
    return count;
}

void TDcxGraphic::SingleLoadFromStream(TByteStream &stream, int imageToLoad)
{
    CheckSignature(stream);
    std::int64_t start = 0;
    for (int page = 0; page < imageToLoad; ++page)
        if (start = ReadEntry(stream); start == 0)
            RaiseInvalid();
    // The next entry is where the page ends; after the last page it is 0 and the stream's end
    // takes its place.
    std::int64_t end = ReadEntry(stream);
    if (end == 0)
        end = stream.Size();
    // start is still 0 when imageToLoad is below 1, as pages count from 1.
    if (start == 0 || end <= start || end > stream.Size())
        RaiseInvalid();
    stream.SetPosition(start);
    LoadPage(stream.ReadBuffer(static_cast<std::uint64_t>(end - start)).Span());
}

// The table gets FirstPage as a fixed offset, so the stream has to stand at 0.
void TDcxGraphic::SaveToStream(TByteStream &stream)
{
    WriteEntry(stream, Signature);
    WriteEntry(stream, FirstPage);
    for (std::int64_t at = 2 * EntrySize; at < FirstPage; at += EntrySize)
        WriteEntry(stream, 0);
    TPcxGraphic::SaveToStream(stream);
}

void TDcxGraphic::AppendToStream(TByteStream &stream)
{
    const std::int64_t page = stream.Size();
    if (page == 0) {
        SaveToStream(stream);
        return;
    }
    stream.SetPosition(0);
    CheckSignature(stream);
    const std::uint32_t firstPage = ReadEntry(stream);
    if (firstPage == 0)
        RaiseInvalid();
    while (ReadEntry(stream) != 0) {
    }
    // With one page the closing 0 stands at 8 and this is 12: the new offset goes to 8, the new 0
    // to 12. That second slot has to lie before the first page, so a table from SaveToStream takes
    // 1023 pages.
    const std::int64_t behindTable = stream.Position();
    if (behindTable >= firstPage || page > std::numeric_limits<std::uint32_t>::max())
        throw EDcxError(MsgDcxHeaderFull);
    // The page first: should it fail, the table does not know of it.
    stream.SetPosition(page);
    TPcxGraphic::SaveToStream(stream);
    const std::int64_t end = stream.Position();
    stream.SetPosition(behindTable - EntrySize);
    WriteEntry(stream, static_cast<std::uint32_t>(page));
    WriteEntry(stream, 0);
    stream.SetPosition(end);
}
