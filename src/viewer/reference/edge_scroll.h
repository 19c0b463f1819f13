#pragma once

#include <QTimer>

#include <functional>

class TkivTreeView;

// Scrolls a tree while the mouse rests near its upper or lower edge.
class TEdgeScroll : public QTimer {
public:
    TEdgeScroll(TkivTreeView &tree, int interval, std::function<void()> onScroll = {});

private:
    void Scroll();

    TkivTreeView &FTree;
    const std::function<void()> FOnScroll;
};
