#pragma once

#include "network/schema/table.h"

struct TBrlDetailTable : TBrlNode {
    using TBrlNode::TBrlNode;
    QStringList DetailLink; // "MASTERFIELD=DETAILFIELD"
};

struct TBrlTask : TBrlNode {
    using TBrlNode::TBrlNode;
    QString GetText(const QString &pre) const;

    int StartPos = 0;
    QString GroupName;
    QString PluginName;
    QString DatasetName;
    TBrlCollect<TBrlDetailTable> Details;
};

struct TBrlView : TBrlNode {
    using TBrlNode::TBrlNode;
    QString GetText(const QString &pre) const;
    QString GetSelectSQL(const QString &whereSQL) const;

    int StartPos = 0;
    QString GroupName;
    QString PluginName;
    QString DatabaseName;
    QString FromSQL;
    QString WhereSQL;
    QStringList FieldList;
    QStringList PromptList; // one for each field
    std::uint16_t FetchCount = 0;
};

enum TBrlTableNames { tnNormal, tnLookup, tnAll };

class TBrlTableGroup : public TBrlCollect<TBrlTable> {
public:
    QStringList GetNames(TBrlTableNames mode) const; // normal ones as "GROUP,NAME"
    QStringList GetForUserGroup(const QStringList &userGroups) const;
    QString GetText(const QString &pre) const; // lookup and detail tables stand where they are defined
};

class TBrlTaskGroup : public TBrlCollect<TBrlTask> {
public:
    QString GetText(const QString &pre) const;
};

class TBrlViewGroup : public TBrlCollect<TBrlView> {
public:
    QString GetText(const QString &pre) const;
};

// The data dictionary that a server gives its clients. Tables refer to each other, so
// they live until all are cleared. It has no lock: whoever shares it between threads
// guards every use.
class TBrlSQLData {
public:
    void Clear();

    TBrlTableGroup TableGroup;
    TBrlTaskGroup TaskGroup;
    TBrlViewGroup ViewGroup;
    TBrlCollect<TBrlNode> UserGroups; // every one that a table names
};
