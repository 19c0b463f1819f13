#pragma once

#include "foundation/work_progress.h"
#include "viewer/exchange/study_of_import.h"
#include "viewer/frame/load_report.h"

#include <filesystem>

class TframeAnalisIsobr;

enum TImportSource : std::uint8_t { isUser, isOtherProgram };

// One import of files into a viewer window. Each image comes under the study that its header names; of
// the user's own files he is asked whose they are when that is not open.
class TImageImport {
public:
    TImageImport(TframeAnalisIsobr &frame, int fileCount, TImportSource source = isOtherProgram);

    // The image, when the window has it now. Objects without a picture are passed over; what fails
    // is told at the end, behind this text.
    IIsobr TryImport(const QString &failure, const std::function<void(TIsobr &)> &read);
    IIsobr ImportImageFile(const std::filesystem::path &file);
    IIsobr ImportImageFile(const QString &fileName);
    bool LeftPages() const { return FLeftPages; }   // in the last file, which the image is but the first of
    void ImportChosenFile(const QString &fileName); // the same, and tells of unknown formats
    // The images that a DICOMDIR lists. The user is asked whether to go on behind one that
    // cannot be read; false when the answer concerns the whole import.
    bool ImportDICOMDIR(const QString &fileName, bool isLastFile);
    bool Stopped() const { return FStopped; } // by the user
    // The window shows what has come, and says what has not. Of a stopped import nothing stays.
    void Finish();

private:
    void TakeBack();
    void DropStudyMadeFor(const IProtocolItem &study);        // unless others have come into it
    IIsobr Import(const std::function<void(TIsobr &)> &read); // raises
    void ShowLeftOut();

    TframeAnalisIsobr &FFrame;
    TWorkProgress FProgress;
    std::optional<TAskedStudies> FAskedStudies;
    bool FStopped = false;
    const int FLastStudyBefore; // its serial number
    std::vector<IIsobr> FImported;
    bool FUnknownFormat = false, FLeftPages = false; // of the last file
    QString FFile;                                   // under way
    QStringList FErrors, FImportedFiles;
    TLeftOutLines FMissing;
};

QString ImportFailure(const QString &fileName);
