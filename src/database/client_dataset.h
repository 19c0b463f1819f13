#pragma once

#include "database/field.h"

#include <QVariantMap>

#include <memory>
#include <optional>
#include <utility>
#include <vector>

class ILinkRemoteDB;
class TByteStream;
class TIBDatabase;
class TIBTransaction;
class TUpdateWriter;
struct TDataPacketProperty;

struct TSortField {
    QString Name;
    bool Order = true; // ascending
    bool operator==(const TSortField &) const = default;
};
using TSortFields = std::vector<TSortField>;

enum TDataSetState : std::uint8_t { dsInactive, dsBrowse, dsEdit, dsInsert };

// What a control that shows the table must read again, the most first.
enum class TDataSetChange : std::uint8_t {
    Layout,  // opened or closed: the columns too
    Records, // rows came, went or moved
    Record,  // values of the current row
    Cursor   // another row became the current one
};

class IDataSetObserver {
public:
    virtual ~IDataSetObserver() = default;
    virtual void DataSetChanged(TDataSetChange change) = 0; // must not throw
    virtual void DataSetGone() = 0;                         // the observer forgets it; must not throw
};

// A table in memory with a current row. Rows are read through the fields:
//     for (ds.First(); !ds.Eof(); ds.Next())
//         Use(ds.FieldByName("ID").AsInteger());
// Leaving a row that is being edited posts it; a new row that nobody changed is
// dropped. One thread at a time.
class TkivClientDataSet {
public:
    explicit TkivClientDataSet(QString name = {});
    ~TkivClientDataSet();
    TkivClientDataSet(const TkivClientDataSet &) = delete;
    TkivClientDataSet &operator=(const TkivClientDataSet &) = delete;

    const QString &Name() const { return FName; }

    // Columns added here stay when the dataset closes, and a later opening fills
    // them by name. Without any, opening takes the columns of its source.
    TField &AddField(TFieldDef def);
    void SetFieldDefs(std::vector<TFieldDef> defs);
    int FieldCount() const { return static_cast<int>(FFields.size()); }
    TField &Fields(int index) const { return *FFields[static_cast<std::size_t>(index)]; }
    TField *FindField(QAnyStringView name) const;   // null when there is none; letter case does not count
    TField &FieldByName(QAnyStringView name) const; // raises

    bool Active() const { return FState != dsInactive; }
    TDataSetState State() const { return FState; }
    bool Modified() const { return FState >= dsEdit && FModified; } // the row being edited
    void CreateDataSet();                                           // opens it empty
    void Close();
    void EmptyDataSet();

    // Files of the ".cds" form, change log included. The XML form loads as well.
    void LoadFromFile(const QString &fileName);
    void LoadFromStream(TByteStream &stream); // takes the rest of it
    void SaveToFile(const QString &fileName); // a failure leaves the old file as it was
    void SaveToStream(TByteStream &stream);
    // Fills the dataset's own columns from the file FileName by name, also from one
    // that has fewer or other columns. The rows are no changes.
    void OpenFromFile();
    // OpenFromFile, or an empty table while there is no file. Does nothing when open.
    static void OpenLexemDataSet(TkivClientDataSet &dataSet);
    QString FileName;

    // Fills the dataset from a select (parameters by name), in place of its rows or
    // behind them. A transaction that is not active runs for this call only; without
    // one the dataset starts its own. Errors of the database raise.
    void Open(const QString &sqlSelect, const QVariantMap &params = {}, TIBTransaction *transaction = nullptr,
              bool appendData = false);
    // Writes the changes to a table, all or none, and forgets them. Rows are found by
    // their old keys (names separated by ";"); one that is gone raises. Hidden fields
    // are never written. An active transaction is left to its owner, also after a
    // failure.
    void ApplyUpdatesKIV(const QString &tableName, const QString &keyFieldNames,
                         TIBTransaction *transaction = nullptr);
    void ApplyUpdatesKIV(const QString &tableName, const QString &keyFieldNames,
                         const QString &hiddenFieldNames, TIBTransaction *transaction);
    // From now on each post and delete is written to the table before it counts here; no change is
    // logged. What the database refuses raises, and the row stays in edit as it was typed. When another
    // program has deleted the row or changed the same fields, this is said as well, and all rows are
    // read anew.
    void WriteThrough(const QString &tableName, const QString &keyFieldNames);
    bool IsWriteThrough() const { return !FStoredTable.isEmpty(); }
    // The posts and deletes in the function reach the table all or none. Rows are read anew after a
    // failure.
    void StoreTogether(const std::function<void()> &changes);
    // A statement that belongs to the changes being stored together: what hangs on a row, for one.
    void StoreAlso(const QString &sql, const QVariantList &params);
    void Reload(); // what the last select gives now, in the same order and range
    TIBDatabase *Database = nullptr;
    std::shared_ptr<ILinkRemoteDB> LinkRemoteDB; // when set, it takes the place of the database
    // The program's message dialog, for a link that cannot read; without it that raises.
    static std::function<void(const QString &)> ShowError;

