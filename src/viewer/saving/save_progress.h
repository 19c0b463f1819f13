#pragma once

#include "archive/save_images_thread.h"

#include <QWidget>

class QProgressBar;

// The small window of a running save, which belongs to itself: it goes when the save has ended.
// Closing it asks whether to stop.
class TfrmSaveDBProgress : public QWidget {
public:
    // Begins to save. The window stands in the top right corner of the form.
    TfrmSaveDBProgress(std::vector<IIsobr> images, const TSaveImagesDatabases &databases,
                       const QWidget &form);

    std::function<void(bool allSaved)> OnFinished; // before the window closes

protected:
    void closeEvent(QCloseEvent *event) override;

private:
    QProgressBar *const ProgressBar2;
    const std::shared_ptr<TSaveImageDBThread> FThread;
};
