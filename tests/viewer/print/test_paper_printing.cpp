/*
 * Checks the print window on paper: how images and the protocol text share the sheets, what menus
 * and dialogs change, and how sheets leave as PDF, as pictures or through the lp command. A test
 * usually adds images, opens the window and then works on its sheets and panels. Printed results
 * are judged from outside, by turning the PDF into pictures with pdftoppm or into text with
 * pdftotext. Where a dialog will appear, its answer is registered before the step that opens it.
 * Several tests make a print fail or stop and then look at what is left on the disk.
 */
#include "viewer/print_window.h"

#include "foundation/settings_file.h"
#include "platform/errors.h"
#include "support/dialog_answers.h"
#include "support/full_disk.h"
#include "support/input.h"
#include "support/programs.h"
#include "support/stuck_disk.h"
#include "viewer/panels/window_notices.h"
#include "viewer/print/paper_delivery.h"
#include "viewer/print/paper_printing.h"
#include "viewer/print/sheet_export.h"

#include <QComboBox>
#include <QDialog>
#include <QDir>
#include <QFile>
#include <QImage>
#include <QRadioButton>
#include <QScopeGuard>
#include <QSpinBox>

namespace {

// Resolution at which pdftoppm draws the pages for measuring; 1 mm is 300 / 25.4, about 11.8 dots.
constexpr int Dpi = 300;

// The white run through the middle of the page.
int WhiteRun(const QImage &page, bool across)
{
    const QPoint middle = page.rect().center(), step = across ? QPoint(1, 0) : QPoint(0, 1);
    // Counts light pixels from the middle in one direction, the middle included, up to the first
    // dark one or the edge of the page.
    const auto reach = [&](QPoint way) {
        int count = 0;
        for (QPoint pos = middle; page.rect().contains(pos) && qGray(page.pixel(pos)) > 127; pos += way)
            ++count;
        return count;
    };
    // Both directions count the middle pixel, hence the 1 taken off: three white pixels around the
    // middle give 2 + 2 - 1 = 3. A dark middle gives -1, which no expected length matches.
    return reach(step) + reach(-step) - 1;
}

} // namespace

// 100 mm of the patient are 100 mm on paper, on the sheet that is shown and on others, also when
// the user changes the paper after choosing the scale.
TEST_F(PrintWindow, RealSizeIsRealOnEveryPaper)
{
    // 200 pixels of 0.5 mm are 100 mm, or 1181 dots at 300 dpi. The square lies in the centre of
    // the 250 by 300 image, so the white run through the middle of the page crosses it.
    const QRect square(25, 50, 200, 200);
    AddImages(2, {.Width = 250, .Height = 300, .PixelSpacing = 0.5, .Value = [=](int x, int y) {
                      return square.contains(x, y) ? 1000 : -1000;
                  }});
    Open();
    Panel(0).SetColRowCount(1, 1);
    Form->Action(paAddPage).trigger();
    for (int tab : {0, 1}) {
        Sheets().SetTabIndex(tab);
        Panel(tab).SetColRowCount(1, 1);
        Panel(tab).SetShowInfoMode(0);
        Choose("истинный размер");
    }
    for (const auto orientation : {QPageLayout::Portrait, QPageLayout::Landscape}) {
        // The paper is changed at the printer and not through the window's dialog, so the sheets
        // are told to lay themselves out again below. The scale chosen before must survive this.
        PaperPrinter().setPageOrientation(orientation);
        Form->resize(orientation == QPageLayout::Portrait ? 900 : 1100, 700);
        QCoreApplication::processEvents();
        Sheets().scbPrintIsobrResize();
        PrintSheets(Sheets(), {0, 1});
        RunProgram("pdftoppm", {"-r", QString::number(Dpi), "-png", Folder.filePath("sheets.pdf"),
                                Folder.filePath("page")});
        for (const char *name : {"page-1.png", "page-2.png"}) {
            const QImage page(Folder.filePath(name));
            ASSERT_EQ(page.width() > page.height(), orientation == QPageLayout::Landscape);
            // Two dots of tolerance are about 0.17 mm.
            EXPECT_NEAR(WhiteRun(page, true), 100 * Dpi / 25.4, 2) << name;
            EXPECT_NEAR(WhiteRun(page, false), 100 * Dpi / 25.4, 2) << name;
        }
    }
}

