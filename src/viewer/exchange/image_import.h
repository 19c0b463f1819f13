#pragma once

#include "foundation/work_progress.h"
#include "image_model/image/isobr.h"

class TframeAnalisIsobr;

// One import of files into a viewer window. Each image comes under the study that its header names.
class TImageImport {
public:
    TImageImport(TframeAnalisIsobr &frame, int fileCount);

    // True when the window has the image now. Objects without a picture are passed over; what
    // fails is told at the end, behind this text.
    bool TryImport(const QString &failure, const std::function<void(TIsobr &)> &read);
    bool ImportImageFile(const QString &fileName);
    void ImportChosenFile(const QString &fileName); // the same, and tells of unknown formats
    // The images that a DICOMDIR lists. The user is asked whether to go on behind one that
    // cannot be read; false when the answer concerns the whole import.
    bool ImportDICOMDIR(const QString &fileName, bool isLastFile);
    bool Stopped() const { return FStopped; } // by the user
    // The window shows what has come, and says what has not.
    void Finish();

private:
    bool Import(const std::function<void(TIsobr &)> &read); // raises

    TframeAnalisIsobr &FFrame;
    TWorkProgress FProgress;
    bool FStopped = false;
    IIsobr FFirstImage;
    bool FUnknownFormat = false; // of the last file
    QStringList FErrors, FMissing;
};

QString ImportFailure(const QString &fileName);
