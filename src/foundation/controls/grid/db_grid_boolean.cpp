/*
 * Shows and toggles fields as check boxes when OnCheckIfBooleanField accepts them and supplies
 * their two stored texts. Painting and toggling both read the state through CheckState, so the
 * picture and the next toggle start from the same value.
 */
#include "foundation/controls/grid/db_grid.h"

#include <QPainter>
#include <QStyleOptionViewItem>

#include <optional>

namespace {

bool CanBeBoolean(TFieldType type)
{
    // The range test relies on the order of the field type enumerators.
    return IsTextField(type) || IsIntegerField(type) || (type >= ftBoolean && type <= ftFMTBcd);
}

// No value for a cell that is neither checked nor unchecked.
std::optional<bool> CheckState(const TField &field, const TBooleanStrings &strings)
{
    if (field.IsNull() || !CanBeBoolean(field.DataType()))
        return {};
    if (field.DataType() == ftBoolean)
        return field.AsBoolean();
    const QString text = field.AsString();
    if (text.compare(strings.True, Qt::CaseInsensitive) == 0)
        return true;
    if (text.compare(strings.False, Qt::CaseInsensitive) == 0)
        return false;
    return {};
}

} // namespace

bool ThxDBGrid::IsBooleanField(const TField *field, TBooleanStrings &strings) const
{
    return field && OnCheckIfBooleanField && OnCheckIfBooleanField(*field, strings);
}

void ThxDBGrid::ToggleBooleanField(int column)
{
    TField *field = ColumnField(column);
    TBooleanStrings strings;
    // BeginEdit comes last because it puts the dataset into editing, which must not happen for a
    // cell that cannot be toggled.
    if (!IsBooleanField(field, strings) || !CanModify(column) || !CanBeBoolean(field->DataType())
        || !BeginEdit())
        return;
    // An empty field or a foreign text counts as unchecked. With the texts Y and N, null becomes Y
    // and then N, or null again with ClearIfFalse.
    const bool checked = !CheckState(*field, strings).value_or(false);
    if (!checked && strings.ClearIfFalse)
        field->Clear();
    else if (field->DataType() == ftBoolean)
        field->SetValue(checked);
    else
        field->SetValue(checked ? strings.True : strings.False);
}

void ThxDBGrid::PaintBoolean(QPainter &canvas, const QRect &rect, const TField &field,
                             const TBooleanStrings &strings) const
{
    // A handler that returns true has drawn the cell itself.
    if (OnDrawBooleanField && OnDrawBooleanField(canvas, rect, field))
        return;
    const std::optional<bool> checked = CheckState(field, strings);
    // A value that is neither of the two leaves the cell without a box.
    if (!checked)
        return;
    QStyleOptionViewItem option;
    option.initFrom(this);
    const int size = style()->pixelMetric(QStyle::PM_IndicatorWidth, &option, this);
    option.rect = QRect(0, 0, size, size);
    option.rect.moveCenter(rect.center());
    option.state.setFlag(*checked ? QStyle::State_On : QStyle::State_Off);
    style()->drawPrimitive(QStyle::PE_IndicatorItemViewItemCheck, &option, &canvas, this);
}