TEST_F(PrintWindow, TheNextSheetGoesOnWithTheStudy)
{
    AddImages(8);
    Open();
    // A sheet has six cells here, so eight images fill one sheet and two cells of the next. A
    // third sheet has nothing left to take and stays free.
    EXPECT_EQ(Numbers(0), (std::vector{1, 2, 3, 4, 5, 6}));
    Form->Action(paAddPage).trigger();
    EXPECT_EQ(Numbers(1), (std::vector{7, 8, 0, 0, 0, 0}));
    Form->Action(paAddPage).trigger();
    EXPECT_EQ(Numbers(2), (std::vector{0, 0, 0, 0, 0, 0}));
    Form->Action(paClearAll).trigger();
    EXPECT_EQ(Sheets().Count(), 1);
    EXPECT_EQ(Numbers(0), (std::vector{0, 0, 0, 0, 0, 0}));
}

TEST_F(PrintWindow, EmptySheetsAtTheEndArePrintedOnlyOnRequest)
{
    using TTabs = std::vector<int>;
    // Answers the print dialog and returns the chosen tabs. Without arguments the dialog's own
    // proposal is accepted. The dialog counts pages from 1 and tabs count from 0, so asked(2, 3)
    // gives tabs 1 and 2.
    const auto asked = [this](int from = 0, int to = 0) {
        WhenAsked([=](QWidget &dialog) {
            if (from > 0) {
                dialog.findChild<QRadioButton *>("printRange")->click();
                // The end is set before the start; the other way round, a start of 2 could meet an
                // end that is still 1.
                dialog.findChild<QSpinBox *>("to")->setValue(to);
                dialog.findChild<QSpinBox *>("from")->setValue(from);
            }
            static_cast<QDialog &>(dialog).accept();
        });
        TTabs tabs;
        EXPECT_TRUE(AskPrintedSheets(Sheets(), tabs));
        return tabs;
    };
    AddImages(8);
    TPrintedProtocol protocol;
    protocol.Data.Protocol = "Протокол";
    Open(protocol);
    // Makes four sheets: two with images and two empty ones at the end, which the dialog leaves
    // out unless the range names them.
    for (int i = 0; i < 3; ++i)
        Form->Action(paAddPage).trigger();
    EXPECT_EQ(asked(), (TTabs{0, 1}));
    EXPECT_EQ(asked(2, 3), (TTabs{1, 2}));
    Panel(0).ClearPanel(true);
    EXPECT_EQ(asked(), (TTabs{0, 1})) << "one between others";
    Panel(1).ClearPanel(true);
    EXPECT_EQ(asked(), TTabs{0}) << "the only one";
    Sheets().SetProtocolSeparately(true);
    Form->Action(paProtocol).trigger();
    EXPECT_EQ(asked(), TTabs{0}) << "the protocol";
}

// Also where no viewer has been opened before.
TEST_F(PrintWindow, TheDefaultWindowIsTheSites)
{
    AddImages(1, {.Value = [](int x, int y) { return 10 * x + y; }});
    // Replaces the window by one with the given settings file and triggers the first item of the
    // menu for the window settings. The window is built here because Open passes no settings file.
    const auto width = [this](const QString &settingsFile) {
        Form = std::make_unique<TfrmPrintIsobr>(nullptr, DataModule, Images, TPrintedProtocol(), settingsFile,
                                                false);
        for (const QMenu *menu : Form->findChildren<QMenu *>())
            if (menu->title() == "Установка окна")
                menu->actions().front()->trigger();
        return Panel(0).ImageView(0)->IsobrData()->WindowWidth;
    };
    const int usual = width({});
    const QString fileName = Folder.filePath("viewer.ini");
    TIniFileKIV file(fileName);
    // The value is added to the usual width as a percentage: 50 makes a width of 400 into 600. It
    // must be saved before the next window is built, since that one reads the file.
    file.WriteInteger("Анализ изображений", "WindowWidthOptimalScale", 50);
    file.Save();
    EXPECT_NEAR(width(fileName), 1.5 * usual, 1);
}

