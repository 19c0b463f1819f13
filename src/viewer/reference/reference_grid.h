#pragma once

#include "foundation/controls/grid/db_grid.h"

// A reference table to edit in a frame of the host. What was begun is stored when the frame goes.
class TReferenceGrid : public ThxDBGrid {
public:
    TReferenceGrid(QWidget *parent, TkivClientDataSet &table, std::vector<TGridColumn> columns);
    ~TReferenceGrid() override;

    // To the grid's width. Titles stay whole where longer columns can give them room: they are not
    // much longer than short texts such as dates.
    void FitColumns();

    bool FitsColumns = true;                     // whenever the size changes
    std::shared_ptr<TkivClientDataSet> OwnTable; // goes with the grid

protected:
    void resizeEvent(QResizeEvent *event) override;

private:
    struct TWidth {
        int Wanted = 0, Fitted = 0;
    };

    void TakeWantedWidths();

    TkivClientDataSet &FTable;
    std::map<QString, TWidth> FWidths; // by field
};
