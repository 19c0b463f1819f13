/*
 * Carries out what the window does apart from drawing: deleting, storing and exporting
 * measurements, calibration, and work on cine frames. A command asks the owner for its images,
 * puts its questions to the user, and changes the images through ChangeImages or repaints the
 * active one itself. Calibration spans several calls: OpenCalibration makes the form,
 * CalibrationReady admits a press, and SegmentMarked stores the result and leaves the mode. Frame
 * ranges and durations that make no sense end in a std::runtime_error.
 */
#include "viewer/measuring/ismer_dlg.h"

#include "foundation/application.h"
#include "foundation/input_query.h"
#include "foundation/message_dialog.h"
#include "foundation/save_dialog.h"
#include "image_model/study/study_item.h"
#include "measure/regions/image_notes.h"
#include "measure/regions/ismer_list.h"
#include "measure/regions/oblastj.h"
#include "platform/text/locale_text.h"
#include "viewer/measuring/calibration.h"
#include "viewer/measuring/etalons.h"
#include "viewer/measuring/kino_sum.h"
#include "viewer/measuring/region_export.h"
#include "viewer/measuring/region_library.h"
#include "viewer/measuring/region_values.h"
#include "viewer/module/data_module.h"
#include "viewer/panels/film_unpacking.h"

#include <QFileInfo>
#include <QGuiApplication>
#include <QPushButton>
#include <QToolButton>

#include <algorithm>

void TfrmIsmerDLG::DeleteLines()
{
    ChangeImages(TargetImages(), [](TIsobr &image) { image.IsmerLineList().Clear(); });
}

void TfrmIsmerDLG::DeleteAngles()
{
    ChangeImages(SelectedImages(), [](TIsobr &image) { image.IsmerUgolList().Clear(); });
}

void TfrmIsmerDLG::DeleteLabels()
{
    // Taken before the question, so the answer applies to the images that were selected when it
    // was asked.
    const TImages images = SelectedImages();
    if (!images.empty() && ShowMessageDlg("Удалить все метки?", mtConfirmation, {mbYes, mbCancel}) == mrYes)
        ChangeImages(images, [](TIsobr &image) { image.InfoLabelList().Clear(); });
}

void TfrmIsmerDLG::DeleteRegion()
{
    const TImages images = TargetImages();
    // True for an empty list as well, so without images or without regions no question appears.
    if (std::ranges::all_of(images, [](const IIsobr &image) { return image->OblastjList().Count() == 0; }))
        return;
    bool isNumber = false;
    int number = FRegionValues->NumberText().toInt(&isNumber);
    // Text that is not a number makes region 1 the proposed one.
    if (!isNumber)
        number = 1;
    const int answer = ShowMessageDlg(QStringLiteral("Удалить область № %1 ?").arg(number), mtConfirmation,
                                      {mbYes, mbCancel, mbAll});
    if (answer != mrYes && answer != mrAll)
        return;
    // The region is looked up by its number, not by its place in the list. With number 3, an image
    // that holds only regions 1 and 2 keeps both and is merely repainted.
    ChangeImages(images, [=](TIsobr &image) {
        auto &regions = image.OblastjList();
        if (answer == mrAll)
            return regions.Clear();
        const auto found =
            std::ranges::find_if(regions, [=](const auto &region) { return region->Number() == number; });
        if (found != regions.end())
            regions.Delete(regions.IndexOf(found->get()));
    });
    ShowImage();
}

std::optional<int> TfrmIsmerDLG::StudyOtdelID() const
{
    const IIsobr image = FAnalisIsobrForm.GetActiveIsobr();
    if (!image)
        return {};
    const IProtocolItem study = image->Protocol();
    return study ? study->ProtocolData().StudyOtdelID : 0;
}

void TfrmIsmerDLG::SaveRegion()
{
    const std::shared_ptr<TOblastj> region = FRegionValues->FindCurrentOblastj();
    // The dereference relies on there being an active image whenever a region is current.
    if (region)
        TfrmOblIsobr(FLexems, *StudyOtdelID(), region).exec();
}

void TfrmIsmerDLG::LoadRegion()
{
    const std::optional<int> department = StudyOtdelID();
    if (!department)
        return;
    const TImages images = TargetImages(); // others can arrive meanwhile
    TfrmOblIsobr library(FLexems, *department);
    if (library.exec() != QDialog::Accepted)
        return;
    // Set before the region is appended, because AppendNewOblastj gives each image a copy in the
    // colour found here.
    library.Oblastj()->SetColor(CurrentColor());
    AppendNewOblastj(library.Oblastj(), images);
}

