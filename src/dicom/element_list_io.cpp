/*
 * Moves element lists to and from their DICOM stream form. A file is read in two steps: ReadHeader
 * takes the meta group and returns the position from which ReadData goes on in the data set's own
 * syntax. ReadData and the two PDU readers share the loop in ReadElements and differ in the
 * function they pass, which decides what is kept and when to stop. Write goes through the sorted
 * list and corrects group lengths afterwards, and CloneAttributes joins writing and reading into a
 * copy.
 */
#include "dicom/element_list.h"
#include "dicom/encoding/dicom_stream.h"
#include "dicom/encoding/wire_format.h"
#include "dicom/pixel_data.h"
#include "imaging/frame.h"
#include "platform/errors.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <stdexcept>

namespace {

// Private copies of data that the object holds elsewhere, some of them large.
bool IsSkipped(std::uint32_t tag)
{
    return tag == 0x2005E080 || tag == 0x2001E05F || tag == 0x00603000;
}

// Hands every element that could be read to "use" until that answers false. "Failure"
// raises an exception again, with the place.
template <class TUse, class TFailure>
void ReadElements(TDicomAttributes &list, TDicomStream &stream, TUse use, TFailure failure)
{
    // An element whose header or data call answers false is dropped, and reading goes on behind
    // what those calls consumed.
    while (stream.BytesLeft() > 0) {
        auto element = std::make_unique<TDicomAttribute>(&list);
        try {
            std::uint32_t length = 0;
            if (!element->readVRHeader(stream, length) || !element->readVRData(stream, length))
                continue;
        } catch (const std::exception &) {
            // Has to throw: if it returned, the half-read element would go on to "use". It is
            // called inside the handler because only there is an exception at hand to raise again.
            failure(*element);
        }
        // Outside the try block, so an exception from "use" or an event handler passes on without
        // the place added.
        if (!use(std::move(element)))
            return;
    }
}

} // namespace

std::optional<std::int64_t> FindMetaInformation(TByteStream &stream)
{
    const std::int64_t start = stream.Position(), behindPreamble = start + PreambleLength;
    std::array<char, ShortHeaderLength> first{};
    std::array<char, FileMagic.size()> magic{};
    const bool holdsElement = stream.Read(first.data(), first.size()) == first.size();
    stream.SetPosition(behindPreamble);
    // The count needs no check: after a short read the array still holds zeros and does not match
    // the magic.
    stream.Read(magic.data(), magic.size());
    stream.SetPosition(start);
    if (std::ranges::equal(magic, FileMagic))
        return behindPreamble + static_cast<std::int64_t>(magic.size());
    // Without the magic, the first element must belong to group 0002, which stands in little
    // endian as the bytes 02 00.
    return holdsElement && first[0] == 0x02 && first[1] == 0 ? std::optional(start) : std::nullopt;
}

std::int64_t TDicomAttributes::ReadHeader(TByteStream &stream)
{
    const auto first = FindMetaInformation(stream);
    if (!first)
        throw EDataError("Not a valid Dicom-file");
    // Part 10 fixes this syntax for the meta group, whatever the data set behind it uses.
    TDicomStream in(stream, tsExplicitLittle);
    in.SetPosition(*first);

    // The group's length is often wrong; where it ends is plain to see.
    while (in.BytesLeft() > 0) {
        const std::int64_t start = in.Position();
        auto element = std::make_unique<TDicomAttribute>(this);
        std::uint32_t length = 0;
        const bool wanted = element->readVRHeader(in, length);
        // The first foreign element ends the group, and its header is given back so that ReadData
        // can read it in the right syntax. A big endian 0008 reads here as 0800, which still
        // differs from 0002.
        if (element->Group() != 0x0002) {
            in.SetPosition(start);
            break;
        }
        if (!wanted || !element->readVRData(in, length))
            continue;
        if (OnReadAttribute)
            OnReadAttribute(*this, *element, in.Position());
        // The first occurrence wins, and so does an element the list held before the call.
        // OnReadAttribute has seen the dropped one too.
        if (!GetItem(0x0002, element->Element()))
            Add(std::move(element));
    }
    return in.Position();
}

