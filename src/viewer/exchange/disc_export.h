#pragma once

#include "image_model/image/isobr.h"

class TPanelImage;
class TLexemImages;
class QByteArray;
class QWidget;

// Hands the images to the program that burns discs. Without one the user chooses a folder for
// them, and burns it with whatever he has.
void SaveImagesToCD(TPanelImage &panel, TLexemImages &lexems, const QByteArray &protocolDocument);
void SaveImagesToCD(QWidget &opener, const std::vector<IIsobr> &images, TLexemImages &lexems,
                    const QByteArray &protocolDocument);
