/*
 * Turns the DICOM attributes of an image into HTML and shows them in a text browser in a window of
 * its own. The page is built on opening and again when a message says that patient names have
 * changed. The image is held weakly, so an open window does not keep it alive. With a
 * configuration file the window reads its place from there and gets a menu that stores it; without
 * one it opens at the default place.
 */
#include "viewer/reports/structured_report_window.h"

#include "dicom/dataset.h"
#include "dicom/structured_report/content_item.h"
#include "foundation/application.h"
#include "foundation/settings_file.h"
#include "foundation/theme.h"
#include "foundation/window_placement.h"
#include "image_model/study/study_item.h"
#include "viewer/panels/window_notices.h"

#include <QMenu>
#include <QTextBrowser>
#include <QToolButton>
#include <QVBoxLayout>

namespace {

const char Section[] = "Структурированный отчёт";
constexpr QRect DefaultPlace(50, 50, 670, 740);

} // namespace

TfrmStructReportView::TfrmStructReportView(QWidget *owner, const IIsobr &image, const QString &configFileName)
    : QWidget(owner, Qt::Window), FImage(image), FConfigFileName(configFileName), FPage(new QTextBrowser)
{
    setAttribute(Qt::WA_DeleteOnClose);
    // A click on a link must not replace the report.
    FPage->setOpenLinks(false);
    FPage->document()->setDocumentMargin(12);
    ShowReport(*image);
    auto *const layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    // The menu button goes in before the page and so stands above it; AddSettingsMenu needs the
    // layout to exist.
    if (!FConfigFileName.isEmpty())
        AddSettingsMenu();
    layout->addWidget(FPage);
    setFocusProxy(FPage);
    PlaceWindow();
}

void TfrmStructReportView::ShowReport(TIsobr &image)
{
    setWindowTitle("Структурированный отчет: " + image.GetProtocolPatientName());
    QStringList page;
    TSRContentItem(image.DicomDataset()->Attributes()).ExportToHtml(page, PatientAnonymization);
    FPage->setHtml(page.join('\n'));
}

std::intptr_t TfrmStructReportView::HandleFormMessage(const TFormMessage &message)
{
    // Once the image is gone, the page keeps its last text.
    if (const IIsobr image = FImage.lock(); image && message.WParam == mePatientNames)
        ShowReport(*image);
    return 0;
}

void TfrmStructReportView::AddSettingsMenu()
{
    auto *const button = new QToolButton;
    button->setIcon(ThemeIcon("settings"));
    button->setIconSize(QSize(BarIconSize(), BarIconSize()));
    button->setToolTip("Настройки окна");
    button->setAutoRaise(true);
    button->setPopupMode(QToolButton::InstantPopup);
    auto *const menu = new QMenu(button);
    ConnectHandler(menu->addAction("Настройки сохранить"), &QAction::triggered, this, [this] {
        SavePlace({pos(), size()});
    });
    // Only the file changes: the open window stays where it is, and the next one that reads the
    // file takes the default place.
    ConnectHandler(menu->addAction("Настройки по умолчанию"), &QAction::triggered, this,
                   [this] { SavePlace(DefaultPlace); });
    button->setMenu(menu);
    layout()->addWidget(button);
    layout()->setAlignment(button, Qt::AlignRight);
}

void TfrmStructReportView::PlaceWindow()
{
    QRect place = DefaultPlace;
    if (!FConfigFileName.isEmpty()) {
        TIniFileKIV file(FConfigFileName);
        // Each key falls back on its own: with only Width=800 stored, the window gets 50, 50 and
        // 800 x 740.
        place = {file.ReadInteger(Section, "WindowPosX", place.x()),
                 file.ReadInteger(Section, "WindowPosY", place.y()),
                 file.ReadInteger(Section, "Width", place.width()),
                 file.ReadInteger(Section, "Height", place.height())};
    }
    ::PlaceWindow(*this, place, false);
}

void TfrmStructReportView::SavePlace(const QRect &place) const
{
    TIniFileKIV file(FConfigFileName);
    file.WriteInteger(Section, "WindowPosX", place.x());
    file.WriteInteger(Section, "WindowPosY", place.y());
    file.WriteInteger(Section, "Width", place.width());
    file.WriteInteger(Section, "Height", place.height());
}
