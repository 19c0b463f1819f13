#pragma once

#include <QWidget>

#include <functional>
#include <optional>

class QButtonGroup;
class QComboBox;
class QLabel;
class TEditReal;

// Millimetres per pixel.
struct TPixelSpacing {
    double X = 0, Y = 0;
};

// Takes a calibration reference's name and known lengths while the user marks it on an image:
// first along x, then along y, or with one line in any direction.
class TfrmKalibr : public QWidget {
public:
    TfrmKalibr(QWidget *owner, const QStringList &names);

    QString EtalonName() const;
    void AskForName();
    void MarkingStarted(); // the kind and the lengths stay as they are from now on

    // A marked segment, in pixels of the image. Answers once the spacing is known. One that has no
    // length in the direction that is measured counts for nothing.
    std::optional<TPixelSpacing> SegmentMarked(QPointF segment);

    std::function<void()> KalibrFormClosed; // by the user

protected:
    void closeEvent(QCloseEvent *event) override;

private:
    void CreateLengths();
    void KindChanged();
    void SetLengthsEnabled(bool value);

    QLabel *const lblInf;
    QButtonGroup *const RadioGroup1;
    QComboBox *const cmbEtalonName;
    QWidget *const pnlVvodXY, *const pnlVvodLine;
    TEditReal *edtRasstX = nullptr, *edtRasstY = nullptr, *edtLineLength = nullptr, *edtPopravka = nullptr;
    double SaveMx = 0; // 0: x has not been marked yet
};
