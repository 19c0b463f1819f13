#pragma once

#include "image_model/derived/image_mpr.h"
#include "viewer/panels/mpr/mpr_planes.h"
#include "viewer/panels/panel_image.h"

// Shows one plane of a volume. It scrolls by moving the plane, not through a list of images.
class TPanelImageMPR : public TPanelImage {
public:
    TPanelImageMPR(QWidget *parent, IPanelImageOwner *owner, IAnalisImageForm *form,
                   const TPanelOptions &options, TPanelTypeMPR type);

    TPanelTypeMPR PanelTypeMPR() const { return FPanelTypeMPR; }
    const std::shared_ptr<ThxImageMPR> &Image() const { return FImage; }
    void AssignImageMPR(const std::shared_ptr<ThxImageMPR> &image, const std::shared_ptr<TMPRPlanes> &planes);
    void SetScrollMax(int value);

    // Samples the plane anew where it stands: after a change of it or of the volume's mode.
    void UpdateSlice();

    void ScrollImages(int scrollPos, bool scrollSinchroDisabled = false) override;
    void UpdateScrollBar(int scrollPos) override;
    bool ShowsVolume() const override { return true; }
    bool ShowsSeries() const override { return false; }

protected:
    TImageView *CreateImageView() override;

private:
    void ShowSlice(int position);

    const TPanelTypeMPR FPanelTypeMPR;
    std::shared_ptr<ThxImageMPR> FImage;
    std::shared_ptr<TMPRPlanes> FPlanes;
};
