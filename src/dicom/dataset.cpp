/*
 * Loads DICOM objects with or without meta information, saves them in a chosen transfer syntax and
 * manages the stream from which frames are read later. Loading finds the syntax, reads the
 * attributes and merges pixel fragments; saving rebuilds the meta information and can then make
 * the written copy the new source of the frames. The data set may own that stream and also its
 * file. Frames refer to the stream, so they must be detached or cleared before it closes, which
 * SetStreamAndFileName and the destructor see to.
 */
#include "dicom/dataset.h"

#include "dicom/encoding/wire_format.h"
#include "dicom/new_uid.h"
#include "dicom/pixel_data.h"
#include "dicom/uid_registry.h"
#include "imaging/dicom_image.h"
#include "imaging/frame.h"
#include "platform/errors.h"
#include "platform/text/byte_text.h"

#include <QFile>

#include <array>
#include <stdexcept>

namespace {

constexpr char MsgDamagedObject[] = "Файл поврежден или записан не в формате DICOM.\n";
constexpr char MsgNotSaved[] = "Не удалось сохранить изображение в формате DICOM.\n";

template <class F>
void ForEachFrame(const TDicomAttributes &attributes, const F &action)
{
    for (int i = 0; i < attributes.GetCount(); ++i) {
        TDicomAttribute &element = *attributes.GetItemByIndex(i);
        for (const auto &frame : std::as_const(element).Frames())
            action(*frame);
        // Sequence items hold attributes of their own, so frames nested in them, such as those of
        // an icon image, are reached too.
        for (int n = 0; element.DataType() == ddtAttributes && n < element.GetCount(); ++n)
            ForEachFrame(*element.GetAttributes(n), action);
    }
}

// Before the stream is closed or overwritten.
void TakeFramesFrom(const TDicomAttributes &attributes, const TByteStream &stream)
{
    ForEachFrame(attributes, [&](TDicomImageData &frame) {
        // Frames backed by another stream keep it. This lets SetStreamAndFileName detach from the
        // old stream after the frames have already moved to a new one.
        if (frame.ImageStream() == &stream)
            frame.LeaveStream();
    });
}

// The syntaxes a data set without meta information may be in, the likeliest first:
// explicit ones have two capital letters behind the first tag, or "??" from some devices.
std::vector<int> LikelySyntaxes(TByteStream &stream)
{
    const std::int64_t start = stream.Position();
    std::array<unsigned char, 6> head{};
    stream.ReadExactly(head.data(), head.size());
    stream.SetPosition(start);
    const auto isOfVR = [](unsigned char c) { return (c >= 'A' && c <= 'Z') || c == '?'; };
    // Behind the four bytes of the tag an implicit syntax has a length, an explicit one the two
    // letters of the type. A length may look like letters by chance, so the other syntax is given
    // as second choice.
    if (!isOfVR(head[4]) || !isOfVR(head[5]))
        return {tsImplicitLittle, tsExplicitLittle};
    // The group number tells the byte order: group 0008 begins with 00 08 in big endian and with
    // 08 00 in little endian.
    if (head[0] == 0 && head[1] != 0)
        return {tsExplicitBig};
    return {tsExplicitLittle, tsImplicitLittle};
}

int SyntaxOf(const TDicomAttributes &info)
{
    const TDicomAttribute *syntax = info.GetItem(0x0002, 0x0010);
    if (!syntax)
        throw EDataError("no SOP constant");
    // UIDs of odd length are padded with a zero byte, which has to go before the registry is
    // asked.
    return DicomUIDRegistry().getUIDEntryByValue(TrimControlChars(syntax->GetAsString())).Constant;
}

void MergePixelFragments(TDicomAttributes &attributes)
{
    // Only the pixel data of the top level; those inside sequence items are left as read.
    if (TDicomAttribute *pixels = attributes.GetItem(0x7FE0, 0x0010))
        MergeFragments(*pixels);
}

void RemoveGroup(TDicomAttributes &attributes, std::uint16_t group)
{
    // Backwards, because each removal shifts the elements behind it.
    for (int i = attributes.GetCount() - 1; i >= 0; --i) {
        const TDicomAttribute &element = *attributes.GetItemByIndex(i);
        if (element.Group() == group)
            attributes.Remove(group, element.Element());
    }
}

// What transcoding may change; a missing planar configuration has a meaning of its own.
std::string TranscodedElements(const TDicomAttributes &attributes)
{
    const TDicomAttribute *planes = attributes.GetItem(0x0028, 0x0006);
    // The "-" keeps a missing planar configuration apart from a present one: "RGB-" differs from
    // "RGB0".
    return attributes.GetString(0x0028, 0x0004) + (planes ? planes->GetAsString() : "-")
           + attributes.GetString(0x0028, 0x2110);
}

} // namespace

