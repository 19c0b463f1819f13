/*
 * Hosts one or more image panels in a plain window and plays the form and the owner that they
 * expect. Load() puts an image into the shared list and then into each panel, and the mouse
 * methods send events through the real window. The panels call back into the overrides, which
 * answer from public fields that a test may set, or count the calls for it to check. The window
 * must be exposed before events are sent, and the constructor sees to that.
 */
#pragma once

#include "viewer/panels/panel_image.h"
#include "viewer/panels/scroll_bar.h"

#include "viewer/made_images.h"

#include <QMenu>
#include <QTest>

// A window with panels side by side that answers them as a viewer does.
class TPanelWindow : public QWidget, public IAnalisImageForm, public IPanelImageOwner {
public:
    explicit TPanelWindow(int panelCount = 1, QSize size = {640, 480}, const TPanelOptions &options = {})
    {
        for (int i = 0; i < panelCount; ++i) {
            Panels.push_back(new TPanelImage(this, this, this, options));
            // Integer division gives three panels in 640 pixels the left edges 0, 213 and 426 and
            // a width of 213 each.
            Panels.back()->setGeometry(i * size.width() / panelCount, 0, size.width() / panelCount,
                                       size.height());
        }
        resize(size);
        show();
        // Events are sent to the native window, which must be on the screen to pass them on;
        // failing here is clearer than clicks without effect.
        if (!QTest::qWaitForWindowExposed(this))
            throw std::runtime_error("no window");
    }
    ~TPanelWindow() override
    {
        // The panels refer to this window and its list. As child widgets they would be deleted by
        // the QWidget destructor, after the members are gone, so they are deleted here while the
        // list still exists. Qt then drops them from the children.
        for (TPanelImage *panel : Panels)
            delete panel;
    }

    TPanelImage &Panel(int index = 0) const { return *Panels[index]; }
    // The index counts the views inside the first panel, not the panels.
    TImageView &View(int index = 0) const { return *Panel().ImageView(index); }

    // Loads it as a loader does, one by one.
    IIsobr Load(const TMadeImage &made)
    {
        const IIsobr image = made(Study);
        // The list must know the image before the panels sort it in.
        List.AddNewIsobr(image, false, 0);
        for (TPanelImage *panel : Panels)
            panel->AddIsobrSortSetIndex(image);
        return image;
    }

    // Through the window, as from the system.
    void Press(QWidget &view, QPoint pos, Qt::MouseButton button, Qt::KeyboardModifiers modifiers = {})
    {
        // The position is given relative to the view and converted to the window. Qt then finds
        // the receiving widget itself, including one that holds the mouse since an earlier press.
        QTest::mousePress(windowHandle(), button, modifiers, view.mapTo(this, pos));
    }
    void Move(QWidget &view, QPoint pos) { QTest::mouseMove(windowHandle(), view.mapTo(this, pos)); }
    void Release(QWidget &view, QPoint pos, Qt::MouseButton button)
    {
        QTest::mouseRelease(windowHandle(), button, {}, view.mapTo(this, pos));
    }
    void Drag(QWidget &view, QPoint from, const std::vector<QPoint> &to, Qt::MouseButton button)
    {
        // Needs at least one target point, since the button is released at the last one.
        Press(view, from, button);
        for (const QPoint pos : to)
            Move(view, pos);
        Release(view, to.back(), button);
    }

    void ImageChanged(TPanelImage *, std::uint8_t) override { ++ImageChanges; }
    // Asked on a press: both button modes and the handler come from the fields, so a test can
    // change the meaning of a button between two presses.
    void GetMouseDownEvent(TPanelImage *, TMouseButtonEventMode &left, TMouseButtonEventMode &right,
                           TViewMouseEvent &event) override
    {
        left = LeftMode;
        right = RightMode;
        event = LeftHandler;
    }
    void GetMouseMoveEvent(QCursor &, TViewMouseEvent &) override {}
    bool IsMeasuring() const override { return LeftMode == bmIsmer || MeasuringToolID != 0; }
    void GetMouseUpEvent(bool &, TViewMouseEvent &) override {}
    QMenu *GetSelectPopupMenu(TPanelImage *) override
    {
        // Counted so that a test can tell whether a menu was asked for. Null means there is none
        // to open, and a menu that opened would wait for a choice.
        ++SelectMenus;
        return nullptr;
    }
    void ScrollBarChanged(TPanelImage *, int, int, int) override {}
    QString GetKlinikaName() override { return "Клиника"; }
    bool ImageSizeZoomWindowLevelPrintered() override { return true; }
    bool ArhNumberPrintered() override { return false; }
    bool ImageOrientationPrintered() override { return true; }
    bool PatientIDPrintered() override { return true; }
    bool GetSinchroScroll() override { return SinchroScroll; }
    void ShowPixelValue(int, int, TImageView *) override {}
    bool GetSliceLineVisible() override { return false; }
    void ImageDblClick(TImageView *view) override
    {
        if (OnImageDblClick)
            OnImageDblClick(*view);
    }
    int GetMeasuringToolID(TImageView *, const QMouseEvent &) override { return MeasuringToolID; }
    QMenu *GetMeasuringToolsPopupMenu(ThxCustomMeasuringTool &tool) override
    {
        // Remembers the tool by address without owning it, so the pointer holds only as long as
        // the tool exists.
        ToolOfMenu = &tool;
        return nullptr;
    }
    void MeasuringToolCreated(ThxCustomMeasuringTool *) override { ++ToolsCreated; }

    void ImageOverlayCreated(TImageView &, const std::shared_ptr<TkivImageOverlay> &) override
    {
        ++OverlaysCreated;
    }

    TPanelImage *GetActivePanel() override { return ActivePanel; }
    void SetActivePanel(TPanelImage *panel) override { ActivePanel = panel; }
    TIsobrList *GetIsobrList() override { return &List; }
    const std::vector<TPanelImage *> &ImagePanels() const override { return Panels; }
    void SynchroScrollPoint3D(TPanelImage *sender, const ThxPoint3D &point) override
    {
        // The sender already shows the point. Scrolling it as well would move the panel that the
        // user is working in.
        for (TPanelImage *panel : Panels)
            if (panel != sender)
                panel->ScrollToNearestSlice(point);
    }

    const IProtocolItem Study = MakeStudy();
    // One list serves all the panels, as their order and contents have to agree.
    TIsobrList List;
    std::vector<TPanelImage *> Panels;
    TPanelImage *ActivePanel = nullptr;
    TMouseButtonEventMode LeftMode = bmWindowWidthCenter, RightMode = bmMoveImage;
    TViewMouseEvent LeftHandler;
    int ImageChanges = 0, SelectMenus = 0;
    bool SinchroScroll = false;
    int MeasuringToolID = 0, ToolsCreated = 0, OverlaysCreated = 0;
    ThxCustomMeasuringTool *ToolOfMenu = nullptr;
    std::function<void(TImageView &)> OnImageDblClick;
};
