#pragma once

#include "measure/measuring_tools/measuring_tool.h"
#include "viewer/frame/actions/actions.h"

#include <QMenu>

#include <functional>
#include <memory>

class TCustomArea;
class TLexemImages;
class TfrmPanelImageAll;
class TVolumeMenu;

// What the measuring buttons of a viewer do: they choose the tool that the next press on an
// image draws, calibrate, sum up volumes and delete.
class TMeasuringActions : public QObject {
public:
    TMeasuringActions(const TViewerActions &actions, TfrmPanelImageAll &panels, TLexemImages &lexems);
    ~TMeasuringActions() override;

    int GetMeasuringToolID() const; // 0: none is chosen
    QMenu *GetMeasuringToolsPopupMenu(ThxCustomMeasuringTool &tool);
    void MeasuringToolCreated(ThxCustomMeasuringTool &tool);
    bool ShowMeasuringParams(ThxCustomMeasuringTool &tool);
    std::function<void()> OnToolChanged; // what the next press draws

private:
    // The tools of an image can go while a menu or a question is open.
    struct THeldTool {
        std::shared_ptr<TIsobr> Image;
        ThxCustomMeasuringTool *Tool = nullptr;
        bool Exists() const;
    };

    void CreateKindMenus();
    void CreateToolMenu();
    void ShowEtalons();
    void AdditionalPressed();
    std::uint16_t AreaKindID() const;
    void Calibrate(const THeldTool &line);
    void DeleteTool();
    void DeleteAllTools();
    void DeleteIsmer();

    const TViewerActions &FActions;
    TfrmPanelImageAll &FPanels;
    TLexemImages &FLexems;
    QActionGroup *FAngleKinds = nullptr, *FAreaKinds = nullptr, *FAdditionalKinds = nullptr;
    TVolumeMenu *const ppmSelectVolume;
    QMenu ppmAngleKind, ppmAreaKind, ppmMeasuringAdditional, ppmMeasuringTools, ppmEtalonList;
    QAction *mnuDeleteVolume = nullptr, *mnuAddParamsShow = nullptr;
    THeldTool FToolOfMenu;
};
