/*
 * Tests the cine window on a generated film whose pixel values give away the frame number, so that
 * a picture, a slider position and a measured sum can all be checked by arithmetic. The fixture
 * opens a study, imports the film and opens the window on it; its helpers then work the real
 * buttons and fields, found by object name. The timer is also tested alone, without a window. Many
 * tests watch the film object itself, because the window and the viewer share it and whatever one
 * changes the other sees.
 */
#include "viewer/made_images.h"
#include "viewer/viewer_window.h"

#include "foundation/controls/numeric_edits.h"
#include "measure/measuring_tools/measuring_tool_list.h"
#include "measure/regions/ismer_lists.h"
#include "platform/files/byte_stream.h"
#include "support/dialog_answers.h"
#include "support/input.h"
#include "viewer/cine/kino_form.h"
#include "viewer/cine/kino_settings.h"
#include "viewer/frame/series_strip/series_panel.h"
#include "viewer/measuring/kino_sum.h"

#include <QCheckBox>
#include <QComboBox>
#include <QFileDialog>
#include <QLineEdit>
#include <QSlider>
#include <QToolButton>

using std::chrono::milliseconds;

namespace {

// Frame n has the value 10 n, but for a vessel that is 40 darker from the second frame on.
IIsobr MakeFilm(int frames, double rate)
{
    TIsobrItemList images;
    for (int n = 0; n < frames; ++n)
        images.Add(TMadeImage{.Width = 40, .Height = 40, .Value = [n](int x, int y) {
                                  // Frame 7 is 70 with a vessel of 30 in the corner; frame 1 is 10
                                  // with a vessel of -30, so values below zero occur as well.
                                  return 10 * n - (n > 0 && x < 4 && y < 4 ? 40 : 0);
                              }}(nullptr));
    auto film = std::make_shared<TIsobr>();
    film->CreateImageKinoFromImageList(images);
    film->SetKinoFrameRate(rate);
    film->SetDataID({1, 1, EncodeDate(2019, 4, 3) + EncodeTime(14, 7, 5, 0), {}});
    // Width 256 around 128 shows the values 0 to 255 as the same greys, which lets Grey() be
    // compared with the pixel value. The brightest frame, 19, has 190.
    film->SetWindowWidth(256);
    film->SetWindowCenter(128);
    return film;
}

class KinoForm : public ViewerWindow {
protected:
    void SetUp() override
    {
        // A film that began to play on opening would move away from frame 0 before a test could
        // look at it.
        KinoSettings().AutoPlayShow = false;
        Open(5);
        WaitForImages();
        Film = AddFilm(20, 25);
        OpenFilm(Film);
    }

    // The returned pointer is the very object the viewer now holds, so later changes made by
    // either side can be seen through it.
    IIsobr AddFilm(int frames, double rate)
    {
        const IIsobr film = MakeFilm(frames, rate);
        Frame().SetNewImageNumbers(*film);
        EXPECT_TRUE(Frame().ImportIsobr(film));
        Frame().ImageListChanged();
        return film;
    }
    void OpenFilm(const IIsobr &film)
    {
        // The command works on the series shown in the panel, so the film must be put there first.
        Panel().SetVisibleSerii(Frame().Images(), film->SeriesID());
        Frame().Actions()[actKino].trigger();
    }

