/*
 * Declares the image row of the fluorography window, which is at once the owner of its panel and
 * the form that the panel reports to. Most of the form's questions get an empty or negative
 * answer, as the row offers neither tools nor menus; only ImageChanged does any work.
 */
#pragma once

#include "viewer/panels/viewing_area.h"

// The row with the images of one study. A click on one is for the window to follow.
class TPanelOwner : public IAnalisImageForm {
public:
    TPanelOwner(QWidget *parent, int colCount, TShowInfoMode showInfoMode);

    TfrmPanelImageAll &SeriesPanel() { return FSeriesPanel; }
    void ShowImages(const std::vector<IIsobr> &images); // the same ones stay as they are
    void SetActiveImage(const IIsobr &image);

    // Has to be set before the user can pick an image: ImageChanged calls it untested, and an
    // empty std::function throws.
    std::function<void(const IIsobr &image)> OnImageClick;

    void ImageChanged(TPanelImage *panel, std::uint8_t flags) override;
    void GetMouseDownEvent(TPanelImage *, TMouseButtonEventMode &, TMouseButtonEventMode &,
                           TViewMouseEvent &) override
    {
    }
    void GetMouseMoveEvent(QCursor &, TViewMouseEvent &) override {}
    void GetMouseUpEvent(bool &, TViewMouseEvent &) override {}
    QMenu *GetSelectPopupMenu(TPanelImage *) override { return nullptr; }
    void ScrollBarChanged(TPanelImage *, int, int, int) override {}
    QString GetKlinikaName() override { return {}; }
    bool ImageSizeZoomWindowLevelPrintered() override { return false; }
    bool ArhNumberPrintered() override { return false; }
    bool ImageOrientationPrintered() override { return false; }
    bool PatientIDPrintered() override { return false; }
    bool GetSinchroScroll() override { return false; }
    void ShowPixelValue(int, int, TImageView *) override {}
    bool GetSliceLineVisible() override { return false; }
    void ImageDblClick(TImageView *) override {}
    int GetMeasuringToolID(TImageView *, const QMouseEvent &) override { return 0; }
    QMenu *GetMeasuringToolsPopupMenu(ThxCustomMeasuringTool &) override { return nullptr; }
    void MeasuringToolCreated(ThxCustomMeasuringTool *) override {}

private:
    // The constructor lays out a single panel, so the first is the only one.
    TPanelImage &Panel() const { return *FSeriesPanel.ImagePanels().front(); }

    // Stands before FSeriesPanel so that it is already false when that panel is built and may
    // report to this object.
    bool EnableChangeSer = false; // what changes is the user's doing
    TfrmPanelImageAll FSeriesPanel;
};
