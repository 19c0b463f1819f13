#pragma once

#include "image_model/image/isobr.h"

class TPanelImage;

// The commands that write the active images of a panel, or all that are selected, to files of the
// user. None replaces a file unasked.

// Pictures as the view shows them, or the images themselves (dcm, avi), by the name's extension.
// Several images get numbers behind the name.
void ExportImages(TPanelImage &panel, const QString &fileName);
// The selected images of the panel, or every loaded one, with a DICOMDIR in the folder.
void SaveImagesDICOMDIR(TPanelImage &panel, const QString &path);
// What goes on a disc: the selected images of all panels, or every loaded one.
std::vector<IIsobr> ImagesForDisc(TPanelImage &panel);
