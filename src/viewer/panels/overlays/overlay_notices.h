#pragma once

#include "image_model/image/isobr.h"

// Changes of an image's overlays that every window with a view of it must hear of.
void OverlayChanged(const IIsobr &image);
void DeleteImageOverlay(const IIsobr &image, const TkivImageOverlay *overlay);
// With them go the image's measuring tools, and what lies on selected images where one of
// these is active.
void DeleteAllImageOverlays(const IIsobr &image);
