/*
 * Loads the window's images in a thread of its own and shows progress, arrivals and what is
 * missing. StartLoadImages makes the thread, which reports back through the ILoadImagesThreadOwner
 * methods. These touch widgets inside Synchronize, while AddImage puts images into the list
 * directly and leaves them in FArrivals for the panels. A load counts as running as long as
 * FTLoadImagesThread is set. Before other images are loaded, CloseImages asks the user, stops the
 * load and empties panels and list.
 */
#include "viewer/frame/viewer_frame.h"

#include "archive/load_host_images_thread.h"
#include "foundation/window_commands.h"
#include "platform/files/paths.h"
#include "viewer/exchange/outside_imports.h"
#include "viewer/frame/actions/kino_action.h"
#include "viewer/frame/actions/mpr_actions.h"
#include "viewer/frame/actions/viewing_actions.h"
#include "viewer/frame/series_strip/select_serii.h"
#include "viewer/frame/status_line.h"
#include "viewer/saving/saving_actions.h"

#include <QApplication>
#include <QLabel>
#include <QProgressBar>

namespace {

void StartProgress(QProgressBar &bar, int count)
{
    bar.setRange(0, std::max(count, 1)); // a range of 0 would move for ever
    bar.setValue(0);
    bar.show();
}

void Step(QProgressBar &bar)
{
    bar.setValue(bar.value() + 1);
}

} // namespace

// A host's studies come from its databases, never from a package beside the program.
void TframeAnalisIsobr::StartLoadImages()
{
    if (FDataModule.HasHost() && FProtocolIsslDataList.empty())
        return;
    FLeftOut->hide();
    // Emptied before the thread starts, since the thread fills it.
    FLoadReport = {};
    // Held until Start has returned: a load that ends at once has to wait in LoadThreadDone and
    // cannot drop the thread object while it is still being started.
    const std::scoped_lock lock(FImgLoadCritSect);
    if (FDataModule.HasHost())
        FTLoadImagesThread =
            std::make_shared<TLoadHostImagesThread>(*this, FProtocolIsslDataList, [this](int databaseID) {
                return FDataModule.GetRISDatabaseNameByID(databaseID);
            });
    else
        FTLoadImagesThread = std::make_shared<TLoadImagesThreadKZIV>(*this, FIsobrList);
    FTLoadImagesThread->Start();
}

void TframeAnalisIsobr::CloseKino()
{
    FKino->Close();
}

bool TframeAnalisIsobr::CloseImages(bool full)
{
    FViewingActions->LeaveViewModes();
    FMPRActions->Leave();
    if (!QueryClose(false))
        return false;
    // Whatever refers to the images lets go before the list is emptied: pending arrivals, film,
    // panels and series strip. Arrivals kept until later could bring old images into the cleared
    // panels.
    FArrivals.Forget();
    FKino->Close();
    FPanelIsobr->ClearPanelAll();
    frmSelectSerii->ClearPanelAll();
    if (full)
        FIsobrList.ClearLocalDatabase();
    else
        FIsobrList.Clear();
    FLeftOut->hide();
    return true;
}

void TframeAnalisIsobr::LoadImagesFromAtlas(TImagesProtocolIDList protocols)
{
    if (!CloseImages(false))
        return;
    // Replaced only after the user has agreed; otherwise the old studies stay, and a later reload
    // still means them.
    FProtocolIsslDataList = std::move(protocols);
    StartLoadImages();
}

void TframeAnalisIsobr::ReloadImages(bool full)
{
    // Asked before anything is closed, since afterwards there would be neither the old images nor
    // files to read new ones from.
    if (FReshim == raDicomQRViewer && !HaveDicomFiles(FSaveDicomImgPath, FSaveStudyUIDList)) {
        ShowMessageDlg("Полученные файлы исследования уже удалены. Изображения остаются в окне прежними.",
                       mtInformation, {mbOK});
        return;
    }
    if (!CloseImages(full))
        return;
    // Received DICOM files are imported again, other modes start the loader. With raNoLoad and
    // raImageViewerARM the window is just left empty.
    if (FReshim == raDicomQRViewer)
        ImportImagesFromDicomFiles(*this, FSaveDicomImgPath, FSaveStudyUIDList);
    else if (FReshim != raNoLoad && FReshim != raImageViewerARM)
        StartLoadImages();
}

bool TframeAnalisIsobr::IsLoading()
{
    const std::scoped_lock lock(FImgLoadCritSect);
    return FTLoadImagesThread != nullptr;
}

bool TframeAnalisIsobr::IsLoaded()
{
    if (!IsLoading())
        return true;
    ShowMessageDlg("Загрузка изображений не завершена. Подождите.", mtInformation, {mbOK});
    return false;
}

