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
    void wheelEvent(QWheelEvent *event) override; // scrolls the window behind it
};