TDicomImplementation &DicomImplementation()
{
    // One object for the whole program, handed out for changing too: BuildInfoAttributes reads it
    // anew at each call, so a change shows in the meta information built afterwards.
    static TDicomImplementation implementation{"2.25.158407736028134291770962391035270446012",
                                               "IMAGE_VIEWER_1"};
    return implementation;
}

TDicomDataset::TDicomDataset() : TDicomDataset(std::make_unique<TDicomAttributes>()) {}

TDicomDataset::TDicomDataset(std::unique_ptr<TDicomAttributes> data)
    : FAttributes(std::move(data)), FInfoAttributes(std::make_unique<TDicomAttributes>())
{
}

TDicomDataset::~TDicomDataset()
{
    // With the attributes gone first, closing the stream finds no frames that would have to be
    // detached from it. The second call also removes the file if it is the data set's own.
    FAttributes->Clear();
    SetStreamAndFileName(nullptr, {}, false);
}

std::unique_ptr<TDicomAttributes> TDicomDataset::RecreateAttributes()
{
    // The caller gets the old attributes without handlers, since the forwarding one refers to this
    // data set. Their frames may still be backed by FImageStream, which stays here, so it must
    // remain open as long as they need it.
    auto old = std::exchange(FAttributes, std::make_unique<TDicomAttributes>());
    old->OnReadAttribute = nullptr;
    old->OnLoadFrame = old->OnLoadFrameFinish = nullptr;
    InstallHandlers();
    return old;
}

void TDicomDataset::SetOnReadAttribute(TOnReadAttributeEvent handler)
{
    FOnReadAttribute = std::move(handler);
    InstallHandlers();
}

void TDicomDataset::SetOnLoadFrame(TDicomAttributes::TNotifyEvent handler)
{
    FOnLoadFrame = std::move(handler);
    InstallHandlers();
}

void TDicomDataset::SetOnLoadFrameFinish(TDicomAttributes::TNotifyEvent handler)
{
    FOnLoadFrameFinish = std::move(handler);
    InstallHandlers();
}

void TDicomDataset::InstallHandlers()
{
    FAttributes->OnLoadFrame = FOnLoadFrame;
    FAttributes->OnLoadFrameFinish = FOnLoadFrameFinish;
    // Stays empty without a handler. Otherwise it puts this data set in the place of the
    // attributes as sender, for the meta information as well as for the data.
    TDicomAttributes::TOnReadAttributeEvent forward;
    if (FOnReadAttribute)
        forward = [this](TDicomAttributes &, TDicomAttribute &element, std::int64_t position) {
            FOnReadAttribute(*this, element, position);
        };
    FAttributes->OnReadAttribute = FInfoAttributes->OnReadAttribute = forward;
}

bool TDicomDataset::LoadFromStream(TByteStream &stream, bool keepStream, bool loadFrameInThread,
                                   bool resetStreamPos)
{
    // The old contents go before anything is read, so a failed load doesn't bring them back.
    FAttributes->Clear();
    FInfoAttributes->Clear();
    if (resetStreamPos)
        stream.SetPosition(0);
    try {
        if (FindMetaInformation(stream))
            ReadPart10(stream, keepStream, loadFrameInThread);
        else
            ReadBareDataSet(stream, keepStream, loadFrameInThread);
        MergePixelFragments(*FAttributes);
    } catch (const std::exception &) {
        // Drops what was read so far, and with it the frames that refer to the stream: the caller
        // may close it after a failure.
        FAttributes->Clear();
        RaiseAgain<EDataError>(MsgDamagedObject + std::string("DicomDataset LoadFromStream :"));
    }
    return true;
}

void TDicomDataset::ReadPart10(TByteStream &stream, bool keepStream, bool loadFrameInThread)
{
    // The header gives the place where the data set begins; looking for the syntax moves the
    // position, so the start is kept and set again.
    const std::int64_t dataStart = FInfoAttributes->ReadHeader(stream);
    int syntax = SyntaxOf(*FInfoAttributes);
    stream.SetPosition(dataStart);
    // Programs that convert a file may forget to say so.
    if ((syntax == tsImplicitLittle || syntax == tsExplicitLittle)
        && stream.BytesLeft() >= ItemHeaderLength) {
        syntax = LikelySyntaxes(stream).front();
        FInfoAttributes->AddVariant(0x0002, 0x0010, DicomUIDRegistry().AsString(syntax));
    }
    FAttributes->ReadData(dataStart, stream, syntax, keepStream, loadFrameInThread);
}

