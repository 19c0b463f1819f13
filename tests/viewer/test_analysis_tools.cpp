/*
 * Tests cutting fragments, merging images, the window for microcalcifications, the curves of a
 * film and the gamma test. Images are made with known pixel values, so a pixel or a time in the
 * result tells where it came from. The geometry of fragments is checked as plain functions, the
 * dialogs for fragments and gamma are used directly, and the other tools are started from the
 * viewer's frame. Modal dialogs are answered by handlers that must be armed before the click or
 * action that opens them.
 */
#include "viewer/viewer_window.h"

#include "foundation/controls/numeric_edits.h"
#include "measure/measuring_tools/measuring_tool_list.h"
#include "measure/regions/ismer_lists.h"
#include "platform/files/data_stream.h"
#include "support/dialog_answers.h"
#include "support/input.h"
#include "viewer/frame/actions/ismer_dialog_action.h"
#include "viewer/made_images.h"
#include "viewer/tools/calc_calcinat.h"
#include "viewer/tools/fragment_dlg.h"
#include "viewer/tools/fragment_frame.h"
#include "viewer/tools/gamma_test.h"
#include "viewer/tools/image_merging_dlg.h"
#include "viewer/tools/vimg_view.h"

#include <QComboBox>
#include <QLayout>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QTemporaryDir>
#include <QToolButton>

namespace {

// The value of a pixel gives its position: x = 333, y = 7 has 333 + 700 = 1033. The static study
// makes all ramps images of the same study.
IIsobr MakeRamp(int width, int height)
{
    static const IProtocolItem study = MakeStudy();
    return TMadeImage{.Width = width, .Height = height, .Value = [](int x, int y) { return x + 100 * y; }}(
        study);
}

// Returns right after the click, because the click may close the window and destroy the buttons
// still in the list. FAIL() needs a function that returns void, and returning the void result of
// click() is allowed in one.
void PressButton(QWidget &window, const QString &caption)
{
    for (QPushButton *button : window.findChildren<QPushButton *>())
        if (button->text() == caption)
            return button->click();
    FAIL() << "no button " << caption.toStdString();
}

void SetField(QWidget &window, const char *name, int value)
{
    // Sets every field of that name. The cast to a reference throws if a field is of another type,
    // and a name that is not found changes nothing.
    for (QAbstractSpinBox *field : window.findChildren<QAbstractSpinBox *>(name))
        dynamic_cast<TEditInteger &>(*field).SetValue(value);
}

using AnalysisTools = ViewerWindow;

} // namespace

TEST(Fragment, KeepsItsSizeInPicturesOfOtherSizes)
{
    // The fragment of 300 x 300 keeps its size and is moved back inside: left by 900 - 512 = 388
    // to 212, and up by 900 - 700 = 200 to 400. One that is wider than the picture, or empty,
    // gives no result.
    EXPECT_EQ(FitFragment({600, 600, 900, 900}, 512, 700), (TRect{212, 400, 512, 700}));
    EXPECT_FALSE(FitFragment({0, 0, 600, 10}, 512, 512));
    EXPECT_FALSE(FitFragment({}, 512, 512));
}

TEST(Fragment, FrameIsDraggedWithinThePicture)
{
    const TRect frame{100, 100, 200, 200};
    // The point is 2 pixels left of the frame and 3 below it, so edges can be grabbed from
    // slightly outside, and a corner is two zones at once.
    EXPECT_EQ(FragmentZoneAt(frame, {98, 203}), fzLeft | fzBottom);
    EXPECT_EQ(FragmentZoneAt(frame, {150, 150}), fzWhole);
    EXPECT_EQ(FragmentZoneAt(frame, {250, 150}), fzNone);
    // Dragged as a whole, the frame stops at the border: its right side at 300 puts the left one
    // at 200. Dragged by the left side only, it ignores the vertical movement and stops one pixel
    // short of the right side, at 199.
    EXPECT_EQ(DragFragment(frame, fzWhole, {1000, -30}, 300, 300), (TRect{200, 70, 300, 170}));
    EXPECT_EQ(DragFragment(frame, fzLeft, {500, 500}, 300, 300), (TRect{199, 100, 200, 200}));
}

