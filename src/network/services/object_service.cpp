#include "network/server/dicom_server.h"
#include "network/services/query_answer.h"
#include "platform/text/exception_text.h"

#include <QRegularExpression>

#include <stdexcept>

namespace {

enum : int { orNotDefined = -1, orNoResult = -2, orNoTable = -4, orNoQuery = -5 };

// The answer that ends the request.
struct TObjectFailure {
    int Result;
    QString Message;
    QString Log;
};

struct TObjectQuery {
    QString Database, SQL, Owner;
    bool MultiDatabase = false;
    int FetchCount = 0;
};

// What the server has to answer when the step raises.
template <class TStep>
auto Try(int result, const QString &prefix, const TStep &step)
{
    try {
        return step();
    } catch (...) {
        const QString text = prefix + CurrentExceptionText();
        throw TObjectFailure{result, text, text};
    }
}

TBrlTable &FindTable(TServerObject &object, const QString &name)
{
    TDicomServerCore &server = object.DicomServerCore;
    const auto find = [&] { return server.FindTaskSQL(name); };
    TBrlTable *table = Try(orNoTable, "Find Task SQL:", find);
    const QString schema = object.Text(seTaskDefine);
    if (!table && !schema.isEmpty()) {
        table = Try(orNoTable, "Build private Task SQL error :", [&] {
            server.AddSQLDefine(schema);
            return find();
        });
    }
    if (!table) {
        const QString text = "task name:" + name + " is not define!";
        throw TObjectFailure{orNotDefined, text, text};
    }
    return *table;
}

// Whoever has no profile or state of their own must not get everybody's rows.
void ChoosePermitted(const TBrlTable &table, const QString &userGroupText, QString &profile, QString &state)
{
    if (table.ProfileFieldName.isEmpty() || !profile.isEmpty() || table.UserPermits.Count() == 0)
        return;
    const QStringList userGroups = userGroupText.split(QRegularExpression("\r\n|\r|\n"), Qt::SkipEmptyParts);
    profile = table.FromUserGroupToProfile(userGroups).value(0);
    if (profile.isEmpty())
        throw std::runtime_error("The user group has no profile in " + table.Name.toStdString());
    if (table.States.Count() == 0)
        return;
    state = table.GetStatesForProfile(userGroups, profile).value(0);
    if (state.isEmpty())
        throw std::runtime_error("The user group has no state in " + table.Name.toStdString());
}

// Everything for which the schema must stand still.
TObjectQuery PrepareQuery(TServerObject &object, const QString &name)
{
    TDicomServerCore &server = object.DicomServerCore;
    const std::lock_guard lock(server.SchemaLock);
    TBrlTable &table = FindTable(object, name);
    const bool withStructure = object.Integer(seNeedSendStructure) == 1;
    if (withStructure)
        Try(orNoTable, "Unable To Check Table Exists", [&] { server.CheckIfDatasetExists(table); });
    return Try(orNoQuery, {}, [&] {
        QString profile = object.Text(seSelectedProfileName), state = object.Text(seSelectedStateName);
        ChoosePermitted(table, object.Text(seUserGroup), profile, state);
        if (withStructure)
            object.SetText(seTaskDefine,
                           "TABLEGROUP " + table.GroupName + "{ " + table.GetFullText({}) + " }");
        TObjectQuery query;
        query.Database = table.DatabaseName;
        query.MultiDatabase = table.MultiDatabase;
        query.FetchCount = object.FetchCount() > 0 ? object.FetchCount() : table.FetchCount;
        query.Owner = server.GetDatabaseParams(table.DatabaseName).Value("owner");
        query.SQL = table.SelectSQLForUser(profile, state, query.Owner, object.Text(seWhereSQL));
        return query;
    });
}

void AnswerRows(TServerObject &object, const TObjectQuery &query, const QString &name)
{
    TDicomServerCore &server = object.DicomServerCore;
    const TDicomAttribute *filter = object.RequestCommand.GetItem(DatasetGroup, seDatasetARecord);
    const auto fill = [&](TkivClientDataSet &rows, int from) {
        Try(orNoResult,
            "Fill Result Dataset:", [&] { FillResultDataset(object, rows, from, query.FetchCount, filter); });
    };
    if (const auto cached = server.FindCacheDataset(name)) {
        const TDataSetLock lock(*cached);
        if (cached->Dataset())
            fill(*cached->Dataset(), 0);
        return;
    }
    TDicomServerDatabase::TDataSetPtr result;
    try {
        result = server.DoSumitSQL(nullptr, query.Database, query.SQL, query.FetchCount, query.MultiDatabase,
                                   object.Params());
    } catch (...) {
        const QString text = CurrentExceptionText();
        throw TObjectFailure{orNoQuery, text,
                             text
                                 + "=?"
                                   "?="
                                 + query.Database + "==SumitSQL(" + query.SQL + ")"};
    }
    if (!query.Owner.isEmpty())
        object.SetText(seDBLinkName, query.Owner);
    if (!result || !result->Active()) {
        const QString text = "Fail To Open Query ==(" + query.SQL + ")";
        throw TObjectFailure{orNoResult, text, text};
    }
    fill(*result, object.Integer(seRecordCount));
}

} // namespace

void ServeOBJECT(TServerObject &object)
{
    const QString name = object.Text(seDBLinkName);
    try {
        AnswerRows(object, PrepareQuery(object, name), name);
    } catch (const TObjectFailure &failure) {
        object.Answer(failure.Result, failure.Message);
        object.DoServerLog(failure.Log);
    }
}