    // Closing only hides the window, so a closed one may still be found here; IsOpen() therefore
    // asks for visibility too. The result is null once the window has been deleted.
    TfrmKino *FindKino() const
    {
        for (QWidget *child : Frame().findChildren<QWidget *>())
            if (auto *const form = dynamic_cast<TfrmKino *>(child))
                return form;
        return nullptr;
    }
    bool IsOpen() const { return FindKino() && FindKino()->isVisible(); }
    TfrmKino &Kino() const
    {
        if (TfrmKino *const form = FindKino())
            return *form;
        // An exception ends the test with a readable failure instead of a crash on a null pointer
        // in one of the helpers.
        throw std::runtime_error("No cine window");
    }
    // What is in the file that the user names when asked.
    QByteArray Export(const QString &name, const std::function<void()> &command) const
    {
        // The handler has to be in place before the command runs, because the command opens the
        // file dialog and waits in it.
        WhenAsked([&](QWidget &dialog) {
            auto &files = dynamic_cast<QFileDialog &>(dialog);
            files.selectFile(Package.filePath(name));
            files.findChild<QLineEdit *>()->setText(Package.filePath(name));
            // accept() is protected in QFileDialog, so it is called by name through the
            // meta-object.
            QMetaObject::invokeMethod(&files, "accept");
        });
        command();
        QFile file(Package.filePath(name));
        EXPECT_TRUE(file.open(QIODevice::ReadOnly)) << name.toStdString();
        return file.readAll();
    }
    QToolButton &Button(const char *name) const { return *Kino().findChild<QToolButton *>(name); }
    void Press(const char *name) const { Button(name).click(); }
    QSlider &Position() const { return *Kino().findChild<QSlider *>(); }
    QComboBox &Rate() const { return *Kino().findChild<QComboBox *>("cmbFrequency"); }
    QString Time() const { return Kino().findChild<QLineEdit *>("edtTime")->text(); }
    TImageView &KinoView() const { return *Kino().GetActivePanel()->ImageView(0); }
    // The middle of the picture lies outside the vessel, which covers only the first 4 by 4
    // pixels.
    int Grey() const { return qGray(KinoView().grab().toImage().pixel(KinoView().GetViewRect().center())); }
    void EnterRate(const QString &text) const
    {
        // The typed text must replace the old rate rather than be added to it; Return then makes
        // the window take it over.
        Rate().lineEdit()->selectAll();
        TypeText(*Rate().lineEdit(), text);
        PressKey(*Rate().lineEdit(), Qt::Key_Return);
    }
    // Frame number, picture and slider.
    void ExpectFrame(int frame) const
    {
        EXPECT_EQ(Position().value(), frame);
        // The grey has passed through the window mapping and the drawing, so it may be off by one;
        // the pixel in the film must match exactly.
        EXPECT_NEAR(Grey(), 10 * frame, 1);
        EXPECT_EQ(Film->GetPixels(20, 20), 10 * frame);
    }

    IIsobr Film;
};

} // namespace

TEST(KinoTimer, LeavesOutWhatThePaintOverran)
{
    struct {
        // The wait runs to the next multiple of the frame length and is at least 1. After 95 ms
        // with frames of 40 ms, the times 40 and 80 have passed, so the step is 3 frames, due at
        // 120, in 25 ms. At exactly 40 nothing is left to wait, which is raised to 1.
        int Elapsed, Length, Frames, Wait;
    } const cases[] = {{0, 40, 1, 40}, {10, 40, 1, 30}, {40, 40, 1, 1}, {95, 40, 3, 25}, {5000, 1, 5000, 1}};
    for (const auto &c : cases) {
        const TKinoStep step = NextKinoStep(milliseconds(c.Elapsed), c.Length);
        EXPECT_EQ(step.Frames, c.Frames) << c.Elapsed;
        EXPECT_EQ(step.Wait.count(), c.Wait) << c.Elapsed;
    }
}

TEST(KinoTimer, StepsStayWithinTheFilm)
{
    TTimerThread timer;
    timer.SetFrameCount(10);
    EXPECT_FALSE(timer.ChangeNumberFrame(-1));
    timer.SetNumberFrame(7);
    // 7 + 5 would be 12, so the step is cut to the last frame, 9. It still counts as a change; the
    // next step, which cannot move at all, does not.
    EXPECT_TRUE(timer.ChangeNumberFrame(5));
    EXPECT_EQ(timer.GetNumberFrame(), 9);
    EXPECT_FALSE(timer.ChangeNumberFrame(1));
    timer.SetFrameLength(-3);
    // A length of zero or less would leave no time between frames, so 1 ms is the least.
    EXPECT_EQ(timer.GetFrameLength(), 1);
}