void TframeAnalisIsobr::StopLoadImages()
{
    // Takes the pointer out under the lock and breaks the thread off without it. Otherwise the
    // thread could wait for the lock in LoadThreadDone while this waits for the thread. The local
    // pointer keeps the object alive meanwhile.
    std::shared_ptr<TLoadImagesThread> thread;
    {
        const std::scoped_lock lock(FImgLoadCritSect);
        thread = std::move(FTLoadImagesThread);
    }
    if (thread)
        thread->WorkBreak();
}

bool TframeAnalisIsobr::QueryClose(bool closesWindow)
{
    const TWindowCommand command(this); // a host can ask while the user is being asked
    if (QWidget *const edited = QApplication::focusWidget(); edited && BelongsTo(edited, *this)) {
        // Read before the focus goes, as the editor's own handlers may change or delete it then.
        const bool isHere = edited->window() == window();
        edited->clearFocus(); // a text that is being typed counts
        if (isHere)           // the window may stay, and its keys with it
            FPanelIsobr->setFocus();
    }
    // Refusing here leaves the load running. The question about unsaved images comes after this
    // one.
    if (IsLoading()
        && ShowMessageDlg("Загрузка изображений не завершена. Прервать загрузку?", mtConfirmation,
                          {mbYes, mbCancel})
               != mrYes)
        return false;
    StopLoadImages();
    return FSavingActions->QueryClose(closesWindow);
}

// Waits until the windows have all that came so far.
void TframeAnalisIsobr::HandOverImages(ThxThreadMessageDlg &thread)
{
    // One hand-over need not empty the arrivals, hence the loop. It also ends when the thread is
    // being stopped, with images still waiting.
    while (FArrivals.Count() > 0 && !thread.Terminated())
        thread.Synchronize([this] { FArrivals.HandOver(); });
}

void TframeAnalisIsobr::LoadStarted(ThxThreadMessageDlg &thread, const TLoadDBStudyList &studies)
{
    thread.Synchronize([&] {
        if (studies.size() > 1)
            StartProgress(*FStatusLine->StudyProgress, static_cast<int>(studies.size()));
    });
}

void TframeAnalisIsobr::StudyStarted(ThxThreadMessageDlg &thread, const IProtocolItem &study, int imageCount)
{
    HandOverImages(thread); // the bar counts those of one study
    FLoadReport.StudyStarted(study, imageCount);
    thread.Synchronize([&] {
        // Counts a study as it begins: during the first of 3 the bar stands at 1.
        Step(*FStatusLine->StudyProgress);
        StartProgress(*FStatusLine->ImageProgress, imageCount);
    });
}

void TframeAnalisIsobr::StudyLoaded(ThxThreadMessageDlg &, const IProtocolItem &study, bool allFound)
{
    FIsobrList.FindAddProtocol(study); // a new one has no images yet, and is to get some
    FLoadReport.StudyLoaded(study, allFound);
}

void TframeAnalisIsobr::LoadFinished(ThxThreadMessageDlg &thread, const TLoadDBStudyList &studies)
{
    // The last images have to reach the panels before the bars vanish and everything is painted.
    HandOverImages(thread);
    thread.Synchronize([&] {
        ShowLeftOut("Загружены не все изображения.", FLoadReport.LeftOut(studies));
        FStatusLine->StudyProgress->hide();
        FStatusLine->ImageProgress->hide();
        FPanelIsobr->RePaintPanelImageAll();
        UpdateSeriesStrip(); // the studies can have come in another order
    });
}

TErrorAction TframeAnalisIsobr::ShowLoadError(ThxThreadMessageDlg &thread, const QString &text,
                                              TliErrorCode code)
{
    const int answer = thread.hxMessageDlg(text, mtError, {mbAbort, mbRetry, mbIgnore});
    // Without a retry, a failed local database costs the window all its images, whether the user
    // aborts or ignores. The steps are those of CloseImages, but nobody is asked.
    if (answer != mrRetry && code == liecErrorLoadLocalDB)
        thread.Synchronize([this] {
            FArrivals.Forget();
            FViewingActions->LeaveViewModes();
            FMPRActions->Leave();
            FKino->Close();
            FPanelIsobr->ClearPanelAll();
            frmSelectSerii->ClearPanelAll();
            FIsobrList.ClearLocalDatabase();
        });
    // An answer other than retry or ignore counts as abort.
    return answer == mrRetry ? eaRetry : answer == mrIgnore ? eaIgnore : eaAbort;
}

