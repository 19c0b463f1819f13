/*
 * Exchanges whole files with a peer directly on the association's stream. A request from a peer
 * that IsTrusted accepts is decoded and handled by the sequence it holds: uploads are taken in and
 * answered one by one, while downloads are gathered first and leave in a single answer. Other
 * requests are read away and answered with a refusal. Commands, data blocks and receipts share one
 * stream, so each side must read exactly what the other writes, refused blocks included.
 */
#include "network/association/file_pdu.h"
#include "network/server/dicom_session.h"
#include "network/services/server_object.h"

#include <QFileInfo>

#include <algorithm>
#include <stdexcept>

namespace {

// The sequence is added even if nothing goes into it later, so a download request that finds no
// files still names its kind in the answer.
std::unique_ptr<TDicomAttributes> FileAnswer(std::uint16_t sequence)
{
    auto command = std::make_unique<TDicomAttributes>();
    command->Add(DatasetGroup, sequence);
    return command;
}

void Refuse(TDicomAttributes &command, std::string_view message)
{
    command.AddVariant(ServiceGroup, seOperationMessage, message);
    command.AddVariant(ServiceGroup, seDBOperationResult, 0);
}

void SkipBlock(TDicomIOStream &stream)
{
    // The length is signed: -1 cast to std::size_t would ask for an enormous skip.
    const std::int32_t size = stream.ReadInt32();
    if (size < 0)
        throw std::runtime_error("wrong length in a file PDU");
    stream.ReadSkipBytes(static_cast<std::size_t>(size));
}

bool HasItems(const TDicomAttribute *sequence)
{
    // GetAttributes gives null past the last item, which is also what ends the loops over items
    // below.
    return sequence && sequence->GetAttributes(0);
}

// The receiver waits for a block for each item, and nothing empty is sent.
bool HasContents(const TPrivateFile &file)
{
    // QFileInfo gives size 0 for a file that doesn't exist, so a name without a file is dropped as
    // well.
    return file.Item && file.Item->GetCount() > 0
           && (file.Stream ? file.Stream->Size() : QFileInfo(file.FileName).size()) > 0;
}

} // namespace

void TDicomClientThread::ProcessFileRequest()
{
    TDicomIOStream &stream = FAssociation->Stream();
    if (!IsTrusted())
        return RefuseFileRequest();
    TAssociateFilePdu request;
    request.readCommand(stream);
    if (!request.Command)
        return;
    TDicomAttribute *uploads = request.Command->GetItem(DatasetGroup, seDatasetAllData);
    TDicomAttribute *downloads = request.Command->GetItem(DatasetGroup, seDatasetARecord);
    if (HasItems(uploads)) {
        // Only a result of 1 says that no data follows the command.
        const bool hasData = request.Command->getInteger(ServiceGroup, seDBOperationResult) != 1;
        for (int i = 0; const TDicomAttributes *item = uploads->GetAttributes(i); ++i)
            ReceiveFile(*item, hasData);
    } else if (HasItems(downloads)) {
        SendFiles(*downloads);
    } else {
        DoLogit("File command>:" + ListingOf(*request.Command));
        AnswerUnknownFileCommand(request.ReceiveCount());
    }
}

void TDicomClientThread::RefuseFileRequest()
{
    TDicomIOStream &stream = FAssociation->Stream();
    stream.ReadInt8();
    const int count = stream.ReadInt32();
    if (count <= 0)
        return;
    SkipBlock(stream); // the command
    AnswerUnknownFileCommand(count);
}

// A sender stops after the first 0: there is one block at most to read away.
void TDicomClientThread::AnswerUnknownFileCommand(int count)
{
    TDicomIOStream &stream = FAssociation->Stream();
    // The count includes the command, so 1 means there is no data. With 3, the command has been
    // read already, the second block is read here, and the 0 keeps the third from being sent.
    if (count > 1) {
        SkipBlock(stream);
        stream.WriteInt32(0);
        stream.FreshData();
    }
    TAssociateFilePdu answer;
    answer.Command = std::make_unique<TDicomAttributes>();
    Refuse(*answer.Command, "Unknow command");
    answer.write(stream);
}

void TDicomClientThread::ReceiveFile(const TDicomAttributes &item, bool hasData)
{
    TDicomIOStream &stream = FAssociation->Stream();
    TAssociateFilePdu answer;
    answer.Command = FileAnswer(seDatasetAllData);
    const std::unique_ptr<TFileStream> target =
        OnPrivateSaveDicomImage ? OnPrivateSaveDicomImage(*this, item) : nullptr;
    if (!target)
        Refuse(*answer.Command, "The file is not wanted");
    if (hasData) {
        if (target) {
            answer.readData(stream, *target);
            // Reached only when readData returns: if it throws, the target is destroyed without a
            // commit.
            target->Commit();
        } else {
            // A refused block is in the stream all the same and would otherwise be read as what
            // comes next.
            SkipBlock(stream);
        }
        stream.WriteInt32(target ? 1 : 0);
        stream.FreshData();
    }
    answer.write(stream);
}

void TDicomClientThread::SendFiles(const TDicomAttribute &requests)
{
    std::vector<TPrivateFile> files;
    for (int i = 0; TDicomAttributes *request = requests.GetAttributes(i); ++i) {
        request->AddVariant(ServiceGroup, seUserName, FAddress);
        try {
            if (OnPrivateDicomGetRequest)
                std::ranges::move(OnPrivateDicomGetRequest(*this, *request), std::back_inserter(files));
        } catch (const std::exception &error) {
            // A request whose handler throws adds no files, but those of the other requests still
            // go out.
            DoLogit(std::string("DicomGetRequestEx--") + error.what());
        }
    }
    std::erase_if(files, [](const TPrivateFile &file) { return !HasContents(file); });
    // The order in which the PDU sends them.
    std::ranges::stable_partition(files, [](const TPrivateFile &file) { return file.Stream != nullptr; });
    TAssociateFilePdu answer;
    answer.Command = FileAnswer(seDatasetARecord);
    // Items must line up with contents, streams first and then names. Files A (name), B (stream),
    // C (name) arrive here as B, A, C.
    for (TPrivateFile &file : files) {
        answer.Command->Add(DatasetGroup, seDatasetARecord).AddItem(std::move(file.Item));
        if (file.Stream)
            answer.Add(std::move(file.Stream));
        else
            answer.FileNameList.push_back(file.FileName);
    }
    try {
        answer.write(FAssociation->Stream());
    } catch (const std::exception &error) {
        DoLogit(std::string("fout1.write--") + error.what());
        throw;
    }
}
