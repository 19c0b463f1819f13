#pragma once

#include "platform/byte_buffer.h"

#include <QStringList>

class TframeAnalisIsobr;

// Images that other programs and windows hand to a viewer window.

void ImportImagesFromDicomFiles(TframeAnalisIsobr &frame, const QStringList &files);
// Retrieved studies: each lies in a subfolder that has the UID's name.
void ImportImagesFromDicomFiles(TframeAnalisIsobr &frame, const QString &path, const QStringList &studyUIDs);
bool HaveDicomFiles(const QString &path, const QStringList &studyUIDs);             // each of these studies
void ImportDicomImagesFromDirectory(TframeAnalisIsobr &frame, const QString &path); // its ".dcm" files

// What waits in the scanner's folder leaves it: a file is deleted when a window that edits has its
// image, all others go into a subfolder, of which the user is told.
void ImportImagesICR(TframeAnalisIsobr &frame);
void SetAsideImagesICR(); // when no window is there to take them

// These delete a file when a window that edits has its image, and leave all others.
void ImportImageXRayVideo(TframeAnalisIsobr &frame, const QString &fileName);
// Only into a window that edits.
void ImportImageXRayGigEVision(TframeAnalisIsobr &frame, const QString &fileName);
void ImportAVI(TframeAnalisIsobr &frame, const QString &fileName);

void ImportImageBMP(TframeAnalisIsobr &frame, TByteSpan file);
