#pragma once

#include "viewer/frame/actions/actions.h"

#include <QStringList>
#include <QWidget>

#include <vector>

class TkivArrowButton;
class TSliceThicknessBox;

// The viewer's commands as buttons, in rows along the top or bottom of the window or in columns
// along a side. They are as large as they can be with all of them in sight.
class TfrmAnalisImgButtons : public QWidget {
public:
    // Shows those that the list names with "sbtName=1", and of others the usual ones.
    TfrmAnalisImgButtons(const TViewerActions &actions, const QStringList &buttonsVisible, QWidget *parent);

    QStringList GetButtonsVisible() const; // the user's choice, whatever a view mode hides
    void SetButtonsVisible(const QStringList &buttons);
    void SetColumns(bool value); // stands at a side
    void SetGrayGlyphButton();
    TSliceThicknessBox &SliceThickness() const { return *edtSliceThickness; }
    void ShowSliceThickness(bool value);
    void ResizePanel();

    struct TChoice {
        QString Hint;
        bool Shown;
    };
    std::vector<TChoice> Choices() const; // for the user, in the order of the buttons
    void SetChoices(const std::vector<TChoice> &choices);

protected:
    void resizeEvent(QResizeEvent *) override { ResizePanel(); }

private:
    struct TPanelControl {
        QWidget *Widget;
        TkivArrowButton *Button; // null: a line between groups, or the box
        QAction *Action;
        bool Chosen;
    };

    bool IsShown(const TPanelControl &control) const;
    QSize ControlSize(const TPanelControl &control, int side) const;
    // Empty places are hidden. False when some have no room at that size.
    bool PlaceControls(int side, std::vector<QRect> &places) const;

    std::vector<TPanelControl> FControls;
    TSliceThicknessBox *const edtSliceThickness;
    bool FColumns = false;
};
