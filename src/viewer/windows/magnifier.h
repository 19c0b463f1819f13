#pragma once

#include <QObject>

class TfrmPanelImageAll;
class TfrmViewZoom;
class TImageView;

// Opens the magnifier over the viewing area and gives it its pictures.
class TMagnifier : public QObject {
public:
    explicit TMagnifier(TfrmPanelImageAll &panels) : FPanels(panels) {}
    ~TMagnifier() override { Hide(); }

    bool Show(); // over the active view; false without one
    void Hide();

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    void GetImage(QImage &picture);
    void ZoomSizeChange();
    TImageView *FindView(QPoint screenPos) const; // that the user sees there
    int ActiveViewSide() const;                   // the shorter one; 0 without an active view

    TfrmPanelImageAll &FPanels;
    TfrmViewZoom *FViewZoom = nullptr;
};
