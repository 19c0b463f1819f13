#pragma once

#include "network/schema/collect.h"

class TBrlTable;

enum TBrlFieldType : int { // the codes that clients know
    brlUnknown = -1,
    brlString = 1,
    brlSmallint = 2,
    brlInteger = 3,
    brlWord = 4,
    brlBoolean = 5,
    brlFloat = 6,
    brlCurrency = 7,
    brlDate = 9,
    brlTime = 10,
    brlDateTime = 11,
    brlBytes = 12,
    brlAutoInc = 14,
    brlBlob = 15,
    brlMemo = 16
};

// A value that holds for one profile or in one state.
struct TBrlProfileRelate {
    QString Name; // "DEFAULT", "PROMPT", "HINT"; of states "GRID", "DIALOG"
    QString Value;
    QString Profile;
};

// A column of a table, or a group of columns and groups.
class TBrlFieldGroup : public TBrlNode {
public:
    TBrlFieldGroup(TBrlTable &table, const QString &name) : TBrlNode(name), Table(table) {}
    ~TBrlFieldGroup();

    TBrlTable &Table; // in which it stands
    TBrlCollect<TBrlFieldGroup> Members;

    // Its columns, or itself. Those of a detail group belong to the detail table.
    std::vector<const TBrlFieldGroup *> Fields() const;

    // The kind of database is the number that the database operator gives, plus one;
    // 0 stands for the schema's own words.
    QString GetFieldType(int databaseKind) const;

    QString GetText(const QString &pre) const;
    QString GetFieldText(const QString &pre, bool withName, bool forLookup) const;

    std::vector<TBrlProfileRelate> ProfileRelates;
    std::vector<TBrlProfileRelate> StateRelates;
    int StartPos = 0;
    bool IsField = false;

    bool IsDetail = false;
    QString DetailTable;
    TBrlTable *DetailTableDefine = nullptr;

    TBrlFieldType FieldType = brlUnknown;
    QString FieldLength; // "40" or "15,2"
    QString DefaultValue;
    QString Prompt;
    QString Prompts[5]; // PROMPT1 to PROMPT5
    QString Hint;
    QString ControlType;
    QStringList SelectList;
    QString PictureMask;
    bool IsNull = true;
    QString ByName; // another name that finds it
    QString OrderString;
    QString MinString;
    QString MaxString;
    bool CanQuery = false;
    bool IsTreeField = false;
    bool AutoRemmber = false;
    int WidthInGrid = -1; // not given
    int WidthInDialog = -1;
    int WidthInMaster = -1;
    bool Readonly = false;

    QString LookupTable;
    QString LookupFieldName; // a column of that table; of a group "OWN=COLUMN,..."
    QString LookupWhere;     // "PROFILE": the same profile's rows
    QString LookupDisplay;
    QString LookupBy;
    TBrlTable *LookupTableDefine = nullptr; // when it was defined in this place

    QStringList ColorStrings;
    QStringList ColorValues; // that select the colours

private:
    friend class TBrlTable;
    QString GetLookupText(const QString &pre) const;
    bool HasInlineTable() const;

    std::vector<TBrlTable *> FTables; // that call it their parent
};
