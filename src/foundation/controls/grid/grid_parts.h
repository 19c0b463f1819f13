#pragma once

#include <QHeaderView>
#include <QStyledItemDelegate>

class ThxDBGrid;

class TGridCells : public QStyledItemDelegate {
public:
    explicit TGridCells(ThxDBGrid &grid);

    void paint(QPainter *canvas, const QStyleOptionViewItem &option, const QModelIndex &index) const override;
    QWidget *createEditor(QWidget *parent, const QStyleOptionViewItem &option,
                          const QModelIndex &index) const override;

private:
    ThxDBGrid &FGrid;
};

// Titles with sort arrows. Neighbours whose titles begin alike, up to the grid's
// delimiter, stand on one background.
class TGridTitles : public QHeaderView {
public:
    explicit TGridTitles(ThxDBGrid &grid);
    QSize sizeHint() const override;

protected:
    void paintSection(QPainter *canvas, const QRect &rect, int column) const override;

private:
    QString Group(int column) const;
    QRect GroupRect(const QRect &rect, int column) const;
    int Neighbour(int column, int direction) const; // the next one shown, or -1
    void DrawSortArrow(QPainter &canvas, const QRect &rect, bool ascending) const;

    ThxDBGrid &FGrid;
};

// The column before the first that marks the current and the selected rows.
class TGridIndicator : public QHeaderView {
public:
    explicit TGridIndicator(ThxDBGrid &grid);
    QSize sizeHint() const override;

protected:
    void paintSection(QPainter *canvas, const QRect &rect, int row) const override;

private:
    ThxDBGrid &FGrid;
};
