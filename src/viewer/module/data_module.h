#pragma once

#include <QString>

// What a viewer window is opened for.
enum TAnalisIsobrMode : std::uint8_t {
    raSmotr,  // a protocol's images, to look at
    raRedakt, // and to change
    raNoLoad,
    raImageViewer,   // the program by itself
    raDicomQRViewer, // files from a DICOM archive
    raAtlas,
    raImageViewerARM,
    raWEBImageViewer
};

// What the windows know of the program around them. By itself the program answers with
// the defaults below.
class TdtmAnalisIMG {
public:
    QString ConfigFileName() const;
    QString GetKlinikaName() const { return {}; }
    bool ImageSizeZoomWindowLevelPrintered() const { return true; }
    bool ArhNumberPrintered() const { return false; }
    bool ImageOrientationPrintered() const { return true; }
    bool PatientIDPrintered() const { return false; }
};
