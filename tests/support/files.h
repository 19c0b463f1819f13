#pragma once

#include <QFile>

// All of a file; empty when there is none.
inline QByteArray FileBytes(const QString &name)
{
    QFile file(name);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}
