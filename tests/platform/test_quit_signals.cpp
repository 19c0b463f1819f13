/*
 * Raises SIGTERM twice: the first must end the event loop with code 0 before a timer ends it with
 * 1, the second must kill a child process.
 */
#include "platform/quit_signals.h"

#include <QCoreApplication>
#include <QTimer>

#include <gtest/gtest.h>

#include <csignal>

TEST(QuitSignals, EndTheEventLoopOnceAndTheProgramTheSecondTime)
{
    QuitOnSignals();
    QTimer::singleShot(0, [] { std::raise(SIGTERM); });
    QTimer tooLate;
    tooLate.callOnTimeout([] { QCoreApplication::exit(1); });
    tooLate.start(10000);
    EXPECT_EQ(QCoreApplication::exec(), 0);
    EXPECT_EXIT(std::raise(SIGTERM), testing::KilledBySignal(SIGTERM), "");
    // Puts back the default handling for the tests that follow.
    for (const int signal : {SIGINT, SIGHUP})
        std::signal(signal, SIG_DFL);
}