int TframeAnalisIsobr::AddImage(ThxThreadMessageDlg &, const IIsobr &image)
{
    // The list takes the image at once, the panels later through FArrivals. One that the list
    // refuses is still counted in the report but not shown.
    const int index = FIsobrList.AddNewIsobr(image, true, 0);
    FLoadReport.ImageLoaded();
    if (index >= 0)
        FArrivals.Add(image);
    return index;
}

void TframeAnalisIsobr::ForgetImages(ThxThreadMessageDlg &thread, const std::vector<IIsobr> &images)
{
    thread.Synchronize([&] {
        // The film may be playing images that are about to be deleted, so it closes first. The
        // panels are rebuilt last, from what the list still has.
        FKino->Close();
        FArrivals.Forget(); // the panels take those of other studies from the list
        FIsobrList.DeleteImages(images);
        ImageListChanged();
    });
}

void TframeAnalisIsobr::ImageLoaded(const IIsobr &image)
{
    FPanelIsobr->LoadNextImage(image);
    frmSelectSerii->LoadNextImage(image);
}

void TframeAnalisIsobr::ImageListChanged()
{
    // Only the note that there is nothing to show is outdated by new images; a note of missing
    // ones stays.
    if (FNothingToShow && FIsobrList.Count() > 0) {
        FNothingToShow = false;
        FLeftOut->hide();
    }
    FPanelIsobr->ReLoadPanelImageAll();
}

void TframeAnalisIsobr::ShowLeftOut(const QString &title, const TLeftOutLines &lines)
{
    // No lines leave an earlier note as it is, rather than clear it.
    if (lines.empty())
        return;
    FNothingToShow = false;
    FLeftOutTitle = title;
    FLeftOutLines = lines;
    UpdateLeftOut();
    FLeftOut->show();
}

void TframeAnalisIsobr::ShowNotImported(const TLeftOutLines &lines, const QStringList &importedFiles)
{
    const QString title = "Импортированы не все изображения.";
    TLeftOutLines all;
    // Only a visible note of an earlier import is carried on. It is hidden first because
    // ShowLeftOut does nothing without lines: if all are settled, the note stays away.
    if (!FLeftOut->isHidden() && FLeftOutTitle == title) {
        all = std::move(FLeftOutLines);
        FLeftOut->hide();
    }
    // Files that came now and files that failed again both leave the old lines. If an old line
    // names a and b, and b is now imported while a fails anew, the old line goes and a is told
    // once, by the new one.
    QSet<QString> told(importedFiles.begin(), importedFiles.end());
    for (const TLeftOutLine &line : lines)
        told.unite({line.Files.begin(), line.Files.end()});
    std::erase_if(all, [&told](TLeftOutLine &line) {
        line.Files.removeIf([&told](const QString &file) { return told.contains(file); });
        return line.Files.isEmpty();
    });
    all.insert(all.end(), lines.begin(), lines.end());
    ShowLeftOut(title, all);
}

void TframeAnalisIsobr::UpdateLeftOut()
{
    // Of 5 lines, 3 are shown and the last row counts the other 2; the tooltip has them all.
    constexpr int shown = 3; // the images need the room
    QStringList lines;
    for (const TLeftOutLine &line : FLeftOutLines)
        lines += (line.Patient.isEmpty() ? QString() : ShownPatientName(line.Patient)) + line.Text;
    QStringList text = QStringList(FLeftOutTitle) + lines.mid(0, shown);
    if (lines.size() > shown)
        text += QString("и ещё: %1").arg(lines.size() - shown);
    FLeftOut->setText(text.join('\n'));
    // Escaped because the tooltip is rich text, where a "<" in a name would begin a tag.
    FLeftOut->setToolTip("<p style='white-space:pre'>" + lines.join('\n').toHtmlEscaped());
}

void TframeAnalisIsobr::LoadThreadDone(ThxThreadMessageDlg &thread)
{
    thread.Synchronize([this] {
        // A visible note already explains the empty window, so it is not replaced.
        const bool isEmpty = FIsobrList.Count() == 0 && FLeftOut->isHidden();
        if (isEmpty)
            ShowLeftOut(
                "Нет изображений для просмотра.",
                {TLeftOutLine{{},
                              FDataModule.HasHost() ? "В базе данных нет изображений этих исследований."
                                                    : "Папка: " + ProgramFolder()}});
        // Set after ShowLeftOut, which clears it.
        FNothingToShow = isEmpty;
    });
    // Taken only after Synchronize has returned: the window's thread may want this lock in
    // IsLoading, and each would wait for the other. Until the reset the window still counts as
    // loading.
    const std::scoped_lock lock(FImgLoadCritSect);
    FTLoadImagesThread.reset();
}