TEST(KinoTimer, AFilmThatIsStoppedAtItsEndIsNotStoppedAgain)
{
    const auto timer = std::make_shared<TTimerThread>();
    // Set in the thread of the timer and read in this one.
    std::atomic<bool> atEnd = false;
    int stops = 0;
    timer->OnFramePaint = [](int, int) {};
    timer->OnPlayStopped = [&stops] { ++stops; };
    timer->OnAutoRepeat = [&atEnd] {
        atEnd = true;
        return false;
    };
    timer->SetFrameCount(1);
    // One frame of 1 ms brings the film to its end almost at once, where OnAutoRepeat answers that
    // it shall not start again.
    timer->SetFrameLength(1);
    timer->Start();
    timer->StartPlay();
    ASSERT_TRUE(QTest::qWaitFor([&] { return atEnd.load(); }));
    QThread::msleep(20); // by now it waits for this thread
    timer->StopPlay();
    // Stops up to here are expected. What counts is whether the end of the film, still waiting to
    // be handled by this thread, reports another one when the events are processed.
    stops = 0;
    QCoreApplication::processEvents();
    timer->Terminate();
    // The callbacks refer to local variables, so the thread must have ended before these go out of
    // scope.
    timer->WaitFor();
    EXPECT_EQ(stops, 0);
}

TEST_F(KinoForm, PictureSliderAndTimeAgree)
{
    ExpectFrame(0);
    Press("sbtPredid");
    ExpectFrame(0);
    Press("sbtSled");
    ExpectFrame(1);
    Position().setValue(19);
    ExpectFrame(19);
    Press("sbtSled");
    ExpectFrame(19);
    // Frame 19 at 25 frames a second is 0.76 s, shown as zero seconds; at half a frame a second it
    // is 19 / 0.5 = 38 s.
    EXPECT_EQ(Time(), "00:00:00");
    EnterRate("0,5");
    EXPECT_EQ(Time(), "00:00:38") << "at the rate of this window";

    EnterRate("200");
    Position().setValue(3);
    Press("sbtPusk");
    EXPECT_FALSE(Button("sbtSled").isEnabled());
    ASSERT_TRUE(QTest::qWaitFor([&] { return Position().value() > 5; }));
    Press("sbtPause");
    // The film repeats, so the pause can fall on frame 0, from which there is no step back.
    const int paused = Position().value(), before = std::max(paused - 1, 0); // it may have begun again
    ExpectFrame(paused);
    Press("sbtPredid");
    ExpectFrame(before);

    // The viewer moves the shared film to another frame behind the back of this window, which must
    // set its own frame again when it becomes active.
    Film->MoveImageFrameFromKino(2); // as the viewer's own bar does
    Window->activateWindow();
    ASSERT_TRUE(QTest::qWaitFor([&] { return !Kino().isActiveWindow(); }));
    Kino().activateWindow();
    ASSERT_TRUE(QTest::qWaitFor([&] { return Kino().isActiveWindow(); }));
    ExpectFrame(before);

    // Without repetition the film plays once, stops and returns to its first frame.
    Kino().findChild<QCheckBox *>()->setChecked(false);
    Press("sbtPusk");
    ASSERT_TRUE(QTest::qWaitFor([&] { return Button("sbtPusk").isEnabled(); })) << "it ends by itself";
    ExpectFrame(0);
    EXPECT_FALSE(Button("sbtStop").isEnabled());
}

TEST_F(KinoForm, TakesRatesThatCanBePlayed)
{
    const auto timeOfFrame = [&](int frame) {
        Position().setValue(frame);
        return Time();
    };
    EnterRate("0.1");
    // Six frames at a tenth of a frame a second last 60 s.
    EXPECT_EQ(timeOfFrame(6), "00:01:00");
    for (const char *text : {"0", "-3", "2001", "быстро"}) {
        // A valid rate comes first, so that a refused text has something to undo: at 1 the time of
        // frame 6 would be six seconds, at the film's own 25 it is 0.24 s and shows as zero.
        EnterRate("1");
        EnterRate(text);
        EXPECT_EQ(Rate().currentText(), "исходная") << text;
        EXPECT_EQ(timeOfFrame(6), "00:00:00") << text;
    }
    for (int i = 0; i < 100; ++i)
        Press("sbtFaster");
    EXPECT_EQ(Rate().currentText(), QLocale().toString(200.0, 'f', 1)) << "no faster than 5 ms";
    Press("sbtSlower");
    EXPECT_EQ(Rate().currentText(), QLocale().toString(200.0, 'f', 1));
}

