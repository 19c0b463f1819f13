#pragma once

#include "image_model/image/isobr.h"

#include <vector>

class TIBDatabase;

// Takes images out of all places that keep them. The current volume gives up its rows; what lies in
// closed ones is listed as deleted. `dicomArchive` may be empty: there is none.

// All of a protocol, of whose volumes only the current one is cleared. The host may have deleted the
// protocol already. Raises while images of it are being saved or loaded here.
void DeleteProtocolImages(TIBDatabase &host, const QString &dicomArchive, const TProtocolLoadDB_ID &protocol,
                          const QString &imageDBVolumes);
// One after another; `deleted` hears of each that is gone, for a later one may fail. Raises at the end
// when the databases no longer had some of them.
void DeleteIsobrFromBD(TIBDatabase &host, const QString &dicomArchive, const std::vector<IIsobr> &images,
                       const std::function<void(const IIsobr &)> &deleted);
