#pragma once

#include <QAbstractTableModel>

class TField;
class ThxDBGrid;

// Gives the grid's view its rows and columns and takes what is typed into a cell. The
// values stay in the dataset: row i is its record i + 1.
class TGridModel : public QAbstractTableModel {
public:
    explicit TGridModel(ThxDBGrid &grid);

    void ReadRowCount(); // rows may have come, gone or moved
    void ReadColumns();

    int rowCount(const QModelIndex &parent = {}) const override { return parent.isValid() ? 0 : FRowCount; }
    int columnCount(const QModelIndex &parent = {}) const override;
    QVariant data(const QModelIndex &index, int role) const override;
    bool setData(const QModelIndex &index, const QVariant &value, int role) override;
    Qt::ItemFlags flags(const QModelIndex &index) const override;

private:
    ThxDBGrid &FGrid;
    int FRowCount = 0;
};