TEST_F(KinoForm, SubtractionShowsWhatMovesAndLeavesNoTrace)
{
    int width = 0, center = 0;
    Film->SetGammaCorrData(5, width, center);
    // Setting the gamma curve is a change of the test's own; clearing the mark lets the later
    // check see only what the window did.
    Film->SetModified(false);
    const TLUTData lut = Film->Lut();
    ASSERT_FALSE(lut.empty());

    Position().setValue(7);
    Press("sbtSubstraction");
    // The first frame is 0 everywhere, so subtracting it leaves the values as they are: 70 in the
    // middle and 70 - 40 = 30 in the vessel. That subtraction is on shows in the missing lookup
    // table.
    EXPECT_EQ(Film->GetPixels(20, 20), 70);
    EXPECT_EQ(Film->GetPixels(0, 0), 30) << "the vessel";
    EXPECT_TRUE(Film->Lut().empty());
    Kino().findChild<TEditInteger *>("edtMaskShiftX")->SetValue(-3);
    // After the shift the corner has no mask pixel to be compared with, and the result there is 0.
    EXPECT_EQ(Film->GetPixels(0, 0), 0) << "beyond the mask";

    const int count = Frame().Images().Count();
    Press("sbtSaveOne");
    ASSERT_EQ(Frame().Images().Count(), count + 1);
    EXPECT_EQ(Film->GetPixels(20, 20), 70);

    Press("sbtSubstraction");
    EXPECT_EQ(Position().value(), 7);
    EXPECT_EQ(Film->GetPixels(0, 0), 30);
    EXPECT_EQ(Film->Lut(), lut);
    EXPECT_EQ(Film->WindowWidth(), 256);
    EXPECT_FALSE(Film->Modified());

    // Closing with subtraction still on must restore the film just as switching it off does, and
    // also take it back to frame 0.
    Press("sbtSubstraction");
    Kino().close();
    EXPECT_EQ(Film->GetPixels(20, 20), 0) << "the first frame";
    EXPECT_EQ(Film->Lut(), lut);
    EXPECT_EQ(Film->WindowWidth(), 256);
}

TEST_F(KinoForm, LeavesTheThumbnailOfItsFilmAsItWas)
{
    const auto thumbnail = [this] {
        for (int i = 0; i < 3; ++i) // to be painted, drawn and painted again
            QCoreApplication::processEvents();
        for (QWidget *child : Frame().findChildren<QWidget *>())
            if (const auto *series = dynamic_cast<TSeriesPanel *>(child);
                series && series->isVisible() && series->SeriesID() == Film->SeriesID())
                return series->ImagePanel().ImageView(0)->grab().toImage();
        return QImage();
    };
    Kino().close();
    const QImage before = thumbnail();
    ASSERT_FALSE(before.isNull());
    for (const bool subtraction : {false, true}) {
        OpenFilm(Film);
        Position().setValue(7);
        if (subtraction)
            Press("sbtSubstraction");
        Press("sbtSaveOne");
        // Paints the thumbnail while the window holds the film at another frame, the moment when a
        // wrong picture could be kept; the result is not needed.
        thumbnail();
        Kino().close();
        EXPECT_EQ(thumbnail(), before) << subtraction;
    }
}

TEST_F(KinoForm, AStillHasTheTimeAndThePixelsOfItsFrame)
{
    Position().setValue(10);
    EnterRate("1");
    Film->MoveImageFrameFromKino(3); // as the viewer's own bar does
    // A copy, since the list grows with the saved still, which is then found as the one object not
    // in it.
    const std::vector<IIsobr> before = Frame().Images().Images();
    Press("sbtSaveOne");
    IIsobr still;
    for (const IIsobr &image : Frame().Images().Images())
        if (std::ranges::find(before, image) == before.end())
            still = image;
    ASSERT_TRUE(still);
    EXPECT_FALSE(still->IsKino());
    EXPECT_EQ(still->Protocol(), Film->Protocol());
    // Frame 10 at the film's own 25 frames a second is 400 ms after its start. The rate typed into
    // the window would give 10 s, and the frame set by the viewer 120 ms.
    EXPECT_EQ(DateTimeToMs(still->DataID().DateTime) - DateTimeToMs(Film->DataID().DateTime), 400);
    const TImgRef pixels(*still);
    EXPECT_EQ(still->GetPixels(20, 20), 100);
    ExpectFrame(10);
}

