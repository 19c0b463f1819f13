/*
 * Lets the user frame a rectangle, by mouse or by number fields, and cut one image or all of them
 * down to it. FFragment holds the frame in image pixels, and both the picture and the fields are
 * drawn from it. The apply commands copy it into a rectangle remembered by the process, and Cut
 * reads that copy rather than FFragment, so it has to be stored before cutting. A cut or a restore
 * can change the size of the image, so ShowImage runs again afterwards to rebuild the picture and
 * place the frame anew.
 */
#include "viewer/tools/fragment_dlg.h"

#include "foundation/application.h"
#include "foundation/controls/numeric_edits.h"
#include "foundation/theme.h"
#include "foundation/wait_cursor.h"
#include "foundation/work_progress.h"
#include "platform/rounding.h"
#include "viewer/panels/panel_items.h"
#include "viewer/tools/fragment_frame.h"

#include <QGroupBox>
#include <QHBoxLayout>
#include <QLabel>
#include <QMouseEvent>
#include <QPainter>
#include <QToolButton>

namespace {

constexpr int PictureSide = 512;
// Shared by all dialogs of the process and written by the two apply commands. Until the first of
// them it is empty, and ShowImage falls back to its default frame.
TRect RememberedFragment;

} // namespace

std::optional<TRect> FitFragment(const TRect &fragment, int width, int height)
{
    // The size test also protects the clamps below, whose upper bound would turn negative for a
    // fragment larger than the picture.
    if (fragment.Empty() || fragment.Width() > width || fragment.Height() > height)
        return std::nullopt;
    // The fragment is shifted, never shrunk. With Left 900 and width 200 in a picture 1000 wide,
    // the limit is 800, so it becomes 800 to 1000.
    const int left = std::clamp(fragment.Left, 0, width - fragment.Width());
    const int top = std::clamp(fragment.Top, 0, height - fragment.Height());
    return TRect{left, top, left + fragment.Width(), top + fragment.Height()};
}

// The whole image, and the frame around the fragment that the mouse draws.
class TFragmentDlg::TPicture : public QWidget {
public:
    // Mouse tracking delivers moves with no button held, which the cursor shape over the frame
    // depends on.
    explicit TPicture(TFragmentDlg &dialog) : FDialog(dialog) { setMouseTracking(true); }

    void SetImage(const IIsobr &image)
    {
        FSize = {image->Width(), image->Height()};
        // The smaller ratio makes the whole image fit the square and keeps its proportions:
        // 2048x1024 gives 0.25 and a picture of 512x256. Smaller images are enlarged in the same
        // way. The size cannot be zero, because the constructor drops empty images.
        FZoom = std::min(1.0 * PictureSide / FSize.width(), 1.0 * PictureSide / FSize.height());
        // The lower bound matters for very narrow images: 1x4096 has a zoom of 0.125, and its
        // width would round to 0.
        setFixedSize(std::clamp(RoundTo(FSize.width() * FZoom), 1, PictureSide),
                     std::clamp(RoundTo(FSize.height() * FZoom), 1, PictureSide));
        // The image is scaled once into this buffer, so repainting during a drag just copies it
        // and draws the frame.
        FPicture = QImage(size(), QImage::Format_RGB32);
        FPicture.fill(Qt::black);
        QPainter canvas(&FPicture);
        image->StretchDraw(canvas, ToRectF(TRect{0, 0, width(), height()}));
        // Ends a drag in progress, since its starting rectangle belongs to the image shown before.
        FHeld = fzNone;
        update();
    }

protected:
    void paintEvent(QPaintEvent *) override
    {
        QPainter canvas(this);
        canvas.drawImage(0, 0, FPicture);
        // drawRect with a one-pixel pen covers one pixel more than the width and height, so the
        // rectangle is reduced to keep its right and bottom lines inside the frame.
        const QRect frame = ToQRect(Frame()).adjusted(0, 0, -1, -1);
        // A solid black line under white dashes stays visible on both dark and bright parts of the
        // image.
        canvas.setPen(Qt::black);
        canvas.drawRect(frame);
        QPen dashes(Qt::white);
        dashes.setDashPattern({4, 4});
        canvas.setPen(dashes);
        canvas.drawRect(frame);
    }
    void mousePressEvent(QMouseEvent *event) override
    {
        if (event->button() != Qt::LeftButton)
            return;
        FHeld = FragmentZoneAt(Frame(), ToPoint(event->pos()));
        FPressed = event->pos();
        // Moves are measured from this rectangle and not from the last one, so rounding does not
        // add up, and a frame stopped at the border follows the mouse again when it returns.
        FStart = FDialog.FFragment;
    }
    void mouseMoveEvent(QMouseEvent *event) override
    {
        if (FHeld == fzNone || !(event->buttons() & Qt::LeftButton)) {
            setCursor(FragmentCursor(FragmentZoneAt(Frame(), ToPoint(event->pos()))));
            return;
        }
        // Converts the way from screen to image pixels: 10 pixels at a zoom of 0.25 move the frame
        // by 40.
        const QPointF way = QPointF(event->pos() - FPressed) / FZoom;
        FDialog.SetFragment(
            DragFragment(FStart, FHeld, {RoundTo(way.x()), RoundTo(way.y())}, FSize.width(), FSize.height()));
    }
    void mouseReleaseEvent(QMouseEvent *) override { FHeld = fzNone; }

private:
    TRect Frame() const
    {
        const TRect &fragment = FDialog.FFragment;
        return {RoundTo(fragment.Left * FZoom), RoundTo(fragment.Top * FZoom),
                RoundTo(fragment.Right * FZoom), RoundTo(fragment.Bottom * FZoom)};
    }

