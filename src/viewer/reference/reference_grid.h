#pragma once

#include "foundation/controls/grid/db_grid.h"

// A reference table to edit in a frame of the host. What was begun is stored when the frame goes.
class TReferenceGrid : public ThxDBGrid {
public:
    TReferenceGrid(QWidget *parent, TkivClientDataSet &table, std::vector<TGridColumn> columns);
    ~TReferenceGrid() override;

    bool FitsColumns = true;                     // they take the whole width
    std::shared_ptr<TkivClientDataSet> OwnTable; // goes with the grid

protected:
    void resizeEvent(QResizeEvent *event) override;

private:
    TkivClientDataSet &FTable;
};