    // The cursor. Next at the last row and Prior at the first only set Eof or Bof.
    void First();
    void Last();
    void Next() { MoveBy(1); }
    void Prior() { MoveBy(-1); }
    int MoveBy(int distance); // the rows moved
    bool Eof() const { return FEof; }
    bool Bof() const { return FBof; }
    bool IsEmpty() const { return RecordCount() == 0; }
    int RecordCount() const { return FRangeEnd - FRangeBegin; } // a row being inserted included
    int RecNo() const;                                          // from 1 in the current order; 0 without rows
    void SetRecNo(int recNo);
    // Runs the function while the fields show another row. The cursor and its
    // events stay as they are: for painting and printing.
    void WithRecord(int recNo, const std::function<void()> &function);

    // The function once for every row, also outside of range and filter, in natural order;
    // one that is being edited as it was before.
    void WithEachRecord(const std::function<void()> &function);

    // A bookmark names its row until the row goes or the dataset closes.
    using TBookmark = std::int64_t;
    TBookmark Bookmark() const; // 0 without rows
    bool GotoBookmark(TBookmark bookmark);

    // Order, range, filter. Names are separated by ";".
    QString IndexFieldNames() const;
    void SetIndexFieldNames(const QString &names) { SetOrder(ParseFieldNames(names)); }
    const TSortFields &Order() const { return FOrder; }
    void SetOrder(TSortFields order);           // keeps the current row
    void Sort(const TSortFields &fieldsToSort); // SetOrder, then OnSorting unless empty
    // Rows whose first order fields lie between the two keys, both included.
    void SetRange(const QVariantList &from, const QVariantList &to);
    void CancelRange();
    bool Filtered() const { return FFiltered; }
    void SetFiltered(bool value); // true again applies OnFilterRecord anew

    // By the order's first fields; the cursor stays when there is no such row.
    bool FindKey(const QVariantList &key);
    // By any fields, texts exactly; looks at one row after the other.
    bool Locate(const QString &fieldNames, const QVariantList &values);

    void Append();
    void Insert(); // before the current row
    void Edit();
    void Post();
    void Cancel();
    void Delete();          // a new row is cancelled instead
    void CheckBrowseMode(); // posts what was changed
    bool ReadOnly = false;
    bool DisableStringTrim = false; // texts then keep the blanks at their end

    // For rows that were stored by other means: the table takes them over without a change in the
    // log, whatever row the user is at or editing. Bookmark 0 adds a row.
    void TakeStoredRecord(TBookmark bookmark, const QVariantMap &values);
    void DropStoredRecord(TBookmark bookmark);

    // Changes since the last load, merge or apply.
    bool LogChanges = true;
    int ChangeCount() const { return static_cast<int>(FChanges.size()); }
    void MergeChangeLog();
    void CancelUpdates();

    void AddObserver(IDataSetObserver *observer) { FObservers.push_back(observer); }
    void RemoveObserver(IDataSetObserver *observer) { std::erase(FObservers, observer); }
    void DisableControls() { ++FControlsDisabled; }
    void EnableControls(); // observers then hear once what happened meanwhile

    using TDataSetEvent = std::function<void()>;
    TDataSetEvent BeforeOpen, AfterOpen, BeforeClose, AfterClose;
    TDataSetEvent BeforeInsert, AfterInsert, BeforeEdit, AfterEdit;
    TDataSetEvent BeforePost, AfterPost, BeforeCancel, AfterCancel, BeforeDelete, AfterDelete;
    TDataSetEvent BeforeScroll, AfterScroll;
    TDataSetEvent OnNewRecord;  // gives a new row its first values
    TDataSetEvent OnCalcFields; // sets the calculated fields of the row that the fields show
    TDataSetEvent OnSorting;
    std::function<bool()> OnFilterRecord; // whether the row that the fields show passes

private:
    friend class TField;
    enum class TChange : std::uint8_t { None, Inserted, Modified, Deleted };
    struct TRecord {
        TRecordValues Values;
        TBookmark Bookmark = 0;
        TChange Change = TChange::None;
        TRecordValues Original; // of a modified row
    };
    using TRecordPtr = std::unique_ptr<TRecord>;
    struct TOrderField {
        int Index;
        bool Ascending;
    };

    // Lets the fields show a row for as long as it lives.
    class TProbe {
    public:
        TProbe(TkivClientDataSet &dataSet, TRecord *record, int recNo)
            : FDataSet(dataSet),
              FSaved(std::exchange(dataSet.FProbed, record)),
              FSavedRecNo(std::exchange(dataSet.FProbedRecNo, recNo))
        {
        }
        ~TProbe()
        {
            FDataSet.FProbed = FSaved;
            FDataSet.FProbedRecNo = FSavedRecNo;
        }
        TProbe(const TProbe &) = delete;
        TProbe &operator=(const TProbe &) = delete;

    private:
        TkivClientDataSet &FDataSet;
        TRecord *const FSaved;
        const int FSavedRecNo;
    };

    static TSortFields ParseFieldNames(const QString &names);

