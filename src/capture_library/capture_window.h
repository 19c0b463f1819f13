#pragma once

#include "capture_library/camera.h"
#include "viewer/capture/capture_interfaces.h"

#include <QDialog>
#include <QTimer>

#include <functional>

class QComboBox;
class QPushButton;

// Shows what a camera sees, and gives pictures and films of it to the viewer.
class TCaptureWindow : public QDialog {
public:
    TCaptureWindow(QWidget *owner, IVideoCaptureParentForm &parent);
    ~TCaptureWindow() override;

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    void Guarded(const std::function<void()> &action); // shows its failure
    QPushButton *AddButton(QLayout &layout, const char *name, const char *caption,
                           void (TCaptureWindow::*handler)());
    void StartCamera();
    void ShowFrame();
    void SetFrame(const QImage &frame); // null: there is none
    void TakePicture();
    void SwitchClip();
    void EndClip();
    TEtalonData Etalon() const;

    IVideoCaptureParentForm &FParent;
    const TCamera::TDevices FDevices;
    const TEtalonList FEtalons;
    TCamera FCamera;
    QTimer FTimer;
    QImage FFrame;
    QString FClipName;        // empty: none is being recorded
    TDateTime FClipBegin = 0; // when its first picture came; 0: none yet
    QWidget *const FView;
    QComboBox *const FDevice, *const FEtalon;
    QPushButton *FPictureButton = nullptr, *FClipButton = nullptr;
};
