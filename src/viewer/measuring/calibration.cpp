/*
 * Works out the millimetres per pixel from segments that the user marks over a reference of known
 * length. The kind chosen decides the course: one slanting line gives both spacings at once, while
 * the other kind takes x first, keeps it in SaveMx and waits for y. MarkingStarted locks the
 * inputs, and a segment that cannot be used unlocks them. Closing is just reported, and the owner
 * then removes the window.
 */
#include "viewer/measuring/calibration.h"

#include "foundation/application.h"
#include "foundation/controls/numeric_edits.h"
#include "foundation/dialog_layout.h"

#include <QButtonGroup>
#include <QCloseEvent>
#include <QComboBox>
#include <QGridLayout>
#include <QGroupBox>
#include <QLabel>
#include <QPushButton>
#include <QRadioButton>

#include <cmath>

namespace {

// Also the button ids in RadioGroup1, which checkedId() is compared with.
enum TKalibrKind : int { kkXY, kkLine };

const QString MarkAlong = "Отметьте эталонный отрезок по %1";

TEditReal *AddLength(QGridLayout &rows, const char *caption, double value, double step)
{
    auto *const edit = new TEditReal;
    edit->SetRealValue(value);
    edit->RealIncrement = step;
    const int row = rows.rowCount();
    rows.addWidget(new QLabel(caption), row, 0);
    rows.addWidget(edit, row, 1);
    return edit;
}

} // namespace

TfrmKalibr::TfrmKalibr(QWidget *owner, const QStringList &names)
    : QWidget(owner, Qt::Tool | Qt::WindowTitleHint | Qt::WindowCloseButtonHint),
      lblInf(new QLabel),
      RadioGroup1(new QButtonGroup(this)),
      cmbEtalonName(new QComboBox),
      pnlVvodXY(new QWidget),
      pnlVvodLine(new QWidget)
{
    setWindowTitle("Калибровка изображения");
    lblInf->setFrameStyle(QFrame::Panel | QFrame::Sunken);
    lblInf->setAlignment(Qt::AlignCenter);
    lblInf->setWordWrap(true);
    lblInf->setMinimumHeight(3 * fontMetrics().height());
    cmbEtalonName->setEditable(true);
    cmbEtalonName->setInsertPolicy(QComboBox::NoInsert);
    cmbEtalonName->setCompleter(nullptr); // it would turn a new name into an old one
    cmbEtalonName->addItems(names);
    // Adding items to an empty box selects the first one, and its name would stand there as if the
    // user had chosen it.
    cmbEtalonName->clearEditText();

    auto *const kinds = new QGroupBox("Вид калибровки");
    auto *const kindsLayout = new QVBoxLayout(kinds);
    for (const auto &[kind, caption] :
         {std::pair(kkXY, "по горизонтали и вертикали"), std::pair(kkLine, "по произвольной линии")}) {
        auto *const choice = new QRadioButton(caption);
        choice->setChecked(kind == kkXY);
        RadioGroup1->addButton(choice, kind);
        kindsLayout->addWidget(choice);
    }
    auto *const cancel = new QPushButton("Отмена");
    auto *const layout = new QVBoxLayout(this);
    layout->addWidget(lblInf);
    layout->addWidget(kinds);
    layout->addWidget(new QLabel("Имя эталона"));
    layout->addWidget(cmbEtalonName);
    layout->addWidget(pnlVvodXY);
    layout->addWidget(pnlVvodLine);
    layout->addWidget(cancel, 0, Qt::AlignRight);
    layout->addStrut(MinimumCaptionedWidth(*this));
    // The window takes the size its layout asks for, so it shrinks or grows when one panel of
    // lengths replaces the other.
    layout->setSizeConstraint(QLayout::SetFixedSize);
    CreateLengths();
    KindChanged();
    // Fires twice for a change, for the button that goes off and the one that goes on. KindChanged
    // reads the checked id, so the second run does no harm.
    ConnectHandler(RadioGroup1, &QButtonGroup::idToggled, this, [this](int, bool) { KindChanged(); });
    ConnectHandler(cancel, &QPushButton::clicked, this, [this] { close(); });
}

void TfrmKalibr::CreateLengths()
{
    auto *const xy = new QGridLayout(pnlVvodXY);
    xy->addWidget(new QLabel("Расстояние, мм"), 0, 0, 1, 2);
    edtRasstX = AddLength(*xy, "по X", 50, 1);
    edtRasstY = AddLength(*xy, "по Y", 50, 1);
    auto *const line = new QGridLayout(pnlVvodLine);
    edtLineLength = AddLength(*line, "Длина линии в мм", 50, 1);
    edtPopravka = AddLength(*line, "Поправочн. коэфф. (Y/X)", 1, 0.1);
    for (QLayout *layout : {xy, line})
        layout->setContentsMargins(0, 0, 0, 0);
}

void TfrmKalibr::KindChanged()
{
    const bool isLine = RadioGroup1->checkedId() == kkLine;
    // Another kind starts afresh; an x already measured is dropped.
    SaveMx = 0;
    pnlVvodXY->setVisible(!isLine);
    pnlVvodLine->setVisible(isLine);
    lblInf->setText(isLine ? "Отметьте эталонный отрезок\n в произвольном направлении" : MarkAlong.arg("X"));
}

QString TfrmKalibr::EtalonName() const
{
    return cmbEtalonName->currentText().trimmed();
}

void TfrmKalibr::AskForName()
{
    activateWindow();
    cmbEtalonName->setFocus();
}

void TfrmKalibr::SetLengthsEnabled(bool value)
{
    for (QAbstractButton *choice : RadioGroup1->buttons())
        choice->setEnabled(value);
    pnlVvodXY->setEnabled(value);
    pnlVvodLine->setEnabled(value);
}

void TfrmKalibr::MarkingStarted()
{
    SetLengthsEnabled(false);
}

std::optional<TPixelSpacing> TfrmKalibr::SegmentMarked(QPointF segment)
{
    // 0 stands for a spacing that cannot be had, from a length or a segment that is not positive.
    const auto spacing = [](double length, double pixels) {
        return length > 0 && pixels > 0 ? length / pixels : 0;
    };
    if (RadioGroup1->checkedId() == kkLine) {
        const double k = edtPopravka->RealValue();
        // The correction k is the y spacing over the x spacing, so y pixels are weighted by k
        // before the length is taken. With k = 2, a line of 60 by 40 pixels and 50 mm, hypot(80,
        // 60) is 100, which gives x = 0.5 and y = 1.
        const double x = spacing(edtLineLength->RealValue(), std::hypot(k * segment.y(), segment.x()));
        if (x > 0 && k > 0)
            return TPixelSpacing{x, k * x};
    } else if (SaveMx == 0) {
        // Just the x part of the segment counts: 50 mm over 200 pixels give 0.25, however far the
        // line strays in y.
        SaveMx = spacing(edtRasstX->RealValue(), std::abs(segment.x()));
        if (SaveMx > 0) {
            lblInf->setText(MarkAlong.arg("Y"));
            // The lengths stay locked here, as the calibration is half done.
            return {};
        }
    } else if (const double y = spacing(edtRasstY->RealValue(), std::abs(segment.y())); y > 0) {
        return TPixelSpacing{SaveMx, y};
    }
    SetLengthsEnabled(true); // a length can be what is wrong
    return {};
}

void TfrmKalibr::closeEvent(QCloseEvent *event)
{
    event->ignore(); // its owner deletes it
    // The cancel button comes here too, through close(). The callback has to be set by then, since
    // calling an empty std::function throws.
    KalibrFormClosed();
}
