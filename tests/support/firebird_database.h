#pragma once

#include "support/programs.h"

#include <QTemporaryDir>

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
        RunProgram("gfix", {"-write", "async", FileName()}); // no waiting for the disk
        RunSQL(script);
    }

    QString FileName() const { return FFolder.filePath("test.fdb"); }

    // The output, in UTF-8 and without headings. A failing statement raises.
    QString RunSQL(const QString &script, bool connect = true) const
    {
        QStringList arguments{"-quiet", "-bail", "-ch", "UTF8"};
        if (connect)
            arguments.append(FileName());
        const QByteArray input = "set heading off;\n" + script.toUtf8() + "\ncommit;\n";
        return QString::fromUtf8(RunProgram("isql-fb", arguments, input)).simplified();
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
