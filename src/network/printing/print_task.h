#pragma once

#include "dicom/element_list.h"
#include "platform/geometry2d.h"

#include <memory>
#include <optional>
#include <string>
#include <vector>

class QPainter;

// Places of a film: "STANDARD\2,3" has two columns and three rows.
struct TFilmGrid {
    int Columns = 1, Rows = 1;

    int Count() const { return Columns * Rows; }
    static std::optional<TFilmGrid> Parse(const std::string &displayFormat);
};

// A film that a peer has ordered: its layout and the images in the order they have come.
class TDicomPrintTask {
public:
    TDicomPrintTask(const TDicomAttributes &filmBox, TFilmGrid grid);

    // The data set of an image box. Raises without an image in it.
    void AddDataset(std::unique_ptr<TDicomAttributes> imageBox);
    TDicomAttributes *GetItem(int index) const; // the image, null when there is none
    int GetCount() const { return static_cast<int>(FList.size()); }
    // Images beyond the last place stay out.
    void Print(QPainter &canvas, const TRect &page) const;

    const std::string PrintFormat, PrintOrientation, FilmSize;
    const int Rows, Columns;
    bool Printed = false;

private:
    TRect GetCellRect(const TRect &page, int index) const;

    std::vector<std::unique_ptr<TDicomAttributes>> FList;
};
