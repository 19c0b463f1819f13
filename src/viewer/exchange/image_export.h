#pragma once

#include "viewer/panels/panel_image.h"

#include <QPointer>

// The commands that write images to files of the user. None replaces a file unasked. They take the
// images before the user is asked anything: others can arrive meanwhile.

// The selected images of all panels, or the active one.
struct TImagesToExport {
    TImagesToExport(TPanelImage &panel);

    struct TItem {
        QPointer<TPanelImage> Panel;
        IIsobrPanelItem Item;
    };
    const bool Selected;
    std::vector<TItem> Items;
};

// Pictures as the view shows them, or the images themselves (dcm, avi), by the name's extension.
// Several images get numbers behind the name.
void ExportImages(const TImagesToExport &images, const QString &fileName);
// The selected images of the panel, or every loaded one.
std::vector<IIsobr> ImagesForDirectory(TPanelImage &panel);
void SaveImagesDICOMDIR(const std::vector<IIsobr> &images, const QString &path); // with a DICOMDIR
// What goes on a disc: the selected images of all panels, or every loaded one.
std::vector<IIsobr> ImagesForDisc(TPanelImage &panel);
