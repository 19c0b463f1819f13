#pragma once

class TdtmAnalisIMG;
class TPanelImage;

// Send copies of the panel's selected images, or of the active one, as DICOM files.
void ExportImagesToDICOMServer(TPanelImage &panel, const TdtmAnalisIMG &dataModule);
// Without a selection it takes every image of the panel.
void ExportImagesToKonsultServer(TPanelImage &panel, const TdtmAnalisIMG &dataModule);
