#pragma once

#include <QProcess>
#include <QTemporaryDir>

#include <stdexcept>

// A database in a folder of its own, made and looked at by Firebird's own shell and
// opened by the engine inside the test. One process at a time may have it open:
// disconnect before RunSQL.
class TTestDatabase {
public:
    // script: what follows "create database".
    explicit TTestDatabase(const QString &script)
    {
        PrepareEngine();
        RunSQL("create database '" + FileName() + "' default character set WIN1251;", false);
        QProcess::execute("gfix", {"-write", "async", FileName()}); // no waiting for the disk
        RunSQL(script);
    }

    QString FileName() const { return FFolder.filePath("test.fdb"); }

    // The output, in UTF-8 and without headings. A failing statement raises.
    QString RunSQL(const QString &script, bool connect = true) const
    {
        QProcess shell;
        shell.start("isql-fb", QStringList{"-quiet", "-bail", "-ch", "UTF8"}
                                   + (connect ? QStringList{FileName()} : QStringList{}));
        shell.write("set heading off;\n" + script.toUtf8() + "\ncommit;\n");
        shell.closeWriteChannel();
        shell.waitForFinished();
        const QByteArray errors = shell.readAllStandardError();
        if (shell.exitStatus() != QProcess::NormalExit || shell.exitCode() != 0)
            throw std::runtime_error("isql-fb: " + errors.toStdString());
        return QString::fromUtf8(shell.readAllStandardOutput()).simplified();
    }

private:
    // Its lock files otherwise lie in one folder for the whole machine, which belongs
    // to whoever came first.
    static void PrepareEngine()
    {
        static const QTemporaryDir lockFolder;
        qputenv("FIREBIRD_LOCK", lockFolder.path().toUtf8());
        qputenv("FIREBIRD_TMP", lockFolder.path().toUtf8());
    }

    QTemporaryDir FFolder;
};
