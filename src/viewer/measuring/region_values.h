#pragma once

#include "image_model/image/isobr.h"

#include <QWidget>

class IIsmerDLGOwner;
class QGridLayout;
class QLabel;
class QLineEdit;
class QToolButton;
class TEditReal;
class TNumericEdit;
class TOblastj;
class TPlotWidget;
struct TIsobrListPanelItem;

// A length, area or volume (power 1 to 3) of the region. Without a pixel spacing one pixel counts as a
// millimetre, and the figure is in pixels.
QString RegionSizeText(const TOblastj &region, double centimetres, int power);

// The values of one region of the active image, the current one, and how they compare with those
// of its reference region.
class TRegionValuesPanel : public QWidget {
public:
    TRegionValuesPanel(QWidget *parent, IIsmerDLGOwner &owner);

    std::shared_ptr<TOblastj> FindCurrentOblastj() const; // null: there is none of that number
    QString NumberText() const;
    void SelectIndex(int index); // in the active image's list
    void Select(const TOblastj &region);
    void ShowCurrentOblastj(); // again
    void ShowCurrentPixel(const TIsobrListPanelItem &item, QPoint pos);
    void ForgetCurrentPixel(); // when others are shown

private:
    struct TValues { // beside the labels
        QLabel *Value = nullptr, *Unit = nullptr, *Relative = nullptr;
    };

    void CreateNumberRow(QGridLayout &rows);
    TValues AddValues(QGridLayout &rows, const QString &caption);
    void CreateDensityRows(QGridLayout &rows);
    void CreateReferenceRows(QGridLayout &rows);
    void ShowOblastjParams(const TOblastj *region);
    void ShowUnits();
    void ShowVolume(const TOblastj *region);
    void ShowGistogram(const TOblastj *region);
    void StepIndex(int steps);
    void DepthChanged();
    void SelectReference();

    IIsmerDLGOwner &FOwner;
    bool FFilling = false;
    TNumericEdit *edtNumberObl = nullptr;
    QLabel *pnlKolPointIsobr = nullptr;
    TValues FPerimetr, FPlosh, FVolume;
    QLabel *pnlPlotnostj = nullptr, *pnlPlotnSredn = nullptr, *pnlPlotnPrived = nullptr,
           *pnlPlotnOtnosit = nullptr;
    QLineEdit *edtOpornOblastj = nullptr;
    QToolButton *sbtSelectOpornObl = nullptr;
    TEditReal *edtGlubina = nullptr;
    QLabel *FDepthUnit = nullptr;
    QLabel *edtCurrPlotn = nullptr;
    TPlotWidget *chrGist1 = nullptr, *chrGist2 = nullptr;
};
