#pragma once

#include <QString>
#include <QStringList>

struct TRunOptions {
    QString WorkDir = {}; // empty: the program's own folder
    bool WaitEnd = false; // windows stay alive meanwhile
};

// Starts a program with these arguments, each passed on as it is. Raises the
// system's message when it does not start; its exit code does not matter here.
void RunProgram(const QString &fileName, const QStringList &arguments, const TRunOptions &options = {});
