/*
 * Keeps a grid's column layout in a text file and fits widths and titles to the space at hand.
 * Each change is made on a copy of the grid's columns and handed back whole through SetColumns, so
 * an error on the way leaves the grid as it was.
 */
#include "foundation/controls/grid/grid_columns.h"

#include "foundation/controls/grid/db_grid.h"
#include "platform/files/byte_stream.h"
#include "platform/rounding.h"
#include "platform/text/code_page.h"

#include <QFileInfo>

#include <algorithm>
#include <stdexcept>

void SaveGridColumns(const QString &fileName, const ThxDBGrid &grid)
{
    QString text;
    for (const TGridColumn &column : grid.Columns()) {
        if (column.Visible)
            text += column.FieldName + '=' + QString::number(column.Width) + "\r\n";
    }
    // Converted before the file is opened, so a failure here doesn't touch the old one.
    const std::string bytes = ToAnsi(text);
    TFileStream file(fileName, TFileMode::Replace);
    file.Write(bytes.data(), bytes.size());
    file.Commit();
}

void LoadGridColumns(const QString &fileName, ThxDBGrid &grid)
{
    if (!QFileInfo::exists(fileName))
        return;
    TFileStream file(fileName, TFileMode::OpenRead);
    const TByteBuffer bytes = file.ReadBuffer(static_cast<std::uint64_t>(file.Size()));
    const QString text = DecodeText({reinterpret_cast<const char *>(bytes.Data()), bytes.Size()});

    std::vector<TGridColumn> columns = grid.Columns();
    for (TGridColumn &column : columns)
        column.Visible = false;
    // Columns before place are already set, in the file's order. With A, B, C in the grid and C, A
    // in the file, the result is C, A, B with B hidden. The search starts at place, so a name that
    // comes twice counts once.
    auto place = columns.begin();
    for (const QString &line : text.split('\n', Qt::SkipEmptyParts)) {
        const QString name = line.section('=', 0, 0).trimmed();
        const auto column =
            std::find_if(place, columns.end(), [&](const TGridColumn &c) { return c.FieldName == name; });
        if (column == columns.end())
            continue;
        bool ok = false;
        const QString width = line.section('=', 1).trimmed();
        column->Width = width.toInt(&ok);
        if (!ok)
            throw std::runtime_error(("'" + width + "' is not a valid integer value").toStdString());
        column->Visible = true;
        std::rotate(place, column, column + 1);
        ++place;
    }
    grid.SetColumns(std::move(columns));
}

void FitGridColumns(ThxDBGrid &grid)
{
    std::vector<TGridColumn> columns = grid.Columns();
    int sum = 0, count = 0;
    TGridColumn *last = nullptr;
    for (TGridColumn &column : columns) {
        if (!column.Visible)
            continue;
        sum += column.Width;
        ++count;
        last = &column;
    }
    // Also keeps the division below from a zero sum; past this point last is set.
    if (sum <= 0)
        return;
    const int available = grid.SpaceForColumns();
    int newSum = 0;
    for (TGridColumn &column : columns) {
        if (!column.Visible)
            continue;
        // One pixel for each visible column is held back. Widths 100 and 200 with 602 available
        // share 600 and become 200 and 400.
        column.Width = std::max(1, RoundTo(double{1} * column.Width * (available - count) / sum));
        newSum += column.Width;
    }
    // The last column takes what rounding left over or used too much.
    last->Width = std::max(1, last->Width + available - newSum - count);
    grid.SetColumns(std::move(columns));
    // Reads the widths back from the grid, so it must follow SetColumns.
    AlignGridTitles(grid);
}

void AlignGridTitles(ThxDBGrid &grid)
{
    std::vector<TGridColumn> columns = grid.Columns();
    const QFontMetrics metrics(grid.font());
    for (std::size_t i = 0; i < columns.size(); ++i) {
        const int width = metrics.horizontalAdvance(grid.ColumnTitle(static_cast<int>(i)));
        if (columns[i].Visible)
            columns[i].TitleAlignment = width > columns[i].Width ? Qt::AlignLeft : Qt::AlignHCenter;
    }
    grid.SetColumns(std::move(columns));
}
