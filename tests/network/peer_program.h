#pragma once

#include "network/socket.h"

#include <QProcess>
#include <QStringList>

#include <functional>
#include <memory>
#include <stdexcept>

// A DICOM server of another maker that runs while the object lives, on a port that
// the system has chosen.
class TPeerProgram {
public:
    using TArguments = std::function<QStringList(int port)>;

    // Without noDelay it holds the ends of its answers back, as these programs do by themselves.
    TPeerProgram(const QString &program, const TArguments &arguments, bool noDelay = true) : FNoDelay(noDelay)
    {
        for (int attempt = 0; attempt < 5 && !Start(program, arguments); ++attempt)
            ;
        if (FPort == 0)
            throw std::runtime_error((program + ": " + FProcess->readAll()).toStdString());
    }
    ~TPeerProgram()
    {
        FProcess->kill();
        FProcess->waitForFinished();
    }

    int Port() const { return FPort; }

private:
    static int FreePort()
    {
        TQWSock socket;
        socket.Listen({});
        return socket.LocalPort();
    }

    // False when somebody else was faster to take the port.
    bool Start(const QString &program, const TArguments &arguments)
    {
        const int port = FreePort();
        FProcess = std::make_unique<QProcess>();
        QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
        if (FNoDelay)
            environment.insert("TCP_NODELAY", "1");
        FProcess->setProcessEnvironment(environment);
        FProcess->setProcessChannelMode(QProcess::MergedChannels);
        FProcess->start(program, arguments(port));
        while (!FProcess->waitForFinished(5) && FProcess->state() != QProcess::NotRunning) {
            TQWSock socket;
            if (socket.Connect({.Port = port, .ipAddress = "127.0.0.1"})) {
                FPort = port;
                return true;
            }
        }
        return false;
    }

    std::unique_ptr<QProcess> FProcess;
    const bool FNoDelay;
    int FPort = 0;
};