TEST_F(PrintWindow, ThePaletteGoesBackToTheDefault)
{
    AddImages(1);
    Open();
    const QList<QAction *> items = Form->GetSelectPopupMenu(&Panel(0))->actions();
    const auto item = std::ranges::find(items, QString("Установка палитры"), &QAction::text);
    ASSERT_NE(item, items.end());
    const QMenu &palettes = *(*item)->menu();
    Choose("5 цветов");
    const TImageView &view = *Panel(0).ImageView(0);
    // Without this check the test would also pass if choosing a palette did nothing.
    ASSERT_NE(view.IsobrData()->Palette, tpGray);
    EXPECT_EQ(palettes.actions().front()->text().toStdString(), "По умолчанию");
    palettes.actions().front()->trigger();
    EXPECT_EQ(view.IsobrData()->Palette, tpGray);
}

TEST_F(PrintWindow, TheProtocolLiesOnTheFirstSheets)
{
    AddImages(1);
    TPrintedProtocol protocol;
    // 130 lines of 12 point text need more than two A4 pages. The bar and the backslash in each
    // line are ordinary text that must not upset the layout.
    protocol.Data = {QString("Строка |протокола\\\r\n").repeated(130), "Courier New", 12, {20, 20}, 1};
    Open(protocol);
    QAction &shown = Form->Action(paProtocol);
    shown.trigger();
    ASSERT_EQ(Sheets().Count(), 3);
    EXPECT_TRUE(Sheets().ProtocolView(2));
    // A sheet filled by the text alone has no image page, so Page gives null for it.
    EXPECT_FALSE(Sheets().Page(1));
    ASSERT_TRUE(Sheets().Page(2)) << "shares the sheet with the end of the text";
    EXPECT_GE(Sheets().Page(2)->y(), Sheets().ProtocolView(2)->geometry().bottom());
    Sheets().SetTabIndex(2);
    Form->Action(paDeletePage).trigger();
    // The sheet holds the end of the text, so deleting the page does not remove it.
    EXPECT_EQ(Sheets().Count(), 3);

    Sheets().SetProtocolSeparately(true);
    // The images may no longer share a sheet with the text and move to a fourth one.
    ASSERT_EQ(Sheets().Count(), 4);
    EXPECT_FALSE(Sheets().Page(2));
    EXPECT_TRUE(Sheets().Page(3));
    PrintSheets(Sheets(), {1, 2});
    const QString text = RunProgram("pdftotext", {"-layout", Folder.filePath("sheets.pdf"), "-"});
    // pdftotext ends each page with a form feed, so two of them mean two printed pages.
    EXPECT_EQ(text.count('\f'), 2);
    shown.trigger();
    EXPECT_EQ(Sheets().Count(), 1);
    EXPECT_EQ(Numbers(0).front(), 1);
}

