#pragma once

#include "image_model/image/isobr.h"

class TLexemImages;

// Everything that a study package has, in an empty folder: the images with their measurements, the
// tables that list them, a DICOMDIR, and this program to show them. It goes on a disc or by mail.
// The document is the study's protocol, and is left out where patients have no names.
void WriteStudyPackage(const QString &folder, const std::vector<IIsobr> &images, TLexemImages &lexems,
                       const QByteArray &protocolDocument);
