#pragma once

#include <QActionGroup>
#include <QSplitter>

#include <cstdint>

class TfrmAnalisImgButtons;

// The button panel along one side of the images. The user chooses the side, and drags the
// edge between them.
class TButtonsBand : public QSplitter {
public:
    TButtonsBand(TfrmAnalisImgButtons &buttons, QWidget &images, QWidget *parent);

    QList<QAction *> PositionActions() const { return FPositions->actions(); }
    void RememberSize() const; // in the settings

private:
    void SetPanelsAlign(std::uint8_t buttonsAlign);

    TfrmAnalisImgButtons &FButtons;
    QWidget &FImages;
    QActionGroup *const FPositions;
};
