#pragma once

class TPanelImage;
class TLexemImages;
class QByteArray;

// Hands the images to the program that burns discs. Without one the user chooses a folder for
// them, and burns it with whatever he has.
void SaveImagesToCD(TPanelImage &panel, TLexemImages &lexems, const QByteArray &protocolDocument);
