#pragma once

#include "platform/date_time.h"

#include <QDateEdit>

// A date with a calendar to drop down; never empty.
class ThxDateTimePicker : public QDateEdit {
public:
    explicit ThxDateTimePicker(QWidget *parent = nullptr);

    TDateTime Date() const; // without a time
    void SetDate(TDateTime value);

protected:
    void keyPressEvent(QKeyEvent *event) override;
    void wheelEvent(QWheelEvent *event) override; // scrolls the window behind it

private:
    QString FTyped;           // the last keys, as many as a date has
    bool FHasMovedOn = false; // the last key has filled a part, and the cursor is in the next
};
