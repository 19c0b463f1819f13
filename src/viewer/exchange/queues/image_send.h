#pragma once

#include "image_model/image/isobr.h"

class TdtmAnalisIMG;
class TPanelImage;

// Both send copies, as DICOM files: of the panel's selected images or of the active one, and of
// those that the caller names.
void ExportImagesToDICOMServer(TPanelImage &panel, const TdtmAnalisIMG &dataModule);
void ExportImagesToKonsultServer(const std::vector<IIsobr> &images, const TdtmAnalisIMG &dataModule);
