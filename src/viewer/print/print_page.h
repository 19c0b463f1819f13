#pragma once

#include "viewer/panels/viewing_area.h"

// How the images of one panel of a sheet are laid out.
struct TColRowCount {
    int ColCount = 1, RowCount = 1;
    double ScaleX = 0, ScaleY = 0; // kept for older versions, which wrote them
    TShowInfoMode ShowInfoMode = imText | imIsmerVisible | imShowRefImage;
    bool operator==(const TColRowCount &) const = default;
};
using TImagesColRowCount = std::vector<TColRowCount>; // one for each panel

// Images that a sheet gets copies of, so that it can be printed when their window has long been
// closed. Copies of images with one reference image share the copy of that.
struct TPrintCopies {
    TIsobrItemList &Images, &References;
    IIsobr RefImageMPR; // shows where the images lie; null: the one that each of them has

    IIsobr CloneImageForPrint(const IIsobr &image) const;
};

// The image area of one sheet of paper or film.
class TfrmPanelImageAllPrint : public TfrmPanelImageAll {
public:
    // printNew: the sheet is filled by hand alone, not with the images of the list.
    TfrmPanelImageAllPrint(QWidget *parent, IAnalisImageForm &form, TIsobrList *list, TShowInfoMode mode,
                           bool printNew);

    void CreatePanels(int cols, int rows, const TImagesColRowCount &images);
    TImagesColRowCount PanelsLayout(const TImagesColRowCount &previous) const;
    // Also lays out what is not shown now: all sheets are printed.
    void PlacePage(const QRect &rect, double screenPerMM);

    // Where the next sheet goes on: the image in the list behind the last one shown here; -1 at
    // its end.
    int GetIndexIsobrForNextPage() const;
    void LinkPanelsImagesFromPrevPanel(int isobrIndex);
    // The chosen images of a panel come to the active cell and those behind it, as they look there.
    void LoadImagesFromPanel(TPanelImage &source, bool insertMode, const TPrintCopies *copies = nullptr);
    bool HasImages() const;

private:
    double FScreenPerMM = 1;
};

// What a panel shows of an image, in a new item for the sheet's panel.
IIsobrPanelItem NewPrintItem(const TIsobrListPanelItem &source, const IIsobr &image, const QSize &sourceView,
                             const TImageView &view);
