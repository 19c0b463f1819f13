#include "network/server/dicom_server.h"
#include "network/services/query_answer.h"
#include "platform/text/code_page.h"
#include "platform/text/exception_text.h"

void FillResultDataset(TServerObject &object, TkivClientDataSet &result, int from, int fetchCount,
                       const TDicomAttribute *filter)
{
    try {
        object.ResponseDataset.LoadDataset(result, from, fetchCount, filter);
    } catch (...) {
        object.ResponseDataset.Remove(DatasetGroup, seDatasetFieldDefines);
        object.ResponseDataset.Remove(DatasetGroup, seDatasetAllData);
        throw;
    }
}

void ServeSUMIT(TServerObject &object)
{
    const QString database = object.Text(seDBLinkName), sql = object.Text(seSQLString);
    if (database.isEmpty() || sql.isEmpty())
        return;
    QString step, place = "==object sumit(";
    try {
        const auto result = object.DicomServerCore.DoSumitSQL(nullptr, database, sql, object.FetchCount(),
                                                              false, object.Params());
        step = "FillResultDataset:";
        place = "==(";
        if (result && result->Active())
            FillResultDataset(object, *result, object.Integer(seRecordCount), object.FetchCount(), nullptr);
    } catch (...) {
        const QString text = step + CurrentExceptionText();
        object.Answer(0, text);
        object.DoServerLog(text + place + sql + ")");
    }
}

void ServeEXEC(TServerObject &object)
{
    TDicomServerCore &server = object.DicomServerCore;
    const QString database = object.Text(seDBLinkName);
    const TDicomAttribute *statements = object.Params();
    if (!statements)
        return;
    if (!server.DatabaseOperator && !server.OnDatabaseExecSQL)
        return object.Answer(0, "The server has no database");
    QString errors;
    for (int i = 0; const TDicomAttributes *item = statements->GetAttributes(i); ++i) {
        const QString sql = FromAnsi(item->GetString(ServiceGroup, seSQLString));
        if (database.isEmpty() || sql.isEmpty())
            continue;
        try {
            server.DoExecSQL(nullptr, database, sql, item->GetItem(ServiceGroup, seParamSequence));
        } catch (...) {
            const QString text = CurrentExceptionText();
            errors += "\r\n" + text;
            object.DoServerLog("ExecSQL:" + text + "==(" + sql + ")"
                               + QString::fromStdString(ListingOf(*item)));
        }
    }
    if (errors.isEmpty())
        object.Answer(1);
    else
        object.Answer(0, errors);
}

void ServePROC(TServerObject &object)
{
    TDicomServerCore &server = object.DicomServerCore;
    if (!server.DatabaseOperator && !server.OnDatabaseExecProc)
        return object.Answer(0, "The server has no database");
    try {
        object.Answer(1, server.DoExecProc(nullptr, object.Text(seDBLinkName),
                                           object.Text(seStorageProcedureName), object.Text(seParamName),
                                           object.Params()));
    } catch (...) {
        const QString text = CurrentExceptionText();
        object.DoServerLog(text);
        object.Answer(0, "Fail:" + text);
    }
}

void ServeGENID(TServerObject &object)
{
    const QString database = object.Text(seDBLinkName), table = object.Text(seSQLString);
    const QString field = object.Text(seCommonParameter);
    try {
        const int value = object.DicomServerCore.DoGetGenID(
            database, table, field, object.Text(seProfileNames) != "F", object.Integer(seDBOperationResult));
        object.ResponseDataset.AddVariant(ServiceGroup, seParamDataType, value);
    } catch (...) { // any number would be taken for a new record's
        const QString text = CurrentExceptionText();
        object.DoServerLog("GENID:" + database + "/" + table + "/" + field + "-" + text);
        object.Answer(0, text);
    }
}