TEST_F(PrintWindow, TheProtocolStaysOutWhileNamesAreHidden)
{
    // The flag is global. The guard resets it even when an assertion leaves the test early, or
    // later tests would run with hidden names.
    const auto restore = qScopeGuard([] { PatientAnonymization = false; });
    const auto hideNames = [](bool value) {
        // The flag is set before the windows are told, so a window that reads it on the message
        // finds the new value.
        PatientAnonymization = value;
        BroadcastToForms(WM_MODULE_NOTIFY, mePatientNames, value);
    };
    const auto isPrinted = [&] {
        PrintSheets(Sheets(), {0});
        return RunProgram("pdftotext", {Folder.filePath("sheets.pdf"), "-"}).contains("Иванов");
    };
    AddImages(1);
    TPrintedProtocol protocol;
    protocol.Data.Protocol = "Пациент Иванов";
    hideNames(true);
    Open(protocol);
    QAction &shown = Form->Action(paProtocol);
    EXPECT_FALSE(shown.isEnabled());
    hideNames(false);
    shown.trigger();
    EXPECT_TRUE(isPrinted());
    hideNames(true);
    // Hiding the names takes the protocol away from a window that shows it, and showing them again
    // brings it back without a click.
    EXPECT_FALSE(shown.isEnabled() || shown.isChecked());
    EXPECT_FALSE(isPrinted());
    hideNames(false);
    EXPECT_TRUE(shown.isChecked() && isPrinted());

    // Here the user has switched the protocol off. Hiding and showing names must return to this
    // window's own state and not take over the setting that another window has stored.
    shown.trigger();
    PrintSettings(false).ProtocolVisible = true; // the choice in another window
    hideNames(true);
    hideNames(false);
    EXPECT_FALSE(shown.isChecked() || isPrinted());
    // After the window has been hidden and shown again, the stored setting counts, so the protocol
    // comes back with the names.
    Form->hide();
    hideNames(true);
    Form->show();
    hideNames(false);
    EXPECT_TRUE(isPrinted());
}

TEST_F(PrintWindow, OtherSheetsLeaveTheAreaThatTheUserHasMade)
{
    AddImages(20);
    TPrintedProtocol protocol;
    protocol.Data.Protocol = "Протокол";
    Open(protocol);
    // The untouched area is kept for comparison; each new sheet starts with it, whatever was done
    // to the one before.
    const QRect whole = Sheets().Page(0)->geometry(), first(30, 40, 200, 300), second(50, 60, 220, 250);
    Sheets().MovePage(first);
    Form->Action(paAddPage).trigger();
    EXPECT_EQ(Sheets().Page(1)->geometry(), whole);
    // MovePage works on the current sheet, which is now the one just added.
    Sheets().MovePage(second);
    Form->Action(paAddPage).trigger();
    Form->Action(paDeletePage).trigger();
    EXPECT_EQ(Sheets().Page(0)->geometry(), first);
    EXPECT_EQ(Sheets().Page(1)->geometry(), second);

    Form->Action(paProtocol).trigger();
    // The protocol takes the top of the first sheet, so the area made there gives way to one below
    // the text. The second sheet carries no text and keeps its own.
    EXPECT_GT(Sheets().Page(0)->y(), Sheets().ProtocolView(0)->geometry().bottom());
    EXPECT_EQ(Sheets().Page(1)->geometry(), second);
    Form->Action(paProtocol).trigger();
    // Switching the protocol off gives back the whole area, not the one that the user had made
    // before.
    EXPECT_EQ(Sheets().Page(0)->geometry(), whole);
    EXPECT_EQ(Sheets().Page(1)->geometry(), second);

    Sheets().SetProtocolSeparately(true);
    Sheets().SetTabIndex(0);
    Sheets().MovePage(first);
    for (int i = 0; i < 2; ++i) {
        Form->Action(paProtocol).trigger();
        // Pages()[0] is the first sheet with images wherever it stands. With the protocol on, tab
        // 0 belongs to the text, so Page(0) would not do.
        EXPECT_EQ(Sheets().Pages()[0]->geometry(), first) << "on a sheet of its own";
    }
}

