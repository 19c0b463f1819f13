#pragma once

#include "measure/regions/activity_curves.h"

#include <QDialog>

class QComboBox;
class QGridLayout;
class QLineEdit;
class TActivityPlot;
class TIsobrItemList;

// Who opens the window of time-activity curves.
class IVremAktOwner {
public:
    virtual ~IVremAktOwner() = default;
    virtual void AddChartImage(const IIsobr &image) = 0;
    virtual std::unique_ptr<TIsobrItemList> GetActiveImages() = 0; // films and their regions
    virtual QString GetConfigFileName() = 0;
};

// What the regions of a film count over the time of the study: one curve for each. Changes to a
// curve stay in the window.
class TfrmVremAkt : public QDialog {
public:
    // Seconds, for films that do not know how long their frames took.
    TfrmVremAkt(QWidget *parent, IVremAktOwner &owner, double unknownFrameTime = 0);
    ~TfrmVremAkt() override;

private:
    using THandler = void (TfrmVremAkt::*)();

    void CreateButtons(QLayout &buttons);
    void BuildCurves();
    void ShowCurves();
    void ShowIndicatorValues();
    TActivityCurve *CurrentCurve();
    void ChangeCurve(const std::function<void(TActivityCurve &)> &change);
    TActivityCurve *AskForRegion(const QString &prompt); // null: the user gave none that exists

    void Smooth3();
    void Smooth5();
    void SubtractBackground();
    void NormalizeArea();
    void CalcParameters();
    void EditParameters();
    void SaveChart();

    IVremAktOwner &FVremAktOwner;
    const double FUnknownFrameTime;
    IProtocolItem FSaveProtocol; // of the first film
    TActivityCurves FCurves;
    QStringList FParameters; // the heading first
    TActivityPlot *const chrSpektr;
    QLineEdit *FTime = nullptr, *FActivity = nullptr;
    QComboBox *cmbCurrentOblastj = nullptr;
};
