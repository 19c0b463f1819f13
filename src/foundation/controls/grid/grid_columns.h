#pragma once

#include <QString>
#include <QStringList>

class ThxDBGrid;

struct TGridColumn {
    QString FieldName;
    QString Title; // empty: the field's own
    int Width = 0; // 0: what the field's texts need
    bool Visible = true;
    Qt::Alignment Alignment = {}; // none: numbers to the right
    Qt::Alignment TitleAlignment = Qt::AlignLeft;
    bool ReadOnly = false;
    bool HasButton = false; // "..." in the current row
    QStringList PickList{}; // offered when the cell is edited
};

// A column layout as a window keeps it: the visible columns, their order and widths.
void SaveGridColumns(const QString &fileName, const ThxDBGrid &grid);
void LoadGridColumns(const QString &fileName, ThxDBGrid &grid); // nothing without the file

// Scales the visible columns to the grid's width.
void FitGridColumns(ThxDBGrid &grid);
// Centres the titles that fit and shows the others from their beginning.
void AlignGridTitles(ThxDBGrid &grid);
