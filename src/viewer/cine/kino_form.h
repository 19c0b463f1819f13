#pragma once

#include "platform/window_hub.h"
#include "viewer/cine/kino_interfaces.h"
#include "viewer/cine/kino_subtraction.h"
#include "viewer/cine/timer_thread.h"
#include "viewer/panels/panel_image.h"

class QComboBox;
class QHBoxLayout;
class QLineEdit;
class QSlider;
class QToolButton;
class TdtmAnalisIMG;
class TEditInteger;

// Plays one film of a viewer. It moves frames into the pixels of the viewer's own image, and
// puts that back as it was when the window closes or turns to another film. A closed window
// is only hidden: the viewer opens it again with ChangeImageKino.
class TfrmKino : public QWidget,
                 public TBroadcastForm,
                 public IKinoFormInterface,
                 public IAnalisImageForm,
                 public IPanelImageOwner {
public:
    // The viewer answers for the mouse where this window has no tool of its own.
    TfrmKino(QWidget *parent, const IIsobr &film, IPrintKinoImageOwner &owner, IAnalisImageForm &viewer,
             const TdtmAnalisIMG &dataModule);
    // Ends the thread and waits for it before the image is restored and the panel deleted.
    ~TfrmKino() override;

    void ChangeImageKino(const IIsobr &image) override;
    std::intptr_t HandleFormMessage(const TFormMessage &message) override;

    void ImageChanged(TPanelImage *, std::uint8_t) override {}
    void GetMouseDownEvent(TPanelImage *panel, TMouseButtonEventMode &left, TMouseButtonEventMode &right,
                           TViewMouseEvent &event) override;
    void GetMouseMoveEvent(QCursor &cursor, TViewMouseEvent &event) override
    {
        FViewer.GetMouseMoveEvent(cursor, event);
    }
    void GetMouseUpEvent(bool &rightButtonUsed, TViewMouseEvent &event) override
    {
        FViewer.GetMouseUpEvent(rightButtonUsed, event);
    }
    QMenu *GetSelectPopupMenu(TPanelImage *) override { return nullptr; }
    void ScrollBarChanged(TPanelImage *, int, int, int) override {}
    QString GetKlinikaName() override { return FViewer.GetKlinikaName(); }
    // Captions follow the viewer's settings, so a frame is labelled here as it is there.
    bool ImageSizeZoomWindowLevelPrintered() override { return FViewer.ImageSizeZoomWindowLevelPrintered(); }
    bool ArhNumberPrintered() override { return FViewer.ArhNumberPrintered(); }
    bool ImageOrientationPrintered() override { return FViewer.ImageOrientationPrintered(); }
    bool PatientIDPrintered() override { return FViewer.PatientIDPrintered(); }
    bool GetSinchroScroll() override { return false; }
    void ShowPixelValue(int, int, TImageView *) override {}
    // The owner gets the same notice when LetGoOfImage has put the image back.
    void PictureChanged(TImageView &) override { FKinoOwner.FrameShown(); }
    bool GetSliceLineVisible() override { return false; }
    void ImageDblClick(TImageView *) override {}
    int GetMeasuringToolID(TImageView *view, const QMouseEvent &event) override
    {
        return FViewer.GetMeasuringToolID(view, event);
    }
    QMenu *GetMeasuringToolsPopupMenu(ThxCustomMeasuringTool &) override { return nullptr; }
    void MeasuringToolCreated(ThxCustomMeasuringTool *tool) override { FViewer.MeasuringToolCreated(tool); }
    void ImageOverlayCreated(TImageView &view, const std::shared_ptr<TkivImageOverlay> &overlay) override
    {
        FViewer.ImageOverlayCreated(view, overlay);
    }

    // Null while the panel is not active, so callers must test it.
    TPanelImage *GetActivePanel() override;
    void SetActivePanel(TPanelImage *) override {}
    // There is no list behind a single film; callers must accept null.
    TIsobrList *GetIsobrList() override { return nullptr; }
    const std::vector<TPanelImage *> &ImagePanels() const override { return FPanels; }
    void SynchroScrollPoint3D(TPanelImage *, const ThxPoint3D &) override {}

protected:
    void changeEvent(QEvent *event) override;
    void closeEvent(QCloseEvent *event) override;
    void wheelEvent(QWheelEvent *event) override;
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    QToolButton *AddButton(QHBoxLayout &bar, const char *name, const char *icon, const char *hint,
                           const std::function<void()> &handler = {});
    QWidget *CreateTools();
    void CreateMouseTools(QHBoxLayout &bar);
    void CreatePlaybackButtons(QHBoxLayout &bar);
    QWidget *CreateMaskShift();
    QWidget *CreatePositionBar();
    void FillZoomMenu(QMenu &menu);
    void CreateSettingsMenu(QHBoxLayout &bar);
    void PlaceWindow();
    void StartThread();

    void TakeImage(const IIsobr &image);
    void ShowPatient();
    void LetGoOfImage();

    void Start();
    // Keeps the current frame, while Stop goes back to frame 0.
    void Pause();
    void Stop();
    void Step(int delta);
    // Playing is (true, false), paused is (false, false) and stopped is (false, true). Stepping is
    // possible in the last two.
    void ShowButtons(bool playing, bool stopped);
    void PaintFrame(); // for the thread
    void ShowFrame();  // and position and time
    void ShowTime();

    void TakeRate(const QString &text);
    void ShowOwnRate();
    void ChangeFrameLength(double value);

    void SetSubtraction(bool on);
    void WithPlainFilm(const std::function<void()> &use); // as it is outside this window
    void SaveFrame();
    void ExportAVI();
    void SaveSettings();
    void SetDefaultSettings();

    IPrintKinoImageOwner &FKinoOwner;
    IAnalisImageForm &FViewer;
    const TdtmAnalisIMG &FDataModuleAnalisIMG;
    IIsobr FIsobrKino; // null while the window is closed
    // The image's data as TakeImage found it; LetGoOfImage hands it back.
    TIsobrData FSaveIsobrData;
    TKinoSubtraction FSubtraction;
    const std::shared_ptr<TTimerThread> FTimerThread = std::make_shared<TTimerThread>();
    // The length TakeImage settled on for the film, to which TakeRate returns when the text gives
    // no usable rate.
    int FFrameLengthOriginal = 0; // milliseconds
    // Atomic because the timer thread's callback reads it while the window may change it.
    std::atomic<bool> FAutoRepeat = true;
    // Starts from the settings and is then overwritten with the playing state whenever the window
    // loses the front or closes.
    bool FAutoPlayShow; // when the window comes to the front
    // What is left of the wheel's movement after whole notches, between -119 and 119; its sign is
    // that of the turn.
    int FWheelDelta = 0;

    // Must stay declared before FPanels, which is initialised from it.
    TPanelImage *const FPanelIsobr;
    const std::vector<TPanelImage *> FPanels;
    QAction *FWindowTool = nullptr, *FZoomTool = nullptr;
    QToolButton *sbtSubstraction = nullptr, *sbtPusk = nullptr, *sbtStop = nullptr, *sbtPause = nullptr;
    QToolButton *sbtPredid = nullptr, *sbtSled = nullptr;
    QWidget *FMaskShift = nullptr;
    TEditInteger *edtMaskShiftX = nullptr, *edtMaskShiftY = nullptr;
    QSlider *FPosition = nullptr;
    QLineEdit *edtTime = nullptr;
    QComboBox *cmbFrequency = nullptr;
};
