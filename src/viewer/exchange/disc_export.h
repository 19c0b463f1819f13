#pragma once

#include "image_model/image/isobr.h"

class TLexemImages;
class QByteArray;

// Hands the images to the program that burns discs; raises when there is none beside this one.
void SaveImagesToCD(const std::vector<IIsobr> &images, TLexemImages &lexems,
                    const QByteArray &protocolDocument);