    TFragmentDlg &FDialog;
    QSize FSize; // of the image
    double FZoom = 1;
    QImage FPicture;
    TFragmentZone FHeld = fzNone;
    QPoint FPressed;
    TRect FStart;
};

TFragmentDlg::TFragmentDlg(QWidget *parent, std::vector<IIsobr> images, const IIsobr &active)
    : QDialog(parent),
      FImageList([&images] {
          // Done while the list is initialized because it is const afterwards. Both the zoom and
          // the frame need a size above zero.
          std::erase_if(images, [](const IIsobr &image) { return image->Empty(); });
          return std::move(images);
      }()),
      pbxIsobr(new TPicture(*this))
{
    setWindowTitle("Выбор фрагмента изображения");
    auto *const layout = new QHBoxLayout(this);
    auto *const panel = new QWidget;
    panel->setFixedSize(PictureSide, PictureSide);
    auto *const center = new QVBoxLayout(panel);
    center->setContentsMargins(0, 0, 0, 0);
    center->addWidget(pbxIsobr, 0, Qt::AlignCenter);
    layout->addWidget(panel);
    auto *const column = new QVBoxLayout;
    column->addWidget(CreateFields());
    column->addWidget(CreateButtons());
    column->addStretch();
    layout->addLayout(column);
    layout->setSizeConstraint(QLayout::SetFixedSize);

    // Comes last because ShowImage uses the fields and buttons created above. If the active image
    // is not in the list, for instance because it was empty, the first one is shown.
    const auto first = std::ranges::find(FImageList, active);
    ShowImage(first == FImageList.end() ? 0 : static_cast<int>(first - FImageList.begin()));
}

TFragmentDlg::~TFragmentDlg() = default;

QWidget *TFragmentDlg::CreateFields()
{
    auto *const group = new QGroupBox("Фрагмент");
    auto *const rows = new QGridLayout(group);
    const auto add = [&](const char *caption, const char *name) {
        auto *const field = new TEditInteger;
        field->setObjectName(name);
        field->OnChange = [this, field] { FieldChanged(*field); };
        connect(field, &QAbstractSpinBox::editingFinished, this, [this] { WriteFields(); });
        const int row = rows->rowCount();
        rows->addWidget(new QLabel(caption), row, 0);
        rows->addWidget(field, row, 1);
        return field;
    };
    edtLeft = add("лев", "edtLeft");
    edtTop = add("верх", "edtTop");
    edtWidth = add("шир", "edtWidth");
    edtHeight = add("выс", "edtHeight");
    return group;
}

QWidget *TFragmentDlg::CreateButtons()
{
    auto *const group = new QWidget;
    auto *const rows = new QGridLayout(group);
    const auto add = [&](int row, int column, const char *icon, const char *name, const char *hint,
                         auto handler) {
        auto *const button = new QToolButton;
        button->setObjectName(name);
        button->setToolTip(hint);
        button->setIcon(ThemeIcon(icon));
        button->setIconSize(QSize(BarIconSize(), BarIconSize()));
        ConnectHandler(button, &QToolButton::clicked, this, handler);
        rows->addWidget(button, row, column);
        return button;
    };
    sbtLeft = add(0, 0, "image_previous", "sbtLeft", "Предыдущее изображение",
                  [this] { ShowImage(FNumberImage - 1); });
    sbtRight =
        add(0, 1, "image_next", "sbtRight", "Следующее изображение", [this] { ShowImage(FNumberImage + 1); });
    for (QToolButton *const arrow : {sbtLeft, sbtRight}) {
        arrow->setAutoRepeat(true);
        arrow->setAutoRepeatDelay(200);
        arrow->setAutoRepeatInterval(100);
    }
    // The commands that ShowImage turns off for a kino image or an empty list. The exit button is
    // left out, so it stays usable.
    FCommands = {add(1, 0, "fragment", "sbtApply", "Применить фрагмент", [this] { ApplyToShown(); }),
                 add(1, 1, "fragment_all", "sbtApplyAll", "Применить фрагмент ко всем изображениям",
                     [this] { ApplyToAll(); }),
                 add(2, 0, "source_image", "sbtIsch", "Исходное изображение", [this] { Restore(); })};
    add(2, 1, "exit", "sbtExit", "Выход", [this] { close(); });
    return group;
}

