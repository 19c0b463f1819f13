#pragma once

#include "image_model/image/isobr.h"

// Changes of an image's overlays that every window with a view of it must hear of.
void OverlayChanged(const IIsobr &image);
void DeleteImageOverlay(const IIsobr &image, const TkivImageOverlay *overlay);
void DeleteMeasurements(const std::vector<IIsobr> &images); // all overlays and measuring tools
