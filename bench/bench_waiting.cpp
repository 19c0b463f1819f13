/*
 * Runs the viewer's long works one after another and prints for each its whole time and the
 * longest stretch in which no input was served. TPulse does the measuring: a timer of 1 ms beats
 * when the event loop runs, and Print times one work by these beats. main first writes a sample
 * study and a film to temporary folders, then takes one window after another through loading, MPR,
 * turning, filters, export and import. The order matters, as later works use the panels and the
 * selection that earlier ones left. PrintEditing ends the run on a study with a window of its own.
 */
#include "dicom/dataset.h"
#include "foundation/application.h"
#include "image_model/study/mammography.h"
#include "imaging/frame.h"
#include "platform/files/byte_stream.h"
#include "platform/files/paths.h"
#include "sample_study/sample_study.h"
#include "support/dialog_answers.h"
#include "viewer/edited_study.h"
#include "viewer/exchange/image_export.h"
#include "viewer/exchange/image_import.h"
#include "viewer/exchange/import_menu.h"
#include "viewer/made_images.h"
#include "viewer/panels/mpr/panel_image_mpr.h"
#include "viewer/windows/filter_window.h"

#include <QDir>
#include <QElapsedTimer>
#include <QProgressDialog>
#include <QPushButton>
#include <QTemporaryDir>
#include <QTimer>
#include <QWheelEvent>

#include <algorithm>
#include <cstdio>

// How long the window takes no input while it does long work. Arguments: the number of slices, and
// of the film's frames of 2 MB.

namespace {

bool ShowsProgress()
{
    const QWidget *const window = QApplication::activeModalWidget();
    return window && dynamic_cast<const QProgressDialog *>(window);
}

// Beats whenever input gets its turn: Qt serves its timers where it looks for input.
class TPulse {
public:
    TPulse()
    {
        QObject::connect(&FTimer, &QTimer::timeout, &FTimer, [this] { Beat(); });
        FTimer.start(1);
    }

    void Print(const char *work, const std::function<void()> &doWork)
    {
        // Events left over from the work before must not count in this one.
        QCoreApplication::processEvents();
        FLongest = FLongestWithProgress = 0;
        FWithProgress = false;
        QElapsedTimer clock;
        clock.start();
        FSinceBeat.start();
        doWork();
        // Closes the last stretch. Work that never lets the event loop run has no other beat: if
        // it takes 700 ms, all 700 are reported as time without input.
        Beat();
        for (int i = 0; i < 20; ++i) // what the work has left to be painted
            QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents, 5);
        std::printf("%-28s %7lld ms; without input %4lld ms, behind a progress window %4lld ms\n", work,
                    clock.elapsed(), FLongest, FLongestWithProgress);
        std::fflush(stdout);
    }

private:
    // The stretch that ends here is charged by what was on the screen when it began. Say the beat
    // at 300 ms is the first to find a progress window and the next beat comes at 800: the first
    // 300 ms count as without input, the other 500 as behind a progress window.
    void Beat()
    {
        qint64 &longest = FWithProgress ? FLongestWithProgress : FLongest;
        longest = std::max(longest, FSinceBeat.restart());
        FWithProgress = ShowsProgress();
    }

    QTimer FTimer;
    QElapsedTimer FSinceBeat;
    qint64 FLongest = 0, FLongestWithProgress = 0;
    bool FWithProgress = false;
};

void WriteFilm(const QString &fileName, int frames)
{
    constexpr int side = 1024;
    constexpr std::int64_t frameSize = std::int64_t{side} * side * 2;
    const QTemporaryDir folder;
    const QString raw = folder.filePath("frames");
    // Gives the file its length without writing pixels; 512 frames of 2 MiB make 1 GiB. The 64-bit
    // frameSize matters, as from 1024 frames on the product is too large for an int. The writer is
    // a temporary and ends here, before the reader opens the file.
    TFileStream(raw, TFileMode::Create).SetSize(frameSize * frames);
    TFileStream file(raw, TFileMode::OpenRead);
    // Declared after the stream its frames are made with, so it is destroyed first.
    TDicomDataset film;
    TDicomAttributes &data = film.Attributes();
    data.AddVariant(0x0008, 0x0016, "1.2.840.10008.5.1.4.1.1.12.1");
    data.AddVariant(0x0008, 0x0018, "1.2.3");
    data.AddVariant(0x0008, 0x0060, "XA");
    // Elements of group 0028. The 1024 rows and columns at 16 bits have to match frameSize, 2
    // bytes for each pixel.
    const std::pair<int, int> numbers[] = {{0x0002, 1},  {0x0008, frames}, {0x0010, side}, {0x0011, side},
                                           {0x0100, 16}, {0x0101, 16},     {0x0102, 15},   {0x0103, 0}};
    for (const auto &[element, value] : numbers)
        data.AddVariant(0x0028, static_cast<std::uint16_t>(element), value);
    data.AddVariant(0x0028, 0x0004, "MONOCHROME2");
    TDicomAttribute &pixels = data.Add(0x7FE0, 0x0010);
    for (int i = 0; i < frames; ++i)
        pixels.AddFrame(std::make_unique<TDicomImageData>(tsExplicitLittle, frameSize, file));
    film.SaveToFile(fileName, {.OfBatch = true});
}

