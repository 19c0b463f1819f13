/*
 * Runs a chosen filter over the active images and can take the last run back. Before an image is
 * filtered, its pixels go to a temporary file, and FSavedPixels notes where they lie and what the
 * image was like. Return reads them from there, while a new run or restoring the primary images
 * discards them. The file and FSavedPixels belong together and are emptied together by Forget.
 */
#include "viewer/windows/filter_window.h"

#include "foundation/application.h"
#include "foundation/dialog_layout.h"
#include "foundation/wait_cursor.h"
#include "foundation/work_progress.h"
#include "image_model/image/image_name.h"
#include "image_model/image/image_routines.h"
#include "image_model/processing/image_filters.h"
#include "platform/errors.h"
#include "platform/files/temp_folder.h"
#include "viewer/panels/panel_items.h"

#include <QFile>
#include <QGridLayout>
#include <QPushButton>

#include <algorithm>

namespace {

// Compares length and order as well as the steps themselves.
bool SameSteps(const TImageProcessProcedures &a, const TImageProcessProcedures &b)
{
    return std::ranges::equal(a, b, [](const TImageProcessItem &x, const TImageProcessItem &y) {
        return x.Proc == y.Proc && x.Fragment == y.Fragment && x.FilterID == y.FilterID;
    });
}

// Handled in FilterImage and not passed on to FilterIsobr.
constexpr int HalfFrame = 12; // the other numbers are those of FilterIsobr

constexpr struct {
    int Type;
    const char *Caption;
} Filters[] = {{0, "Сглаж. 1"}, {1, "Сглаж. 2"}, {2, "Медиан. 1"},       {3, "Медиан. 2"},
               {10, "ВЧ 1"},    {11, "ВЧ 2"},    {6, "Диффер. 1"},       {7, "Диффер. 2"},
               {8, "Оптим. 1"}, {9, "Оптим. 2"}, {HalfFrame, "Кадр 1/2"}};

// Takes the first number without a file: if Img_001 and Img_002 exist, the result ends in
// Img_003.kz3. The name is not reserved until the caller creates the file.
QString FreeFileName()
{
    for (int n = 1;; ++n)
        if (const QString name = TempFolder() + QString::asprintf("/Img_%.3d.kz3", n); !QFile::exists(name))
            return name;
}

bool CanFilter(const TIsobr &image)
{
    const TDicomImageDataType kind = image.DicomImageDataType();
    return !image.IsKino() && !image.Empty() && (kind == ditImage || kind == ditStructuredReportWithImage);
}

// A view of the pixels and not a copy, so it is taken anew after SetBits.
TByteSpan Pixels(TIsobr &image)
{
    return {image.BitsPtr(), static_cast<std::size_t>(image.SizeIsobr())};
}

} // namespace

TfrmFiltr::TfrmFiltr(QWidget *viewer, IFilterDLGOwner &owner)
    : QWidget(viewer, Qt::Tool | Qt::WindowTitleHint | Qt::WindowCloseButtonHint),
      FOwner(owner),
      FBufferStream(std::make_unique<TFileStream>(FreeFileName(), TFileMode::Create))
{
    // The window deletes itself on closing; the destructor tells the owner, who must not use it
    // after that.
    setAttribute(Qt::WA_DeleteOnClose);
    setWindowTitle("Фильтрация изображений");
    auto *const buttons = new QGridLayout(this);
    buttons->setSpacing(4);
    buttons->setSizeConstraint(QLayout::SetFixedSize);
    for (const int column : {0, 1})
        buttons->setColumnMinimumWidth(column, MinimumCaptionedWidth(*this) / 2);
    const auto add = [&](const char *caption, auto handler) {
        auto *const button = new QPushButton(caption);
        button->setFocusPolicy(Qt::NoFocus);
        ConnectHandler(button, &QPushButton::clicked, this, handler);
        // The count before adding gives the cell, two to a row: the third button has count 2 and
        // goes to row 1, column 0.
        buttons->addWidget(button, buttons->count() / 2, buttons->count() % 2);
    };
    for (const auto &[type, caption] : Filters)
        add(caption, [this, type = type] { Filter(type); });
    add("Возврат", [this] { Return(); });
    add("Исходное", [this] { RestorePrimary(); });
    add("Выход", [this] { close(); });
}

