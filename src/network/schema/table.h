#pragma once

#include "network/schema/field_group.h"
#include "network/schema/table_parts.h"

enum TBrlTableMode : std::uint8_t { brlIsLookupTable, brlIsDetailTable, brlIsNormalTable };

// A table of the server's database, as its clients show and use it. Lists of user
// groups, profiles and states are given line by line.
class TBrlTable : public TBrlNode {
public:
    using TBrlNode::TBrlNode;
    ~TBrlTable() { SetParent(nullptr, FTableMode); }

    void Clear(); // what the schema lists; texts and options stay

    // A lookup or detail table belongs to the field or group that defines it and has
    // its columns too. Without one it stands on its own.
    const TBrlFieldGroup *ParentField() const { return FParentField; }
    TBrlTableMode TableMode() const { return FTableMode; }
    void SetParent(TBrlFieldGroup *field, TBrlTableMode mode);
    const TBrlTable *FindMasterTable() const; // of a detail table

    TBrlCollect<TBrlFieldGroup> Groups;
    TBrlCollect<TBrlAnalyze> Analyzes;
    TBrlCollect<TBrlQuery> Querys;
    TBrlCollect<TBrlProgram> Scripts;
    TBrlCollect<TBrlReport> Reports;
    TBrlCollect<TBrlTableUser> UserPermits;
    TBrlCollect<TBrlState> States;
    TBrlCollect<TBrlProfile> Profiles;
    TBrlCollect<TBrlAnalyzeField> AnalyzeFields;
    QString StateFieldName;   // empty when the table has no states
    QString ProfileFieldName; // empty when the table has no profiles

    QString CustomOrder; // leads the order of selects
    bool HaveBeenCheckExists = false;
    bool MultiDatabase = false;
    bool SafeUpdate = false;
    bool AutoCreate = false; // the server may create and extend it
    bool NeedLock = false;
    int StartPos = 0;
    int ReadOnlyState = 999; // a detail table is read-only after it
    QString UserField;
    QString GroupName;
    QString TableName; // in the database
    QString PluginName = OrdinaryPlugin;
    QString DatabaseName;
    QString TableOwner;
    QStringList PrimaryKey;
    QString Trigger;
    std::uint16_t FetchCount = 0;

    bool TestFroUserGroup(const QStringList &userGroups) const;
    QStringList FromUserGroupToProfile(const QStringList &userGroups) const;
    QStringList GetStatesForProfile(const QStringList &userGroups, const QString &profile) const;
    const TBrlState *FindStateByValue(int value) const;
    bool NotIsMaxState(const QString &state) const;

    QString GetDisplayFields() const;     // "A;B"
    QStringList GetDefaultString() const; // "A=1"
    QString FindOrderField() const;       // "A,B"
    QStringList FindTreeField() const;
    const TBrlFieldGroup *FindNameField(const QString &name) const;
    bool FindField(const QString &name) const;
    QStringList GetAllFields() const; // with those that the master table, states and profiles add

    // owner: of the table in the database, or empty.
    QString SelectSQL(const QString &owner) const;
    QString SelectSQLForUser(const QString &profile, const QString &state, const QString &owner,
                             const QString &whereSQL) const;
    QString OrderSQL(const QString &state) const;
    QString CreateSQL(const QString &owner, int databaseKind) const;
    QString CreateSQLEx(int databaseKind) const; // without its head

    QString GetText(const QString &pre) const { return GetText(pre, tfPlain); }
    QString GetFullText(const QString &pre) const { return GetText(pre, tfFull); } // with inherited columns
    QString GetSimpleText(const QString &pre) const { return GetText(pre, tfSimple); }

private:
    enum TTextForm { tfPlain, tfFull, tfSimple };
    struct TColumn {
        QString Name;
        const TBrlFieldGroup *Field;
        bool IsNull;
    };

    std::vector<TColumn> InheritedColumns() const;
    std::vector<TColumn> Columns() const;
    QStringList AddedColumns() const;
    QString GetText(const QString &pre, TTextForm form) const;
    QString GetOptionsText(const QString &line, TTextForm form) const;
    QString GetInheritedText(const QString &pre) const;
    QString GetMasterKeyText(const QString &pre) const;

    TBrlFieldGroup *FParentField = nullptr;
    TBrlTableMode FTableMode = brlIsNormalTable;
};