void TFragmentDlg::ShowImage(int index)
{
    if (FImageList.empty()) { // a report alone has no picture
        sbtLeft->setEnabled(false);
        sbtRight->setEnabled(false);
        for (QToolButton *const command : FCommands)
            command->setEnabled(false);
        return;
    }
    // Callers may step past either end: from the first image, a step back asks for -1 and gets 0.
    FNumberImage = std::clamp(index, 0, static_cast<int>(FImageList.size()) - 1);
    sbtLeft->setEnabled(FNumberImage > 0);
    sbtRight->setEnabled(FNumberImage < std::ssize(FImageList) - 1);
    const IIsobr &image = FImageList[FNumberImage];
    for (QToolButton *const command : FCommands)
        command->setEnabled(!image->IsKino());
    const TImgRef pixels(*image);
    pbxIsobr->SetImage(image);
    const int width = image->Width(), height = image->Height();
    // The remembered fragment is used if it fits, otherwise the middle half: 1000x800 gives 250,
    // 200 to 750, 600. The + 1 keeps at least one pixel in tiny images, where width 1 would give 0
    // to 0.
    SetFragment(FitFragment(RememberedFragment, width, height)
                    .value_or(TRect{width / 4, height / 4, std::max(width * 3 / 4, width / 4 + 1),
                                    std::max(height * 3 / 4, height / 4 + 1)}));
}

// Does no checking of its own, so callers must pass a rectangle that lies within the image shown.
void TFragmentDlg::SetFragment(const TRect &value)
{
    FFragment = value;
    WriteFields();
    pbxIsobr->update();
}

void TFragmentDlg::WriteFields()
{
    // The fields are written one after another. The flag stops FieldChanged from taking such a
    // write for user input while the other fields still hold old numbers.
    FWritingFields = true;
    edtLeft->SetValue(FFragment.Left);
    edtTop->SetValue(FFragment.Top);
    edtWidth->SetValue(FFragment.Width());
    edtHeight->SetValue(FFragment.Height());
    FWritingFields = false;
}

// What does not fit is refused; the field shows it again when the user leaves it.
void TFragmentDlg::FieldChanged(TEditInteger &field)
{
    if (FWritingFields || FImageList.empty())
        return;
    TRect value = FFragment;
    // 64 bits, so that adding a large typed number to an edge cannot overflow before the range
    // check.
    const std::int64_t number = field.Value();
    const TIsobr &image = *FImageList[FNumberImage];
    const bool isColumn = &field == edtLeft || &field == edtWidth;
    // These refer to the local copy, so a refused number leaves FFragment untouched.
    int &low = isColumn ? value.Left : value.Top, &high = isColumn ? value.Right : value.Bottom;
    const bool isPlace = &field == edtLeft || &field == edtTop;
    // A new place keeps the size and a new size keeps the place. With columns 100 to 300, typing
    // 150 as left gives 150 to 350, and typing 50 as width gives 100 to 150.
    const std::int64_t newLow = isPlace ? number : low, newHigh = newLow + (isPlace ? high - low : number);
    if (newLow < 0 || newHigh <= newLow || newHigh > (isColumn ? image.Width() : image.Height()))
        return;
    low = static_cast<int>(newLow);
    high = static_cast<int>(newHigh);
    FFragment = value;
    // The fields are not rewritten here, because the user may still be typing in one of them.
    pbxIsobr->update();
}

void TFragmentDlg::Cut(const IIsobr &image)
{
    const TImgRef pixels(*image);
    // Fitted separately for each image, as sizes may differ. An image smaller than the fragment in
    // either direction is left uncut.
    const std::optional<TRect> fragment = FitFragment(RememberedFragment, image->Width(), image->Height());
    if (!fragment || image->IsKino())
        return;
    ImagesPanelList().KeepCursors3D([&] { image->ConvertToFragment(*fragment); });
    ImagesPanelList().FitChangedImages({{image, nullptr}});
}

void TFragmentDlg::ApplyToShown()
{
    const TWaitCursor wait;
    RememberedFragment = FFragment;
    Cut(FImageList[FNumberImage]);
    // The remembered fragment is as large as the cut image, so it moves to the corner: 200x100
    // taken at 50, 50 now frames all of a 200x100 picture.
    ShowImage(FNumberImage);
}

void TFragmentDlg::ApplyToAll()
{
    RememberedFragment = FFragment;
    RunStepsToEnd("Фрагмент", "Применение ко всем изображениям…", static_cast<int>(FImageList.size()),
                  [this](int i) { Cut(FImageList[i]); });
    ShowImage(FNumberImage);
}

void TFragmentDlg::Restore()
{
    const TWaitCursor wait;
    const IIsobr &image = FImageList[FNumberImage];
    ImagesPanelList().KeepCursors3D([&] { image->RestorePrimaryImageData(); });
    ShowImage(FNumberImage);
    ImagesPanelList().FitChangedImages({{image, nullptr}});
}

void TFragmentDlg::wheelEvent(QWheelEvent *event)
{
    // Wheel down goes to the next image and wheel up to the previous one, one step per event
    // however large the angle.
    if (event->angleDelta().y() != 0)
        ShowImage(FNumberImage + (event->angleDelta().y() < 0 ? 1 : -1));
    event->accept();
}
