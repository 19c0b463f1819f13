#pragma once

#include "viewer/frame/series_strip/head_info.h"
#include "viewer/panels/panel_image.h"

// One series in the strip: its texts, and a thumbnail that pages through its images.
class TSeriesPanel : public QWidget {
public:
    TSeriesPanel(QWidget *parent, const ISeriesItem &series, IPanelImageOwner &owner, IAnalisImageForm &form);
    ~TSeriesPanel() override { delete FImagePanel; }

    TPanelImage &ImagePanel() const { return *FImagePanel; }
    int SeriesID() const { return FSeries->SeriesID(); }
    void UpdatePanel();
    // The panel is as wide as it must be for a square thumbnail.
    int GetNewWidth(int newHeight) const;
    int GetNewHeight(int newWidth) const;

    std::function<void()> OnClick;          // on the thumbnail
    std::function<void(QPoint pos)> OnDrop; // it was dragged there, on the screen

protected:
    void paintEvent(QPaintEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;

private:
    void MousePressed(const QMouseEvent &event);
    void MouseMoved(const QMouseEvent &event);
    void MouseReleased(const QMouseEvent &event);
    void EndDrag();
    int TextsHeight() const { return THeadInfo::Top + FHeadInfo.Height(width()); }
    int ScrollBarWidth() const;

    const ISeriesItem FSeries;
    TPanelImage *const FImagePanel;
    THeadInfo FHeadInfo{*this};
    bool FStartDragImage = false, FDragImage = false; // a drag may begin, is under way
    QPoint FSaveMousePos;
};
