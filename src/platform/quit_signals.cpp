#include "platform/quit_signals.h"

#include "platform/system_error.h"

#include <QCoreApplication>
#include <QEventLoop>
#include <QSocketNotifier>

#include <cerrno>
#include <csignal>

#include <fcntl.h>
#include <unistd.h>

namespace {

// A handler may do next to nothing, so it wakes the event loop through a pipe.
int Pipe[2];

void TellEventLoop(int)
{
    const int error = errno;
    [[maybe_unused]] const ssize_t written = write(Pipe[1], "", 1);
    errno = error;
}

} // namespace

void QuitOnSignals()
{
    if (pipe2(Pipe, O_CLOEXEC | O_NONBLOCK) != 0)
        RaiseLastOSErrorMsg();
    auto *notifier = new QSocketNotifier(Pipe[0], QSocketNotifier::Read, QCoreApplication::instance());
    QObject::connect(notifier, &QSocketNotifier::activated, notifier, [notifier] {
        notifier->setEnabled(false);
        QCoreApplication::exit();
        errno = 0; // with the EINTR that the signal left, Firebird's engine spins when it closes a database
    });
    struct sigaction action = {};
    action.sa_handler = TellEventLoop;
    action.sa_flags = SA_RESTART | static_cast<int>(SA_RESETHAND);
    for (const int signal : {SIGTERM, SIGINT, SIGHUP})
        sigaction(signal, &action, nullptr);
}

// The toolkit tells nobody, but begins no loop any more.
bool EventLoopEnds()
{
    QEventLoop loop;
    QMetaObject::invokeMethod(&loop, &QEventLoop::quit, Qt::QueuedConnection);
    return loop.exec(QEventLoop::ExcludeUserInputEvents) != 0;
}
