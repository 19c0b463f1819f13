/*
 * Writes the image area of each sheet to a picture file at the resolution of the print target.
 * SaveSheets renders and writes the sheets one after another, but keeps the files open in a list
 * and commits them after the last one. An exception on the way therefore leaves before any file is
 * committed. Sheets without a page of images are passed over.
 */
#include "viewer/print/sheet_export.h"

#include "foundation/message_dialog.h"
#include "foundation/save_dialog.h"
#include "foundation/work_progress.h"
#include "platform/rounding.h"
#include "viewer/panels/output/picture_file.h"
#include "viewer/print/print_sheets.h"

#include <QPainter>

#include <memory>
#include <new>
#include <stdexcept>
#include <vector>

namespace {

// The image area without the margins, as the printer would print it.
QImage RenderPageToBitmap(const TPrintSheets &sheets, int tab)
{
    const TfrmPanelImageAllPrint &page = *sheets.Page(tab);
    const QSizeF sheet = sheets.SheetSize(), pixels = sheets.Target().PageSizePixels();
    // From pixels on the screen to pixels of the page. If a sheet 500 wide stands for 5000 pixels,
    // the factor is 10, and an area 460 wide at x = 20 becomes a picture 4600 wide, drawn with a
    // shift of -200.
    const double mx = pixels.width() / sheet.width(), my = pixels.height() / sheet.height();
    QImage picture(RoundTo(page.width() * mx), RoundTo(page.height() * my), QImage::Format_RGB32);
    // QImage reports a size it cannot allocate by being null, not by throwing.
    if (picture.isNull())
        throw std::bad_alloc();
    picture.fill(Qt::white);
    QPainter canvas(&picture);
    canvas.translate(-page.x() * mx, -page.y() * my);
    for (const TPrintDataItem &item : sheets.Capture(tab, pdPaper))
        item.Draw(canvas);
    return picture;
}

} // namespace

void ExportSheets(const TPrintSheets &sheets)
{
    const QString bitmaps = "Файлы изображений (*.bmp)", jpegs = "Файлы изображений (*.jpg)";
    TSaveDialog dialog(sheets.window(), "Экспорт проекта печати в файл", {}, {bitmaps, jpegs});
    dialog.selectNameFilter(jpegs);
    if (const QString name = dialog.Ask(); !name.isEmpty())
        SaveSheets(sheets, name);
}

void SaveSheets(const TPrintSheets &sheets, const QString &fileName)
{
    const QFileInfo info(fileName);
    const QString extension = info.suffix().toLower();
    if (extension != "bmp" && extension != "jpg" && extension != "jpeg")
        throw std::runtime_error("Листы сохраняются в файлы .bmp или .jpg.");
    // Cuts off the dot too. The extension comes back in lower case: "scan.JPG" becomes
    // "scan01.jpg".
    const QString base = fileName.chopped(extension.size() + 1);
    std::vector<std::unique_ptr<TFileStream>> files; // they take their places together
    TWorkProgress progress("Экспорт проекта печати", sheets.Count());
    bool ask = true;
    for (int tab = 0; tab < sheets.Count(); ++tab) {
        if (!sheets.Page(tab))
            continue;
        // The number is that of the tab, so a sheet that is passed over leaves a gap: with a
        // protocol alone on the first one, the files start at 02.
        const QString number = sheets.Count() < 2 ? QString() : QString::asprintf("%.2d", tab + 1);
        const QString name = base + number + '.' + extension;
        if (ask && QFileInfo::exists(name)) {
            const int answer = ShowMessageDlg(QStringLiteral("Файл \"%1\" существует. Заменить?").arg(name),
                                              mtConfirmation, {mbYes, mbNo, mbCancel, mbYesToAll});
            if (answer == mrNo)
                continue;
            // Any answer but the three known ones ends the loop, not the method: the sheets
            // written before it are still committed below.
            if (answer == mrYesToAll)
                ask = false;
            else if (answer != mrYes)
                break;
        }
        progress.StepOrCancel(name);
        const QImage picture = RenderPageToBitmap(sheets, tab);
        progress.Run([&] {
            files.push_back(std::make_unique<TFileStream>(name, TFileMode::ReplaceUnsynced));
            WritePicture(picture, *files.back());
            files.back()->Flush();
        });
    }
    if (files.empty())
        return;
    // Comes before the first Commit, once for all the files, which were opened as ReplaceUnsynced.
    progress.SyncOrCancel(info.path());
    for (const auto &file : files)
        file->Commit();
}
