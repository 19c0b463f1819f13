/*
 * Runs a window that shows the images of one list in a large panel, with a row below it for the
 * active image's study. A choice in the large panel arrives through ImageChanged, which updates
 * the status line, the gamma box and the row and then tells the host. A click in the row or a
 * request of the host takes the other way, through ShowImage, which lowers EnableChange so that
 * the change is not reported back. The large panel works on FIsobrList itself, so ImageListChanged
 * has to follow a change of that list.
 */
#include "viewer/fluoro/fluorograph_frame.h"

#include "foundation/settings_file.h"
#include "foundation/window_commands.h"
#include "image_model/image/palettes.h"
#include "image_model/study/study_item.h"
#include "viewer/fluoro/fluorograph_settings.h"
#include "viewer/frame/status_line.h"
#include "viewer/panels/window_notices.h"
#include "viewer/print/print_form.h"

#include <QScopedValueRollback>
#include <QSignalBlocker>
#include <QSpinBox>
#include <QSplitter>
#include <QToolBar>
#include <QVBoxLayout>
#include <QWheelEvent>

#include <algorithm>

TfrmAnalisImageFlu::TfrmAnalisImageFlu(QWidget *parent, const TdtmAnalisIMG &dataModule,
                                       TImagesProtocolIDList protocols, IFrameFluorographOwner &owner)
    : QWidget(parent),
      TModuleImageForm(dataModule),
      FFrameFluorographOwner(owner),
      FProtocolList(std::move(protocols)),
      FMouseTools(new QActionGroup(this))
{
    TFluorographSettings &settings = FluorographSettings();
    settings.Load(dataModule.ConfigFileName());
    ShowImageTimeText = ShowProtocolNumberText = false; // of no use on this workstation

    auto *const tools = new QToolBar(this);
    auto *const splitter = new QSplitter(Qt::Vertical, this);
    // Made before the panels, because ImageChanged writes to it without a null check.
    FStatusLine = new TStatusLine(this);
    TPanelOptions options;
    options.ShowInfoMode = settings.ShowInfoMode;
    // The splitter is the parent of this panel, yet the unique_ptr deletes it: members go before
    // the QWidget base deletes its children, and a deleted widget leaves its parent's list.
    FPanelIsobr = std::make_unique<TfrmPanelImageAll>(splitter, *this, &FIsobrList, options);
    FPanelIsobr->SetColRowCount(1, 1, 1, 1, aldNone);
    FPanelIsobr->LoadPanelsDefault();
    FSeriesRow = std::make_unique<TPanelOwner>(splitter, settings.SeriesColCount, settings.ShowInfoMode);
    FSeriesRow->OnImageClick = [this](const IIsobr &image) { ShowImage(image); };
    FSeriesRow->SeriesPanel().setFocusProxy(FPanelIsobr.get()); // the keys stay with the large image
    CreateTools(*tools);

    splitter->setChildrenCollapsible(false);
    splitter->setStretchFactor(0, 1);
    splitter->setStretchFactor(1, 0);
    auto *const layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addWidget(tools);
    layout->addWidget(splitter, 1);
    layout->addWidget(FStatusLine);
    if (!parent->layout())
        (new QVBoxLayout(parent))->setContentsMargins(0, 0, 0, 0);
    parent->layout()->addWidget(this);
    // Laid out now, because the sizes below need the real height of the splitter. With a height of
    // 800 and a row of 90 the large panel gets 710; the lower bound of 1 holds when the row alone
    // would fill the height.
    parent->layout()->activate();
    layout->activate();
    splitter->setSizes(
        {std::max(splitter->height() - settings.SeriesPanelHeight, 1), settings.SeriesPanelHeight});
    setFocusProxy(FPanelIsobr.get());
    show();
    // Raised last, so that nothing the panels report while the window is being built reaches the
    // host.
    EnableChange = true;
}

TfrmAnalisImageFlu::~TfrmAnalisImageFlu()
{
    EnableChange = false; // the host may be gone
    delete FPrintForm;
    // Leaves the pointer null, so that ImageChanged and PictureChanged pass the dialog by if the
    // panels still report while they are destroyed.
    FIsmerDialog.reset();
}

