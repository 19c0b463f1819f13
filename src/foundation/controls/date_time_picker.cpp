#include "foundation/controls/date_time_picker.h"

#include "platform/text/locale_text.h"

#include <QWheelEvent>

ThxDateTimePicker::ThxDateTimePicker(QWidget *parent) : QDateEdit(QDate::currentDate(), parent)
{
    setCalendarPopup(true);
    setDisplayFormat(DateFormat());
}

TDateTime ThxDateTimePicker::Date() const
{
    return EncodeDate(date().year(), date().month(), date().day());
}

void ThxDateTimePicker::SetDate(TDateTime value)
{
    const TDateTimeParts parts = SplitDateTime(value);
    setDate({parts.Year, parts.Month, parts.Day});
}

void ThxDateTimePicker::wheelEvent(QWheelEvent *event)
{
    event->ignore();
}