TEST_F(KinoForm, ExportsThePlainFilm)
{
    const QByteArray plain = Export("plain.avi", [&] { Press("sbtExportAVI"); });
    // At least one byte for each pixel: 20 frames of 40 by 40 are 32000.
    EXPECT_GT(plain.size(), 20 * 40 * 40);
    Press("sbtSubstraction");
    // Byte for byte the same file although subtraction is on, so neither the mask nor its window
    // may reach the export.
    EXPECT_EQ(Export("subtracted.avi", [&] { Press("sbtExportAVI"); }), plain);
    EXPECT_EQ(Film->KinoFrameRate(), 25);
}

TEST_F(KinoForm, ClosesBeforeTheViewerExportsOrPrintsItsFilm)
{
    const auto exportFromViewer = [&] {
        for (QAction *action : Frame().findChildren<QAction *>())
            if (action->text() == "Экспорт в форматы bmp, jpg, tif, dcm, avi")
                return action->trigger(); // which deletes some of the others
    };
    const auto subtract = [&] {
        OpenFilm(Film);
        Position().setValue(7);
        Press("sbtSubstraction");
        // Makes sure that subtraction has changed the window width, without which finding 256
        // again would prove nothing.
        ASSERT_NE(Film->WindowWidth(), 256);
    };
    const auto expectPlain = [&](const char *after) {
        EXPECT_FALSE(IsOpen()) << after;
        EXPECT_EQ(Film->WindowWidth(), 256) << after;
        // Frame 7 has 30 in this corner and the first frame has 0, so the film must be rewound as
        // well.
        EXPECT_EQ(Film->GetPixels(0, 0), 0) << after;
    };
    Kino().close();
    const QByteArray plain = Export("plain.avi", exportFromViewer);
    subtract();
    EXPECT_EQ(Export("subtracted.avi", exportFromViewer), plain);
    expectPlain("an export");
    subtract();
    Frame().Actions()[actPrint].trigger();
    expectPlain("printing");
}

TEST_F(KinoForm, AnExportOutlivesItsFilmInTheViewer)
{
    WhenAsked([&](QWidget &dialog) {
        // Closes the cine window while its own export command is still waiting in the file dialog.
        // The dialog must vanish at once, but the form can be deleted only after the command has
        // returned, which is why its end is awaited below.
        Frame().CloseKino();
        EXPECT_FALSE(dialog.isVisible());
        EXPECT_FALSE(IsOpen());
    });
    Press("sbtExportAVI");
    EXPECT_TRUE(QTest::qWaitFor([this] { return !FindKino(); }));
}

TEST_F(KinoForm, TurnsToOtherFilmsFromTheirBeginning)
{
    const IIsobr second = AddFilm(4, 0);
    Position().setValue(15);
    Press("sbtSubstraction");
    Press("sbtNextSerija");
    EXPECT_EQ(Position().maximum(), 3);
    EXPECT_EQ(Position().value(), 0);
    EXPECT_TRUE(Button("sbtSubstraction").isChecked());
    // Turning to another film has to undo the subtraction on the one left behind, though the
    // button stays pressed for the new one.
    EXPECT_EQ(Film->WindowWidth(), 256);
    Press("sbtNextSerija");
    EXPECT_EQ(Position().maximum(), 3) << "there is no other";
    Press("sbtPriorSerija");
    EXPECT_EQ(Position().maximum(), 19);

    Kino().close();
    EXPECT_FALSE(Kino().isVisible());
    OpenFilm(second);
    EXPECT_TRUE(Kino().isVisible());
    EXPECT_EQ(Position().maximum(), 3);
}