void TDicomDataset::ReadBareDataSet(TByteStream &stream, bool keepStream, bool loadFrameInThread)
{
    const std::int64_t start = stream.Position();
    std::string failure = "Not a valid Dicom-file";
    for (const int syntax : LikelySyntaxes(stream)) {
        // Removes what a failed attempt with the other syntax left behind.
        FAttributes->Clear();
        try {
            FAttributes->ReadData(start, stream, syntax, keepStream, loadFrameInThread);
            // Reading without an error isn't enough: no elements at all counts as a failure too.
            // Only EDataError leads to the next syntax; other errors go straight to the caller.
            if (FAttributes->GetCount() > 0)
                return;
        } catch (const EDataError &error) {
            failure = error.what();
        }
    }
    throw EDataError(failure);
}

bool TDicomDataset::LoadFromFile(const QString &fileName, bool keepStream, bool loadFrameInThread)
{
    // Frames loaded in a thread are still read after this method returns, so the file must stay
    // open for them.
    keepStream |= loadFrameInThread;
    auto file = std::make_unique<TFileStream>(fileName, TFileMode::OpenRead);
    LoadFromStream(*file, keepStream, loadFrameInThread);
    if (!keepStream)
        file.reset();
    // Replaces the previous stream even when the file was closed. The empty name marks the file as
    // not the program's own: it won't be deleted, and DeleteStream and ResaveToStream do nothing
    // after this load.
    SetStreamAndFileName(std::move(file), {}, false);
    return true;
}

bool TDicomDataset::LoadFromStreamPDU(TByteStream &stream, std::int64_t position, int syntax)
{
    BuildInfoAttributes(syntax);
    FAttributes->Clear();
    try {
        // Frames stay in the stream, which still belongs to the caller and has to remain open as
        // long as they refer to it.
        FAttributes->ReadData(position, stream, syntax, true);
        MergePixelFragments(*FAttributes);
    } catch (const std::exception &) {
        RaiseAgain<EDataError>("DicomDataset LoadFromStreamPDU :");
    }
    return true;
}

int TDicomDataset::BuildInfoAttributes(int syntax)
{
    const TUIDEntry *entry = DicomUIDRegistry().FindByIndex(syntax);
    // An unknown syntax still gives complete meta information here; WriteObject sees it by the
    // returned constant and refuses to save.
    if (!entry)
        entry = &DicomUIDRegistry().getUIDEntryByIndex(tsUnknown);
    TDicomAttributes &info = *FInfoAttributes;
    // Read before the old elements are cleared, so a title that came with the object survives a
    // save.
    std::string title = info.GetString(0x0002, 0x0016);
    if (title.empty())
        title = DicomImplementation().VersionName;
    std::string sopClass = FAttributes->GetString(0x0008, 0x0016);
    std::string sopInstance = FAttributes->GetString(0x0008, 0x0018);
    // A media directory has no SOP class among its own elements, so its class is named here and
    // the instance gets a new UID.
    if (sopClass.empty()) {
        sopClass = "1.2.840.10008.1.3.10";
        sopInstance = NewUID();
    }

    static constexpr std::uint8_t version[] = {0, 1};
    info.Clear();
    info.Add(0x0002, 0x0001).AddOBData(TByteBuffer::CopyOf(version));
    info.AddVariant(0x0002, 0x0002, sopClass);
    info.AddVariant(0x0002, 0x0003, sopInstance);
    info.AddVariant(0x0002, 0x0010, entry->Value);
    info.AddVariant(0x0002, 0x0012, DicomImplementation().ClassUID);
    info.AddVariant(0x0002, 0x0013, DicomImplementation().VersionName);
    info.AddVariant(0x0002, 0x0016, title);
    // Last, because a group length counts the bytes of the group's other elements. The meta
    // information is explicit little endian whatever the syntax of the data.
    info.AddAllGrouplength(tsExplicitLittle);
    return entry->Constant;
}

int TDicomDataset::PlainSyntax() const
{
    const std::string own = FInfoAttributes->GetString(0x0002, 0x0010);
    // Anything but implicit, also big endian or a compressed syntax, gives explicit little endian.
    return TrimControlChars(own) == DicomUIDRegistry().AsString(tsImplicitLittle) ? tsImplicitLittle
                                                                                  : tsExplicitLittle;
}

int TDicomDataset::StoredSyntax() const
{
    const TDicomAttribute *pixels = FAttributes->GetItem(0x7FE0, 0x0010);
    // The first frame speaks for all. The result is a compressed syntax only when the frames are
    // held in one, so saving with it needs no transcoding of them.
    const bool isPacked =
        pixels && !pixels->Frames().empty() && !IsNativeSyntax(pixels->Frames().front()->TransferSyntax());
    return isPacked ? pixels->Frames().front()->TransferSyntax() : PlainSyntax();
}

