#pragma once

#include "network/socket.h"

#include <QProcess>
#include <QStringList>

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <thread>

// A DICOM server of another maker that runs while the object lives, on a port that
// the system has chosen.
class TPeerProgram {
public:
    using TArguments = std::function<QStringList(int port)>;

    TPeerProgram(const QString &program, const TArguments &arguments)
    {
        for (int attempt = 0; attempt < 5 && !Start(program, arguments); ++attempt)
            ;
        EXPECT_NE(FPort, 0) << program.toStdString() << ": " << Output().toStdString();
    }
    ~TPeerProgram()
    {
        FProcess->kill();
        FProcess->waitForFinished();
    }

    int Port() const { return FPort; }
    QByteArray Output() const { return FProcess->readAll(); }

private:
    static int FreePort()
    {
        TQWSock socket;
        EXPECT_TRUE(socket.Listen({}));
        return socket.LocalPort();
    }

    // False when somebody else was faster to take the port.
    bool Start(const QString &program, const TArguments &arguments)
    {
        const int port = FreePort();
        FProcess = std::make_unique<QProcess>();
        QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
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
    int FPort = 0;
};