    void CheckActive() const;
    void CheckWritable() const;
    void OpenWith(std::vector<TRecordPtr> records);
    // The source column for each of the dataset's, by name; -1 for none. Raises when a
    // data column has none and the source should be complete.
    std::vector<int> ColumnsOf(const std::vector<TFieldDef> &source, bool complete) const;
    void TakeFields(const std::vector<TFieldDef> &source); // unless there are own columns
    // Without columns the values are in the dataset's form already.
    TRecordValues ToColumns(TRecordValues values, const std::vector<int> &columns) const;
    QVariant ToStored(const TFieldDef &def, const QVariant &value) const;

    void OpenFromLink(const QString &sqlSelect, const QVariantMap &params);
    void FetchRows(TIBTransaction &transaction, const QString &sqlSelect, const QVariantMap &params);
    void WriteChanges(TIBTransaction &transaction, const QString &tableName, const QString &keyFieldNames,
                      const QString &hiddenFieldNames);
    TUpdateWriter MakeWriter(TIBTransaction &transaction, const QString &tableName,
                             const QString &keyFieldNames, const QString &hiddenFieldNames = {}) const;
    void StoreRow(const std::function<void(TUpdateWriter &)> &write);
    void ClearRecords();
    TRecordPtr NewRecord(TRecordValues values);
    bool Editing() const { return FState == dsEdit || FState == dsInsert; }

    QVariant FieldValue(const TField &field) const;
    QVariant CalculatedValue(int index) const;
    void SetFieldValue(TField &field, const QVariant &value);
    const TRecordValues *ShownValues() const;

    bool Passes(TRecord *record);
    int CompareRecords(const TRecord &a, const TRecord &b) const;
    static int CompareKey(const TRecord &record, const std::vector<TOrderField> &fields,
                          const QVariantList &key);
    QVariantList ToKey(const std::vector<TOrderField> &fields, const QVariantList &values) const;
    QVariantList ToOrderKey(const QVariantList &values) const; // of the order's first fields
    std::vector<TOrderField> ResolveOrder(const TSortFields &order) const;
    void RebuildView(const TRecord *current);
    TRecord *FindRecord(TBookmark bookmark) const; // null when there is none
    void StoredRecordsChanged();
    void UpdateRange();
    void PlaceRecord(int index); // where the order wants it; it becomes the current row
    int FirstNotBelow(const QVariantList &key) const;
    int FirstAbove(const QVariantList &key) const;
    TRecord *Current() const { return IsEmpty() ? nullptr : FView[static_cast<std::size_t>(FIndex)]; }
    int IndexOfRecNo(int recNo) const; // in FView; raises when there is no such row
    void SetCursor(int index);
    void ScrollTo(int index, bool bof = false, bool eof = false);

    void StartInsert(bool atEnd);
    void DropNewRecord();
    void CheckRequired() const;
    bool IsRowChanged() const; // the one in edit
    void PostInserted();
    void PostEdited();
    void DropRecord(TRecord *record);
    void RemoveFromView(int index);

    void Raise(const TDataSetEvent &event);
    void Notify(TDataSetChange change);

    const QString FName;
    std::vector<std::unique_ptr<TField>> FFields;
    bool FHasOwnFields = false;
    TDataSetState FState = dsInactive;

    std::vector<TRecordPtr> FRecords;   // in natural order, deleted ones until they are applied
    std::vector<TRecord *> FView;       // what passes the filter, in the current order
    int FRangeBegin = 0, FRangeEnd = 0; // the part of FView inside the range
    std::vector<TRecord *> FChanges;    // in the order in which the rows were first changed
    TBookmark FLastBookmark = 0;
    std::uint32_t FAutoIncValue = 0;                  // the next number, 0: from 1
    std::vector<TDataPacketProperty> FFileProperties; // kept for the next save

    QString FSelect; // of the last opening
    QVariantMap FSelectParams;
    QString FStoredTable, FStoredKey; // of WriteThrough
    TUpdateWriter *FWriter = nullptr; // in StoreTogether

    int FIndex = 0; // the current row in FView
    bool FBof = true, FEof = true;
    TRecordPtr FNewRecord;     // the row being inserted
    TRecordValues FEditValues; // of the row being edited
    bool FModified = false;

    TSortFields FOrder;
    std::vector<TOrderField> FOrderFields;
    bool FHasRange = false;
    QVariantList FRangeFrom, FRangeTo;
    bool FFiltered = false;

    TRecord *FProbed = nullptr; // set while the fields show another row than the current one
    int FProbedRecNo = 0;
    mutable TRecordValues FCalculated;
    mutable bool FCalculating = false;

    bool FEventEnabled = true;
    int FControlsDisabled = 0;
    std::optional<TDataSetChange> FMissedChange;
    std::vector<IDataSetObserver *> FObservers;
};

// Freezes the controls that show a dataset for as long as it lives.
class TControlsDisabler {
public:
    explicit TControlsDisabler(TkivClientDataSet &dataSet) : FDataSet(dataSet) { FDataSet.DisableControls(); }
    ~TControlsDisabler() { FDataSet.EnableControls(); }
    TControlsDisabler(const TControlsDisabler &) = delete;
    TControlsDisabler &operator=(const TControlsDisabler &) = delete;

private:
    TkivClientDataSet &FDataSet;
};
