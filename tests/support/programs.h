#pragma once

#include <QProcess>
#include <QStringList>

#include <stdexcept>

// Runs a program on the input to its end and returns what it printed. Raises with its
// own words when it fails.
inline QByteArray RunProgram(const QString &program, const QStringList &arguments,
                             const QByteArray &input = {})
{
    QProcess process;
    process.setProcessChannelMode(QProcess::MergedChannels);
    process.start(program, arguments);
    process.write(input);
    process.closeWriteChannel();
    const bool finished = process.waitForFinished();
    const QByteArray output = process.readAll();
    if (!finished || process.exitStatus() != QProcess::NormalExit || process.exitCode() != 0)
        throw std::runtime_error((program + ": " + process.errorString() + "\n" + output).toStdString());
    return output;
}