TEST_F(PrintWindow, SheetsBecomePictures)
{
    AddImages(8);
    Open();
    Form->Action(paAddPage).trigger();
    SaveSheets(Sheets(), Folder.filePath("scan.jpg"));
    const QImage first(Folder.filePath("scan01.jpg")), second(Folder.filePath("scan02.jpg"));
    EXPECT_EQ(first.size(), second.size());
    const double dotsPerMM = PaperPrinter().resolution() / 25.4;
    // A4 is 210 by 297 mm; the picture is 20 mm smaller each way. At 300 dpi its width is about
    // 2244 pixels, with 1 mm of tolerance.
    EXPECT_NEAR(first.width(), 190 * dotsPerMM, dotsPerMM);
    EXPECT_NEAR(first.height(), 277 * dotsPerMM, dotsPerMM);
    EXPECT_THROW(SaveSheets(Sheets(), Folder.filePath("scan.png")), std::runtime_error);

    // A known content in the first target shows whether a cancelled export has touched it.
    QFile old(Folder.filePath("scan01.jpg"));
    ASSERT_TRUE(old.open(QIODevice::WriteOnly) && old.write("old") == 3);
    old.close();
    const auto count = [this] { return QDir(Folder.path()).entryList(QDir::Files).size(); };
    const auto files = count();
    const TStuckDisk disk;
    // The stop is arranged only after the question about existing files has been answered, because
    // it comes later, when writing hangs.
    WhenAsked([](QWidget &question) {
        Click(question, "YesToAll");
        WhenAtDiskStop();
    });
    EXPECT_THROW(SaveSheets(Sheets(), Folder.filePath("scan.jpg")), ECancelled);
    EXPECT_EQ(FileBytes(old.fileName()), "old");
    // The same number of files means that no temporary or half-written picture stays behind.
    EXPECT_EQ(count(), files);
}

// Even one sheet takes seconds.
TEST_F(PrintWindow, PrintingCanBeStopped)
{
    // A varied pattern at 600 dpi makes the job long enough for the stop to arrive in time. No
    // output file may exist afterwards.
    AddImages(1, {.Width = 512, .Height = 512, .Value = [](int x, int y) { return x * y % 389; }});
    Open();
    PaperPrinter().setResolution(600);
    Panel(0).SetColRowCount(1, 1);
    WhenAsked(ClickStop);
    EXPECT_THROW(PrintSheets(Sheets(), {0}), ECancelled);
    EXPECT_FALSE(QFile::exists(Folder.filePath("sheets.pdf")));
}

TEST_F(PrintWindow, PagesThatNobodyTakesAreNotPrinted)
{
    AddImages(1);
    Open();
    PrintSheets(Sheets(), {0});
    // The size of a complete print sets the limit below, and its bytes show later that the failed
    // print has not replaced it.
    const QByteArray printed = FileBytes(Folder.filePath("sheets.pdf"));
    ASSERT_TRUE(printed.startsWith("%PDF"));

    {
        // Writing breaks off about half way. The block lifts the limit again before gap.pdf is
        // written.
        const TFullDisk full(static_cast<rlim_t>(printed.size() / 2));
        EXPECT_THROW(PrintSheets(Sheets(), {0}), EFileError);
    }
    EXPECT_EQ(FileBytes(Folder.filePath("sheets.pdf")), printed);

    QFile gap(Folder.filePath("gap.pdf"));
    ASSERT_TRUE(gap.open(QIODevice::WriteOnly));
    // One byte less in the middle shifts all that follows, so the byte offsets in the PDF's
    // cross-reference table no longer fit. The file still begins like a PDF, so looking at its
    // start would not reveal the damage.
    gap.write(QByteArray(printed).remove(printed.size() / 2, 1));
    gap.close();
    EXPECT_THROW(DeliverPages(PaperPrinter(), gap.fileName()), EFileError);
}

