#pragma once

#include "viewer/module/lexem_images.h"
#include "viewer/module/reference_tables.h"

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
    // The host keeps its connection.
    explicit TdtmAnalisIMG(TIBDatabase *hostDatabase = nullptr);

    QString ConfigFileName() const;
    QString GetKlinikaName() const { return {}; }
    bool ImageSizeZoomWindowLevelPrintered() const { return true; }
    bool ArhNumberPrintered() const { return false; }
    bool ImageOrientationPrintered() const { return true; }
    bool PatientIDPrintered() const { return false; }
    TLexemImages &LexemIMG() const { return *FLexemIMG; }
    TReferenceTables &ReferenceTables() const { return *FReferenceTables; }

private:
    const std::unique_ptr<TLexemImages> FLexemIMG;
    const std::unique_ptr<TReferenceTables> FReferenceTables;
};