TEST(Fragment, CutsEveryImageThatIsLargeEnough)
{
    const std::vector<IIsobr> images = {MakeRamp(1500, 60), MakeRamp(1200, 60), MakeRamp(300, 60)};
    TFragmentDlg dialog(nullptr, images, images[0]);
    // The order counts, because a width has to fit beside the left edge. From 0 there is room for
    // 1001, and moving to 333 still ends at 1334, within 1500. The width of 5000 is refused and
    // 1001 stays.
    SetField(dialog, "edtLeft", 0);
    SetField(dialog, "edtWidth", 1001);
    SetField(dialog, "edtLeft", 333);
    SetField(dialog, "edtWidth", 5000); // does not fit
    SetField(dialog, "edtTop", 7);
    SetField(dialog, "edtHeight", 20);
    dialog.findChild<QToolButton *>("sbtApplyAll")->click();
    const auto sizeAndCorner = [&](int i) {
        const TImgRef pixels(*images[i]);
        return std::array{images[i]->Width(), images[i]->Height(), images[i]->GetPixels(0, 0)};
    };
    EXPECT_EQ(sizeAndCorner(0), (std::array{1001, 20, 333 + 700}));
    // At 333 the fragment would end beyond 1200, so it starts at 1200 - 1001 = 199. The third
    // image is narrower than 1001 and stays whole.
    EXPECT_EQ(sizeAndCorner(1), (std::array{1001, 20, 199 + 700})) << "moved inside";
    EXPECT_EQ(sizeAndCorner(2), (std::array{300, 60, 0})) << "too small to be cut";
}

TEST(Fragment, AReportWithoutAPictureIsNotCut)
{
    // An image without pixels, for which every button of the dialog has to do nothing.
    const auto report = std::make_shared<TIsobr>();
    TFragmentDlg dialog(nullptr, {report}, report);
    for (const char *name : {"sbtApply", "sbtApplyAll", "sbtIsch", "sbtLeft", "sbtRight"})
        dialog.findChild<QToolButton *>(name)->click();
    EXPECT_FALSE(report->Modified());
}

TEST_F(AnalysisTools, MergesTwoImagesIntoANewSeries)
{
    Open(4, raNoLoad);
    // The second image takes the study of the first one, so that both belong to the same study.
    for (const int number : {1, 2})
        Frame().Images().AddNewIsobr(
            TMadeImage{.Modality = "CR", .NumberIsobr = number}(
                Frame().Images().ProtocolCurr() ? Frame().Images().ProtocolCurr() : MakeStudy()),
            false, 0);
    Frame().ImageListChanged();
    WhenAsked([](QWidget &message) { PressButton(message, "OK"); });
    Frame().Actions()[actImagesMerge].trigger(); // nothing is selected
    EXPECT_EQ(Frame().Images().Count(), 2);

    Frame().ImagesPanel().SelectAllImages(true);
    const int lastSeries = Frame().Images().LastNumberSerii();
    // Dragging up by 10 pixels makes the images overlap by as many rows, hence a height of 64 + 64
    // - 10 = 118.
    WhenAsked([](QWidget &dialog) {
        auto &view = dynamic_cast<ThxImageView &>(*dialog.layout()->itemAt(0)->widget());
        SendMouse(view, QEvent::MouseButtonPress, {50, 50});
        // While a button is held, a move names no button of its own but carries the pressed one in
        // its state, so the event is built by hand.
        QMouseEvent move(QEvent::MouseMove, QPointF(50, 40), view.mapToGlobal(QPointF(50, 40)), Qt::NoButton,
                         Qt::LeftButton, {});
        QApplication::sendEvent(&view, &move);
        SendMouse(view, QEvent::MouseButtonRelease, {50, 40});
        dynamic_cast<QDialog &>(dialog).accept();
    });
    Frame().Actions()[actImagesMerge].trigger();
    ASSERT_EQ(Frame().Images().Count(), 3);
    const IIsobr merged = Frame().Images().Items(2);
    EXPECT_EQ(merged->Height(), 2 * 64 - 10);
    EXPECT_EQ(merged->DataID().NumberSerii, lastSeries + 1);
    const TImgRef pixels(*merged);
    // Row 100 is beyond the 64 rows of the upper image, so this pixel comes from the lower one.
    EXPECT_EQ(merged->GetPixels(5, 100), 40);
}

