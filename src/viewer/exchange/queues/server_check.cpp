/*
 * Asks a DICOM server for an echo on a thread of its own. Execute runs Verify, turns an exception
 * into a message and hands it to FOnDone on the main thread, where an empty text means success.
 * The connection lives as long as the object and its pointer never changes, so Terminate needs no
 * lock to reach it.
 */
#include "viewer/exchange/queues/server_check.h"

#include "network/association/status.h"
#include "network/client/client.h"
#include "platform/text/exception_text.h"
#include "viewer/exchange/queues/send_thread.h"

#include <stdexcept>

TServerCheck::TServerCheck(const TSendServer &server, const QString &myAETitle,
                           std::function<void(const QString &)> onDone)
    : FServer(server), FOnDone(std::move(onDone)), FConnection(NewConnection(server, myAETitle))
{
}

TServerCheck::~TServerCheck() = default;

void TServerCheck::Terminate()
{
    TThreadBase::Terminate();
    FConnection->Interrupt();
}

void TServerCheck::Execute()
{
    QString error;
    try {
        Verify();
    } catch (const std::exception &) {
        error =
            QString("Ошибка проверки DICOM сервера\r\n(AE_Title: %1   Host: %2   Port: %3).\r\n%4")
                .arg(FServer.AETitle, FServer.Host, QString::number(FServer.Port), CurrentExceptionText());
    }
    Synchronize([&] {
        if (!Terminated())
            FOnDone(error);
    });
}

void TServerCheck::Verify()
{
    if (!FConnection->C_Echo())
        throw std::runtime_error("Неизвестная ошибка.");
    // An answer can arrive and still carry a failure status.
    if (FConnection->GetState() != 0)
        throw std::runtime_error(TStatus::toString(FConnection->GetState()));
    FConnection->Disconnect();
}