IIsobr TfrmAnalisImageFlu::ActiveImage() const
{
    const TImageView *const view = FPanelIsobr->ActiveImage();
    const IIsobr image = view ? view->IsobrView() : nullptr;
    return image && !image->Empty() ? image : nullptr;
}

// The view that shows it becomes the active one: at the list's end that is not the first.
void TfrmAnalisImageFlu::ShowImage(const IIsobr &image)
{
    const QScopedValueRollback silent(EnableChange, false);
    Panel().ScrollToImage(image);
    Panel().ActivateImage(image);
}

// Card and study numbers would not do: studies that came as files all have the same.
void TfrmAnalisImageFlu::ShowStudyInRow(const IProtocolItem &study)
{
    std::vector<IIsobr> images = FIsobrList.Images();
    // A null study removes all images, which empties the row.
    std::erase_if(images, [&study](const IIsobr &image) { return !study || image->Protocol() != study; });
    FSeriesRow->ShowImages(images);
}

void TfrmAnalisImageFlu::ShowProtocolImages(int numberKartImg, int numberIsslImg)
{
    const std::vector<IIsobr> images = FIsobrList.Images();
    const auto found = std::ranges::find_if(images, [&](const IIsobr &image) {
        const IProtocolItem study = image->Protocol();
        return study && study->ProtocolData().NumberKartImg == numberKartImg
               && study->ProtocolData().NumberIsslImg == numberIsslImg;
    });
    // If no image has these numbers, the row is emptied and the large panel stays as it is.
    ShowStudyInRow(found == images.end() ? nullptr : (*found)->Protocol());
    if (found == images.end())
        return;
    // With EnableChange down, ImageChanged stops before it fills or marks the row, so both are
    // done here. The row has to hold the study before one of its images can be made active.
    ShowImage(*found);
    FSeriesRow->SetActiveImage(*found);
}

void TfrmAnalisImageFlu::ImageListChanged()
{
    // The panel takes up the changed list first, because ActiveImage reads what its views show
    // afterwards.
    FPanelIsobr->ReLoadPanelImageAll();
    const IIsobr image = ActiveImage();
    ShowStudyInRow(image ? image->Protocol() : nullptr);
    if (image)
        FSeriesRow->SetActiveImage(image);
}

void TfrmAnalisImageFlu::SetProtocolList(const TImagesProtocolIDList &protocols)
{
    DeleteWindow(FPrintForm);
    FPrintedImages.Clear();
    FSeriesRow->ShowImages({});
    // The panel was given the address of FIsobrList, so its views are cleared before the list is.
    FPanelIsobr->ClearPanelAll();
    FIsobrList.Clear();
    FProtocolList = protocols;
}

void TfrmAnalisImageFlu::SaveSettings(TIniFileKIV &file)
{
    // Read from the widget, since the user may have dragged the splitter since the settings were
    // loaded.
    FluorographSettings().SeriesPanelHeight = SeriesPanel().height();
    FluorographSettings().Save(file);
}

std::intptr_t TfrmAnalisImageFlu::HandleFormMessage(const TFormMessage &message)
{
    RepaintChanges(Panel(), message);
    for (TPanelImage *const panel : SeriesPanel().ImagePanels())
        RepaintChanges(*panel, message);
    return 0;
}

void TfrmAnalisImageFlu::ImageChanged(TPanelImage *panel, std::uint8_t flags)
{
    const IIsobr image = panel->ActiveImage() ? panel->ActiveImage()->IsobrView() : nullptr;
    const bool hasPalette = image && !image->Empty() && image->HasPalette();
    if (flags & icfPalette)
        FStatusLine->ShowPalette(hasPalette ? image->TipPalette() : tpCustom);
    if (!(flags & icfImage))
        return;
    ShowGammaCorr();
    if (FIsmerDialog)
        FIsmerDialog->ShowChanges();
    const IProtocolItem study = image ? image->Protocol() : nullptr;
    // The part above also runs for changes made by code. From here on only the user's own choice
    // counts, and only an image with a study can be reported.
    if (!EnableChange || !study)
        return;
    // Costs little within one study, as the row leaves an equal set of images alone.
    ShowStudyInRow(study);
    FSeriesRow->SetActiveImage(image);
    const TImagesProtocolData2 &data = study->ProtocolData();
    FFrameFluorographOwner.ActiveProtocolChanged(data.NumberKartProt, data.NumberIsslProt);
}

