#include "network/association/dataset_source.h"

#include "dicom/dicom_stream.h"
#include "dicom/uid_registry.h"
#include "platform/byte_text.h"

namespace {

constexpr int JpegQuality = 90;
constexpr std::uint32_t SOPInstanceTag = 0x00080018;

int SyntaxOf(const TDicomAttributes &info)
{
    const std::string uid = info.GetString(0x0002, 0x0010);
    const TUIDEntry *entry = DicomUIDRegistry().FindByValue(TrimControlChars(uid));
    return entry ? entry->Constant : 0;
}

} // namespace

TByteStream &TAttributesSource::Encode(int syntax)
{
    TPDUStream &encoded = FEncoded.emplace();
    FAttributes.AddAllGrouplength(syntax);
    TDicomWriteOptions options;
    options.JpegQuality = JpegQuality;
    FAttributes.Write(encoded, syntax, options);
    encoded.SetPosition(0);
    return encoded;
}

TSOPIdentity SOPIdentityOf(const TDicomAttributes &dataset)
{
    return {dataset.GetString(0x0008, 0x0016), dataset.GetString(0x0008, 0x0018)};
}

TSOPIdentity ReadSOPIdentity(TByteStream &stream, std::int64_t from, int syntax)
{
    TDicomStream in(stream, syntax);
    in.SetPosition(from);
    TDicomAttributes head;
    while (in.BytesLeft() > 0) {
        auto element = std::make_unique<TDicomAttribute>(&head);
        std::uint32_t length = 0;
        const bool wanted = element->readVRHeader(in, length);
        if (element->Tag() > SOPInstanceTag)
            break;
        if (wanted && element->readVRData(in, length))
            head.Add(std::move(element));
    }
    return SOPIdentityOf(head);
}

TDicomFileSource::TDicomFileSource(const QString &fileName) : FFile(fileName, TFileMode::OpenRead)
{
    if (FindMetaInformation(FFile)) {
        TDicomAttributes info;
        FDataStart = info.ReadHeader(FFile);
        FSyntax = SyntaxOf(info);
    }
    if (FSyntax != 0) {
        FIdentity = ReadSOPIdentity(FFile, FDataStart, FSyntax);
        return;
    }
    Load();
    FIdentity = SOPIdentityOf(FDataset.Attributes());
}

void TDicomFileSource::Load()
{
    if (FLoaded)
        return;
    FDataset.LoadFromStream(FFile, true);
    FLoaded.emplace(FDataset.Attributes());
}

TByteStream &TDicomFileSource::Encode(int syntax)
{
    if (syntax != FSyntax) {
        Load();
        return FLoaded->Encode(syntax);
    }
    FFile.SetPosition(FDataStart);
    return FFile;
}
