#include "network/services/server_object.h"

#include "network/server/dicom_server.h"
#include "platform/text/code_page.h"

QString TServerObject::Text(std::uint16_t element) const
{
    return FromAnsi(RequestCommand.GetString(ServiceGroup, element));
}

void TServerObject::SetText(std::uint16_t element, const QString &text)
{
    ResponseDataset.AddVariant(ServiceGroup, element, ToAnsi(text));
}

void TServerObject::Answer(int result, const QString &message)
{
    SetText(seOperationMessage, message);
    Answer(result);
}

void TServerObject::DoServerLog(const QString &message) const
{
    if (DicomServerCore.OnDicomLogit)
        DicomServerCore.OnDicomLogit(nullptr, Address, message.toStdString());
}

void ServeNOW(TServerObject &object)
{
    object.ResponseDataset.Add(ServiceGroup, seServerDatetime).SetAsDatetime(0, NowDateTime());
}

std::string ListingOf(const TDicomAttributes &dataset)
{
    std::vector<std::string> lines;
    dataset.ListAttrinute("", lines);
    std::string text;
    for (const std::string &line : lines) {
        if (line.find("(2809,0006)") == std::string::npos) // UserPassword
            text += line + "\n";
    }
    return text;
}
