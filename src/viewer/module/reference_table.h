#pragma once

#include "database/client_dataset.h"

// A row to choose from a list.
struct TReferenceItem {
    int ID = 0;
    QString Text;
    bool operator==(const TReferenceItem &) const = default;
};
using TReferenceItems = std::vector<TReferenceItem>;

// A table that the host's database keeps for the module, read when somebody first asks for it.
// What is edited is stored at once. Without a host it begins empty and lives in memory.
class TReferenceTable {
public:
    // New rows get their ID from the generator, without one the next free number.
    TReferenceTable(TIBDatabase *hostDatabase, const QString &tableName, std::vector<TFieldDef> fields,
                    const QString &generator = {});

    TkivClientDataSet &DataSet(); // opens it
    TkivClientDataSet Table;      // as it is
    // Now, for a window that shows it, and before its next use: the host may change it only then.
    // While somebody is typing in it, it waits.
    void ReadAnew();
    bool IsOutdated() const { return FIsOutdated; }

    // These leave the row alone that somebody edits in the table meanwhile.
    TReferenceItems Items(const char *textField); // by ID
    bool WithRow(int id, const std::function<void()> &function);

    std::function<void()> OnNewRow; // after it has got its ID

private:
    int NewID();
    void GiveFreeID();

    TIBDatabase *const FDatabase;
    const QString FTableName, FGenerator;
    int FNextID = 1;
    bool FIsOutdated = false;
};

int GeneratePrimaryKeyValue(TIBDatabase &database, const QString &generator); // never a name from outside
