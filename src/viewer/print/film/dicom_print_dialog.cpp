#include "viewer/print/film/dicom_print_dialog.h"

#include "foundation/application.h"
#include "foundation/message_dialog.h"

#include <QButtonGroup>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QGroupBox>
#include <QLabel>
#include <QListWidget>
#include <QPushButton>
#include <QRadioButton>
#include <QVBoxLayout>

#include <algorithm>

namespace {

QDialogButtonBox *AddButtons(QDialog &dialog, QBoxLayout &layout)
{
    auto *const buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    buttons->button(QDialogButtonBox::Ok)->setText("OK");
    buttons->button(QDialogButtonBox::Cancel)->setText("Отмена");
    ConnectHandler(buttons, &QDialogButtonBox::accepted, &dialog, &QDialog::accept);
    ConnectHandler(buttons, &QDialogButtonBox::rejected, &dialog, &QDialog::reject);
    layout.addWidget(buttons);
    return buttons;
}

class TfrmDICOMPrintDLG : public QDialog {
public:
    TfrmDICOMPrintDLG(QWidget *parent, TReferenceTables &tables, int printerID, const TFilmFormat &film);

    int PrinterID() const { return ComboBox1->currentData().toInt(); }
    TFilmFormat Film() const
    {
        return ParseFormatLine(ComboBox2->currentText(),
                               FLandscape->isChecked() ? dpoLandSCape : dpoPortrait);
    }

private:
    void PrinterChange(const QString &wantedLine);

    TReferenceTables &FTables;
    QComboBox *const ComboBox1, *const ComboBox2; // printers, films
    QRadioButton *const FLandscape;
};

TfrmDICOMPrintDLG::TfrmDICOMPrintDLG(QWidget *parent, TReferenceTables &tables, int printerID,
                                     const TFilmFormat &film)
    : QDialog(parent),
      FTables(tables),
      ComboBox1(new QComboBox),
      ComboBox2(new QComboBox),
      FLandscape(new QRadioButton("альбомная"))
{
    setWindowTitle("Печать на DICOM принтере");
    auto *const layout = new QVBoxLayout(this);
    layout->setSizeConstraint(QLayout::SetFixedSize);
    for (const auto &[caption, box] : {std::pair("Принтер", ComboBox1), {"Формат", ComboBox2}}) {
        layout->addWidget(new QLabel(caption));
        box->setMinimumWidth(fontMetrics().averageCharWidth() * 45);
        layout->addWidget(box);
    }
    auto *const orientation = new QGroupBox("Ориентация");
    auto *const choices = new QHBoxLayout(orientation);
    auto *const portrait = new QRadioButton("книжная");
    choices->addWidget(portrait);
    choices->addWidget(FLandscape);
    (film.Orientation == dpoLandSCape ? FLandscape : portrait)->setChecked(true);
    layout->addWidget(orientation);
    QPushButton *const ok = AddButtons(*this, *layout)->button(QDialogButtonBox::Ok);

    for (const TReferenceItem &printer : tables.GetDICOMPrinters())
        ComboBox1->addItem(printer.Text, printer.ID);
    ComboBox1->setCurrentIndex(ComboBox1->findData(printerID));
    ok->setEnabled(ComboBox1->currentIndex() >= 0);
    const QString line = FormatLine(film.PageFormat, film.MediumType);
    ConnectHandler(ComboBox1, &QComboBox::currentIndexChanged, this, [this, line, ok](int index) {
        ok->setEnabled(index >= 0);
        PrinterChange(line);
    });
    PrinterChange(line);
}

void TfrmDICOMPrintDLG::PrinterChange(const QString &wantedLine)
{
    ComboBox2->clear();
    if (const auto printer = FTables.GetDICOMPrinterData(PrinterID()))
        ComboBox2->addItems(SplitPageFormats(printer->PageFormats));
    ComboBox2->setCurrentIndex(std::max(ComboBox2->findText(wantedLine), ComboBox2->count() > 0 ? 0 : -1));
}

class TfrmSetPageFormats : public QDialog {
public:
    TfrmSetPageFormats(QWidget *parent, const QString &formats, int longest);

    QString Formats() const { return JoinPageFormats(Lines()); }

private:
    QStringList Lines() const;
    void ShowLine(const QString &line);
    void AddFilm();

    const int FLongest;
    QListWidget *const ListView1;
    QComboBox *const ComboBox2, *const ComboBox1; // sizes, media
};

TfrmSetPageFormats::TfrmSetPageFormats(QWidget *parent, const QString &formats, int longest)
    : QDialog(parent),
      FLongest(longest),
      ListView1(new QListWidget),
      ComboBox2(new QComboBox),
      ComboBox1(new QComboBox)
{
    setWindowTitle("Выбор форматов пленки");
    auto *const layout = new QVBoxLayout(this);
    layout->addWidget(ListView1);
    for (const char *size : FilmSizeIDs())
        ComboBox2->addItem(size);
    for (const char *medium : MediumTypes())
        ComboBox1->addItem(medium);
    auto *const choice = new QFormLayout;
    choice->addRow("Формат", ComboBox2);
    choice->addRow("Тип", ComboBox1);
    layout->addLayout(choice);
    auto *const commands = new QHBoxLayout;
    auto *const add = new QPushButton("Добавить пленку"), *const remove = new QPushButton("Удалить пленку");
    add->setAutoDefault(false);
    remove->setAutoDefault(false);
    commands->addWidget(add);
    commands->addWidget(remove);
    layout->addLayout(commands);
    AddButtons(*this, *layout);

    ConnectHandler(ListView1, &QListWidget::currentTextChanged, this, &TfrmSetPageFormats::ShowLine);
    ConnectHandler(add, &QPushButton::clicked, this, [this] { AddFilm(); });
    ConnectHandler(remove, &QPushButton::clicked, this, [this] { delete ListView1->currentItem(); });
    ListView1->addItems(SplitPageFormats(formats));
    ListView1->setCurrentRow(0);
}

QStringList TfrmSetPageFormats::Lines() const
{
    QStringList lines;
    for (int i = 0; i < ListView1->count(); ++i)
        lines += ListView1->item(i)->text();
    return lines;
}

void TfrmSetPageFormats::ShowLine(const QString &line)
{
    if (line.isEmpty())
        return;
    const TFilmFormat film = ParseFormatLine(line, dpoPortrait);
    ComboBox2->setCurrentText(film.PageFormat);
    ComboBox1->setCurrentText(film.MediumType);
}

void TfrmSetPageFormats::AddFilm()
{
    const QString line = FormatLine(ComboBox2->currentText(), ComboBox1->currentText());
    const QStringList lines = Lines();
    if (lines.contains(line))
        return;
    if (JoinPageFormats(lines + QStringList(line)).size() > FLongest) { // its end would be cut off
        ShowMessageDlg("Для принтера больше нельзя добавить пленок.", mtInformation, {mbOK});
        return;
    }
    ListView1->addItem(line);
}

} // namespace

bool ExecuteDICOMPrintDialog(QWidget *parent, TReferenceTables &tables, int &printerID, TFilmFormat &film)
{
    TfrmDICOMPrintDLG dialog(parent, tables, printerID, film);
    if (dialog.exec() != QDialog::Accepted)
        return false;
    printerID = dialog.PrinterID();
    film = dialog.Film();
    return true;
}

bool EditFilmFormats(QWidget *parent, QString &formats, int longest)
{
    TfrmSetPageFormats dialog(parent, formats, longest);
    if (dialog.exec() != QDialog::Accepted)
        return false;
    formats = dialog.Formats();
    return true;
}