// A curve of the menu or of the file shows as the step that it comes closest to, so that the next
// one up is brighter.
void TfrmAnalisImageFlu::ShowGammaCorr()
{
    if (!edtGammaKorr)
        return;
    const IIsobr image = ActiveImage();
    TLUTData lut = image ? image->Lut() : TLUTData();
    // In MONOCHROME1 the lowest value is shown white, so the curve is turned round before it is
    // compared with the steps.
    if (image && image->DicomHeaderData().PhotometricInterpretation == piMonochrome1)
        lut = InverseLUT(lut);
    // Otherwise setValue would run the handler from CreateTools, which would replace the image's
    // curve with the nearest step.
    const QSignalBlocker silent(edtGammaKorr);
    edtGammaKorr->setValue(image && lut.empty() && image->HasPalette() ? image->GammaCorr()
                                                                       : NearestGammaIndex(lut));
}

void TfrmAnalisImageFlu::GetMouseDownEvent(TPanelImage *, TMouseButtonEventMode &left,
                                           TMouseButtonEventMode &right, TViewMouseEvent &event)
{
    // Both buttons can be off, which leaves the left button without a task. The dialog is asked
    // last, so that it can change either choice.
    left = sbtJarkKontr->isChecked() ? bmWindowWidthCenter : sbtZoom->isChecked() ? bmZoom : bmModeNone;
    right = bmMoveImage;
    if (TfrmIsmerDLG *const dialog = FIsmerDialog->IsmerForm())
        dialog->GetMouseDownEvent(left, right, event);
}

void TfrmAnalisImageFlu::GetMouseMoveEvent(QCursor &cursor, TViewMouseEvent &event)
{
    if (TfrmIsmerDLG *const dialog = FIsmerDialog->IsmerForm())
        dialog->GetMouseMoveEvent(cursor, event);
}

void TfrmAnalisImageFlu::GetMouseUpEvent(bool &rightButtonUsed, TViewMouseEvent &event)
{
    if (TfrmIsmerDLG *const dialog = FIsmerDialog->IsmerForm())
        dialog->GetMouseUpEvent(rightButtonUsed, event);
}

void TfrmAnalisImageFlu::ShowPixelValue(int x, int y, TImageView *view)
{
    // Remembered before the checks, so that PictureChanged can try the same place again once the
    // picture has changed.
    FPixelView = view;
    FPixelPos = {x, y};
    const IIsobrPanelItem item = FIsmerDialog->GetViewPanelItem(*view);
    if (!item || item->IsobrPanelData.ImageViewArea.Zoom <= 0)
        return;
    const TPoint pixel = view->ImagePixelAt({x, y});
    // The mouse may be beside the picture: at a width of 512, column -3 becomes 0 and column 600
    // becomes 511.
    FStatusLine->ShowPixel(*item->Isobr, {std::clamp(pixel.X, 0, item->Isobr->Width() - 1),
                                          std::clamp(pixel.Y, 0, item->Isobr->Height() - 1)});
}

void TfrmAnalisImageFlu::PictureChanged(TImageView &view)
{
    if (FIsmerDialog)
        FIsmerDialog->ShowChanges();
    if (&view != FPixelView)
        return;
    // Cleared first, because ShowPixelValue may return early and would then leave the old value
    // standing.
    FStatusLine->ClearPixel();
    ShowPixelValue(FPixelPos.x(), FPixelPos.y(), &view);
}

void TfrmAnalisImageFlu::wheelEvent(QWheelEvent *event)
{
    constexpr int notch = 120;
    event->accept();
    // Fine wheels and touchpads send parts of a notch, which add up here. Three steps of 50 make
    // 150: one notch is scrolled and 30 remains. Division rounds towards zero, so -150 likewise
    // gives -1 and leaves -30.
    FWheelDelta += event->angleDelta().y();
    const int notches = FWheelDelta / notch;
    FWheelDelta -= notches * notch;
    if (notches != 0)
        Panel().ScrollImages(Panel().ScrollPos() - notches);
}
