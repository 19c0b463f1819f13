/*
 * Follows images from print sheets to DICOM films: film sizes and format lists, the printer table
 * with its film dialog, print jobs, and the window that collects images from a viewer panel. The
 * job tests start a server on this machine, hand it sheets through StartDICOMPrint and let
 * background threads do the sending, so they wait for the threads before the test ends. Answers to
 * dialogs are registered before the step that opens the dialog. The collecting test follows one
 * row of images across several sheets as images are added, inserted and deleted.
 */
#include "viewer/print_window.h"

#include "foundation/message_dialog.h"
#include "network/print_scp.h"
#include "network/store_scp.h"
#include "platform/thread_base.h"
#include "support/dialog_answers.h"
#include "viewer/print/film/dicom_print_data.h"
#include "viewer/print/film/dicom_print_dialog.h"
#include "viewer/print/film/dicom_printers.h"
#include "viewer/print/film/film_printing.h"

#include <QComboBox>
#include <QLabel>
#include <QPainter>

namespace {

const TFilmFormat Film = {"14INX17IN", "BLUE FILM", dpoPortrait};

// The smooth edges of letters may have colours.
int Gray(QRgb color)
{
    // The weights add up to 1, so greys keep their value. Pure green, 0.59 * 255 = 150.45, becomes
    // 150.
    return static_cast<int>(std::lround(0.3 * qRed(color) + 0.59 * qGreen(color) + 0.11 * qBlue(color)));
}

} // namespace

TEST(FilmFormat, SizesFollowMediumAndOrientation)
{
    // Orientation swaps the sides: the landscape film is 417 mm wide and 348 mm high. The blue
    // film has about 20 pixels per mm (8546 / 417), paper about 12 (2376 / 191). The last two rows
    // must give equal sizes for different format and medium names.
    const struct {
        TFilmFormat Film;
        QSize MM, Pixels;
    } cases[] = {
        {{"14INX17IN", "MAMMO BLUE FILM", dpoLandSCape}, {417, 348}, {8546, 7118}},
        {{"8INX10IN", "PAPER", dpoPortrait}, {191, 245}, {2376, 3070}},
        {{"A4", "PAPYRUS", dpoPortrait}, {191, 245}, {2376, 3070}},
    };
    for (const auto &c : cases) {
        EXPECT_EQ(GetFilmSize(c.Film).MM, c.MM);
        EXPECT_EQ(GetFilmSize(c.Film).Pixels, c.Pixels);
    }
    const QStringList lines = {"14INX17IN BLUE FILM", "8INX10IN PAPER"};
    EXPECT_EQ(JoinPageFormats(lines), "\"14INX17IN BLUE FILM\";\"8INX10IN PAPER\"");
    EXPECT_EQ(SplitPageFormats(JoinPageFormats(lines)), lines);
}

// The films that a printer has are chosen for it, and offered when somebody prints there.
TEST(FilmPrinters, OfferTheirOwnFilms)
{
    // The return leaves the lambda at the first button with this caption, so FAIL is reached only
    // if there is none. It ends the lambda, not the test.
    const auto press = [](QWidget &dialog, const QString &caption) {
        for (QPushButton *button : dialog.findChildren<QPushButton *>())
            if (button->text() == caption)
                return button->click();
        FAIL() << caption.toStdString();
    };
    const TdtmAnalisIMG dataModule;
    TReferenceTables &tables = dataModule.ReferenceTables();
    TfrmDICOMPrinters grid(nullptr, tables);
    grid.DataSet()->Append();
    grid.DataSet()->FieldByName("DESCRIPTION").SetValue("Плёнка");
    grid.DataSet()->Post();
    const int printer = grid.DataSet()->FieldByName("ID").AsInteger();
    WhenAsked([&](QWidget &dialog) {
        const auto boxes = dialog.findChildren<QComboBox *>();
        // Only the medium changes; the size stays as the dialog offers it. Medium 4 is added twice
        // but must appear once in the stored list, so three presses give two lines.
        for (const int medium : {0, 4, 4}) {
            boxes[1]->setCurrentIndex(medium);
            press(dialog, "Добавить пленку");
        }
        press(dialog, "OK");
    });
    grid.OnEditButtonClick(5);
    EXPECT_EQ(SplitPageFormats(tables.GetDICOMPrinterData(printer)->PageFormats),
              (QStringList{"8INX10IN BLUE FILM", "8INX10IN PAPER"}));

    // The preset film is not in the printer's list. The dialog must fall back to the first film
    // the printer has, yet keep the landscape orientation that came in.
    int chosen = printer;
    TFilmFormat film = {"24CMX30CM", "PAPER", dpoLandSCape}; // which this printer does not have
    WhenAsked([&](QWidget &dialog) { press(dialog, "OK"); });
    ASSERT_TRUE(ExecuteDICOMPrintDialog(nullptr, tables, chosen, film));
    EXPECT_EQ(FormatLine(film.PageFormat, film.MediumType), "8INX10IN BLUE FILM");
    EXPECT_EQ(film.Orientation, dpoLandSCape);
}

