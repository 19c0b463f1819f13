#include "viewer/module/reference_tables.h"

#include "database/database_error.h"
#include "database/ib_utils.h"
#include "database/update_writer.h"
#include "measure/overlays/image_overlay.h"
#include "measure/regions/ismer_list.h"
#include "platform/files/byte_stream.h"
#include "platform/main_thread.h"

namespace {

constexpr const char *RetrieveProtocols[] = {"C-MOVE", "C-GET"};

QString RetrieveProtocolText(const TField &field)
{
    const std::int64_t value = field.IsNull() ? -1 : field.AsInt64();
    return value == smCMove || value == smCGet ? RetrieveProtocols[value] : QString();
}

void SetRetrieveProtocolText(TField &field, const QString &text)
{
    for (const int value : {smCMove, smCGet}) {
        if (text == RetrieveProtocols[value]) {
            field.SetValue(value);
            return;
        }
    }
    field.Clear();
}

} // namespace

TReferenceTables::TReferenceTables(TIBDatabase *hostDatabase)
    : FDatabase(hostDatabase),
      FDICOMPrinters(hostDatabase, "DICOM_PRINTERS",
                     {{"ID", ftInteger},
                      {"MY_AETITLE", ftWideString, 40},
                      {"AETITLE", ftWideString, 40},
                      {"DESCRIPTION", ftWideString, 40},
                      {"HOSTNAME", ftWideString, 40},
                      {"PORT", ftInteger},
                      {"PAGE_FORMATS", ftWideString, 255}}),
      FDICOMServers(hostDatabase, "DICOM_SERVERS",
                    {{"ID", ftInteger},
                     {"AETITLE", ftWideString, 40},
                     {"DESCRIPTION", ftWideString, 40},
                     {"HOSTNAME", ftWideString, 40},
                     {"PORT", ftInteger},
                     {"RETRIEVEPROTOCOL", ftSmallint}}),
      FRusLatTable(hostDatabase, "RUS_LAT_DECODE",
                   {{"ID", ftInteger}, {"LAT_CHARS", ftWideString, 3}, {"RUS_CHARS", ftWideString, 3}}),
      FProtezKatalog(hostDatabase, "DGN_PROTEZ_KATALOG",
                     {{"ID", ftInteger},
                      {"PARENT_ID", ftInteger},
                      {"LEXEM_TEXT", ftWideString, 255},
                      {"NUMBERSORT", ftInteger}},
                     "GET_ID_DGN_PROTEZ_KATALOG")
{
    TField &protocol = FDICOMServers.Table.FieldByName("RETRIEVEPROTOCOL");
    protocol.DisplayLabel = "RetrieveProtocol";
    protocol.OnGetText = RetrieveProtocolText;
    protocol.OnSetText = SetRetrieveProtocolText;
    FDICOMServers.OnNewRow = [&protocol] { protocol.SetValue(smCMove); };

    FRusLatTable.Table.DisableStringTrim = true; // a blank is a character like others
    FRusLatTable.Table.AfterPost = FRusLatTable.Table.AfterDelete = [this] { ReadLetters(); };

    FProtezKatalog.OnNewRow = [&row = FProtezKatalog.Table] {
        row.FieldByName("PARENT_ID").SetValue(0);
        row.FieldByName("NUMBERSORT").SetValue(row.FieldByName("ID").Value());
    };
}

void TReferenceTables::CloseDataSets()
{
    for (TReferenceTable *const table : {&FDICOMPrinters, &FDICOMServers, &FRusLatTable})
        table->ReadAnew();
    FLetters = std::shared_ptr<const TLetters>();
}

std::optional<TDICOMPrinterData> TReferenceTables::GetDICOMPrinterData(int printerID)
{
    std::optional<TDICOMPrinterData> printer;
    const auto text = [this](const char *name) { return FDICOMPrinters.Table.FieldByName(name).AsString(); };
    FDICOMPrinters.WithRow(printerID, [&] {
        printer = {text("MY_AETITLE"),
                   text("AETITLE"),
                   text("DESCRIPTION"),
                   text("HOSTNAME"),
                   FDICOMPrinters.Table.FieldByName("PORT").AsInteger(),
                   text("PAGE_FORMATS")};
    });
    return printer;
}

