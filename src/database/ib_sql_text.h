#pragma once

#include <QString>
#include <QStringList>

// The client library knows no named parameters. Replaces each ":NAME" outside of
// texts, quoted names and comments with "?" and gives the names in their order; a
// "?" of the text itself counts as a parameter without a name.
QString ReplaceNamedParams(const QString &sql, QStringList &names);
