#pragma once

#include <QString>

class TIsobrItemList;

// The values of all regions of the images as a table of fixed columns in code page 1251. Other
// programs read it: append adds lines to a table that exists.
void ExportRegions(const TIsobrItemList &images, const QString &fileName, bool append);