// The user goes on with the images while the job runs: the film shows them as they were.
TEST_F(PrintWindow, FilmsShowTheSheetsAsTheyWere)
{
    const TPrintScp printer;
    // Values change along both axes, so a mirrored image cannot pass for the original later on.
    AddImages(8, {.Value = [](int x, int y) { return 10 * x - 5 * y; }});
    Open();
    Sheets().SetTarget({true, Film, {}});
    Form->Action(paAddPage).trigger();
    Form->Action(paAddPage).trigger(); // with nothing left to show
    QList<QImage> sheets;
    // The expected pictures are drawn before the job starts, from the same captured items at full
    // film size. A new QImage is uninitialised, hence the black fill for places that no item
    // paints.
    for (const int tab : {0, 1}) {
        sheets += QImage(GetFilmSize(Film).Pixels, QImage::Format_RGB32);
        sheets.last().fill(Qt::black);
        QPainter canvas(&sheets.last());
        for (const TPrintDataItem &item : Sheets().Capture(tab, pdDicom))
            item.Draw(canvas);
    }

    // From here on the job must live on what it has captured: the images are mirrored, the window
    // is destroyed and the list emptied while it may still be running. The films are read only
    // after FinishAll.
    StartDICOMPrint(Sheets(), {"VIEWER", "PRINTER", "Плёнка", "127.0.0.1", printer.Port(), {}});
    for (const IIsobr &image : Images.Images())
        image->MirrorX(mrX);
    Form.reset();
    Images.Clear();
    TThreadBase::FinishAll();

    const QStringList films = printer.Films();
    ASSERT_EQ(films.size(), 2);
    int found = 0;
    for (const QString &name : films) {
        TIsobr film;
        film.LoadFromFile(name);
        ASSERT_EQ(QSize(film.Width(), film.Height()), GetFilmSize(Film).Pixels);
        // Compares every seventh pixel both ways, about one in 49, which keeps these large films
        // quick to check. A difference of one grey level is left for rounding.
        const auto isLike = [&film](const QImage &sheet) {
            for (int y = 0; y < sheet.height(); y += 7)
                for (int x = 0; x < sheet.width(); x += 7)
                    if (std::abs(film.GetPixels(x, y) - Gray(sheet.pixel(x, y))) > 1)
                        return false;
            return true;
        };
        // Films may arrive in either order. The first sheet counts 1 and the second 2, so two
        // films reach 3 only with one of each; the same sheet twice would give 2 or 4.
        found += isLike(sheets[0]) ? 1 : isLike(sheets[1]) ? 2 : 0;
    }
    EXPECT_EQ(found, 3) << "each sheet once";
}

TEST_F(PrintWindow, ARefusedJobMayBeTriedAgain)
{
    const TStoreScp printer({"--refuse"});
    AddImages(1);
    Open();
    Sheets().SetTarget({true, {"8INX10IN", "BLUE FILM", dpoPortrait}, {}});
    QStringList texts;
    // A std::function, because the handler has to name itself to be registered again. It does so
    // before closing the dialog, so the next message finds it waiting. The first message gets Yes
    // and causes the retry, the second gets No, and the third is the final error.
    const std::function<void(QWidget &)> answer = [&](QWidget &dialog) {
        texts += static_cast<TMessageForm &>(dialog).Message->text();
        if (texts.size() < 3)
            WhenTold(answer);
        static_cast<TMessageForm &>(dialog).done(texts.size() == 1 ? mrYes : mrNo);
    };
    WhenTold(answer);
    StartDICOMPrint(Sheets(), {"VIEWER", "PRINTER", "Плёнка", "127.0.0.1", printer.Port(), {}});
    ASSERT_TRUE(QTest::qWaitFor([&] { return texts.size() == 3; }, 60000));
    EXPECT_TRUE(texts[0].startsWith("Abort ") && texts[0].endsWith("Retry?")) << texts[0].toStdString();
    EXPECT_EQ(texts[1], texts[0]);
    EXPECT_TRUE(texts[2].startsWith("Ошибка печати на Dicom принтере \"Плёнка\".\nAbort "))
        << texts[2].toStdString();
    TThreadBase::FinishAll();
}

