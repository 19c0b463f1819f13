/*
 * Supplies a DICOM data set as a readable stream in the transfer syntax asked for. A file source
 * hands out its own bytes from the data offset when the syntax matches the file's, and otherwise
 * goes through an attributes source, which writes a fresh encoding. Both refuse pixels marked as
 * cut off.
 */
#include "network/association/dataset_source.h"

#include "dicom/uid_registry.h"
#include "imaging/frame.h"
#include "network/association/transfer_errors.h"
#include "platform/text/byte_text.h"

#include <algorithm>

namespace {

constexpr int JpegQuality = 90;
constexpr char CutOffText[] = "Изображение неполное: его файл обрывается. Оно не отправлено.";

int SyntaxOf(const TDicomAttributes &info)
{
    // DICOM pads odd-length UIDs with a NUL, so the 17 characters of 1.2.840.10008.1.2 are stored
    // as 18 and could miss their entry if left untrimmed.
    const std::string uid = info.GetString(0x0002, 0x0010);
    const TUIDEntry *entry = DicomUIDRegistry().FindByValue(TrimControlChars(uid));
    return entry ? entry->Constant : 0;
}

} // namespace

TByteStream &TAttributesSource::Encode(int syntax)
{
    const TDicomAttribute *pixels = FAttributes.GetItem(0x7FE0, 0x0010);
    if (pixels && pixels->IsCutOff)
        throw TObjectError(CutOffText);
    TPDUStream &encoded = FEncoded.emplace();
    // FAttributes is a reference, so whatever is added here lands in the caller's object.
    FAttributes.AddAllGrouplength(syntax);
    TDicomWriteOptions options;
    options.JpegQuality = JpegQuality;
    FAttributes.Write(encoded, syntax, options);
    encoded.SetPosition(0);
    return encoded;
}

bool TAttributesSource::IsStoredIn(int syntax) const
{
    const TDicomAttribute *pixels = FAttributes.GetItem(0x7FE0, 0x0010);
    // A pixel element without frames passes too, since all_of is true for an empty range.
    return !pixels || std::ranges::all_of(pixels->Frames(), [syntax](const auto &frame) {
        return frame->HasStoredBytes() && frame->TransferSyntax() == syntax;
    });
}

TSOPIdentity SOPIdentityOf(const TDicomAttributes &dataset)
{
    return {dataset.GetString(0x0008, 0x0016), dataset.GetString(0x0008, 0x0018)};
}

TDicomFileSource::TDicomFileSource(const QString &fileName) : FFile(fileName, TFileMode::OpenRead)
{
    FDataset.LoadFromStream(FFile, true);
    FFile.SetPosition(0);
    if (FindMetaInformation(FFile)) {
        FDataStart = TDicomAttributes().ReadHeader(FFile);
        FSyntax = SyntaxOf(FDataset.InfoAttributes()); // the true one, which the file may not name
    }
    const TDicomAttribute *pixels = FDataset.Attributes().GetItem(0x7FE0, 0x0010);
    // Checked here because Encode can return the raw file without looking at the pixels.
    if (pixels && pixels->IsCutOff)
        throw TObjectError(CutOffText);
}

TByteStream &TDicomFileSource::Encode(int syntax)
{
    if (syntax != FSyntax)
        return FLoaded.Encode(syntax);
    FFile.SetPosition(FDataStart);
    return FFile;
}