void Turn(TframeAnalisIsobr &frame, int delta)
{
    QWheelEvent event({300, 300}, frame.mapToGlobal(QPointF(300, 300)), {}, {0, delta}, {}, {},
                      Qt::NoScrollPhase, false);
    QApplication::sendEvent(&frame, &event);
}

// Twenty steps for each type of panel, starting from where the panel stands. Events are processed
// after each step, so that its plane can be painted before the next one and the pulse can beat.
void ScrollPlanes(const TfrmPanelImageAll &panels)
{
    for (const TPanelTypeMPR type : AllPanelTypesMPR)
        for (int i = 0; i < 20; ++i) {
            TPanelImageMPR &panel = *panels.GetPanelMPR(type);
            panel.ScrollImages(panel.ScrollPos() + 1);
            QCoreApplication::processEvents();
        }
}

// The user scrolls meanwhile.
void WaitForImages(TframeAnalisIsobr &frame)
{
    QTimer wheel;
    QObject::connect(&wheel, &QTimer::timeout, &wheel, [&] { Turn(frame, -120); });
    wheel.start(50);
    while (frame.IsLoading())
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents, 50);
}

void WaitForSave(const TEditedStudy &study)
{
    study.Action(actSave).trigger();
    study.SavingEnds();
}

// A host's study, with its slices in two phases, a mammogram and an X-ray.
void PrintEditing(TPulse &pulse, int slices)
{
    constexpr int side = 4000; // of radiographs
    const TEditedStudy study;
    TframeAnalisIsobr &frame = study.Frame();
    // The integer division puts two slices at each position: numbers 1 and 2 at 0, numbers 3 and 4
    // at 1. The split into phases has these pairs to work on.
    for (int i = 0; i < slices; ++i)
        frame.ImportIsobr(TMadeImage{
            .NumberIsobr = i + 1, .Width = 512, .Height = 512, .Position = {0, 0, i / 2 * 1.0}}(study.Study));
    frame.ImageListChanged();
    pulse.Print("saving all slices", [&] { WaitForSave(study); });
    pulse.Print("splitting them into phases", [&] { study.Action(actSeriiPhase).trigger(); });
    frame.ImagesPanel().SelectAllImages(true);
    // Prepared before the action is triggered, since a modal question inside it would wait for an
    // answer.
    WhenAsked([](QWidget &question) { Click(question, "Yes"); });
    pulse.Print("deleting what is shown", [&] { study.Action(actDelete).trigger(); });

    const QTemporaryDir folder;
    const QString mammogram = folder.filePath("mammogram");
    TMadeImage made{.Modality = "MG", .NumberSerii = 9, .Width = side, .Height = side, .Orientation = {}};
    made.Elements = {{0x00185101, "MLO"}, {0x00200062, "L"}};
    made(study.Study)->SaveToFileDicom(mammogram);
    MGImageProcs[mgLMLO] = "R;M";
    pulse.Print("importing a mammogram", [&] {
        TImageImport import(frame, 1);
        import.ImportImageFile(mammogram);
        import.Finish();
    });

    frame.ImagesPanel().SelectAllImages(false);
    const IIsobr radiograph = TMadeImage{
        .Modality = "DX", .NumberSerii = 10, .Width = side, .Height = side, .Orientation = {}}(study.Study);
    frame.ImportIsobr(radiograph);
    frame.ImageListChanged();
    TPanelImage &panel = *frame.ImagesPanel().ActivePanel();
    // The new image has to be the one shown before the panel is turned. Showing and turning stay
    // outside Print, so only the saving is timed.
    panel.SetVisibleSerii(frame.Images(), radiograph->SeriesID());
    panel.RotateImages90(rtmRight);
    pulse.Print("saving a turned X-ray", [&] { WaitForSave(study); });
    study.Window->hide();
}

} // namespace

