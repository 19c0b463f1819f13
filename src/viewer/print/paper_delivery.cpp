#include "viewer/print/paper_delivery.h"

#include "foundation/work_progress.h"
#include "platform/errors.h"
#include "platform/files/byte_stream.h"
#include "platform/files/temp_folder.h"
#include "platform/work_steps.h"

#include <QFile>
#include <QPrintEngine>
#include <QPrinter>
#include <QProcess>
#include <QTemporaryDir>

#include <algorithm>

namespace {

constexpr int Pause = 50; // milliseconds

// What the print dialog's further pages set: names and values by turns.
constexpr auto CupsOptions = QPrintEngine::PrintEnginePropertyKey(0xfe00);

// Whoever wrote the file reports no failing write. Its end says where its table begins, and a
// byte that is missing anywhere before that moves the table.
bool IsWhole(const QString &pages)
{
    constexpr qint64 endLength = 64;
    QFile file(pages);
    if (!file.open(QIODevice::ReadOnly) || !file.seek(std::max<qint64>(file.size() - endLength, 0)))
        return false;
    const QByteArray end = file.readAll().trimmed(), mark = "startxref";
    const qsizetype place = end.lastIndexOf(mark);
    if (place < 0 || !end.endsWith("%%EOF"))
        return false;
    const qint64 table = end.mid(place + mark.size()).trimmed().split('\n').front().trimmed().toLongLong();
    return file.seek(table) && file.read(4) == "xref";
}

QStringList JobOptions(const QString &name, const QPrinter &printer)
{
    QStringList options = {"-d", name, "-n", QString::number(printer.copyCount())};
    const auto add = [&](const QString &option, const QString &value) {
        options << "-o" << option + '=' + value;
    };
    add("media", printer.pageLayout().pageSize().key());
    add("collate", printer.collateCopies() ? "true" : "false");
    if (printer.duplex() == QPrinter::DuplexLongSide)
        add("sides", "two-sided-long-edge");
    else if (printer.duplex() == QPrinter::DuplexShortSide)
        add("sides", "two-sided-short-edge");
    if (printer.pageOrder() == QPrinter::LastPageFirst)
        add("outputorder", "reverse");
    const QStringList further = printer.printEngine()->property(CupsOptions).toStringList();
    for (qsizetype i = 0; i + 1 < further.size(); i += 2)
        add(further[i], further[i + 1]);
    return options;
}

// A print server on the network can take its time.
void RunPrintCommand(const QString &printer, const QStringList &arguments)
{
    QProcess process;
    process.setProcessChannelMode(QProcess::MergedChannels);
    process.start("lp", arguments);
    if (!process.waitForStarted())
        throw std::runtime_error("Система печати не установлена: нет программы \"lp\".");
    while (!process.waitForFinished(Pause) && process.state() != QProcess::NotRunning)
        TellWorkDone(0);
    if (process.exitStatus() != QProcess::NormalExit || process.exitCode() != 0)
        throw std::runtime_error(QString("Принтер \"%1\" не принял страницы.\r\n%2")
                                     .arg(printer, QString::fromLocal8Bit(process.readAll()).trimmed())
                                     .toStdString());
}

} // namespace

void SendToPrinter(const QString &name, const QPrinter &settings, const QString &pages)
{
    if (name.isEmpty())
        throw std::runtime_error("Принтер не выбран.");
    const QStringList arguments = JobOptions(name, settings) << "--" << pages;
    TWorkProgress progress("Печать", 1);
    progress.StepOrCancel("Передача страниц на принтер...");
    progress.Run([&] { RunPrintCommand(name, arguments); });
}

void PrintPages(const QPrinter &chosen, const std::function<void(QPrinter &pages)> &draw)
{
    const QTemporaryDir folder(TempFolder() + "/print");
    QPrinter pages(QPrinter::HighResolution);
    pages.setOutputFormat(QPrinter::PdfFormat);
    pages.setOutputFileName(folder.filePath("pages.pdf"));
    pages.setResolution(chosen.resolution());
    pages.setPageLayout(chosen.pageLayout());
    pages.setFullPage(true);
    pages.setColorMode(chosen.colorMode());
    draw(pages);
    DeliverPages(chosen, pages.outputFileName());
}

void DeliverPages(const QPrinter &printer, const QString &pages)
{
    if (!IsWhole(pages))
        throw EFileError(
            "Не удалось подготовить страницы к печати. Возможно, на диске нет свободного места.");
    if (printer.outputFileName().isEmpty())
        return SendToPrinter(printer.printerName(), printer, pages);
    TWorkProgress progress("Печать в файл", 1);
    progress.StepOrCancel(printer.outputFileName());
    progress.Run([&] { CopyWholeFile(pages, printer.outputFileName()); });
}
