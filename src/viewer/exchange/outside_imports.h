#pragma once

#include "platform/byte_buffer.h"

#include <QDateTime>
#include <QStringList>

#include <vector>

class TframeAnalisIsobr;

// Images that other programs and windows hand to a viewer window.

void ImportImagesFromDicomFiles(TframeAnalisIsobr &frame, const QStringList &files);
// Retrieved studies: each lies in a subfolder that has the UID's name.
void ImportImagesFromDicomFiles(TframeAnalisIsobr &frame, const QString &path, const QStringList &studyUIDs);
bool HaveDicomFiles(const QString &path, const QStringList &studyUIDs);             // each of these studies
void ImportDicomImagesFromDirectory(TframeAnalisIsobr &frame, const QString &path); // its ".dcm" files

// A picture in the scanner's folder, and when it and its description changed last.
struct TScan {
    QString FileName;
    qint64 Size = 0;
    QDateTime Changed, DescriptionChanged;
    bool operator==(const TScan &) const = default;
};
using TScans = std::vector<TScan>;
TScans WaitingScans();

// They leave the scanner's folder: a file is deleted when a window that edits has its image, all
// others go into a subfolder, of which the user is told.
void ImportImagesICR(TframeAnalisIsobr &frame, const TScans &scans = WaitingScans());
void SetAsideImagesICR(const TScans &scans); // when no window can take them
bool AreScansImported();                     // just now: they are still in the folder

// These delete a file when a window that edits has its image, and leave all others.
void ImportImageXRayVideo(TframeAnalisIsobr &frame, const QString &fileName);
// Only into a window that edits.
void ImportImageXRayGigEVision(TframeAnalisIsobr &frame, const QString &fileName);
void ImportAVI(TframeAnalisIsobr &frame, const QString &fileName);

void ImportImageBMP(TframeAnalisIsobr &frame, TByteSpan file);
