/*
 * Lets the user pick series in a modal dialog around one image panel that shows the first image of
 * every series. The dialog is also the panel's owner, and most of its answers are empty or refuse,
 * as no tools, menus or slice lines are wanted here. SelectSeriiImages turns the dialog's result
 * into a choice: the series of the active items, all, or no value. The window's size lives in
 * LastSize for the process, and in the settings file too when the data module has a host.
 */
#include "viewer/windows/select_series.h"
#include "viewer/module/module_image_form.h"

#include "foundation/application.h"
#include "foundation/dialog_layout.h"
#include "foundation/message_dialog.h"
#include "foundation/settings_file.h"
#include "foundation/window_placement.h"
#include "platform/window_hub.h"
#include "viewer/module/data_module.h"
#include "viewer/panels/scroll_bar.h"
#include "viewer/panels/window_notices.h"

#include <QHBoxLayout>
#include <QPushButton>
#include <QWheelEvent>

#include <utility>

namespace {

const QString Section = "Выбор серий изображений";

// As the user left it in this process. The program by itself keeps no settings.
struct TWindowSize {
    int Width = 400, Height = 480;
    bool Read = false;
} LastSize;

void ReadLastSize(const TdtmAnalisIMG &dataModule)
{
    // The order matters: without a host Read stays false, so a later call with a host still reads
    // the file. After that the file is not read again, and LastSize in memory counts.
    if (!dataModule.HasHost() || std::exchange(LastSize.Read, true))
        return;
    TIniFileKIV file(dataModule.ConfigFileName());
    LastSize.Width = file.ReadInteger(Section, "WindowWidth", LastSize.Width);
    LastSize.Height = file.ReadInteger(Section, "WindowHeight", LastSize.Height);
}

void KeepSize(const TdtmAnalisIMG &dataModule, QSize size)
{
    // An unchanged size causes no write to the file.
    if (size == QSize(LastSize.Width, LastSize.Height))
        return;
    LastSize.Width = size.width();
    LastSize.Height = size.height();
    if (!dataModule.HasHost())
        return;
    TIniFileKIV file(dataModule.ConfigFileName());
    file.WriteInteger(Section, "WindowWidth", LastSize.Width);
    file.WriteInteger(Section, "WindowHeight", LastSize.Height);
}

// Up to 2 series stand in one column; 3 or 4 get 2 by 2, 5 gets 2 by 3, and from 7 on it is 2 by
// 4, where the series beyond 8 are reached by scrolling.
QSize GridFor(int seriesCount)
{
    return seriesCount <= 2 ? QSize(1, 2) : QSize(2, std::clamp((seriesCount + 1) / 2, 2, 4));
}

class TfrmSelectSeriiImages : public QDialog,
                              public TBroadcastForm,
                              public TModuleImageForm,
                              public IPanelImageOwner {
public:
    TfrmSelectSeriiImages(TIsobrList &images, const TdtmAnalisIMG &dataModule, QPoint leftTop)
        : TModuleImageForm(dataModule), FIsobrList(images)
    {
        AttachToActiveWindow(*this);
        setWindowTitle(Section);
        FPanels.push_back(new TPanelImage(this, this, this, {.ShowInfoMode = imText}));
        auto *const layout = new QHBoxLayout(this);
        layout->addWidget(FPanels.front(), 1);
        auto *const buttons = new QVBoxLayout;
        for (const auto &[caption, result] : {std::pair("OK", mrOk), {"Все", mrAll}, {"Отмена", mrCancel}}) {
            auto *const button = new QPushButton(caption);
            // Each button keeps a copy of its result, because the loop's list is gone by the time
            // of a click.
            ConnectHandler(button, &QPushButton::clicked, this, [this, result = result] { done(result); });
            buttons->addWidget(button);
        }
        buttons->addStretch();
        layout->addLayout(buttons);

        ReadLastSize(dataModule);
        const QRect place = FitRectToWorkArea({leftTop, QSize(LastSize.Width, LastSize.Height)});
        // The fitted size becomes the one to compare with. If a low screen cuts 480 to 450,
        // KeepSize finds 450 unchanged and leaves the file alone, unless the user resizes the
        // window.
        LastSize.Width = place.width();
        LastSize.Height = place.height();
        setGeometry(place);
        const QSize grid = GridFor(images.SeriesList().Count());
        Panel().SetColRowCount(grid.width(), grid.height());
        Panel().SetActive(true);
        Panel().AssignFirstImageInSerii(images);
    }
    // The panel is deleted here and not left to QWidget's destructor, which runs when FPanels and
    // the IPanelImageOwner part that the panel was given are already gone. A deleted child leaves
    // its parent, so it is not deleted twice.
    ~TfrmSelectSeriiImages() override
    {
        Tag = -1;
        KeepSize(FDataModule, size());
        delete FPanels.front();
    }

    // One ID for each active item; the panel was filled with one image per series. With nothing
    // active the list is empty, and only All tells this from the choice of all series.
    TImageSerFilterList Chosen() const
    {
        TImageSerFilterList series;
        for (const IIsobrPanelItem &item : Panel().GetActiveItemList())
            series.push_back(item->Isobr->SeriesID());
        return series;
    }

    // Passes broadcast messages on to the panel, so that it repaints what they report as changed.
    std::intptr_t HandleFormMessage(const TFormMessage &message) override
    {
        RepaintChanges(Panel(), message);
        return 0;
    }

    void ImageChanged(TPanelImage *, std::uint8_t) override {}
    void GetMouseDownEvent(TPanelImage *, TMouseButtonEventMode &left, TMouseButtonEventMode &right,
                           TViewMouseEvent &) override
    {
        // Neither button starts an image tool in this window.
        left = right = bmModeNone;
    }
    void GetMouseMoveEvent(QCursor &, TViewMouseEvent &) override {}
    void GetMouseUpEvent(bool &, TViewMouseEvent &) override {}
    QMenu *GetSelectPopupMenu(TPanelImage *) override { return nullptr; }
    void ScrollBarChanged(TPanelImage *, int, int, int) override {}
    bool GetSinchroScroll() override { return false; }
    void ShowPixelValue(int, int, TImageView *) override {}
    bool GetSliceLineVisible() override { return false; }
    // After the view has dealt with the click.
    void ImageDblClick(TImageView *) override
    {
        QMetaObject::invokeMethod(
            this, [this] { done(mrOk); }, Qt::QueuedConnection);
    }
    int GetMeasuringToolID(TImageView *, const QMouseEvent &) override { return 0; }
    QMenu *GetMeasuringToolsPopupMenu(ThxCustomMeasuringTool &) override { return nullptr; }
    void MeasuringToolCreated(ThxCustomMeasuringTool *) override {}

    // FPanels is still empty while the panel's constructor runs, so a call from there gets null
    // and not the front of an empty vector.
    TPanelImage *GetActivePanel() override { return FPanels.empty() ? nullptr : FPanels.front(); }
    void SetActivePanel(TPanelImage *) override {}
    TIsobrList *GetIsobrList() override { return &FIsobrList; }
    const std::vector<TPanelImage *> &ImagePanels() const override { return FPanels; }
    void SynchroScrollPoint3D(TPanelImage *, const ThxPoint3D &) override {}

protected:
    void wheelEvent(QWheelEvent *event) override
    {
        event->accept();
        // One position per event, whatever its delta; turning the wheel down goes forward. At
        // position 0 a turn up gives -1, which the check drops, as it does a step past
        // MaxActual().
        const int position = Panel().ScrollPos() + (event->angleDelta().y() < 0 ? 1 : -1);
        if (position >= 0 && position <= Panel().ScrollBar().MaxActual())
            Panel().ScrollImages(position);
    }

private:
    TPanelImage &Panel() const { return *FPanels.front(); }

    TIsobrList &FIsobrList;
    std::vector<TPanelImage *> FPanels; // one
};

} // namespace

std::optional<TSeriesChoice> SelectSeriiImages(TIsobrList &images, const TdtmAnalisIMG &dataModule,
                                               QPoint leftTop)
{
    TfrmSelectSeriiImages form(images, dataModule, leftTop);
    switch (form.exec()) {
    case mrOk:
        return TSeriesChoice{form.Chosen(), false};
    case mrAll:
        return TSeriesChoice{{}, true};
    // Reached by the cancel button and also by Esc or closing the window, which reject the dialog.
    default:
        return {};
    }
}
