/*
 * Shows how far a save has come and removes itself when it ends. The constructor builds the
 * window, hooks up the save thread and starts it, so a caller sets OnFinished when the save has
 * already begun. Each image moves the bar by one; the end hides the window, tells the caller and
 * then deletes it.
 */
#include "viewer/saving/save_progress.h"

#include "foundation/dialog_layout.h"

#include <QCloseEvent>
#include <QProgressBar>
#include <QVBoxLayout>

namespace {

constexpr int Margin = 3;

} // namespace

TfrmSaveDBProgress::TfrmSaveDBProgress(std::vector<IIsobr> images, const TSaveImagesDatabases &databases,
                                       const QWidget &form)
    : QWidget(nullptr, Qt::Window | Qt::CustomizeWindowHint | Qt::WindowTitleHint | Qt::WindowSystemMenuHint
                           | Qt::WindowCloseButtonHint | Qt::WindowStaysOnTopHint),
      ProgressBar2(new QProgressBar),
      FThread(std::make_shared<TSaveImageDBThread>(images, databases))
{
    setWindowTitle("Запись изображений в БД");
    setAttribute(Qt::WA_ShowWithoutActivating);
    setAttribute(Qt::WA_QuitOnClose, false); // it goes by itself
    auto *const layout = new QVBoxLayout(this);
    layout->setContentsMargins(Margin, Margin, Margin, Margin);
    layout->addWidget(ProgressBar2);
    ProgressBar2->setRange(0, static_cast<int>(images.size()));
    ProgressBar2->setValue(0);
    ProgressBar2->setFormat("%v / %m");
    ProgressBar2->setAlignment(Qt::AlignCenter);
    // The size is fixed before the move, which uses width().
    setFixedSize(MinimumCaptionedWidth(*this), sizeHint().height());
    move(form.frameGeometry().topRight() - QPoint(width(), 0));

    FThread->OnImage = [this] { ProgressBar2->setValue(ProgressBar2->value() + 1); };
    FThread->OnFinished = [this](bool allSaved) {
        hide();
        if (OnFinished)
            OnFinished(allSaved);
        // Not deleted at once: this handler belongs to FThread, which the window holds.
        deleteLater();
    };
    FThread->Start();
}

void TfrmSaveDBProgress::closeEvent(QCloseEvent *event)
{
    // The window stays until the thread reports its end, whatever comes of the request to stop.
    event->ignore();
    FThread->Stop();
}