TEST_F(AnalysisTools, WindowOfMicrocalcificationsFollowsItsAction)
{
    Open(2);
    WaitForImages();
    QAction &action = Frame().Actions()[actSelectAreaHighDensity];
    action.setChecked(true);
    QWidget *window = nullptr;
    // findChildren() matches by meta object, whereas dynamic_cast finds the window by its C++ type
    // even if it has no meta object of its own.
    for (QWidget *child : Frame().findChildren<QWidget *>())
        if (dynamic_cast<TfrmCalcCalcinatSetup *>(child))
            window = child;
    ASSERT_TRUE(window);
    PressButton(*window, "Границы");
    EXPECT_EQ(View().IsobrView()->MeasuringToolList().Count(), 1);
    PressButton(*window, "Удалить");
    EXPECT_EQ(View().IsobrView()->MeasuringToolList().Count(), 0);
    PressButton(*window, "Закрыть");
    QCoreApplication::processEvents();
    // processEvents() does not carry out deleteLater() here, so the deferred deletions are sent
    // explicitly. The action is expected to be unchecked once the window is gone; the pointer must
    // not be used after this.
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    EXPECT_FALSE(action.isChecked());
}

TEST_F(AnalysisTools, CurvesOfAFilmOpenFromTheMeasurements)
{
    Open(2, raNoLoad);
    const IProtocolItem study = MakeStudy();
    TIsobrItemList frames;
    // The curve rises to 200 in the third frame and is at half of that in the second and fourth.
    // With one second for a frame these end at 00:00:03, 00:00:02 and 00:00:04, the times expected
    // below.
    for (const int value : {0, 100, 200, 100, 0})
        frames.Add(TMadeImage{.Modality = "NM", .Value = [value](int, int) { return value; }}(study));
    const auto film = std::make_shared<TIsobr>();
    film->SetProtocol(study);
    film->CreateImageKinoFromImageList(frames);
    film->SetKinoFrameRate(1);
    const auto region = std::make_shared<TOblastj>();
    for (const TPoint point : {TPoint{5, 5}, TPoint{15, 5}, TPoint{15, 15}, TPoint{5, 15}})
        region->ADD(point);
    film->AddNewOblastj(region);
    const QTemporaryDir folder; // where films of a database go
    TMemoryStream record;
    film->SaveImageToArhiveStream(record);
    // Saving leaves the position at the end of the record, and loading reads from the current
    // position.
    record.SetPosition(0);
    film->LoadKinoFromArhivStream(record, folder.filePath("film"));
    Frame().Images().AddNewIsobr(film, false, 0);
    Frame().ImageListChanged();
    Panel().SetActiveImage(Panel().ImageView(0));
    Frame().Actions()[actIsmerOLD].setChecked(true);

    QString parameters;
    WhenAsked([&](QWidget &window) {
        PressButton(window, "Расчет парам.");
        // Armed inside the first handler, just before the button that opens the memo. The memo has
        // to be accepted or that button's click would not return, and the last button closes the
        // window itself.
        WhenAsked([&](QWidget &memo) {
            parameters = memo.findChild<QPlainTextEdit *>()->toPlainText();
            dynamic_cast<QDialog &>(memo).accept();
        });
        PressButton(window, "Параметры");
        PressButton(window, "Запись в BMP");
        PressButton(window, "Выход");
    });
    Frame().findChild<QToolButton *>("sbtGammaAnalis")->click();
    // The point of each frame stands at its end.
    EXPECT_EQ(parameters.section('\n', 1).simplified().toStdString(), "1 00:00:02 00:00:03 00:00:04");
    EXPECT_EQ(Frame().Images().Count(), 2) << "the chart has joined the study";
}

TEST(GammaTest, ShowsPercentsOfAnEvenField)
{
    const IIsobr image = TMadeImage{.Modality = "NM"}(MakeStudy());
    TfrmGammaTest dialog(nullptr, *image);
    // An even field deviates by nothing. The expected text is made with the locale, since the
    // decimal separator depends on it.
    EXPECT_EQ(dialog.findChild<QLineEdit *>("edtInt95")->text(), QLocale().toString(0.0, 'f', 2));
}