TEST_F(PrintWindow, CollectedFilmsHaveAnUnbrokenRowOfImages)
{
    AddImages(9);
    Open();
    TPanelImage &source = Panel(0);
    source.SetColRowCount(3, 3);
    source.ScrollImages(0);
    TDICOMPrintData films(DataModule, {});
    TfrmPrintIsobr &form = films.Form();
    TPrintSheets &sheets = form.Sheets();
    form.show();
    sheets.Page(0)->ImagePanels().front()->SetColRowCount(2, 2);
    // Reads four cells from each sheet, 0 for a free one, and so holds only while the sheets are 2
    // by 2.
    const auto numbers = [&] {
        std::vector<int> all;
        for (int tab = 0; tab < sheets.Count(); ++tab)
            for (int i = 0; i < 4; ++i) {
                const IIsobr image = sheets.Page(tab)->ImagePanels().front()->ImageView(i)->IsobrView();
                all.push_back(image && !image->Empty() ? image->DataID().NumberIsobr : 0);
            }
        return all;
    };
    const auto activate = [&](int cell) {
        sheets.Page(0)->ImagePanels().front()->ImageView(cell)->SetActive(true);
    };
    // Cell i of the source shows image i + 1, so add({3, 4}) brings images 4 and 5. The old
    // selection is cleared first, or earlier images would come along again.
    const auto add = [&](std::initializer_list<int> cells) {
        source.SelectAllImages(false);
        for (const int cell : cells) {
            source.ImageView(cell)->SetActive(true);
            source.ImageView(cell)->SetSelected(true);
        }
        films.AddImagesToDICOMPrint(source, nullptr);
    };
    for (QAction *action : form.findChildren<QAction *>())
        if (action->text() == "Автодобавление страниц")
            action->setChecked(true);

    add({0, 1, 2});
    EXPECT_EQ(numbers(), (std::vector{1, 2, 3, 0}));
    // Only three images were taken, but a copy still belongs to a series of nine, and the source
    // series has not grown by the copies.
    const IIsobr copy = sheets.Page(0)->ActiveImage()->IsobrView();
    EXPECT_EQ(copy->Series()->IsobrCount(), 9);
    EXPECT_EQ(Images.Items(0)->Series()->IsobrCount(), 9);
    activate(3);
    add({3, 4}); // over the last image before the free cell
    // Image 4 replaces image 3 and image 5 takes the free cell. The sheet is now full, so an empty
    // one follows.
    EXPECT_EQ(numbers(), (std::vector{1, 2, 4, 5, 0, 0, 0, 0}));
    EXPECT_EQ(sheets.TabIndex(), 1) << "where the next image has its place";
    for (QAction *action : form.findChildren<QAction *>())
        if (action->text() == "вставка")
            action->setChecked(true);
    add({4, 5, 6, 7, 8});
    add({0, 1});
    EXPECT_EQ(numbers(), (std::vector{1, 2, 4, 5, 5, 6, 7, 8, 9, 1, 2, 0})) << "the next series comes behind";
    sheets.SetTabIndex(0);
    activate(0);
    add({5});
    add({6});
    // Images 6 and 7 go in one after the other at the start and push the rest on across the sheet
    // borders: 11 + 2 = 13 images need a fourth sheet.
    EXPECT_EQ(numbers(), (std::vector{6, 7, 1, 2, 4, 5, 5, 6, 7, 8, 9, 1, 2, 0, 0, 0}));
    EXPECT_EQ(sheets.TabIndex(), 0);
    activate(1);
    form.Action(paDeleteImage).trigger();
    // Deleting image 7 closes the gap through all sheets. Twelve images fill three, and the fourth
    // disappears.
    EXPECT_EQ(numbers(), (std::vector{6, 1, 2, 4, 5, 5, 6, 7, 8, 9, 1, 2}));
    sheets.Page(0)->ImagePanels().front()->SetColRowCount(1, 1);
    form.Action(paDeleteImage).trigger();
    // Five fits eleven remaining images in sheets of 1, 4, 4, 1 and 1 cells.
    EXPECT_EQ(sheets.Count(), 5);
    EXPECT_EQ(sheets.TabIndex(), 0);
}
