/*
 * Shows message boxes whose buttons, icon and title come from two constant tables. The constructor
 * adds the buttons and the icon, then SetText fills the label and has Arrange measure everything
 * and fix the window's size. FitMessage decides whether the label stands alone or inside a
 * scrolled area, and SetText undoes that before each new layout. A click ends the modal loop with
 * the button's result, which ShowModal returns. The free functions at the end create a form,
 * adjust it and run it.
 */
#include "foundation/message_dialog.h"

#include "foundation/application.h"
#include "foundation/dialog_layout.h"

#include <QApplication>
#include <QClipboard>
#include <QDesktopServices>
#include <QKeyEvent>
#include <QLabel>
#include <QPushButton>
#include <QScreen>
#include <QScrollArea>
#include <QScrollBar>
#include <QUrl>

#include <algorithm>
#include <utility>

namespace {

// Put into the label's text for wrapping only; BuildCopyText takes it out again.
constexpr QChar kBreakHere(0x200B); // zero width space

// Result is what the dialog ends with after a click. mrNone, as the Help row has it, means that
// the dialog stays open.
struct TButtonInfo {
    TMsgDlgBtn Button;
    const char *Name;
    const char *Caption;
    TModalResult Result;
    QStyle::StandardPixmap Glyph;
};

// Glyphs that every style has; the ones named for these buttons are missing without an icon theme.
constexpr TButtonInfo kButtons[] = {
    {mbYes, "Yes", "Да", mrYes, QStyle::SP_DialogApplyButton},
    {mbNo, "No", "Нет", mrNo, QStyle::SP_BrowserStop},
    {mbOK, "OK", "OK", mrOk, QStyle::SP_DialogApplyButton},
    {mbCancel, "Cancel", "Отмена", mrCancel, QStyle::SP_DialogCancelButton},
    {mbAbort, "Abort", "Отказ", mrAbort, QStyle::SP_DialogCancelButton},
    {mbRetry, "Retry", "Повторить", mrRetry, QStyle::SP_BrowserReload},
    {mbIgnore, "Ignore", "Игнорировать", mrIgnore, QStyle::SP_ArrowForward},
    {mbAll, "All", "Все", mrAll, QStyle::SP_DialogApplyButton},
    {mbNoToAll, "NoToAll", "Все НЕТ", mrNoToAll, QStyle::SP_BrowserStop},
    {mbYesToAll, "YesToAll", "Все ДА", mrYesToAll, QStyle::SP_DialogApplyButton},
    {mbHelp, "Help", "Помощь", mrNone, QStyle::SP_DialogHelpButton},
    {mbClose, "Close", "Закрыть", mrClose, QStyle::SP_DialogCloseButton},
};

struct TTypeInfo {
    const char *Caption;
    QStyle::StandardPixmap Icon;
};

// Indexed by TMsgDlgType, so the rows must keep that enum's order: mtError is 1 and finds the
// second row. mtCustom has no row, and the constructor tests for it before each access.
constexpr TTypeInfo kTypes[] = {
    {"Внимание", QStyle::SP_MessageBoxWarning},
    {"Ошибка", QStyle::SP_MessageBoxCritical},
    {"Информация", QStyle::SP_MessageBoxInformation},
    {"Запрос", QStyle::SP_MessageBoxQuestion},
};

QLabel *AddIcon(QWidget &form, QStyle::StandardPixmap icon)
{
    auto *label = new QLabel(&form);
    label->setObjectName("Image");
    // Twice the height of a text line, so the icon grows with the font: a height of 16 gives 32 by
    // 32. Scaling down from a large pixmap keeps it sharp.
    const int size = 2 * form.fontMetrics().height();
    constexpr QSize largest(128, 128); // that a style may have
    label->setPixmap(form.style()->standardIcon(icon).pixmap(largest).scaled(size, size, Qt::KeepAspectRatio,
                                                                             Qt::SmoothTransformation));
    label->resize(size, size);
    return label;
}

// The first button of the list that the set holds.
int FirstOf(TMsgDlgButtons buttons, std::initializer_list<TMsgDlgBtn> candidates)
{
    // The order of the candidates decides, not that of the set. The -1 for no match equals no
    // button, since the enum starts at 0.
    const auto found = std::find_if(candidates.begin(), candidates.end(),
                                    [&](TMsgDlgBtn button) { return buttons.Contains(button); });
    return found == candidates.end() ? -1 : *found;
}

// Lets a word that is wider than the dialog may be, a long path for instance, go on in the next line.
QString WithBreakableWords(const QString &text, const QFontMetrics &metrics, int maxWidth)
{
    QString result;
    qsizetype wordStart = 0;
    // Goes one step past the end, which counts as a space, so that the last word is handled too.
    for (qsizetype i = 0; i <= text.size(); ++i) {
        if (i < text.size() && !text[i].isSpace())
            continue;
        const QStringView word = QStringView(text).mid(wordStart, i - wordStart);
        // With a limit of 500, a word 800 wide gets a break mark after each character, while one
        // 300 wide stays as it is.
        const bool tooWide = metrics.horizontalAdvance(word.toString()) > maxWidth;
        for (const QChar c : word) {
            result += c;
            // A mark between the two halves of a surrogate pair would destroy the character.
            if (tooWide && !c.isHighSurrogate())
                result += kBreakHere;
        }
        if (i < text.size())
            result += text[i];
        wordStart = i + 1;
    }
    return result;
}

} // namespace

