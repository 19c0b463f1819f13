#pragma once

#include <QStringList>

class QPainter;
class QWidget;

// A few centred lines at the top of a panel. Empty ones take no room; what is too long for the
// panel ends in dots.
class THeadInfo {
public:
    explicit THeadInfo(QWidget &panel) : FPanel(panel) {}

    void SetLines(const QStringList &lines); // the whole texts are the panel's hint too
    int Width() const;                       // of the widest
    int Height() const;
    void Draw(QPainter &canvas, int left, int width) const;

    static constexpr int Top = 2;

private:
    QWidget &FPanel;
    QStringList FLines;
};