// In the window "Измерения" of the viewer, whose image is the film.
TEST_F(KinoForm, MeasurementsAreThoseOfTheFrameShown)
{
    const auto region = std::make_shared<TOblastj>();
    // A square of 10 by 10 that counts as 100 pixels and stays clear of the vessel, so its sum is
    // 100 times the value of the frame: 1000 on frame 1 and 13000 on frame 13.
    for (const TPoint point : {TPoint{10, 10}, TPoint{20, 10}, TPoint{20, 20}, TPoint{10, 20}})
        region->ADD(point);
    Film->AddNewOblastj(region);
    Frame().Actions()[actIsmerOLD].setChecked(true);
    const auto shows = [this](int sum) {
        QCoreApplication::processEvents();
        return std::ranges::any_of(Frame().findChildren<QLabel *>(), [=](const QLabel *label) {
            return label->text() == QString::number(sum);
        });
    };
    Press("sbtSled");
    EXPECT_TRUE(shows(10 * 100));
    Position().setValue(13);
    EXPECT_TRUE(shows(130 * 100));
    EnterRate("100");
    Press("sbtPusk");
    ASSERT_TRUE(QTest::qWaitFor([&] { return Position().value() > 15; }));
    // The position is read anew on each try, as the film moves on while the labels are compared.
    EXPECT_TRUE(QTest::qWaitFor([&] { return shows(10 * Position().value() * 100); })); // it plays on
    Press("sbtPause");
    EXPECT_TRUE(shows(10 * Position().value() * 100));
    Kino().close();
    EXPECT_FALSE(shows(130 * 100));

    TMemoryStream record;
    Film->SaveImageToArhiveStream(record);
    record.SetPosition(0);
    const auto stored = std::make_shared<TIsobr>();
    stored->LoadKinoFromArhivStream(record, Package.filePath("film"));
    ASSERT_EQ(stored->OblastjList().Count(), 1);
    for (int frame = 0; frame < 20; ++frame) {
        // The sum must follow the frame in the film read back from the archive too, with no window
        // involved.
        stored->MoveImageFrameFromKino(frame);
        EXPECT_EQ(stored->OblastjList().Items(0)->PlotnostjSum(), 10 * frame * 100);
    }
}

TEST_F(KinoForm, WhatIsDrawnOnTheFilmBelongsToIt)
{
    // Puts a CT series into the viewer, so that the viewer and the cine window show different
    // images and a drawing can land on the wrong one.
    for (const IIsobr &image : Frame().Images().Images())
        if (image->CT_Modality())
            Panel().SetVisibleSerii(Frame().Images(), image->SeriesID());
    const IIsobr slice = View().IsobrView();
    ASSERT_NE(slice, Film);
    Frame().Actions()[actIsmerOLD].setChecked(true);
    const auto draw = [this](TImageView &view, const char *tool) {
        // The tool buttons belong to the viewer and serve both views; the second click lets go of
        // the tool, so that the next drawing starts afresh.
        Frame().findChild<QToolButton *>(tool)->click();
        const QPoint middle = view.rect().center();
        SendMouse(view, QEvent::MouseButtonPress, middle);
        // Three sides of a square, ending beside the last corner, give the region tool an area to
        // enclose and the line tool its length.
        for (const QPoint step : {QPoint(0, 20), QPoint(20, 20), QPoint(20, 0)})
            SendMouse(view, QEvent::MouseMove, middle + step);
        SendMouse(view, QEvent::MouseButtonRelease, middle + QPoint(20, 1));
        Frame().findChild<QToolButton *>(tool)->click();
    };
    const auto counts = [](TIsobr &image) {
        return std::pair(image.IsmerLineList().Count(), image.OblastjList().Count());
    };
    draw(KinoView(), "sbtIsmerLine");
    draw(KinoView(), "sbtOblProisv");
    ASSERT_EQ(counts(*Film), std::pair(1, 1));
    EXPECT_EQ(counts(*slice), std::pair(0, 0));
    const QString points = QString::number(Film->OblastjList().Items(0)->CountPointImage());
    EXPECT_TRUE(std::ranges::any_of(Frame().findChildren<QLabel *>(),
                                    [&](const QLabel *label) { return label->text() == points; }));

    draw(View(), "sbtIsmerLine");
    EXPECT_EQ(counts(*Film), std::pair(1, 1));
    EXPECT_EQ(counts(*slice), std::pair(1, 0));
}