void TDicomAttributes::ReadData(std::int64_t from, TByteStream &stream, int syntax, bool keepStream,
                                bool loadFrameInThread)
{
    TDicomStream in(stream, syntax);
    in.LoadFrameInThread = loadFrameInThread;
    // A frame that is loaded later must still be in the stream, so loading in a thread implies
    // keeping it there.
    in.KeepImageDataInStream = keepStream || loadFrameInThread;
    in.SetPosition(from);
    const auto use = [&](std::unique_ptr<TDicomAttribute> element) {
        // The value has been read by now, so the stream stands at the next element.
        // OnReadAttribute does not see skipped elements.
        if (IsSkipped(element->Tag()))
            return true;
        if (OnReadAttribute)
            OnReadAttribute(*this, *element, in.Position());
        // Asked before the move below, which leaves the pointer empty.
        const bool last = element->IsPixelData();
        // Group lengths are not kept, since they would be wrong after a change; AddAllGrouplength
        // computes new ones.
        if (element->Element() != 0)
            Add(std::move(element));
        return !last;
    };
    ReadElements(*this, in, use, [](const TDicomAttribute &element) {
        char place[64];
        std::snprintf(place, sizeof place, " Group:%X, Element:%X, ReadData:", element.Group(),
                      element.Element());
        RaiseAgain<EDataError>(place);
    });
}

void TDicomAttributes::ReadDataPDUCommand(std::int64_t from, TByteStream &stream, int syntax)
{
    TDicomStream in(stream, syntax);
    in.SetPosition(from);
    // The end of the last command element passed to "use". An element of another group has been
    // read whole before its group is tested, so the stream must return to this point.
    std::int64_t start = from;
    const auto use = [&](std::unique_ptr<TDicomAttribute> element) {
        if (element->Group() != 0) {
            in.SetPosition(start); // the data set begins here
            return false;
        }
        start = in.Position();
        if (OnReadAttribute)
            OnReadAttribute(*this, *element, start);
        if (element->Element() != 0)
            Add(std::move(element));
        return true;
    };
    ReadElements(*this, in, use, [](const TDicomAttribute &element) {
        RaiseAgain<EDataError>("ReadDataPDUCommand:", ", when read" + element.TagText());
    });
}

// Unlike ReadData, this goes on behind the pixel data to the end of the stream and keeps the
// elements that IsSkipped names.
void TDicomAttributes::ReadDataPDUData(std::int64_t from, TByteStream &stream, int syntax, bool keepInStream)
{
    TDicomStream in(stream, syntax);
    in.IsMessage = true;
    in.KeepImageDataInStream = keepInStream;
    in.SetPosition(from);
    const auto use = [&](std::unique_ptr<TDicomAttribute> element) {
        if (OnReadAttribute)
            OnReadAttribute(*this, *element, in.Position());
        if (element->Element() != 0)
            Add(std::move(element));
        return true;
    };
    ReadElements(*this, in, use, [](const TDicomAttribute &element) {
        RaiseAgain<EDataError>("ReadDataPDUData ", ", when read" + element.TagText());
    });
}

namespace {

// Icons of a compressed object may stay as they are (PS3.5 A.4).
int PixelSyntax(const TDicomAttribute &pixels, const TDicomStream &stream)
{
    // Depth above 0 means a nested item, such as an icon. The first frame decides for the whole
    // element.
    const bool nativeIcon =
        stream.Depth > 0 && !pixels.Frames().empty() && IsNativeSyntax(pixels.Frames()[0]->TransferSyntax());
    // Compressed syntaxes encode their elements as explicit little endian, so native pixels inside
    // them take that form. In a native stream the icon follows the stream's syntax.
    return nativeIcon && !IsNativeSyntax(stream.TransferSyntax) ? int{tsExplicitLittle}
                                                                : stream.TransferSyntax;
}

// Writes the true length into a group length element once its group is complete.
class TGroupLength {
public:
    explicit TGroupLength(TDicomStream &stream) : FStream(stream) {}