void TfrmIsmerDLG::CalcOptimum()
{
    const int number = StrToInt(FRegionValues->NumberText());
    if (TPanelImage *const panel = FAnalisIsobrForm.GetActivePanelImage())
        panel->CalcWindowWidthCenterImagesForRegion(number);
}

void TfrmIsmerDLG::ExportRegionValues()
{
    // Static, so the last name is proposed again in any later window of the same run. It is
    // replaced only after ExportRegions has returned; a cancelled or failed export keeps the old
    // one.
    static QString LastExportFileName;
    const std::unique_ptr<TIsobrItemList> images = FAnalisIsobrForm.GetListActiveImages();
    TSaveDialog dialog(this, {}, LastExportFileName, {"текстовые файлы (*.txt)"});
    const QString fileName = dialog.Ask();
    if (fileName.isEmpty())
        return;
    bool append = false;
    if (QFileInfo::exists(fileName)) {
        const auto question = CreateMessageDlgForm(
            QStringLiteral("Файл \"%1\" уже существует на диске.\nЗаписать поверх?").arg(fileName),
            mtConfirmation, {mbOK, mbCancel, mbAll});
        // The mbAll button is found by its object name and relabelled to mean appending. So mrOk
        // overwrites the file, mrAll appends to it, and any other answer leaves it alone.
        question->findChild<QPushButton *>("All")->setText("Добавить");
        const int answer = question->ShowModal();
        append = answer == mrAll;
        if (answer != mrOk && !append)
            return;
    }
    ExportRegions(*images, fileName, append);
    LastExportFileName = fileName;
}

void TfrmIsmerDLG::OpenCalibration()
{
    // The new form gets the names as they were when an etalon menu was last opened; a form that is
    // still there is destroyed by the assignment.
    KalibrForm = std::make_unique<TfrmKalibr>(this, FEtalonNames);
    KalibrForm->KalibrFormClosed = [this] { // it is still closing
        QMetaObject::invokeMethod(
            this, [this] { CancelIsmer(); }, Qt::QueuedConnection);
    };
    // The size must be final before the move, which uses the width to line up the right edges of
    // the two windows.
    KalibrForm->adjustSize();
    KalibrForm->move(frameGeometry().right() - KalibrForm->width(), frameGeometry().top());
    KalibrForm->show();
}

bool TfrmIsmerDLG::CalibrationReady()
{
    // With a name given, the form is told that marking begins and the press goes on to the
    // gesture. Otherwise the result is false, MouseDown drops the press, and the question follows
    // from the event loop.
    if (!KalibrForm->EtalonName().isEmpty()) {
        KalibrForm->MarkingStarted();
        return true;
    }
    // The press that asked is not over yet.
    QMetaObject::invokeMethod(
        this,
        [this] {
            ShowMessageDlg("Задайте, пожалуйста, имя эталона.", mtInformation, {mbOK});
            // Tested again because other events can run before this call and while the message is
            // open, and the form may be gone by then.
            if (KalibrForm)
                KalibrForm->AskForName();
        },
        Qt::QueuedConnection);
    return false;
}

void TfrmIsmerDLG::SegmentMarked(const TDrawnPoints &drawn)
{
    // The form works out the spacing from the offset between the first and last points. Without a
    // result nothing is saved and the mode stays on, so another segment can be drawn.
    const std::optional<TPixelSpacing> spacing =
        KalibrForm->SegmentMarked(drawn.Points.back() - drawn.Points.front());
    const std::optional<int> department = StudyOtdelID();
    if (!spacing || !department)
        return;
    FLexems.SaveLexemImg(*department, lgEtalons,
                         MakeEtalon(KalibrForm->EtalonName(), *spacing, *drawn.Item->Isobr));
    CancelIsmer();
}

// Fills the menu with the etalons of the active image's department and opens it below the button.
// QMenu::popup returns at once, so the choice arrives after this method and its caller have ended:
// the handler must not refer to their local variables.
void TfrmIsmerDLG::ShowEtalonMenu(const QToolButton &button,
                                  const std::function<void(const TLexImgData &)> &chosen)
{
    const std::optional<int> department = StudyOtdelID();
    if (!department)
        return;
    const TLexImgList etalons = FLexems.GetLexemImgList(*department, lgEtalons);
    // Rebuilt on each opening, even if nothing is then chosen, since OpenCalibration passes these
    // names on.
    FEtalonNames.clear();
    for (const TLexImgData &etalon : etalons)
        FEtalonNames.append(etalon.LexemText);
    FillEtalonMenu(ppmSelectScaleImage, etalons, chosen);
    ppmSelectScaleImage.popup(button.mapToGlobal(QPoint(0, button.height())));
}