// The buttons and the icon must be there before SetText, because the layout it starts measures
// them. Centring comes last, when the size is known.
TMessageForm::TMessageForm(const QString &text, TMsgDlgType type, TMsgDlgButtons buttons)
    : QDialog(nullptr, Qt::Dialog | Qt::CustomizeWindowHint | Qt::WindowTitleHint | Qt::WindowCloseButtonHint
                           | Qt::WindowStaysOnTopHint),
      Message(new QLabel(this))
{
    AttachToActiveWindow(*this);
    setWindowTitle(type == mtCustom ? ApplicationTitle() : QString(kTypes[type].Caption));
    Message->setObjectName("Message");
    Message->setTextFormat(Qt::PlainText);
    Message->setWordWrap(true);
    AddButtons(buttons);
    if (type != mtCustom)
        FIcon = AddIcon(*this, kTypes[type].Icon);
    SetText(text);
    CentreOnActiveScreen(*this);
}

void TMessageForm::SetText(const QString &text)
{
    // The label has to leave the scrolled area first, or it would be deleted along with it. Giving
    // a widget a new parent hides it, hence the show.
    if (FScrolled) {
        FScrolled->takeWidget();
        Message->setParent(this);
        Message->show();
        delete std::exchange(FScrolled, nullptr);
    }
    Message->setText(WithPlainLineBreaks(text));
    Arrange();
}

void TMessageForm::AddButtons(TMsgDlgButtons buttons)
{
    // A default chosen with WithDefault goes first. For {mbYes, mbNo} without one, Enter means Yes
    // and Escape means No; for {mbOK} one button has both roles.
    const int defaultButton =
        buttons.Default() ? *buttons.Default() : FirstOf(buttons, {mbOK, mbYes, mbRetry});
    const int cancelButton = FirstOf(buttons, {mbCancel, mbNo, mbOK});
    // Walks the table rather than the set, which gives the buttons their fixed order.
    for (const TButtonInfo &info : kButtons) {
        if (!buttons.Contains(info.Button))
            continue;
        QPushButton *button = AddDialogButton(*this, info.Caption, info.Glyph);
        button->setObjectName(info.Name);
        button->setDefault(info.Button == defaultButton);
        if (info.Button == cancelButton)
            FCancelButton = button;
        connect(button, &QPushButton::clicked, this, [this, result = info.Result] {
            if (result == mrNone)
                OnHelpClick();
            else
                done(result);
        });
        FButtons += button;
    }
}

// Computes the window from its contents: the text block first, then the size, then the positions.
// Runs again for each new text, so it must not rely on an earlier layout.
void TMessageForm::Arrange()
{
    const TDialogUnits units(*this);
    const QSize area = ActiveScreen()->availableGeometry().size();
    const int marginX = units.Horz(8), marginY = units.Vert(8);
    const int buttonHeight = units.ButtonHeight(), buttonSpacing = units.Horz(4);
    const int belowText = units.Vert(10) + buttonHeight + marginY;
    int buttonWidth = units.Horz(50);
    for (const QPushButton *button : FButtons)
        buttonWidth = std::max(buttonWidth, button->sizeHint().width());
    const auto count = static_cast<int>(FButtons.size());
    // Three buttons 80 wide with a spacing of 6 take 3 * 80 + 2 * 6 = 252.
    const int groupWidth = count == 0 ? 0 : count * buttonWidth + (count - 1) * buttonSpacing;

    // On a free area of 1920 by 1080 the text may be 960 wide, and the whole content 810 high
    // including margins and buttons. What comes back may be the scrolled area, so the code below
    // moves that and not Message.
    QWidget *text = FitMessage(area.width() / 2, area.height() * 3 / 4 - marginY - belowText);
    const int iconSize = FIcon ? FIcon->width() : 0;
    const int textLeft = marginX + (FIcon ? iconSize + units.Horz(10) : 0);
    const int textHeight = std::max(text->height(), iconSize);
    const int contentWidth = std::max(textLeft + text->width(), marginX + groupWidth) + marginX;
    // Must come before the buttons are placed, as they are positioned from the new width and
    // height.
    setFixedSize(std::max(contentWidth, MinimumCaptionedWidth(*this)), marginY + textHeight + belowText);

    text->move(textLeft, marginY);
    if (FIcon)
        FIcon->move(marginX, marginY);
    int x = (width() - groupWidth) / 2;
    for (QPushButton *button : FButtons) {
        button->setGeometry(x, height() - marginY - buttonHeight, buttonWidth, buttonHeight);
        x += buttonWidth + buttonSpacing;
    }
}

