#pragma once

#include "network/mail/mail_message.h"
#include "platform/mail_account.h"

#include <atomic>
#include <functional>

// Sends one message over a connection that is encrypted from its beginning. Either all its
// receivers get it or nobody. The server has to prove who it is.
class TMailSender {
public:
    explicit TMailSender(TSendEmailMainData account) : FAccount(std::move(account)) {}

    // Raises when the server has not accepted the message: ECancelled after Cancel.
    void Send(const TMailMessage &message);
    // From any thread, also before Send. Too late it does nothing.
    void Cancel() { FIsCancelled = true; }
    bool IsCancelled() const { return FIsCancelled; }

    // On the sending thread, each time that 5 more of 100 have left.
    std::function<void(double percent)> OnProgress;
    QString CertificateFile; // authorities to trust instead of the system's

private:
    struct TTransfer;

    const TSendEmailMainData FAccount;
    std::atomic<bool> FIsCancelled = false;
};
