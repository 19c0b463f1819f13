#pragma once

#include <QCoreApplication>
#include <QFile>

#include <stdexcept>

// The script with which the documentation tells a host's developer how to make a database.
struct TDocumentedTables {
    const char *Name;

    operator QString() const
    {
        QFile script(QString("%1/docs/databases/%2.sql").arg(QCoreApplication::applicationDirPath(), Name));
        if (!script.open(QFile::ReadOnly))
            throw std::runtime_error(script.fileName().toStdString());
        return QString::fromUtf8(script.readAll());
    }
};
inline QString operator+(const TDocumentedTables &tables, const QString &rows)
{
    return QString(tables) + rows;
}
