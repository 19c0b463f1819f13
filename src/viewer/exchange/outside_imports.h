#pragma once

#include "platform/byte_buffer.h"

#include <QStringList>

class TframeAnalisIsobr;

// Images that other programs and windows hand to a viewer window.

void ImportImagesFromDicomFiles(TframeAnalisIsobr &frame, const QStringList &files);
// Retrieved studies: each lies in a subfolder that has the UID's name.
void ImportImagesFromDicomFiles(TframeAnalisIsobr &frame, const QString &path, const QStringList &studyUIDs);
void ImportDicomImagesFromDirectory(TframeAnalisIsobr &frame, const QString &path); // its ".dcm" files

// These delete a file when a window that edits has its image, and leave all others.
void ImportImagesICR(TframeAnalisIsobr &frame); // what waits in the scanner's folder
void ImportImageXRayVideo(TframeAnalisIsobr &frame, const QString &fileName);
// Only into a window that edits.
void ImportImageXRayGigEVision(TframeAnalisIsobr &frame, const QString &fileName);
void ImportAVI(TframeAnalisIsobr &frame, const QString &fileName);

void ImportImageBMP(TframeAnalisIsobr &frame, TByteSpan file);