TEST_F(KinoForm, ASumIsSeenThroughAWindowOfItsOwn)
{
    Kino().close();
    const auto window = [this] { return View().IsobrData()->WindowWidth; };
    // Grabbing paints the view at once, so the width read afterwards belongs to the new picture.
    const auto showFrame = [&] { View().grab(); };
    SumKinoFrames(*Film, 0, 19);
    showFrame();
    EXPECT_EQ(window(), Film->WindowWidth());
    // Over frames 0 to 19 the plain area adds up to 10 * 190 = 1900, while the vessel is 40 darker
    // in 19 of them and reaches 1140; the window spans the difference of 760.
    EXPECT_EQ(window(), 19 * 40) << "as the vessel is darker";
    Film->MoveImageFrameFromKino(3);
    View().RepaintImage();
    showFrame();
    EXPECT_EQ(window(), 256);
    // The sum is made once more so that the cine window opens on a film that still has the wide
    // window, which it must not take over.
    SumKinoFrames(*Film, 0, 19);
    OpenFilm(Film);
    EXPECT_EQ(Kino().GetActivePanel()->ImageView(0)->IsobrData()->WindowWidth, 256);
}

TEST_F(KinoForm, PlaysASeriesOfStills)
{
    const ISeriesItem slices = Frame().Images().Items(1)->Series();
    ASSERT_GT(slices->IsobrCount(), 1);
    Panel().SetVisibleSerii(Frame().Images(), slices->SeriesID());
    Frame().Actions()[actKino].trigger();
    EXPECT_EQ(Position().maximum(), slices->IsobrCount() - 1);
}

TEST_F(KinoForm, MakesNoFilmOfTwoPatients)
{
    TImagesProtocolData2 other;
    other.PatientName = "Другой";
    const IIsobr stranger = TMadeImage{}(Frame().Images().FindAddProtocol(other, 99));
    ASSERT_TRUE(Frame().ImportIsobr(stranger));
    Frame().ImageListChanged();
    Frame().CloseKino();
    Panel().SetShowAllSeries(true);
    Panel().ReloadImages(Frame().Images());
    // Selects the stills of both patients and leaves out the film, so the command has to refuse
    // because of the patients.
    Panel().SelectItems([](int, TIsobr &image) { return !image.IsKino(); });
    Panel().ActivateImage(stranger);
    QString told;
    WhenTold([&](QWidget &message) {
        told = message.findChild<QLabel *>("Message")->text();
        Click(message, "OK");
    });
    Frame().Actions()[actKino].trigger();
    EXPECT_EQ(told, "Изображения принадлежат разным пациентам.");
    EXPECT_FALSE(IsOpen());
}

TEST_F(KinoForm, ALineOfKnownLengthCalibratesTheFilm)
{
    Frame().Actions()[actCalibration].trigger();
    WhenAsked([](QWidget &dialog) {
        dialog.findChild<QLineEdit *>()->setText("20");
        static_cast<QDialog &>(dialog).accept();
    });
    const TImageView &view = KinoView();
    QWindow *const window = view.window()->windowHandle();
    const auto place = [&](QPoint pos) { return view.mapTo(view.window(), pos); };
    QTest::mousePress(window, Qt::LeftButton, {}, place({50, 50}));
    QTest::mouseMove(window, place({150, 50}));
    QTest::mouseRelease(window, Qt::LeftButton, {}, place({150, 50}));
    // The line is 100 view pixels long and stands for 20. At a zoom of 2 it covers 50 image
    // pixels, each then 20 / 50 = 0.4 wide, the same as 20 * 2 / 100.
    const double spacing = 20 * view.IsobrData()->ImageViewArea.Zoom / 100;
    EXPECT_TRUE(QTest::qWaitFor([&] { return std::abs(Film->ScaleX() - spacing) < 1e-4; }));

    Frame().Actions()[actIsmerUgol90].trigger();
    // One click only begins the angle, which counts as a second tool beside the calibration line
    // until another tool is chosen.
    QTest::mouseClick(window, Qt::LeftButton, {}, place({50, 90}));
    EXPECT_EQ(Film->MeasuringToolList().Count(), 2);
    Frame().Actions()[actIsmerLine].trigger();
    EXPECT_EQ(Film->MeasuringToolList().Count(), 1) << "a half-drawn tool goes with its choice";
}
