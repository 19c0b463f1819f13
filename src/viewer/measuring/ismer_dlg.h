/*
 * Declares the window that turns mouse gestures in a view into measurements on the selected
 * images. FModeIsmer decides what a press begins and what the finished points become: MouseDown
 * and MouseMove feed FGesture, and Drawn hands the points to the handler of the mode. New shapes
 * reach the images through ChangeImages, which also repaints them. The commands need no gesture
 * and take their images from the owner, while calibration uses both a gesture and a form of its
 * own.
 */
#pragma once

#include "platform/colors.h"
#include "viewer/measuring/ismer_dlg_owner.h"
#include "viewer/measuring/view_gesture.h"
#include "viewer/tools/vrem_akt.h"

#include <QMenu>

class QGridLayout;
class QToolButton;
class TdtmAnalisIMG;
class TfrmKalibr;
class TLexemImages;
struct TLexImgData;
class TRegionValuesPanel;

enum TModeIsmer : std::uint8_t {
    miNone,
    miLine,
    miOblProisv,
    miOblPieLine,
    miOblEllipse,
    miMoveObl,
    miCopyObl,
    miSerkObl,
    miSaveEtalon,
    miSetLabel,
    miUgol
};

// The floating window "Измерения". While one of its modes is on, the viewer's mouse draws lines,
// angles, labels and regions, which all selected images get.
class TfrmIsmerDLG : public QWidget, private IVremAktOwner {
public:
    TfrmIsmerDLG(QWidget *parent, const TdtmAnalisIMG &dataModule, IIsmerDLGOwner &owner);
    ~TfrmIsmerDLG() override;

    void ChangeActiveIsobr(const IIsobr &image); // also after the same one has changed
    void CancelIsmer();
    bool IsMeasuring() const { return FModeIsmer != miNone; }

    // The answers to the views' questions; see IAnalisImageForm.
    void GetMouseDownEvent(TMouseButtonEventMode &left, TMouseButtonEventMode &right, TViewMouseEvent &event);
    void GetMouseMoveEvent(QCursor &cursor, TViewMouseEvent &event);
    void GetMouseUpEvent(bool &rightButtonUsed, TViewMouseEvent &event);

private:
    using THandler = void (TfrmIsmerDLG::*)();
    using TImages = std::vector<IIsobr>;
    struct TImageState { // what its values depend on
        // Weak, so that remembering the image shown last does not keep it in memory.
        std::weak_ptr<TIsobr> Image;
        std::uint32_t Pixels = 0, Scale = 0;
    };

    void CreateButtons(QGridLayout &buttons);
    QToolButton *AddButton(QGridLayout &buttons, int row, const char *name, const char *icon,
                           const char *hint);
    QToolButton *AddCommand(QGridLayout &buttons, int row, const char *name, const char *icon,
                            const char *hint, THandler handler);
    void CreateColorMenus();
    void SetColorIndex(int index);
    TColor CurrentColor() const;

    void ShowImage();
    void SetMode(TModeIsmer mode);
    bool UsesRightButton() const;

    // Drawing
    void MouseDown(TImageView &view, QMouseEvent &event);
    void MouseMove(TImageView &view, QMouseEvent &event);
    std::shared_ptr<TOblastj> PickRegion(const TImageView &view, QPoint pos);
    void PaintMovedRegion(QPainter &canvas, const TDrawnPoints &drawn) const;
    void Drawn(TImageView &view, const TDrawnPoints &drawn);
    void OutlineDrawn(const TDrawnPoints &drawn);
    void EllipseDrawn(const TDrawnPoints &drawn);
    void RegionMoved(const TDrawnPoints &drawn);
    void LabelDrawn(TImageView &view, const TDrawnPoints &drawn);
    TImages SelectedImages();
    TImages TargetImages(); // those of them that are pictures
    // Applies the change to one image after another and repaints each at once, so an exception
    // from the change leaves the earlier images changed and the later ones untouched. The list
    // must hold no null; an empty one does nothing.
    template <class TChange>
    void ChangeImages(const TImages &images, const TChange &change)
    {
        for (const IIsobr &image : images) {
            change(*image);
            ImagesPanelList().RepaintImage(image);
        }
    }
    // For a region that is finished now. Where a dialog runs in between, take the images before it
    // and call the other overload.
    void AppendNewOblastj(const std::shared_ptr<TOblastj> &region)
    {
        AppendNewOblastj(region, TargetImages());
    }
    void AppendNewOblastj(const std::shared_ptr<TOblastj> &region, const TImages &images);

    // Commands
    void DeleteLines();
    void DeleteAngles();
    void DeleteLabels();
    void DeleteRegion();
    void SaveRegion();
    void LoadRegion();
    void ExportRegionValues();
    void CalcOptimum();

    // Calibration
    void OpenCalibration();
    bool CalibrationReady(); // else the user is asked for what is missing
    void SegmentMarked(const TDrawnPoints &drawn);
    void ShowEtalonMenu(const QToolButton &button, const std::function<void(const TLexImgData &)> &chosen);
    void LoadEtalon();
    void DeleteEtalon();
    // Empty without an active image, but 0 for an image that has no protocol item, so test for a
    // value and not for zero.
    std::optional<int> StudyOtdelID() const; // of the active image

    // Cine
    void AnalyseCurves();
    void AddChartImage(const IIsobr &image) override { FAnalisIsobrForm.AddImageToStudy(image); }
    std::unique_ptr<TIsobrItemList> GetActiveImages() override
    {
        return FAnalisIsobrForm.GetListActiveImages();
    }
    QString GetConfigFileName() override;
    void SumFrames();
    void StepFrame(int step);
    void PreviousFrame() { StepFrame(-1); }
    void NextFrame() { StepFrame(1); }

    // The module and the owner are held by reference and must outlive the window.
    const TdtmAnalisIMG &FDataModule;
    TLexemImages &FLexems;
    IIsmerDLGOwner &FAnalisIsobrForm;
    TModeIsmer FModeIsmer = miNone;
    TViewGesture FGesture;
    // When moving, this is the image's own region and not a copy. When mirroring, it is kept from
    // the press that picks the region until the mirror line is drawn. Both handlers move it out,
    // which leaves it null for the next pick.
    std::shared_ptr<TOblastj> SaveObl; // being moved or mirrored
    TImageState FShown;

    std::vector<std::pair<TModeIsmer, QToolButton *>> FModeButtons;
    std::vector<QToolButton *> FKinoButtons;
    QToolButton *sbtCurrentColor = nullptr, *sbtSetColorOblastj = nullptr, *sbtLoadEtalon = nullptr,
                *sbtDeleteEtalon = nullptr;
    QMenu ppmSelectColor, FRegionColorMenu, ppmSelectScaleImage;
    QAction *FDefaultColor = nullptr;
    // Steps on by one after a region is added to the active image while FDefaultColor is checked.
    int FColorIndex = 0;
    TRegionValuesPanel *FRegionValues = nullptr;
    // Null until OpenCalibration; CalibrationReady and SegmentMarked use it without a test, so
    // miSaveEtalon needs it open.
    std::unique_ptr<TfrmKalibr> KalibrForm;
    QStringList FEtalonNames; // of the menu that was opened last
};
