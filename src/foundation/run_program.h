#pragma once

#include <QString>
#include <QStringList>

struct TRunOptions {
    QString WorkDir = {}; // empty: the program's own folder
    bool WaitEnd = false; // windows stay alive meanwhile
};

// Starts a program with these arguments, each passed on as it is. Raises the
// system's message when it does not start; its exit code does not matter here. The result is
// the process that goes on, 0 when it has ended.
qint64 RunProgram(const QString &fileName, const QStringList &arguments, const TRunOptions &options = {});

// Where the file lies that holds this code: the program, or the library that a host program has loaded
// from a folder of its own.
QString ModuleFolder();

// "name.exe" or "name" in the folder of this program or of the module in a host program, whatever
// study package is open: a disc brings nothing that is started. Empty when there is none.
QString FindProgramBeside(const QString &name);
