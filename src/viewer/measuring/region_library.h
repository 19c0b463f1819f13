#pragma once

#include "measure/regions/oblastj.h"

#include <QDialog>

class QComboBox;
class QPushButton;
class TLexemImages;

enum TFormMode : std::uint8_t { fmSaveToSprav, fmLoadFromSprav };

// The outlines that a department keeps under names: saves one there or lets the user choose one.
class TfrmOblIsobr : public QDialog {
public:
    // The region to save; without it one is chosen.
    TfrmOblIsobr(TLexemImages &lexems, int studyOtdelID, std::shared_ptr<TOblastj> saved = nullptr);

    const std::shared_ptr<TOblastj> &Oblastj() const { return FOblastj; } // null: none was chosen

private:
    class TPreview;

    void CreateButtons();
    void NameChanged();
    void Save();
    void Delete();

    TLexemImages &FLexems;
    const int FStudyOtdelID;
    const TFormMode FFormMode;
    std::shared_ptr<TOblastj> FOblastj; // what the preview shows
    QComboBox *edtNameObl = nullptr;
    TPreview *pbxIsobr = nullptr;
    QPushButton *btnDelete = nullptr;
};
