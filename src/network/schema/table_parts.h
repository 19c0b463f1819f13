#pragma once

#include "network/schema/collect.h"

// A node that some profiles may use; an empty list stands for all of them.
struct TBrlProfileListRelate : TBrlNode {
    using TBrlNode::TBrlNode;
    bool IsForProfile(const QString &profile) const
    {
        return ProfileList.isEmpty() || ProfileList.contains(profile);
    }
    QString GetProfileList() const; // as the schema writes it

    QStringList ProfileList;
};

struct TBrlReport : TBrlProfileListRelate {
    using TBrlProfileListRelate::TBrlProfileListRelate;
    QString GetText(const QString &pre) const;
};

struct TBrlQuery : TBrlProfileListRelate {
    using TBrlProfileListRelate::TBrlProfileListRelate;
    QString GetText(const QString &pre) const;

    QStringList FieldNames;
};

// A cross table. A row or column groups by its field's values (mode 0) or is split at them (1).
struct TBrlAnalyze : TBrlProfileListRelate {
    using TBrlProfileListRelate::TBrlProfileListRelate;
    QString GetText(const QString &pre) const;

    int RowMode = 0;
    QString RowField;
    int ColMode = 0;
    QString ColField;
    int SumMode = 0; // sum, count, calculated
    QString SumField;
    QStringList RangeFields;
};

struct TBrlAnalyzeField : TBrlNode {
    using TBrlNode::TBrlNode;
    QString Value; // "NONE" or another name
};

struct TBrlProgram : TBrlProfileListRelate {
    using TBrlProfileListRelate::TBrlProfileListRelate;
    QString GetText(const QString &pre) const;

    QString ShortCut;
    QString Hint;
    int ImageIndex = 0;
};

// A step of a record's workflow.
struct TBrlState : TBrlNode {
    enum TUserMode { umOwner, umSelf, umAll };

    using TBrlNode::TBrlNode;
    QString GetText(const QString &pre) const;

    int Value = 1;
    QString ColorString;
    bool IsReadOnly = true; // ReadOnlyFields are what cannot, or else alone can, be written
    bool IsDisableFunction = true;
    QStringList ReadOnlyFields;
    QStringList DisableFunctions;
    TUserMode UserMode = umAll;
    QString UserField;
    QString OrderField;
    QString ClassByField;
};

struct TBrlProfile : TBrlNode {
    using TBrlNode::TBrlNode;
    QString GetText(const QString &pre) const;

    int Value = 1;
};

// The states that a user group may see under a profile, or under "ALL" of them.
struct TBrlTableUserProfileState : TBrlNode {
    using TBrlNode::TBrlNode;
    QString GetText(const QString &pre) const;
    bool IsAllState() const { return StateList.isEmpty() || StateList.contains("ALL"); }

    QStringList StateList; // as written: the table need not have all of them
};

struct TBrlTableUser : TBrlNode {
    using TBrlNode::TBrlNode;
    QString GetText(const QString &pre) const;

    TBrlCollect<TBrlTableUserProfileState> Items;
};