    void Begin(const TDicomAttribute &element)
    {
        // Called once the length element is written, so the position is where the counted bytes
        // begin.
        FAnnounced = static_cast<std::uint32_t>(element.GetAsInteger());
        FStart = FStream.Position();
    }
    void End()
    {
        const std::int64_t end = FStream.Position(), length = end - FStart;
        // With 100 announced, a start of 144 and an end of 250, the length is 106: it is written
        // at 140, into the four value bytes before the start, and the stream returns to 250. A
        // start of -1 means that no length element is open.
        if (FStart >= 0 && length != FAnnounced) {
            FStream.SetPosition(FStart - 4);
            FStream.WriteInt32(static_cast<std::uint32_t>(length));
            FStream.SetPosition(end);
        }
        FStart = -1;
    }

private:
    TDicomStream &FStream;
    std::int64_t FStart = -1;
    std::uint32_t FAnnounced = 0;
};

} // namespace

void TDicomAttributes::Write(TByteStream &stream, int syntax, const TDicomWriteOptions &options)
{
    TDicomStream out(stream, syntax);
    out.JpegQuality = options.JpegQuality;
    out.OnlyCurrentFrame = options.OnlyCurrentFrame;
    out.UseUndefineLength = options.UseUndefineLength;
    Write(out);
}

void TDicomAttributes::Write(TDicomStream &stream)
{
    const TDicomAttribute *pixels = GetItem(0x7FE0, 0x0010);
    const int pixelSyntax = pixels ? PixelSyntax(*pixels, stream) : stream.TransferSyntax;
    std::optional<TPixelDescription> description;
    if (pixels)
        description.emplace(*this, pixelSyntax, stream.OnlyCurrentFrame);
    // The loop reads FList directly instead of through a lookup, so the order must be restored
    // here.
    Sort();
    TGroupLength groupLength(stream);
    // Differs from each 16-bit group, so the first element calls End too, which does nothing yet.
    int group = -1;
    for (const auto &element : FList) {
        // Closes the old group before the new one's first element is written, while the position
        // is still its end.
        if (element->Group() != group)
            groupLength.End();
        group = element->Group();
        // Changes the syntax for the pixel data alone; the scope ends with this pass of the loop.
        const TSyntaxScope scope(stream, element->IsPixelData() ? pixelSyntax : stream.TransferSyntax);
        element->Write(stream);
        if (element->Element() == 0)
            groupLength.Begin(*element);
    }
    // No further element follows to close the last group.
    groupLength.End();
}

std::uint64_t TDicomAttributes::GetDatalen(int syntax) const
{
    std::uint64_t length = 0;
    for (const auto &element : FList)
        length += element->GetLen(syntax);
    return length;
}

std::uint64_t TDicomAttributes::GetDatalen(std::uint16_t group, int syntax) const
{
    std::uint64_t length = 0;
    // A group length counts the bytes behind its own element, so element 0000 is left out.
    for (const auto &element : FList)
        if (element->Group() == group && element->Element() != 0)
            length += element->GetLen(syntax);
    return length;
}

void TDicomAttributes::AddAllGrouplength(int syntax)
{
    // Sorting puts the elements of a group side by side, so comparing with the last group found is
    // enough to list each once.
    Sort();
    std::vector<std::uint16_t> groups;
    for (const auto &element : FList)
        if (groups.empty() || groups.back() != element->Group())
            groups.push_back(element->Group());
    // Works from the collected numbers because AddVariant and Remove change FList, which would
    // break a loop over it.
    for (const std::uint16_t group : groups) {
        const std::uint64_t length = GetDatalen(group, syntax);
        // The field has 32 bits, and a group too long for it loses its length element. The cast
        // keeps the bits: 3000000000 becomes -1294967296, and TGroupLength turns it back.
        if (length < UndefinedLength)
            AddVariant(group, 0x0000, static_cast<int>(length));
        else
            Remove(group, 0x0000);
    }
    // A new length element was appended at the end and belongs at the front of its group.
    Sort();
}

std::unique_ptr<TDicomAttributes> TDicomAttributes::CloneAttributes()
{
    TMemoryStream stream;
    Write(stream, tsImplicitLittle);
    auto clone = std::make_unique<TDicomAttributes>();
    // Nothing may stay in the stream, which dies with this function. The clone lacks what ReadData
    // leaves out: group lengths, skipped tags and elements behind the pixel data.
    clone->ReadData(0, stream, tsImplicitLittle, false);
    return clone;
}