TfrmFiltr::~TfrmFiltr()
{
    // The name is needed after the stream is gone, and the stream has to be closed first because
    // Windows does not delete a file that is open in the usual way.
    const QString fileName = FBufferStream->FileName();
    FBufferStream.reset();
    QFile::remove(fileName);
    FOwner.FilterFormClosed();
}

void TfrmFiltr::Forget()
{
    FSavedPixels.clear();
    FBufferStream->SetPosition(0);
    FBufferStream->SetSize(0);
}

void TfrmFiltr::Filter(int filterType)
{
    const TWaitCursor wait;
    // Only one run can be taken back, so the pixels of the run before are dropped here.
    Forget();
    std::vector<IIsobr> images = FOwner.GetListActiveImages()->Images();
    std::erase_if(images, [](const IIsobr &image) { return !CanFilter(*image); });
    TWorkProgress progress("Фильтр", static_cast<int>(images.size()));
    try {
        for (const IIsobr &image : images) {
            progress.StepOrCancel(ImageName(*image));
            FilterImage(image, filterType);
        }
    } catch (const ECancelled &) {
        progress.Hide();
        // Takes back the images already filtered. Return marks them as modified, so their old
        // flags are set after it, and Forget comes last because both steps need the records.
        Return();
        for (const TSavedPixels &saved : FSavedPixels)
            saved.Image->SetModified(saved.Modified);
        Forget();
        throw;
    }
}

void TfrmFiltr::FilterImage(const IIsobr &image, int filterType)
{
    const TImgRef reference(*image);
    if (!image->BitsPtr())
        return;
    // Serves twice: it is written to the file, and later it shows whether the filter changed
    // anything.
    TByteBuffer before = TByteBuffer::CopyOf(Pixels(*image));
    const std::int64_t position = FBufferStream->Position();
    FBufferStream->Write(before.Data(), before.Size());
    FBufferStream->Flush(); // a full disk shows before the pixels change
    if (filterType == HalfFrame) {
        TByteBuffer interpolated = TByteBuffer::CopyOf(Pixels(*image));
        InterpolateOddRows(interpolated.Data(), image->Width(), image->Height(), image->BitCount(),
                           image->IsGrey16() && !image->DicomHeaderData().PixelRepresentation);
        image->SetBits(std::move(interpolated));
    } else {
        FilterIsobr(*image, filterType);
    }
    // An image that came out the same gets no record and is not marked as modified; its bytes lie
    // unused in the file until Forget.
    if (std::ranges::equal(Pixels(*image), before.Span()))
        return;
    // Noted after the filter, so that FitImage compares with the steps this run left behind, but
    // before PixelsChanged sets the modified flag.
    FSavedPixels.push_back({image, position, image->Width(), image->Height(), image->BitCount(),
                            image->ImageProcessing(), image->Modified()});
    PixelsChanged(image);
}

void TfrmFiltr::PixelsChanged(const IIsobr &image)
{
    ImagesPanelList().RepaintImage(image);
    image->SavePixelsToTempStream();
    image->SetModified(true);
}

// An image that was turned, mirrored or cut since then has other rows and sides.
bool TfrmFiltr::TSavedPixels::FitImage() const
{
    // Equal sides are not enough: a square image turned by 90 degrees keeps them, and the list of
    // steps can tell the difference.
    return Image->Width() == Width && Image->Height() == Height && Image->BitCount() == BitCount
           && SameSteps(Image->ImageProcessing(), Steps);
}

void TfrmFiltr::Return()
{
    const TWaitCursor wait;
    // The records are kept, so pressing the button again restores the same pixels. Images that no
    // longer fit are passed over.
    RunStepsToEnd("Фильтр", "Возврат…", static_cast<int>(FSavedPixels.size()), [this](int i) {
        const TSavedPixels &saved = FSavedPixels[i];
        if (!saved.FitImage())
            return;
        const TImgRef reference(*saved.Image);
        FBufferStream->SetPosition(saved.Position);
        // The size now equals the size saved, because FitImage has found the same sides and bit
        // depth.
        saved.Image->SetBits(FBufferStream->ReadBuffer(static_cast<std::uint64_t>(saved.Image->SizeIsobr())));
        PixelsChanged(saved.Image);
    });
}

void TfrmFiltr::RestorePrimary()
{
    FOwner.RestorePrimaryImage();
    // Runs after the owner has finished, so if restoring raises, the last filter can still be
    // taken back.
    Forget();
}
