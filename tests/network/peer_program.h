#pragma once

#include "network/socket/socket.h"

#include <QProcess>
#include <QStringList>

#include <functional>
#include <stdexcept>

// A DICOM server of another maker that runs while the object lives, on a port that
// the system has chosen.
class TPeerProgram {
public:
    using TArguments = std::function<QStringList(int port)>;

    // Without noDelay it holds the ends of its answers back, as these programs do by themselves.
    TPeerProgram(const QString &program, const TArguments &arguments, bool noDelay = true)
    {
        // Bound but not listening: the program can take the port, and the system gives it to nobody else.
        TQWSock reserved;
        if (!reserved.Listen({.ConnectionLess = true}))
            throw std::runtime_error("no port is free");
        FPort = reserved.LocalPort();
        QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
        if (noDelay)
            environment.insert("TCP_NODELAY", "1");
        FProcess.setProcessEnvironment(environment);
        FProcess.setProcessChannelMode(QProcess::MergedChannels);
        FProcess.start(program, arguments(FPort));
        while (!TQWSock().Connect({.Port = FPort, .ipAddress = "127.0.0.1"}))
            if (FProcess.waitForFinished(5) || FProcess.state() == QProcess::NotRunning)
                throw std::runtime_error((program + ": " + FProcess.readAll()).toStdString());
    }
    ~TPeerProgram()
    {
        FProcess.kill();
        FProcess.waitForFinished();
    }

    int Port() const { return FPort; }

private:
    QProcess FProcess;
    int FPort;
};