// A print system that writes down what it is given, and refuses as the real one does.
TEST_F(PrintWindow, ThePrintSystemHasTheLastWord)
{
    AddImages(1);
    Open();
    const QByteArray path = qgetenv("PATH");
    const auto back = qScopeGuard([&] { qputenv("PATH", path); });
    // The test's folder comes first, so its own lp is found before an installed one. The guard
    // puts the old PATH back.
    qputenv("PATH", QFile::encodeName(Folder.path()) + ':' + path);
    // Writes the shell script that plays lp. The file closes when the lambda returns, before
    // anybody runs it; a program still open for writing cannot be started.
    const auto answer = [this](const QByteArray &command) {
        QFile program(Folder.filePath("lp"));
        ASSERT_TRUE(program.open(QIODevice::WriteOnly));
        program.write("#!/bin/sh\n" + command + '\n');
        program.setPermissions(QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    };
    PrintSheets(Sheets(), {0});
    QPrinter printer; // without a file it has nowhere to put the pages
    printer.setOutputFormat(QPrinter::PdfFormat);
    EXPECT_THROW(DeliverPages(printer, Folder.filePath("sheets.pdf")), std::runtime_error);

    const QByteArray job = QFile::encodeName(Folder.filePath("job"));
    // The script notes its arguments in one file. The empty loop leaves the last argument, the
    // path of the pages, in $last, and the content of that file is copied for the comparison.
    answer("echo \"$@\" > " + job + "; for last; do :; done; cat \"$last\" > " + job + ".pdf");
    SendToPrinter("Лазерный 1", printer, Folder.filePath("sheets.pdf"));
    EXPECT_EQ(FileBytes(Folder.filePath("job.pdf")), FileBytes(Folder.filePath("sheets.pdf")));
    EXPECT_TRUE(FileBytes(Folder.filePath("job")).startsWith("-d Лазерный 1 -n 1 "));

    // The reason is printed on standard output and the exit code is 1. The exception must carry
    // that text, so that the user learns why the job was refused.
    answer("echo 'lp: Destination is not accepting jobs.'; exit 1");
    try {
        SendToPrinter("Лазерный 1", printer, Folder.filePath("sheets.pdf"));
        FAIL();
    } catch (const std::runtime_error &error) {
        EXPECT_TRUE(QString(error.what()).contains("not accepting")) << error.what();
    }
}

TEST_F(PrintWindow, TheSheetTakesThePaperThatIsChosen)
{
    AddImages(1);
    Open();
    WhenAsked([](QWidget &dialog) {
        const QList<QComboBox *> boxes = dialog.findChildren<QComboBox *>();
        ASSERT_EQ(boxes.size(), 3);
        // The second box holds the paper size and the third the orientation. A5 is 148 by 210 mm,
        // so landscape makes it 210 wide.
        boxes[1]->setCurrentText("A5");
        boxes[2]->setCurrentText("альбомная");
        static_cast<QDialog &>(dialog).accept();
    });
    Choose("WINDOWS принтеры");
    EXPECT_NEAR(Sheets().Target().PageSizeMM().width(), 210, 1);
    EXPECT_NEAR(Sheets().Target().PageSizeMM().height(), 148, 1);
    EXPECT_GT(Sheets().SheetSize().width(), Sheets().SheetSize().height());
}

TEST_F(PrintWindow, GoesWithANumberHalfTyped)
{
    AddImages(1);
    Open();
    Form->activateWindow();
    auto *const columns = Form->findChild<QSpinBox *>();
    columns->setFocus();
    columns->selectAll();
    // The number is typed but not confirmed. Destroying the window takes the focus from the box,
    // which can make it report the end of editing while the window is being taken apart; the test
    // is to get through this without a crash.
    TypeText(*columns, "3");
    Form.reset();
}

// Who places a window that grows afterwards puts its title bar above the screen.
TEST_F(PrintWindow, IsPlacedInTheSizeThatItHas)
{
    // Open would set a size of its own, so the window is built directly and measured before and
    // after it is first shown.
    Form = std::make_unique<TfrmPrintIsobr>(nullptr, DataModule, Images, TPrintedProtocol(),
                                            Folder.filePath("viewer.ini"), false);
    const QSize placed = Form->size();
    Form->show();
    ASSERT_TRUE(QTest::qWaitForWindowExposed(Form.get()));
    EXPECT_EQ(Form->size(), placed);
}
