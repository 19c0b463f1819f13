#pragma once

#include <QCoreApplication>
#include <QDir>
#include <QLockFile>
#include <QTemporaryDir>
#include <QTest>

// In place of the program that burns discs: it copies what it is given to Disc() and runs on until
// that is removed, or the test has ended. Tests that run at the same time wait for each other.
class TDiscWriter {
public:
    TDiscWriter()
    {
        FLock.lock();
        QFile script(Program);
        script.open(QIODevice::WriteOnly);
        script.write(QString("#!/bin/sh\n"
                             "cd '%1' && touch running && [ $# = 1 ] && cp -r \"$1\" new && mv new disc\n"
                             "while [ -e disc ] && kill -0 %2; do sleep 0.1; done\n"
                             "exec rm running\n")
                         .arg(FFolder.path(), QString::number(QCoreApplication::applicationPid()))
                         .toUtf8());
        script.setPermissions(QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    }
    ~TDiscWriter()
    {
        QDir(Disc()).removeRecursively();
        while (QFile::exists(FFolder.filePath("running")))
            QTest::qWait(10);
        QFile::remove(Program);
    }

    QString Disc() const { return FFolder.filePath("disc"); }
    bool Burns() const
    {
        return QTest::qWaitFor([this] { return QFile::exists(Disc()); }, 30000);
    }

    const QString Program = QCoreApplication::applicationDirPath() + "/hxDiskRecorder";

private:
    const QTemporaryDir FFolder;
    QLockFile FLock{Program + ".lock"};
};