void TDicomDataset::SaveToStream(TByteStream &stream)
{
    // This way the object is written uncompressed. To keep compressed frames as they are, pass
    // StoredSyntax in the options instead.
    SaveToStream(stream, {.TransferSyntax = PlainSyntax()});
}

void TDicomDataset::SaveToStream(TByteStream &stream, const TDicomSaveOptions &options)
{
    const std::int64_t dataStart = WriteObject(stream, options);
    // A stream with a single frame can't back all frames of the object, so they keep their present
    // source.
    if (!options.KeepStream || options.OnlyCurrentFrame >= 0)
        return;
    const std::int64_t end = stream.Position();
    BackFramesWith(stream, dataStart, options.TransferSyntax);
    // Reading the frames back has moved the position; the caller finds it behind the written
    // object again.
    stream.SetPosition(end);
}

// Returns where the data set begins.
std::int64_t TDicomDataset::WriteObject(TByteStream &stream, const TDicomSaveOptions &options)
try {
    // The target may be the very stream the frames are read from, so they must let go of it before
    // the first byte is written.
    TakeFramesFrom(*FAttributes, stream);
    RemoveGroup(*FAttributes, 0x0002);
    // Without this branch an implicit data set goes out bare, with neither meta information nor
    // new group lengths. The syntax is checked before anything reaches the stream.
    if (options.SaveInfoAttrIfImplicit || options.TransferSyntax != tsImplicitLittle) {
        if (BuildInfoAttributes(options.TransferSyntax) == tsUnknown)
            throw std::runtime_error("Cannot save in an unknown transfer syntax");
        if (options.isPart10)
            WriteMetaInformation(stream);
        FAttributes->AddAllGrouplength(options.TransferSyntax);
    }
    // Taken behind the meta information, since BackFramesWith reads the data set alone.
    const std::int64_t dataStart = stream.Position();
    TDicomWriteOptions write;
    write.JpegQuality = options.Quality;
    write.OnlyCurrentFrame = options.OnlyCurrentFrame;
    FAttributes->Write(stream, options.TransferSyntax, write);
    return dataStart;
} catch (const std::exception &) {
    RaiseAgain(MsgNotSaved);
}

void TDicomDataset::WriteMetaInformation(TByteStream &stream)
{
    static constexpr char preamble[PreambleLength] = {};
    stream.Write(preamble, sizeof preamble);
    stream.Write(FileMagic.data(), FileMagic.size());
    FInfoAttributes->Write(stream, tsExplicitLittle);
}

// After a save: the frames' stored form is the one just written. Where they were
// transcoded, the elements that describe them follow.
void TDicomDataset::BackFramesWith(TByteStream &stream, std::int64_t dataStart, int syntax)
{
    TDicomAttribute *pixels = FAttributes->GetItem(0x7FE0, 0x0010);
    if (!pixels || pixels->Frames().empty())
        return;
    TDicomAttributes written;
    // Reading the object back finds the place of each frame in the stream. The frames must match
    // in number, which is tested before the first one is changed.
    written.ReadData(dataStart, stream, syntax, true);
    const TDicomAttribute *writtenPixels = written.GetItem(0x7FE0, 0x0010);
    if (!writtenPixels || writtenPixels->Frames().size() != pixels->Frames().size())
        throw std::runtime_error("The saved frames cannot be read back");
    const bool described = TranscodedElements(written) == TranscodedElements(*FAttributes);
    for (std::size_t i = 0; i < pixels->Frames().size(); ++i) {
        TDicomImageData &frame = *pixels->Frames()[i];
        frame.SetStoredPlace(writtenPixels->Frames()[i]->StoredPlace());
        // Decoded pixels may stay in memory only if the describing elements are unchanged. After a
        // change, for instance from RGB to another colour model, they would be interpreted wrongly
        // and have to come from the stream again.
        if (!described || !frame.HasDecompress())
            frame.ResetToStream();
    }
    if (described)
        return;
    // The image goes before the elements that describe it are exchanged. The whole group is taken
    // from the written object, so elements that the save dropped disappear here too.
    FAttributes->RemoveImageData();
    RemoveGroup(*FAttributes, 0x0028);
    // Backwards again, since Extract takes elements out of the list being walked.
    for (int i = written.GetCount() - 1; i >= 0; --i) {
        const std::uint16_t element = written.GetItemByIndex(i)->Element();
        if (written.GetItemByIndex(i)->Group() == 0x0028)
            FAttributes->Add(written.Extract(0x0028, element));
    }
}

