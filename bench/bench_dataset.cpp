/*
 * Times an in-memory table of 100000 rows: filling, saving, loading, sorting, searching and
 * walking it, and its way into and out of a Firebird database. Fill makes the same rows for all of
 * these. Benchmarks that leave the rows alone share one table, filled at first use, and those that
 * change its order reset it with an empty sort before they end. Loading and database benchmarks
 * build tables of their own.
 */
#include "database/client_dataset.h"
#include "database/ib_database.h"
#include "platform/files/byte_stream.h"
#include "support/firebird_database.h"

#include <benchmark/benchmark.h>

namespace {

constexpr int kRows = 100000;

// Like the list of an archive's studies, in no order.
void Fill(TkivClientDataSet &table, bool logChanges = false)
{
    table.SetFieldDefs({{"ID", ftInteger},
                        {"NAME", ftWideString, 60},
                        {"BORN", ftDateTime},
                        {"KIND", ftInteger},
                        {"DOCTOR", ftString, 40}});
    // Set before the rows are appended. TDatabaseTable asks for the log because it goes on to
    // apply the rows as updates.
    table.LogChanges = logChanges;
    table.CreateDataSet();
    for (int i = 0; i < kRows; ++i) {
        // 7919 shares no factor with 100000, so each ID from 0 to 99999 occurs exactly once: row 1
        // gets 7919, row 13 gets 102947 % 100000 = 2947.
        const int shuffled = static_cast<int>(i * 7919LL % kRows);
        table.Append();
        table.Fields(0).SetValue(shuffled);
        // 5000 names, each on 20 rows. Those 20 rows share four values of BORN, so a sort by both
        // fields has to compare the second one too.
        table.Fields(1).SetValue(QString("Пациент № %1").arg(shuffled % 5000));
        table.Fields(2).SetValue(20000.0 + shuffled % 20000);
        table.Fields(3).SetValue(shuffled % 7);
        table.Fields(4).SetValue("Врач");
        table.Post();
    }
}

TkivClientDataSet &Table()
{
    static TkivClientDataSet table;
    if (!table.Active())
        Fill(table);
    return table;
}

void AppendRows(benchmark::State &state)
{
    for (auto _ : state) {
        TkivClientDataSet table;
        Fill(table);
    }
}

void LoadFile(benchmark::State &state)
{
    TMemoryStream file;
    Table().SaveToStream(file);
    for (auto _ : state) {
        TkivClientDataSet table;
        // The stream stands at its end after saving and must be rewound before each load.
        file.SetPosition(0);
        table.LoadFromStream(file);
        benchmark::DoNotOptimize(table.RecordCount());
    }
}

void SaveFile(benchmark::State &state)
{
    for (auto _ : state) {
        TMemoryStream file;
        Table().SaveToStream(file);
    }
}

void SortByTwoFields(benchmark::State &state)
{
    for (auto _ : state) {
        Table().Sort({{"NAME", true}, {"BORN", false}});
        state.PauseTiming();
        // Undoes the order outside the measured time; otherwise the next round would sort rows
        // that are already sorted.
        Table().Sort({});
        state.ResumeTiming();
    }
}

void FindByKey(benchmark::State &state)
{
    Table().SetIndexFieldNames("ID");
    int id = 0;
    for (auto _ : state) {
        // Steps of 7919 visit all 100000 keys before one repeats, and successive keys lie far
        // apart.
        id = (id + 7919) % kRows;
        if (!Table().FindKey({id}))
            state.SkipWithError("not found");
    }
    Table().Sort({});
}

void ReadAllRows(benchmark::State &state)
{
    for (auto _ : state) {
        std::int64_t sum = 0;
        // Looking the field up by name on each row is deliberately inside the loop and part of the
        // time.
        for (Table().First(); !Table().Eof(); Table().Next())
            sum += Table().FieldByName("KIND").AsInteger();
        benchmark::DoNotOptimize(sum);
    }
}

// Holds a database file with STUDIES already filled. File is declared before Database because its
// name is needed to connect, and so the connection is destroyed before the file.
struct TDatabaseTable {
    TTestDatabase File{
        "create table STUDIES (ID integer not null primary key, NAME varchar(60), BORN timestamp, "
        "KIND integer, DOCTOR varchar(40));"};
    TIBDatabase Database{File.FileName()};

    TDatabaseTable()
    {
        Database.Connect();
        TkivClientDataSet table;
        Fill(table, true);
        table.Database = &Database;
        table.ApplyUpdatesKIV("STUDIES", "ID");
    }
};

void ApplyToDatabase(benchmark::State &state)
{
    for (auto _ : state)
        TDatabaseTable();
}

void OpenFromDatabase(benchmark::State &state)
{
    TDatabaseTable source;
    for (auto _ : state) {
        TkivClientDataSet table;
        table.Database = &source.Database;
        table.Open("select * from STUDIES");
        benchmark::DoNotOptimize(table.RecordCount());
    }
}

BENCHMARK(AppendRows)->Unit(benchmark::kMillisecond);
BENCHMARK(LoadFile)->Unit(benchmark::kMillisecond);
BENCHMARK(OpenFromDatabase)->Unit(benchmark::kMillisecond);
BENCHMARK(ApplyToDatabase)->Unit(benchmark::kMillisecond)->Iterations(1);
BENCHMARK(SaveFile)->Unit(benchmark::kMillisecond);
BENCHMARK(SortByTwoFields)->Unit(benchmark::kMillisecond);
BENCHMARK(FindByKey)->Unit(benchmark::kMicrosecond);
BENCHMARK(ReadAllRows)->Unit(benchmark::kMillisecond);

} // namespace

BENCHMARK_MAIN();