// The label in its full size, inside a scrolled area when it is too high for the screen.
QWidget *TMessageForm::FitMessage(int maxWidth, int maxHeight)
{
    const QFontMetrics metrics(font());
    // Changes the label's own text, so it counts on SetText having just set a fresh one: a second
    // pass would add more marks to the same wide words.
    Message->setText(WithBreakableWords(Message->text(), metrics, maxWidth));
    // The height of 0 is no limit; the rectangle grows downwards with the wrapped lines.
    const QRect bounds =
        metrics.boundingRect(0, 0, maxWidth, 0, Qt::TextWordWrap | Qt::TextExpandTabs, Message->text());
    Message->resize(bounds.size());
    if (Message->height() <= maxHeight)
        return Message;
    FScrolled = new QScrollArea(this);
    FScrolled->setFrameShape(QFrame::NoFrame);
    FScrolled->setWidget(Message);
    // Wider by the scroll bar, which would otherwise cover the ends of the lines.
    FScrolled->resize(Message->width() + FScrolled->verticalScrollBar()->sizeHint().width(), maxHeight);
    FScrolled->show(); // a visible window doesn't do that for its new children
    return FScrolled;
}

int TMessageForm::ShowModal()
{
    const int result = exec();
    return result == mrNone ? mrCancel : result; // none when the program ends meanwhile
}

void TMessageForm::keyPressEvent(QKeyEvent *event)
{
    // Leaves out flags such as the keypad's, so that the comparison below means Ctrl and no other
    // of these keys.
    const auto modifiers =
        event->modifiers() & (Qt::ShiftModifier | Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier);
    // Clicking the button gives its own result: for {mbYes, mbNo} Escape returns mrNo, while the
    // close box returns mrCancel. Without a cancel button Escape does nothing, and QDialog doesn't
    // get to see it.
    if (event->key() == Qt::Key_Escape) {
        if (FCancelButton)
            FCancelButton->click();
    } else if (event->key() == Qt::Key_C && modifiers == Qt::ControlModifier) {
        QApplication::beep();
        QGuiApplication::clipboard()->setText(BuildCopyText());
    } else {
        QDialog::keyPressEvent(event);
    }
}

// Gives title, message and button captions as plain text, each between lines of 27 dashes. The
// ampersands that mark shortcut keys are dropped from the captions.
QString TMessageForm::BuildCopyText() const
{
    const QString divider = QString(27, u'-') + u'\n';
    QString captions;
    for (const QPushButton *button : FButtons)
        captions += button->text().remove(u'&') + QStringLiteral("   ");
    const QString text = divider + windowTitle() + u'\n' + divider + Message->text().remove(kBreakHere)
                         + u'\n' + divider + captions + u'\n' + divider;
    // Done last, so that line breaks inside the message are converted as well.
    return QString(text).replace(u'\n', QStringLiteral("\r\n"));
}

void TMessageForm::OnHelpClick()
{
    // Without a help file the click has no effect, and the dialog stays open.
    if (!HelpFile.isEmpty())
        QDesktopServices::openUrl(QUrl::fromLocalFile(HelpFile));
}

std::unique_ptr<TMessageForm> CreateMessageDlgForm(const QString &text, TMsgDlgType type,
                                                   TMsgDlgButtons buttons)
{
    return std::make_unique<TMessageForm>(text, type, buttons);
}

int ShowMessageDlg(const QString &text, TMsgDlgType type, TMsgDlgButtons buttons, int helpContext)
{
    return ShowMessageDlgPos(text, type, buttons, helpContext, -1, -1);
}

int ShowMessageDlgPos(const QString &text, TMsgDlgType type, TMsgDlgButtons buttons, int helpContext, int x,
                      int y, const QString &helpFile)
{
    const auto form = CreateMessageDlgForm(text, type, buttons);
    form->HelpContext = helpContext;
    form->HelpFile = helpFile;
    // The constructor has centred the form, so its present position fills in for a negative value:
    // x 100 with y -1 changes only the horizontal place.
    form->move(x >= 0 ? x : form->x(), y >= 0 ? y : form->y());
    return form->ShowModal();
}

int ShowPlainMessage(const QString &text)
{
    // mtCustom leaves out the icon and sets the application's title, which the next line replaces
    // before the form is seen.
    const auto form = CreateMessageDlgForm(text, mtCustom, {mbOK});
    form->setWindowTitle(QStringLiteral("Сообщение"));
    return form->ShowModal();
}
