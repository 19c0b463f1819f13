/*
 * Prints a database grid to PDF and judges the result by the text pdftotext extracts or by the
 * bytes of the file. One test calls the printing function with a printer of its own; the other
 * goes through the preview dialog and answers it from code, first with room on the disk and then
 * without. Both need the table filled and attached to the grid before printing.
 */
#include "viewer/reports/grid_report.h"

#include "foundation/controls/grid/db_grid.h"
#include "foundation/message_dialog.h"
#include "support/dialog_answers.h"
#include "support/files.h"
#include "support/full_disk.h"
#include "support/programs.h"

#include <QPrintPreviewDialog>
#include <QPrintPreviewWidget>
#include <QPrinter>
#include <QTemporaryDir>

#include <gtest/gtest.h>

TEST(GridReport, HasEveryRowOnceAndTheTitlesOnEachPage)
{
    TkivClientDataSet table;
    table.SetFieldDefs({{"ID", ftInteger}, {"NOTE", ftWideString, 8000}, {"HIDDEN", ftWideString, 10}});
    table.CreateDataSet();
    constexpr int rows = 90, tallRow = 40, words = 1200;
    for (int i = 1; i <= rows; ++i) {
        table.Append();
        table.FieldByName("ID").SetValue(1000 + i);
        // Row 40 gets 1200 words and the others a single one, so text lost or doubled where the
        // tall cell is broken shows up in the word count below.
        table.FieldByName("NOTE").SetValue(i == tallRow ? QString("слово ").repeated(words) : "строка");
        table.FieldByName("HIDDEN").SetValue("secret");
        table.Post();
    }
    // A row that is neither first nor last, so that a report which leaves the cursor where its
    // walk through the table ended is noticed.
    table.SetRecNo(3);
    ThxDBGrid grid;
    grid.SetDataSet(&table);
    grid.SetColumns({{"ID", "Номер", 100}, {"NOTE", "Диагноз", 200}, {"HIDDEN", "Скрыто", 50, false}});

    const QTemporaryDir folder;
    QPrinter printer;
    printer.setOutputFormat(QPrinter::PdfFormat);
    printer.setOutputFileName(folder.filePath("report.pdf"));
    PrintDBGridReport(grid, {.Title = "Список исследований", .SummaryText = "Всего: 90"}, printer);
    const QString text =
        QString::fromUtf8(RunProgram("pdftotext", {"-layout", folder.filePath("report.pdf"), "-"}));

    for (int i = 1; i <= rows; ++i)
        EXPECT_EQ(text.count(QString::number(1000 + i)), 1) << i;
    EXPECT_EQ(text.count("слово"), words);
    // pdftotext ends each page with a form feed.
    const auto pages = text.count('\f');
    EXPECT_GT(pages, 3);
    EXPECT_EQ(text.count("Диагноз"), pages);
    EXPECT_EQ(text.count("Список исследований"), 1);
    EXPECT_EQ(text.count("Всего: 90"), 1);
    EXPECT_FALSE(text.contains("secret"));
    EXPECT_EQ(table.RecNo(), 3);
}

TEST(GridReport, SaysWhenTheDiskHasNoRoomForIt)
{
    TkivClientDataSet table;
    table.SetFieldDefs({{"ID", ftInteger}});
    table.CreateDataSet();
    table.Append();
    table.Post();
    ThxDBGrid grid;
    grid.SetDataSet(&table);
    grid.SetColumns({{"ID", "Номер", 100}});
    const QTemporaryDir folder;
    const QString fileName = folder.filePath("list.pdf");
    QString message;
    QTimer reader;
    QObject::connect(&reader, &QTimer::timeout, [&message] {
        if (auto *const shown = dynamic_cast<TMessageForm *>(QApplication::activeModalWidget())) {
            message = shown->Message->text();
            shown->reject();
        }
    });
    // With no interval set, the timer fires on each pass of the event loop, including the nested
    // loop of a modal message, which it can therefore read and close.
    reader.start();
    const auto print = [&] {
        WhenAsked([&](QWidget &dialog) {
            dynamic_cast<QPrintPreviewDialog &>(dialog).printer()->setOutputFileName(fileName);
            dialog.findChild<QPrintPreviewWidget *>()->print();
            QTimer::singleShot(0, &dialog, &QWidget::close); // below a message
        });
        ShowDBGridReport(grid, {});
    };
    print();
    const QByteArray printed = FileBytes(fileName);
    EXPECT_TRUE(printed.startsWith("%PDF"));
    EXPECT_EQ(message.toStdString(), "");

    // The same report needs about as many bytes as before, so half of them run out midway; the
    // earlier file must survive that.
    const TFullDisk full(static_cast<rlim_t>(printed.size() / 2));
    print();
    EXPECT_TRUE(message.contains("на диске нет свободного места")) << message.toStdString();
    EXPECT_EQ(FileBytes(fileName), printed);
}
