#include "network/server/dicom_server.h"

#include "network/association/dimse.h"
#include "platform/text/byte_text.h"
#include "platform/text/code_page.h"
#include "platform/text/exception_text.h"

#include <stdexcept>

TDicomServerCore::TDicomServerCore()
{
    ServerPort = 104;
    ThreadCacheSize = 2000;
    UseThreadPool = false;
    ClientThreadClass = [] { return std::make_shared<TDicomClientThread>(); };
    Services = {{"SUMIT", ServeSUMIT}, {"EXEC", ServeEXEC},       {"GFILE", ServeGFILE},
                {"SFILE", ServeSFILE}, {"OBJECT", ServeOBJECT},   {"UPDATE", ServeUPDATE},
                {"GENID", ServeGENID}, {"VERSION", ServeVERSION}, {"PROC", ServePROC},
                {"NOW", ServeNOW}};
}

void TDicomServerCore::DoNewConnection(TQWClientThread &thread)
{
    TQWServerCore::DoNewConnection(thread);
    auto *session = dynamic_cast<TDicomClientThread *>(&thread);
    if (!session)
        throw std::runtime_error("Not OK");
    session->DicomServerCore = this;
    session->AssociationID = FAssociationCount++;
    static_cast<TDicomServerEvents &>(*session) = *this;
}

void TDicomServerCore::LogTableCheck(const QString &message)
{
    if (OnDicomLogit)
        OnDicomLogit(nullptr, "CheckTable", message.toStdString());
}

// One answer for each request.
void TDicomServerCore::ExecuteServices(const std::string &address, const TDicomAttributes &command,
                                       const TDatasets &requests, TDatasets &responses)
{
    if (!command.GetItem(0x0000, ceDataSetType))
        throw std::runtime_error("no DataSetType tag in dicomobject");
    for (const auto &request : requests) {
        responses.push_back(std::make_unique<TDicomAttributes>());
        TServerObject object(*this, address, *request, *responses.back());
        const std::string code = request->GetString(ServiceGroup, seFunctionCode);
        const auto service = Services.find(ToUpperLatin(FromAnsi(TrimControlChars(code))).toStdString());
        if (service == Services.end()) {
            const QString text = "Unknow Service Name:" + FromAnsi(code);
            object.Answer(0, text);
            object.DoServerLog(text);
            continue;
        }
        try {
            service->second(object);
        } catch (...) {
            object.DoServerLog("ServerObject:" + CurrentExceptionText());
        }
    }
}
