#include "viewer/print/film/film_printing.h"

#include "dicom/new_uid.h"
#include "dicom/object_list/datasets.h"
#include "foundation/thread_message_dialog.h"
#include "imaging/frame.h"
#include "network/printing/print_client.h"
#include "platform/files/temp_folder.h"
#include "platform/rounding.h"
#include "platform/text/code_page.h"
#include "platform/text/exception_text.h"
#include "viewer/print/print_sheets.h"

#include <QCoreApplication>
#include <QPainter>

#include <atomic>
#include <map>
#include <mutex>

namespace {

using TFilms = std::vector<std::vector<TPrintDataItem>>;

// What the user does to the images from now on must not reach the film: letters and pixels would
// no longer belong together.
class TImageCopies {
public:
    IIsobr operator()(const IIsobr &image)
    {
        if (!image)
            return nullptr;
        IIsobr &copy = FCopies[image];
        if (!copy) {
            copy = image->IsKino() ? image->CloneIsobrFrameFromKino(false) : image->CloneIsobr();
            copy->SetSeries(nullptr); // which would count it as one more image
            copy->AddImgRef();        // its pixels are nowhere else
        }
        return copy;
    }

private:
    std::map<IIsobr, IIsobr> FCopies;
};

QString NewFilmFileName()
{
    static std::atomic<int> counter = 1;
    return QStringLiteral("%1/img_prn.%2.%3.dcm")
        .arg(TempFolder(), QString::number(QCoreApplication::applicationPid()), QString::number(++counter));
}

TByteBuffer GrayPixels(const QImage &picture)
{
    auto pixels = TByteBuffer::Zeroed(static_cast<std::size_t>(picture.width()) * picture.height());
    std::uint8_t *gray = pixels.Data();
    for (int y = 0; y < picture.height(); ++y) {
        const auto *row = reinterpret_cast<const QRgb *>(picture.constScanLine(y));
        for (int x = 0; x < picture.width(); ++x)
            *gray++ = static_cast<std::uint8_t>(
                (300 * qRed(row[x]) + 590 * qGreen(row[x]) + 110 * qBlue(row[x]) + 500) / 1000);
    }
    return pixels;
}

// The file goes with the object.
std::unique_ptr<TDicomDataset> NewFilm(const QImage &picture)
{
    auto film = std::make_unique<TDicomDataset>();
    TDicomAttributes &attributes = film->Attributes();
    attributes.AddVariant(0x0008, 0x0016, "1.2.840.10008.5.1.4.1.1.7");
    attributes.AddVariant(0x0008, 0x0018, NewUID());
    attributes.AddVariant(0x0028, 0x0002, 1);
    attributes.AddVariant(0x0028, 0x0004, "MONOCHROME2");
    attributes.AddVariant(0x0028, 0x0010, picture.height());
    attributes.AddVariant(0x0028, 0x0011, picture.width());
    attributes.AddVariant(0x0028, 0x0100, 8);
    attributes.AddVariant(0x0028, 0x0101, 8);
    attributes.AddVariant(0x0028, 0x0102, 7);
    attributes.AddVariant(0x0028, 0x0103, 0);
    attributes.Add(0x7FE0, 0x0010)
        .AddFrame(std::make_unique<TDicomImageData>(tsExplicitLittle, GrayPixels(picture)));
    TDicomSaveOptions options;
    options.KeepStream = options.MustDelete = options.OfBatch = true;
    film->SaveToFile(NewFilmFileName(), options);
    return film;
}

class TPrintThread : public ThxThreadMessageDlg {
public:
    TPrintThread(TFilms printData, const TFilmFormat &film, TDICOMPrinterData printer)
        : FPrintData(std::move(printData)), FFilm(film), FPrinter(std::move(printer))
    {
    }

protected:
    void Execute() override;

private:
    void RenderFilms(TDicomDatasets &films);
    TDicomPrintSettings Settings();

    TFilms FPrintData;
    const TFilmFormat FFilm;
    const TDICOMPrinterData FPrinter;
};

void TPrintThread::Execute()
{
    try {
        TDicomDatasets films;
        RenderFilms(films);
        if (PrintToDicomPrinter(films, Settings()) && DicomPrintErrorText.empty())
            return;
        hxMessageDlg(QStringLiteral("Ошибка печати на Dicom принтере \"%1\".\r\n%2")
                         .arg(FPrinter.Description, QString::fromStdString(DicomPrintErrorText)),
                     mtError, {mbOK});
    } catch (...) {
        hxMessageDlg("Ошибка печати изображений.\r\n" + CurrentExceptionText(), mtError, {mbOK});
    }
}

// A film is a large picture: jobs render one after the other, and into one bitmap each.
void TPrintThread::RenderFilms(TDicomDatasets &films)
{
    static std::mutex rendering;
    const std::scoped_lock lock(rendering);
    QImage bitmap(GetFilmSize(FFilm).Pixels, QImage::Format_RGB32);
    if (bitmap.isNull())
        throw std::bad_alloc();
    for (std::vector<TPrintDataItem> &sheet : FPrintData) {
        bitmap.fill(Qt::black);
        QPainter canvas(&bitmap);
        for (const TPrintDataItem &item : sheet)
            item.Draw(canvas);
        canvas.end();
        films.Add(NewFilm(bitmap));
        sheet.clear();
    }
}

TDicomPrintSettings TPrintThread::Settings()
{
    TDicomPrintSettings settings;
    settings.Host = ToAnsi(FPrinter.HostName);
    settings.Port = FPrinter.Port;
    settings.CallingAETitle = ToAnsi(FPrinter.MyAETitle);
    settings.CalledAETitle = ToAnsi(FPrinter.AETitle);
    settings.FilmOrientation = FFilm.Orientation == dpoLandSCape ? "LANDSCAPE" : "PORTRAIT";
    settings.FilmSizeID = ToAnsi(FFilm.PageFormat);
    settings.MediumType = ToAnsi(FFilm.MediumType);
    settings.OnRetry = [this](const std::string &message) {
        return hxMessageDlg(QString::fromStdString(message), mtError, {mbYes, mbNo}) == mrYes;
    };
    return settings;
}

} // namespace

void StartDICOMPrint(const TPrintSheets &sheets, const TDICOMPrinterData &printer)
{
    TFilms films;
    TImageCopies copies;
    const int count = sheets.PrintedCount();
    for (int tab = 0; tab < count; ++tab) {
        if (!sheets.Page(tab))
            continue;
        films.push_back(sheets.Capture(tab, pdDicom));
        for (TPrintDataItem &item : films.back()) {
            item.IsobrView = copies(item.IsobrView);
            item.RefImage = copies(item.RefImage);
        }
    }
    std::make_shared<TPrintThread>(std::move(films), sheets.Target().Film, printer)->Start();
}
