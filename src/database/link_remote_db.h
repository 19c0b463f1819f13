#pragma once

#include <QString>
#include <QVariantMap>

#include <string_view>

class TByteStream;

// Another way to the tables of a database, for a host that allows no connection of
// its own. Data travel as client dataset files; false comes with an error text. The
// order of the methods is part of the contract with the host.
class ILinkRemoteDB {
public:
    static constexpr std::string_view IID = "{A55170EC-B9F7-4C1C-9BF6-83EC703DFA1B}";
    virtual ~ILinkRemoteDB() = default;
    virtual void Reserved1() {}
    virtual void Reserved2() {}
    virtual bool OpenDataSet(TByteStream &stream, const QString &sqlSelect, const QVariantMap &params,
                             QString &errorText) = 0;
    virtual void Reserved4() {}
    // delta: the whole dataset with its change log. Keys are separated by ";".
    virtual bool ApplyUpdates(TByteStream &delta, const QString &tableName, const QString &keyFieldNames,
                              QString &errorText) = 0;
    virtual void Reserved6() {}
};
