#include "network/client/client.h"

#include "network/association/file_pdu.h"
#include "network/association/private_elements.h"
#include "network/association/sop_classes.h"
#include "network/association/transfer_errors.h"

#include <algorithm>
#include <stdexcept>

namespace {

// The groups that tell what a stored image is, without its pixels.
constexpr std::uint16_t HeaderGroups[] = {0x0008, 0x0010, 0x0018, 0x0020, 0x0028};

TCommandSet FileCommand(std::string_view function, const std::string &fileName)
{
    auto command = std::make_unique<TDicomAttributes>();
    command->AddVariant(ServiceGroup, seFunctionCode, function);
    command->AddVariant(ServiceGroup, seFileName, fileName);
    return command;
}

void CopyHeader(const TDicomAttributes &source, TDicomAttributes &target)
{
    for (int i = 0; i < source.GetCount(); ++i) {
        const TDicomAttribute &element = *source.GetItemByIndex(i);
        if (std::ranges::find(HeaderGroups, element.Group()) != std::end(HeaderGroups))
            target.Add(element.Group(), element.Element()).Assign(element);
    }
}

// A refusal raises the server's words.
void ReadFilePduAnswer(TAssociateFilePdu &pdu, TDicomIOStream &stream)
{
    pdu.readCommand(stream);
    const TDicomAttributes *command = pdu.Command.get();
    if (command && command->GetItem(ServiceGroup, seDBOperationResult)
        && command->getInteger(ServiceGroup, seDBOperationResult) == 0)
        throw TTransferError(command->GetString(ServiceGroup, seOperationMessage));
}

} // namespace

bool TBrlDicomConnection::C_Database(TDataset dataset)
{
    return SendQuery(cfPrivateRequest, PrivateServices, dataset);
}

TBrlDicomConnection::TDataset TBrlDicomConnection::GetFile(const std::string &fileName)
{
    TDataset answer = C_Database(FileCommand("GFILE", fileName)) ? TakeFirstDataset() : nullptr;
    TDicomAttribute *file = answer ? answer->GetItem(ServiceGroup, seFileStream) : nullptr;
    if (file && file->GetOBData(0)) {
        TByteBuffer contents = TByteBuffer::CopyOf(FileContents(*answer));
        file->Clear();
        file->AddOBData(std::move(contents));
    }
    return answer;
}

void TBrlDicomConnection::SetFile(const std::string &fileName, const QString &sourceFileName)
{
    TFileStream file(sourceFileName, TFileMode::OpenRead);
    SetFileStream(fileName, file);
}

void TBrlDicomConnection::SetFileStream(const std::string &fileName, TByteStream &stream)
{
    auto command = FileCommand("SFILE", fileName);
    SetFileContents(*command, stream);
    const TDataset answer = C_Database(std::move(command)) ? TakeFirstDataset() : nullptr;
    if (!answer || GetState() != 0)
        throw TTransferError("Сервер не принял файл " + fileName);
    if (answer->getInteger(ServiceGroup, seDBOperationResult) != 1)
        throw TTransferError(answer->GetString(ServiceGroup, seOperationMessage));
}

void TBrlDicomConnection::SendFilePduRequest(TAssociateFilePdu &pdu)
{
    SendWithRetries([&] { return FAssociation.SendFilePduRequestEx(pdu); });
}

bool TBrlDicomConnection::ReceiveFilePdu(TAssociateFilePdu &pdu)
{
    const int type = FAssociation.ReadPduType();
    if (type == pduFile)
        ReadFilePduAnswer(pdu, FAssociation.Stream());
    else if (type == pduAbort || type == pduReleaseRequest)
        ReceiveMessage(type); // raises
    else
        Drop();
    return type == pduFile;
}

bool TBrlDicomConnection::M_STORAGE(TDicomDataset &dataset, bool withFileStream)
{
    TDicomAttributes &attributes = dataset.Attributes();
    if (!IsOpen())
        FPresentationContext = {
            DicomUIDRegistry().getUIDEntryByValue(SOPIdentityOf(attributes).ClassUID).Constant};
    TAssociateFilePdu pdu;
    pdu.Command = std::make_unique<TDicomAttributes>();
    CopyHeader(attributes, pdu.Command->Add(DatasetGroup, seDatasetAllData).AddItem());
    if (withFileStream && dataset.ImageStream())
        pdu.Add(*dataset.ImageStream());
    else
        pdu.Command->AddVariant(ServiceGroup, seDBOperationResult, 1);
    SendFilePduRequest(pdu);
    return ReceiveFilePdu(pdu);
}

bool TBrlDicomConnection::M_GET(const std::string &studyUID,
                                std::vector<std::unique_ptr<TDicomDataset>> &datasets)
{
    if (!IsOpen() && FPresentationContext.empty())
        addPresentationContext(PrivateServices);
    TAssociateFilePdu pdu;
    pdu.Command = std::make_unique<TDicomAttributes>();
    TDicomAttributes &query = pdu.Command->Add(DatasetGroup, seDatasetARecord).AddItem();
    query.AddVariant(0x0008, 0x0052, "STUDY");
    query.AddVariant(0x0020, 0x000D, studyUID);
    SendFilePduRequest(pdu);
    if (!ReceiveFilePdu(pdu))
        return false;
    TDicomIOStream &stream = FAssociation.Stream();
    const TDicomAttribute *images =
        pdu.Command ? pdu.Command->GetItem(DatasetGroup, seDatasetARecord) : nullptr;
    for (int i = 0; images && i < images->GetCount(); ++i) {
        auto file = std::make_unique<TPDUStream>();
        pdu.readData(stream, *file);
        stream.WriteInt32(1);
        stream.FreshData();
        auto dataset = std::make_unique<TDicomDataset>();
        dataset->LoadFromStream(*file, true);
        dataset->SetStreamAndFileName(std::move(file), {}, false);
        datasets.push_back(std::move(dataset));
    }
    return true;
}
