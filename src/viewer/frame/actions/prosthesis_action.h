#pragma once

#include <QAction>

#include <functional>

class TkivArrowButton;
class TfrmPanelImageAll;
class TReferenceTables;

// Lays templates of the prosthesis catalogue over images. Hidden without a host, who has it.
class TProsthesisAction : public QObject {
public:
    TProsthesisAction(TkivArrowButton &button, QAction &action, TfrmPanelImageAll &panels,
                      TReferenceTables &tables);

    std::function<void()> OnShow; // the images must show what lies on them

private:
    void Choose(); // the catalogue drops down below the button

    TkivArrowButton &FButton;
    QAction &FAction;
    TfrmPanelImageAll &FPanels;
    TReferenceTables &FTables;
};
