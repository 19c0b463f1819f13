#pragma once

#include "viewer/print/print_sheets.h"

// Keeps the images of all sheets from the current one on in an unbroken row, adding and removing
// sheets as they need them.
class TSheetFilling {
public:
    TSheetFilling(TPrintSheets &sheets, std::function<void()> addPage)
        : FSheets(sheets), FAddPage(std::move(addPage))
    {
    }

    // The chosen images of a panel. Inserted, they come in front of the image in the active cell, and
    // the next ones behind them. Else they replace it and those behind it; a free cell stands for the
    // last image before it.
    void AddImages(TPanelImage &source, const TPrintCopies &copies, bool insertMode);
    void DeleteImages(); // the selected ones, or the active one

private:
    struct TPlacedItem {
        IIsobrPanelItem Item;
        QSize View; // that it is laid out for
    };

    std::vector<TPlacedItem> CollectItems(std::size_t &activeIndex) const;
    void LayOutItems(const std::vector<TPlacedItem> &items);
    void ActivateCell(int tab, int cell); // counted from that sheet's first one

    TPrintSheets &FSheets;
    const std::function<void()> FAddPage;
};
