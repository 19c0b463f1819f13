#pragma once

#include <QWidget>

// Nothing is painted until the end of the block, and the flag is set.
class TUpdatePause {
public:
    TUpdatePause(QWidget &widget, bool &flag) : FWidget(widget), FFlag(flag)
    {
        FFlag = true;
        FWidget.setUpdatesEnabled(false);
    }
    ~TUpdatePause()
    {
        FFlag = false;
        FWidget.setUpdatesEnabled(true);
    }
    TUpdatePause(const TUpdatePause &) = delete;
    TUpdatePause &operator=(const TUpdatePause &) = delete;

private:
    QWidget &FWidget;
    bool &FFlag;
};
