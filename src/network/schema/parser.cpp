/*
 * Reads the schema by recursive descent with one token of lookahead: FNext is what comes, FToken
 * what was read last. Productions test FNext, take it with Accept() or Expect() and fetch its text
 * from FToken, which has to happen before another token is taken. An ordinary error is noted and
 * parsing goes on, while Stop() ends it with an exception that Parse() catches. What has been read
 * goes straight into the model.
 */
#include "network/schema/parser.h"

namespace {

// Bounds the recursion, so that deep input ends in an error rather than a full stack.
constexpr int MaxNesting = 64;

} // namespace

TBrlSQLParser::TNesting::TNesting(TBrlSQLParser &parser) : FParser(parser)
{
    // Checked before counting: when a constructor throws, no destructor runs to take the count
    // back.
    if (parser.FNesting == MaxNesting)
        parser.Stop("nested too deeply");
    ++parser.FNesting;
}

void TBrlSQLParser::Get()
{
    FToken = FNext;
    FNext = FScanner.Get();
    ++FErrorDistance;
}

bool TBrlSQLParser::Accept(TBrlSymbol symbol)
{
    if (!Is(symbol))
        return false;
    Get();
    return true;
}

bool TBrlSQLParser::AcceptWord(const char *word)
{
    // The word has to be given in capitals, as the token is raised to them before comparing.
    if (!Is(syIdent) || ToUpperLatin(FSource.mid(FNext.Position, FNext.Length)) != word)
        return false;
    Get();
    return true;
}

// Nothing is skipped after an error: the productions go on with the same token.
bool TBrlSQLParser::Expect(TBrlSymbol symbol)
{
    if (Accept(symbol))
        return true;
    Error(SymbolName(symbol) + " expected");
    return false;
}

void TBrlSQLParser::Error(const QString &message)
{
    // An error is listed only when two tokens have been read since the last one. A hushed error
    // also resets the distance, so a chain of them stays one entry.
    if (FErrorDistance >= 2)
        FErrors.Add(message, FNext);
    FErrorDistance = 0;
}

void TBrlSQLParser::Stop(const QString &message)
{
    FErrors.Add(message, FToken);
    throw TStopped();
}

QString TBrlSQLParser::Ident()
{
    return Expect(syIdent) ? Text() : QString();
}

QString TBrlSQLParser::String()
{
    return Expect(syString) ? FSource.mid(FToken.Position + 1, FToken.Length - 2) : QString();
}

int TBrlSQLParser::Number(int byDefault)
{
    bool fits = false;
    // A number too large for int leaves fits false and gives the default, without an error.
    const int number = Expect(syNumber) ? Text().toInt(&fits) : 0;
    return fits ? number : byDefault;
}

QStringList TBrlSQLParser::Idents()
{
    QStringList names{Ident()};
    while (Accept(syComma))
        names.append(Ident());
    return names;
}

QStringList TBrlSQLParser::IdentsInParentheses()
{
    Expect(syOpen);
    const QStringList names = Idents();
    Expect(syClose);
    return names;
}

QString TBrlSQLParser::IdentInParentheses()
{
    Expect(syOpen);
    const QString name = Ident();
    Expect(syClose);
    return name;
}

QString TBrlSQLParser::Pair()
{
    const QString name = Ident();
    Expect(syEqual);
    return name + "=" + Ident();
}

void TBrlSQLParser::Parse()
{
    if (FSource.isEmpty())
        return;
    try {
        // Fills only the lookahead; FToken gets its first real token with the next Get().
        Get();
        SchemaText();
    } catch (const TStopped &) { // the listing tells why
    }
}

void TBrlSQLParser::SchemaText()
{
    while (Is(syTablegroup) || Is(syTaskgroup) || Is(syViewgroup)) {
        const TBrlSymbol group = FNext.Symbol;
        Get();
        const QString name = Ident();
        Expect(syOpenBrace);
        while (group == syTablegroup && Is(syTable))
            Table(nullptr, name);
        while (group == syTaskgroup && Accept(syTask))
            Task(name);
        while (group == syViewgroup && Accept(syView))
            View(name);
        Expect(syCloseBrace);
    }
    Expect(syEof);
}

void TBrlSQLParser::Task(const QString &groupName)
{
    const QString name = Ident();
    // A name met again redefines the task in place: the object and its group name stay, while its
    // details start afresh.
    TBrlTask *task = FData.TaskGroup.GetByName(name);
    if (!task) {
        task = FData.TaskGroup.Add(std::make_unique<TBrlTask>(name));
        task->GroupName = groupName;
    }
    task->Details.Clear();
    task->StartPos = FToken.Line;
    Expect(syOpenBrace);
    Expect(syPlugin);
    Expect(syIs);
    task->PluginName = Ident();
    Expect(syDataset);
    Expect(syIs);
    task->DatasetName = Ident();
    while (Accept(syMaster)) { // "( NAME BY A=B )", or as it is printed: "NAME BY ( A=B )"
        const bool nameInside = Accept(syOpen);
        // For a detail name given twice this is the first one, which then gathers the pairs of
        // both.
        TBrlDetailTable *detail = task->Details.Add(std::make_unique<TBrlDetailTable>(Ident()));
        Expect(syBy);
        if (!nameInside)
            Expect(syOpen);
        do
            detail->DetailLink.append(Pair());
        while (Accept(syComma));
        Expect(syClose);
    }
    Expect(syCloseBrace);
}

std::uint16_t TBrlSQLParser::FetchCount()
{
    if (!Accept(syFetch))
        return 0;
    Expect(syEqual);
    const int count = Number();
    // Counts above 65535 become 0, the same as when FETCH is absent.
    return count <= UINT16_MAX ? static_cast<std::uint16_t>(count) : 0;
}

void TBrlSQLParser::View(const QString &groupName)
{
    const QString name = Ident();
    TBrlView *view = FData.ViewGroup.GetByName(name);
    if (!view) {
        view = FData.ViewGroup.Add(std::make_unique<TBrlView>(name));
        view->GroupName = groupName;
    }
    view->FieldList.clear();
    view->PromptList.clear();
    view->StartPos = FToken.Line;
    Expect(syOpenBrace);
    Expect(syPlugin);
    Expect(syIs);
    view->PluginName = Ident();
    Expect(syDatabase);
    Expect(syIs);
    view->DatabaseName = Ident();
    view->FetchCount = FetchCount();
    while (Is(syIdent)) {
        // Both lists grow each round, even after an error, so a field and its prompt share an
        // index.
        view->FieldList.append(Ident());
        view->PromptList.append(IdentInParentheses());
    }
    Expect(syFrom);
    view->FromSQL = String();
    Expect(syWhere);
    view->WhereSQL = String();
    Expect(syCloseBrace);
}
