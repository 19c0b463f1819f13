#pragma once

#include <QActionGroup>

#include <array>
#include <cstdint>

class QMenu;

// The commands of a viewer window. Buttons, menus and keys reach it through them alone.
enum TViewerAction : std::uint8_t {
    actSetPanelsRowCol,
    actSetImagesRowCol,
    actSliceLine,
    actSinchroScroll,
    act3DCursor,
    actSectorViewing,
    actSetNegativPositiv,
    actCalcOptimWL,
    actRotate90,
    actMirror,
    actSetImageFragment,
    actImagesMerge,
    actSelectAreaHighDensity,
    actPrimaryImage,
    actSelectSerii,
    actSerijaPrior,
    actSerijaNext,
    actSave,
    actDelete,
    actImagePrior,
    actImageNext,
    actSeriiPhase,
    actPrint,
    actDICOMPrint,
    actDICOM_PRN_ADD,
    actJarkContrastChange,
    actZoom,
    actLupa,
    actFiltr,
    actGammaCorrection,
    actExit,
    actIsmerLabel,
    actIsmerLabelNew,
    actIsmerLine,
    actIsmerUgol,
    actIsmerUgol90,
    actIsmerOblastj,
    actMeasuringAdditional,
    actIsmerVolume,
    actCalibration,
    actIsmerOLD,
    actDeleteIsmer,
    actSetMarker,
    actProtocol,
    actShowProtez,
    actStructurReportView,
    actMPR,
    actMPRSave,
    act3DObrab,
    actVvodVideo,
    actVvodDICOM,
    actImport,
    actExport,
    actSaveCD,
    actAtlasImages,
    actRefresh,
    actKino,
    actExportDICOMServer,
    actSendConsultation,
    actSetup,
    ViewerActionCount
};

// An action is enabled while nothing disables it.
enum TDisablingReason : std::uint8_t { drNoImage = 1, drViewMode = 2, drWindowMode = 4, drSaving = 8 };

class TViewerActions {
public:
    explicit TViewerActions(QObject *parent);

    QAction &operator[](TViewerAction action) const { return *FActions[action]; }
    QActionGroup &MouseTools() const { return *FMouseTools; }
    void SetDisabled(TViewerAction action, TDisablingReason reason, bool value);

private:
    QActionGroup *const FMouseTools;
    std::array<QAction *, ViewerActionCount> FActions;
    std::array<std::uint8_t, ViewerActionCount> FDisablingReasons{};
};

// The action's button on the screen, or the mouse when a key or a menu fired it.
QRect DropDownRect(const QAction &action);
// Opens below the action's button, or at the mouse when a key or a menu fired it.
void DropDown(const QAction &action, QMenu &menu);
