#pragma once

#include "platform/thread_base.h"
#include "viewer/exchange/queues/send_job.h"

#include <functional>
#include <memory>

class TBrlDicomConnection;

// Asks a server whether it answers. The window stays alive meanwhile.
class TServerCheck : public TThreadBase {
public:
    // onDone is called on the main thread, with the error's text when there was one, but not once
    // the thread was terminated.
    TServerCheck(const TSendServer &server, const QString &myAETitle,
                 std::function<void(const QString &error)> onDone);
    ~TServerCheck() override;
    void Terminate() override;

private:
    void Execute() override;
    void Verify();

    const TSendServer FServer;
    const std::function<void(const QString &)> FOnDone;
    const std::unique_ptr<TBrlDicomConnection> FConnection;
};
