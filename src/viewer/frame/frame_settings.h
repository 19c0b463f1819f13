#pragma once

#include "viewer/panels/panel_image.h"
#include "viewer/panels/panel_layouts.h"

#include <QStringList>

// What the user has chosen for the viewer windows. All windows of the process share it,
// and its file is read once; windows change the values and save them on command.
class TFrameSettings {
public:
    void LoadFrameSettings(const QString &fileName);
    void SaveFrameSettings(const QString &fileName);
    void SaveImportFolder(const QString &fileName) const;  // and what becomes of its files, at once
    void SetFrameSettingsDefault(const QString &fileName); // and saves
    void SetFormatExportDicomFiles(int value);             // for what is written from now on

    int Width = 800, Height = 600, WindowPosX = 0, WindowPosY = 0;
    int SaveFilterIndexExport = 1;
    QString VideoDecoderInst = "klcodec226f.exe";
    int PanelButtonsWidthHeight = 84, SeriesPanelSize = 160;
    bool SeriesPanelVisible = true;
    TShowInfoMode ShowInfoMode = imText | imIsmerVisible | imShowRefImage;
    std::uint8_t ScrollBarOrientation = soVertRight;
    std::uint8_t ButtonPanelAlign = 1, SeriesPanelAlign = 3; // top, bottom, left, right
    QStringList ButtonsVisible;                              // "Name=1"
    QString MyrianPilotFileName = "c:\\Program Files\\Intrasense\\Myrian\\ispilot.exe";
    QString TomTec3DFileName = "D:\\TomTec\\ImageCom_53_Callup_TTA1.2\\Client\\ImageCom\\ImageCom.exe";
    int TomTecWindowMonitorNumber = 1, DicomServerLocalPort = 1141;
    std::uint8_t Proc3DDefault = 0;
    QString PathImagesICR = "c:\\Program Files\\iScan\\Import";
    int WindowWidthOptimalScale = 0, WindowCenterOptimalScale = 0, GammaCorrIndexOptimal = 0;
    bool FilterOptimal = false, GrayGlyphButton = false;
    double LupaSize = 1.0 / 3, LupaZoom = 2;
    TPanelsConfig PanelsConfig;
    TPanelsMPRConfig PanelsMPRConfig;
    std::uint8_t FormatExportDicomFiles = dffExplicit;
    bool DeleteFolderAfterImport = false;
    QString ImportFolderDefault;
    std::uint8_t SectorViewingMode = 0;
    int MeasureAngleKind = 0, MeasureAreaKind = 0;

private:
    bool FLoaded = false;
};

TFrameSettings &FrameSettings();

// A size that suits the smallest letters, as large as those of the program need it.
int ByLetters(int size);
