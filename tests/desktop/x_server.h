#pragma once

#include <QProcess>

#include <csignal>
#include <stdexcept>

#include <sys/prctl.h>

// An X server of this process alone, with a window manager. DESKTOP_TESTS_DISPLAY names a display to
// use instead, where somebody wants to watch.
class TXServer {
public:
    TXServer()
    {
        qputenv("QT_QPA_PLATFORM", "xcb");
        qputenv("QT_ENABLE_HIGHDPI_SCALING", "0");
        if (const QByteArray display = qgetenv("DESKTOP_TESTS_DISPLAY"); !display.isEmpty()) {
            qputenv("DISPLAY", display);
            return;
        }
        for (QProcess *const process : {&FServer, &FManager}) // also when a test crashes
            process->setChildProcessModifier([] { prctl(PR_SET_PDEATHSIG, SIGTERM); });
        FServer.setProcessChannelMode(QProcess::ForwardedErrorChannel);
        FServer.start("Xvfb", {"-displayfd", "1", "-screen", "0", "1600x1000x24", "-nolisten", "tcp"});
        while (!FServer.canReadLine())
            if (!FServer.waitForReadyRead(30'000))
                throw std::runtime_error("Xvfb doesn't start");
        qputenv("DISPLAY", ":" + FServer.readLine().trimmed());

        // It tells when it has taken the screen over: windows shown before would stay unmanaged.
        FManager.start("openbox", {"--sm-disable", "--startup", "echo ready"});
        while (!FManager.canReadLine())
            if (!FManager.waitForReadyRead(30'000))
                throw std::runtime_error("openbox doesn't start");
    }
    ~TXServer()
    {
        for (QProcess *const process : {&FManager, &FServer})
            if (process->state() != QProcess::NotRunning) {
                process->terminate();
                process->waitForFinished(5000);
            }
    }

private:
    QProcess FServer, FManager;
};
