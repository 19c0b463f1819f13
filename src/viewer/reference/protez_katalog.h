#pragma once

#include "image_model/image/isobr.h"
#include "viewer/reference/tree_lexem.h"

class QToolButton;
class TkivIsmerLine;
class TProtezPanel;
class TReferenceTables;

// The catalogue of implants in the host's reference editor: a tree of sections and templates, and the
// picture of the chosen one, which a line of known length gives its size.
class TfrmProtezKatalog : public QWidget, private ITreeLexemOwner {
public:
    TfrmProtezKatalog(QWidget *parent, TReferenceTables &tables);

private:
    void LexemTreeChange(TkivTreeNode *node) override;
    void LoadPicture();
    void Store(int id, const IIsobr &image);
    void ToolChosen(QToolButton &button);
    void LineDrawn(const std::shared_ptr<TkivIsmerLine> &line);
    void Calibrate(const std::shared_ptr<TkivIsmerLine> &line);

    TReferenceTables &FTables;
    int FShownID = 0; // of the template
    TfrmTreeLexem *FTreeLex = nullptr;
    TProtezPanel *pnlProtezPanel = nullptr;
    QToolButton *btnLoad = nullptr, *btnKalibr = nullptr, *sbtIsmer = nullptr;
};