void TDicomDataset::SaveToFile(const QString &fileName)
{
    TFileStream file(fileName, TFileMode::Replace);
    SaveToStream(file);
    // Reached only when all has been written; an exception skips it.
    file.Commit();
}

void TDicomDataset::SaveToFile(const QString &fileName, const TDicomSaveOptions &options)
{
    std::int64_t dataStart = 0;
    {
        // The old file may back the frames: it stays readable while it is open.
        const bool unsynced = options.OfBatch || options.MustDelete;
        TFileStream file(fileName, unsynced ? TFileMode::ReplaceUnsynced : TFileMode::Replace);
        dataStart = WriteObject(file, options);
        file.Commit();
    }
    // Otherwise SetStreamAndFileName below, given an empty name, would take the file just written
    // for the old temporary one and remove it. With MustDelete the ownership is set anew there.
    if (fileName == FImageFilename) // no longer the program's own
        FDeleteImageFile = false;
    if (!options.KeepStream || options.OnlyCurrentFrame >= 0)
        return;
    // The writing stream has been closed by the block above; the frames get one that is open for
    // reading.
    auto file = std::make_unique<TFileStream>(fileName, TFileMode::OpenRead);
    BackFramesWith(*file, dataStart, options.TransferSyntax);
    SetStreamAndFileName(std::move(file), options.MustDelete ? fileName : QString(), options.MustDelete);
}

void TDicomDataset::SetStreamAndFileName(std::unique_ptr<TByteStream> stream, const QString &fileName,
                                         bool canBeDeleted)
{
    // The order matters: frames leave the old stream, then it is closed, and only then may its
    // file be removed. Frames already moved to the new stream aren't touched.
    if (FImageStream)
        TakeFramesFrom(*FAttributes, *FImageStream);
    FImageStream = std::move(stream);
    // The same name means that the file was written anew and is still in use.
    if (FDeleteImageFile && FImageFilename != fileName)
        QFile::remove(FImageFilename);
    FImageFilename = fileName;
    FDeleteImageFile = canBeDeleted && !fileName.isEmpty();
}

void TDicomDataset::LoadFramesToMemory()
{
    // Called for its effect alone: asking for the data brings them into memory.
    ForEachFrame(*FAttributes, [](TDicomImageData &frame) { frame.Data(); });
}

void TDicomDataset::ResetDataToStream()
{
    ForEachFrame(*FAttributes, [](TDicomImageData &frame) { frame.ResetToStream(); });
}

void TDicomDataset::DeleteStream()
{
    if (!FImageStream || FImageFilename.isEmpty())
        return;
    // Makes the file the data set's own, so the call below detaches the frames, closes the stream
    // and removes the file.
    FDeleteImageFile = true;
    SetStreamAndFileName(nullptr, {}, false);
}

void TDicomDataset::ResaveToStream()
{
    const TDicomImage *image = FAttributes->ImageData();
    // Baseline JPEG holds 8 bits per sample, so deeper images stay as they are, as do objects
    // without a named file behind them.
    if (!FImageStream || FImageFilename.isEmpty() || !image || image->Bits() > 8)
        return;
    TDicomSaveOptions options;
    options.TransferSyntax = tsJpegBaseline;
    options.KeepStream = true;
    // Handed on because SaveToFile clears the flag when it writes over the same file. The JPEG
    // replaces the former content, so its loss of quality is final.
    options.MustDelete = FDeleteImageFile;
    options.SaveInfoAttrIfImplicit = false;
    SaveToFile(FImageFilename, options);
}

void TDicomDataset::SaveAsRawFile(const QString &fileName)
{
    TDicomImage *image = FAttributes->ImageData();
    // Only the first frame. If it can't be decompressed, no file is written and no error is
    // raised.
    if (image && image->DecompressData(0))
        image->GetImagedata(0)->SaveData(fileName);
}

void TDicomDataset::SaveFramesAsRawFile(const QString &prefix)
{
    TDicomImage *image = FAttributes->ImageData();
    for (int i = 0; image && i < image->GetFrameCount(); ++i) {
        if (!image->DecompressData(i))
            continue;
        // Numbered from 1: the first frame goes to "prefix.1". A frame that can't be decompressed
        // is skipped and leaves a gap in the numbers.
        image->GetImagedata(i)->SaveData(prefix + "." + QString::number(i + 1));
        // Gives the decoded pixels up before the next frame, so a long series doesn't pile up in
        // memory.
        image->GetImagedata(i)->ResetToStream();
    }
}