std::optional<TDicomServerData> TReferenceTables::GetDicomServerData(int serverID)
{
    std::optional<TDicomServerData> server;
    const auto field = [this](const char *name) -> const TField & {
        return FDICOMServers.Table.FieldByName(name);
    };
    FDICOMServers.WithRow(serverID, [&] {
        server = {field("HOSTNAME").AsString(), field("AETITLE").AsString(), field("PORT").AsInteger(),
                  field("RETRIEVEPROTOCOL").AsInteger() == smCGet ? smCGet : smCMove};
    });
    return server;
}

std::shared_ptr<const TReferenceTables::TLetters> TReferenceTables::ReadLetters()
{
    auto letters = std::make_shared<TLetters>();
    const TkivClientDataSet &table = FRusLatTable.Table;
    FRusLatTable.Table.WithEachRecord([&] {
        const QString rusChars = table.FieldByName("RUS_CHARS").AsString();
        if (rusChars.size() == 1)
            letters->emplace(rusChars.front(), table.FieldByName("LAT_CHARS").AsString());
    });
    // An outdated table, in which somebody was typing, is read anew first.
    FLetters = FRusLatTable.IsOutdated() ? nullptr : letters;
    return letters;
}

QString TReferenceTables::DecodeRusLat(const QString &rusValue)
{
    std::shared_ptr<const TLetters> letters = FLetters;
    if (!letters) {
        RunOnMainThread([&] {
            GetRusLatTableDataSet();
            letters = ReadLetters();
        });
    }
    QString result;
    for (const QChar letter : rusValue) {
        const auto found = letters->find(letter.toUpper());
        if (found == letters->end())
            result += letter;
        else
            result += letter.isUpper() ? found->second : found->second.toLower();
    }
    return result;
}

IIsobr TReferenceTables::GetProtezImage(int id)
{
    if (!FProtezKatalog.WithRow(id, [] {}))
        return nullptr;
    TProtezImage &known = FProtezImages[id];
    if (!FDatabase) {
        if (!known.Image)
            known.Image = std::make_shared<TIsobr>();
        return known.Image;
    }
    TIBTransaction transaction(*FDatabase);
    SetTransactionParams(transaction.Params, true);
    transaction.StartTransaction();
    QByteArray record;
    {
        TIBSQL query(*FDatabase, transaction,
                     "SELECT HASH(IMAGE),IMAGE FROM DGN_PROTEZ_KATALOG WHERE ID=:ID");
        query.SetParam("ID", id);
        query.ExecQuery();
        if (query.Eof())
            return nullptr;
        const QVariant version = query.Fields(0).Value();
        if (known.Image && known.Version == version)
            return known.Image;
        known = {nullptr, version};
        record = ReadBlobToBytes(*FDatabase, transaction, query.Fields(1).AsBlobID());
    }
    transaction.Commit();
    auto image = std::make_shared<TIsobr>();
    if (!record.isEmpty())
        image->LoadFromBufferArhiv({reinterpret_cast<const std::uint8_t *>(record.constData()),
                                    static_cast<std::size_t>(record.size())});
    return known.Image = std::move(image);
}

void TReferenceTables::SaveProtezImage(int id, const IIsobr &image)
{
    const IIsobr plain = image->CloneIsobr();
    plain->OverlayList().Clear();
    TMemoryStream stream;
    plain->SaveImageToArhiveStream(stream);
    TProtezImage &known = FProtezImages[id];
    QVariant version;
    if (FDatabase) {
        TIBTransaction transaction(*FDatabase);
        SetTransactionParams(transaction.Params, false);
        transaction.StartTransaction();
        {
            TIBSQL query(*FDatabase, transaction,
                         "UPDATE DGN_PROTEZ_KATALOG SET IMAGE=:IMAGE WHERE ID=:ID "
                         "AND HASH(IMAGE) IS NOT DISTINCT FROM :VERSION RETURNING HASH(IMAGE)");
            query.SetParam("IMAGE", QByteArray(reinterpret_cast<const char *>(stream.Bytes().data()),
                                               static_cast<qsizetype>(stream.Size())));
            query.SetParam("ID", id);
            query.SetParam("VERSION", known.Version);
            query.ExecQuery();
            if (query.RowsAffected() == 0)
                RaiseDatabaseError<TRecordChangedError>(
                    "Этот протез изменил или удалил другой пользователь. Проверьте изображение и повторите.");
            version = query.Fields(0).Value();
        }
        transaction.Commit();
    }
    known = {image, version};
}
