#pragma once

#include "network/schema/error_listing.h"
#include "network/schema/schema_data.h"

// Reads a schema's text into a model, which changes even when there are errors: who
// must not see half of it parses into a scratch model first.
class TBrlSQLParser {
public:
    TBrlSQLParser(TBrlSQLData &data, const QString &source)
        : FData(data), FSource(source), FScanner(FSource), FErrors(FSource)
    {
    }
    TBrlSQLParser(const TBrlSQLParser &) = delete;
    TBrlSQLParser &operator=(const TBrlSQLParser &) = delete;

    void Parse(); // once
    bool Successful() const { return FErrors.Count() == 0; }
    QString Listing() const { return FErrors.Text(); }

private:
    class TNesting;
    struct TStopped {};

    // Tokens: what the production expects next, and what it has read.
    bool Is(TBrlSymbol symbol) const { return FNext.Symbol == symbol; }
    void Get();
    bool Accept(TBrlSymbol symbol);
    bool AcceptWord(const char *word); // one that is no keyword
    bool Expect(TBrlSymbol symbol);
    void Error(const QString &message);
    [[noreturn]] void Stop(const QString &message);
    QString Text() const { return FSource.mid(FToken.Position, FToken.Length); }
    QString Ident();
    QString UpperIdent() { return ToUpperLatin(Ident()); }
    QString String(); // without its quotes
    int Number(int byDefault = 0);
    QStringList Idents(); // A, B
    QStringList IdentsInParentheses();
    QString IdentInParentheses();
    QString Pair(); // A=B

    void SchemaText();
    void Task(const QString &groupName);
    void View(const QString &groupName);
    std::uint16_t FetchCount();

    TBrlTable &Table(TBrlFieldGroup *parent, const QString &groupName);
    void TableOptions(TBrlTable &table);
    void TableParts(TBrlTable &table);
    void State(TBrlTable &table);
    void StateUser(TBrlState &state);
    void Profile(TBrlTable &table);
    void User(TBrlTable &table);
    void UserItem(TBrlTableUser &user);
    void ProfileList(const TBrlTable &table, QStringList &profiles, const QString &production);
    void Report(TBrlTable &table);
    void Query(TBrlTable &table);
    void AnalyzeField(TBrlTable &table);
    void Analyze(TBrlTable &table);
    QString AnalyzeColumn(int &mode);
    void Trigger(TBrlTable &table);
    void Program(TBrlTable &table);

    std::unique_ptr<TBrlFieldGroup> Group(TBrlTable &table);
    void Member(TBrlFieldGroup &group);
    void Detail(TBrlFieldGroup &group);
    void GroupLookup(TBrlFieldGroup &group);
    void LookupTable(TBrlFieldGroup &group, const QString &production);
    std::unique_ptr<TBrlFieldGroup> Field(TBrlTable &table);
    void FieldType(TBrlFieldGroup &field);
    void FieldLength(TBrlFieldGroup &field, bool withScale);
    bool FieldAttribute(TBrlFieldGroup &field);
    bool FieldFlag(TBrlFieldGroup &field);
    bool FieldText(TBrlFieldGroup &field);
    void FieldLookup(TBrlFieldGroup &field);
    void FieldColors(TBrlFieldGroup &field);
    void ProfileValue(TBrlFieldGroup &field, const QString &name, QString &value);
    void StateWidth(TBrlFieldGroup &field, const QString &name, int &width);

    TBrlTable &DefineTable(const QString &name, TBrlFieldGroup *parent, TBrlTableMode mode,
                           const QString &groupName);

    TBrlSQLData &FData;
    const QString FSource;
    TBrlSQLScanner FScanner;
    TErrorListing FErrors;
    TBrlToken FToken;
    TBrlToken FNext;
    int FErrorDistance = 2; // tokens since the last error: the next ones would only follow from it
    int FNesting = 0;
    std::vector<const TBrlTable *> FOpenTables; // being read
};

// A group or table within others.
class TBrlSQLParser::TNesting {
public:
    explicit TNesting(TBrlSQLParser &parser);
    ~TNesting() { --FParser.FNesting; }
    TNesting(const TNesting &) = delete;
    TNesting &operator=(const TNesting &) = delete;

private:
    TBrlSQLParser &FParser;
};
