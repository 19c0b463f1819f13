#include "foundation/controls/date_time_picker.h"

#include "platform/text/locale_text.h"

#include <QWheelEvent>

#include <utility>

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

void ThxDateTimePicker::keyPressEvent(QKeyEvent *event)
{
    const QString key = event->text(), format = displayFormat();
    const bool isSeparator = key.size() == 1 && key.front().isPunct() && format.contains(key);
    if (!(std::exchange(FHasMovedOn, false) && isSeparator)) { // which would skip that part
        const int part = currentSectionIndex();
        QDateEdit::keyPressEvent(event);
        FHasMovedOn = key.size() == 1 && key.front().isDigit() && currentSectionIndex() != part;
    }
    // Qt cuts a day down to the month and year that are still to be typed over.
    const auto length = QDate(2000, 12, 31).toString(format).size(); // "M/d" takes two digits each, too
    FTyped = key.isEmpty() ? QString() : (FTyped + key).right(length);
    if (const QDate typed = QDate::fromString(FTyped, format); typed >= minimumDate())
        setDate(typed);
}

void ThxDateTimePicker::wheelEvent(QWheelEvent *event)
{
    event->ignore();
}