int main(int argc, char **argv)
{
    // Without arguments 5000 slices and 512 frames. atoi gives 0 for text that is no number.
    const int slices = argc > 1 ? std::atoi(argv[1]) : 5000, frames = argc > 2 ? std::atoi(argv[2]) : 512;
    const QTemporaryDir package, empty, target;
    WriteSampleStudy(package.path(), {.Slices = slices, .Radiograph = false});
    const QString film = target.filePath("film.dcm");
    WriteFilm(film, frames);

    TApplication application(argc, argv);
    const TdtmAnalisIMG dataModule{};
    TPulse pulse;
    std::unique_ptr<TfrmAnalisIsobr> window;
    const auto open = [&](const QString &folder) {
        // The old window goes before the variable changes, so at most one is alive. References
        // into its frame end here too.
        window.reset();
        qputenv(kProgramFolderVariable, folder.toUtf8());
        window = std::make_unique<TfrmAnalisIsobr>(dataModule, raImageViewer);
        window->setAttribute(Qt::WA_DeleteOnClose, false);
        window->showMaximized();
    };

    open(package.path());
    // The window has been made and shown by now, so this times only what is left of the loading.
    pulse.Print("a package", [&] { WaitForImages(window->Frame()); });
    pulse.Print("MPR", [&] { window->Frame().Actions()[actMPR].setChecked(true); });
    // Good until the next open, which destroys the window it belongs to.
    TfrmPanelImageAll &panels = window->Frame().ImagesPanel();
    pulse.Print("60 planes of the MPR", [&] { ScrollPlanes(panels); });
    panels.SetSliceMPRThickness(false, 10);
    pulse.Print("60 slabs of 10 mm", [&] { ScrollPlanes(panels); });
    window->Frame().Actions()[actMPR].setChecked(false);
    TPanelImage &panel = *window->Frame().ImagesPanel().ActivePanel();
    panels.SelectAllImages(true);
    pulse.Print("turning all slices", [&] { panel.RotateImages90(rtmRight); });
    pulse.Print("restoring all slices", [&] { panel.RestorePrimaryImages(); });
    window->Frame().Actions()[actFiltr].trigger();
    // The action returns no window, so it is looked up among the top-level ones. findChild without
    // a name takes the first button it finds.
    for (QWidget *widget : QApplication::topLevelWidgets())
        if (auto *const filters = dynamic_cast<TfrmFiltr *>(widget))
            pulse.Print("a filter on all slices", [&] { filters->findChild<QPushButton *>()->click(); });
    // The button is found by its caption: if none has this text, the line is just not printed.
    for (QWidget *widget : QApplication::topLevelWidgets())
        if (auto *const filters = dynamic_cast<TfrmFiltr *>(widget))
            for (QPushButton *const button : filters->findChildren<QPushButton *>())
                if (button->text() == "Возврат")
                    pulse.Print("taking it back", [&] { button->click(); });
    pulse.Print("windows that suit all slices", [&] { window->Frame().Actions()[actCalcOptimWL].trigger(); });
    panels.SelectAllImages(false);
    pulse.Print("a film of the series", [&] { window->Frame().Actions()[actKino].trigger(); });
    pulse.Print("export with a DICOMDIR",
                [&] { SaveImagesDICOMDIR(ImagesForDirectory(panel), target.filePath("images")); });
    panel.SelectAllImages(true);
    pulse.Print("export as pictures", [&] { ExportImages(panel, target.filePath("x.jpg")); });

    open(empty.path());
    WaitForImages(window->Frame());
    pulse.Print("the same as files", [&] {
        const QDir images(package.path());
        const QString folder = images.entryList(QDir::Dirs | QDir::NoDotAndDotDot).front();
        window->Frame().ImportMenu().ImportFolder(images.filePath(folder));
    });
    open(empty.path());
    WaitForImages(window->Frame());
    pulse.Print("a film", [&] { window->Frame().ImportMenu().ImportFiles({film}); });
    pulse.Print("export of the film", [&] {
        SaveImagesDICOMDIR(ImagesForDirectory(*window->Frame().ImagesPanel().ActivePanel()),
                           target.filePath("film"));
    });
    window.reset();
    // At most 1000: the default 5000 is cut, 300 stays 300.
    PrintEditing(pulse, std::min(slices, 1000));
    return 0;
}
