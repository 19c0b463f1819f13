#include "capture_library/capture_window.h"

#include <QMessageBox>

// The functions that the viewer looks for. Pictures of cameras have their own colours, so that
// there is no palette to speak of.
#define CAPTURE_EXPORT extern "C" __attribute__((visibility("default")))

CAPTURE_EXPORT void CreateVideoCaptureWindow(QWidget *owner, IVideoCaptureParentForm *parent)
{
    try {
        TCaptureWindow(owner, *parent).exec();
    } catch (const std::exception &error) {
        QMessageBox::critical(owner, "Ввод видео", QString::fromUtf8(error.what()).toHtmlEscaped());
    }
}