void TfrmIsmerDLG::LoadEtalon()
{
    ShowEtalonMenu(*sbtLoadEtalon, [this](const TLexImgData &etalon) {
        // The images are looked up when an etalon is chosen, not when the menu opens.
        ChangeImages(TargetImages(), [&](TIsobr &image) { ApplyEtalon(image, etalon); });
    });
}

void TfrmIsmerDLG::DeleteEtalon()
{
    CancelIsmer();
    // The department is captured by value, so the deletion goes to the one whose etalons were
    // listed. It has a value whenever this runs, since without one no menu is opened.
    ShowEtalonMenu(*sbtDeleteEtalon, [this, department = StudyOtdelID()](const TLexImgData &etalon) {
        const QString question =
            QStringLiteral("Удалить эталон \"%1\" из базы данных ?").arg(etalon.LexemText);
        // The database is touched only after a yes, and the name leaves the list only if the
        // deletion reports success.
        if (ShowMessageDlg(question, mtConfirmation, {mbYes, mbCancel}) == mrYes
            && FLexems.DeleteLexemImg(*department, lgEtalons, etalon.LexemText))
            FEtalonNames.removeOne(etalon.LexemText);
    });
}

void TfrmIsmerDLG::SumFrames()
{
    const IIsobr image = FAnalisIsobrForm.GetActiveIsobr();
    if (!image)
        return;
    UnpackFilm(*image);
    // The user counts frames from one more than the film does. With a lowest frame of 0 and 20
    // frames the proposal is 1-20, and a typed 3-7 sums frames 2 to 6.
    const int first = image->KinoNumberMinFrame() + 1, last = first + image->KinoFrameCount() - 1;
    QString range = QStringLiteral("%1-%2").arg(first).arg(last);
    if (!ShowInputQuery("Ввод данных", QStringLiteral("Введите диапазон кадров (%1)").arg(range), range))
        return;
    if (range.contains('-')) {
        const int from = StrToInt(range.section('-', 0, 0).trimmed()),
                  to = StrToInt(range.section('-', 1).trimmed());
        // Equal ends are accepted; a reversed range or one that reaches outside the film is
        // refused before any frame is summed.
        if (from < first || to > last || from > to)
            throw std::runtime_error(
                QStringLiteral("Неверный диапазон кадров \"%1\".").arg(range).toStdString());
        SumKinoFrames(*image, from - 1, to - 1);
    }
    ImagesPanelList().RepaintImage(image);
}

void TfrmIsmerDLG::AnalyseCurves()
{
    const IIsobr image = FAnalisIsobrForm.GetActiveIsobr();
    if (!image || !image->IsKino() || image->OblastjList().Count() == 0)
        return;
    // Done for the whole selection before the frame times are examined and the curves window
    // opens.
    for (const IIsobr &film : SelectedImages())
        UnpackFilm(*film);
    double frameTime = 0;
    // A single film without frame times is enough for the question. If all have them, frameTime
    // stays 0.
    if (std::ranges::any_of(SelectedImages(), [](const IIsobr &film) {
            return film->IsKino() && film->KinoFrameTimes().empty();
        })) {
        QString text;
        if (!ShowInputQuery("Ввод данных", "Время кадров неизвестно. Введите длительность кадра, сек", text))
            return;
        // Unreadable text becomes 0, and the negated comparison refuses that together with
        // negative values and NaN.
        frameTime = StrToFloat(text).value_or(0);
        if (!(frameTime > 0))
            throw std::runtime_error(
                QStringLiteral("Неверная длительность кадра \"%1\".").arg(text).toStdString());
    }
    // The window passes itself as its private base IVremAktOwner, through which the dialog gets
    // the images and returns new ones.
    TfrmVremAkt(this, *this, frameTime).exec();
}

QString TfrmIsmerDLG::GetConfigFileName()
{
    return FDataModule.ConfigFileName();
}

void TfrmIsmerDLG::StepFrame(int step)
{
    const IIsobr image = FAnalisIsobrForm.GetActiveIsobr();
    if (!image)
        return;
    if (image->IsKinoPacked() && QGuiApplication::mouseButtons())
        return; // a progress window would swallow the release, which is a click of its own
    UnpackFilm(*image);
    // Stepping stops at both ends and does not wrap: with a lowest frame of 0 and 10 frames, a
    // step forward from frame 9 gives 10 and is ignored.
    const int frame = image->KinoCurrentFrame() + step, first = image->KinoNumberMinFrame();
    if (frame < first || frame >= first + image->KinoFrameCount())
        return;
    image->MoveImageFrameFromKino(frame);
    ImagesPanelList().RepaintImage(image);
}
