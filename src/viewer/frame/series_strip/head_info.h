#pragma once

#include <QStringList>

class QPainter;
class QWidget;

// A few centred lines at the top of a panel. Empty ones take no room. Where a line has a break, it
// becomes two if the panel is too narrow; what is still too long ends in dots.
class THeadInfo {
public:
    explicit THeadInfo(QWidget &panel) : FPanel(panel) {}

    void SetLines(const QStringList &lines); // the whole texts are the panel's hint too
    int Width() const;                       // of the widest
    int Height(int width) const;
    void Draw(QPainter &canvas, int left, int width) const;

    static constexpr int Top = 2;

private:
    QStringList Lines(int width) const;

    QWidget &FPanel;
    QStringList FLines;
};
