#pragma once

#include "network/schema/scanner.h"

#include <QStringList>

// What a parser has to say about its source: each error with its line, where a mark
// stands before the fault.
class TErrorListing {
public:
    explicit TErrorListing(QStringView source) : FSource(source) {}
    void Add(const QString &message, const TBrlToken &place);
    int Count() const { return FCount; }
    QString Text() const;

private:
    QString MarkedLine(const TBrlToken &place);

    QStringView FSource;
    QList<QStringView> FLines;
    QString FReports; // of the first errors
    int FCount = 0;
};
