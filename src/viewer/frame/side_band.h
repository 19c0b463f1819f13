#pragma once

#include <QActionGroup>
#include <QSplitter>

#include <cstdint>
#include <functional>

// A tool along one side of the images. The user chooses the side, and drags the edge between them.
class TSideBand : public QSplitter {
public:
    // Side and thickness are kept in the two settings. The handler hears whether the tool stands
    // left or right of the images, now and after every change.
    TSideBand(QWidget &tool, QWidget &images, std::uint8_t &align, int &size,
              std::function<void(bool atSide)> onAlign, QWidget *parent);

    QList<QAction *> PositionActions() const { return FPositions->actions(); }
    void RememberPlace() const; // in the settings, which other windows change, too

private:
    void SetPanelsAlign(std::uint8_t align);

    QWidget &FTool, &FImages;
    std::uint8_t &FAlign;
    std::uint8_t FOwnAlign = 0;
    int &FSize;
    const std::function<void(bool atSide)> FOnAlign;
    QActionGroup *const FPositions;
};
