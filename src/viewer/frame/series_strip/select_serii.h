#pragma once

#include "viewer/frame/series_strip/study_panel.h"

class QScrollArea;

// The series strip: the loaded images by study and series, beside the images. It grows
// while a study is loading. What the user clicks or drags is for the viewer to show.
class TfrmSelectSeriiNew : public QWidget, public IPanelImageOwner {
public:
    TfrmSelectSeriiNew(QWidget *parent, TIsobrList &images, IAnalisImageForm &form);
    ~TfrmSelectSeriiNew() override;

    void ReloadPanels(); // after the list has changed
    void LoadNextImage(const IIsobr &image);
    void ClearPanelAll();
    void RepaintImage(const IIsobr &image);      // its frame, window or measurements have changed
    void ChangeActiveImage(const IIsobr &image); // of the viewer; null: none
    void SetPanelOrientation(TSeriesPanelOrientation value);
    void SetGlyphGrayed(bool value);

    std::function<void(int seriesID)> OnLoadSeries;                       // into the active panel
    std::function<void(int seriesID, QPoint screenPos)> OnLoadSeriesDrag; // into the one there
    std::function<void(const IProtocolItem &study)> OnLoadStudy;          // all of its series

    TPanelImage *GetActivePanel() override { return FActivePanel; }
    void SetActivePanel(TPanelImage *panel) override { FActivePanel = panel; }
    TIsobrList *GetIsobrList() override { return &FIsobrList; }
    // None: commands on the images of all panels are not for thumbnails.
    const std::vector<TPanelImage *> &ImagePanels() const override { return FNoPanels; }
    void SynchroScrollPoint3D(TPanelImage *, const ThxPoint3D &) override {}

protected:
    void resizeEvent(QResizeEvent *event) override;
    void wheelEvent(QWheelEvent *event) override;

private:
    TStudyPanel *AddStudyPanel(const IProtocolItem &study);
    TSeriesPanel *AddSeriesPanel(TStudyPanel &study, const ISeriesItem &series);
    void DropPanels();
    void TellViewer(const std::function<void()> &event);
    void ScrollTo(const TStudyPanel &study, const TSeriesPanel &series);
    void ArrangePanels();

    TIsobrList &FIsobrList;
    IAnalisImageForm &FAnalisImageForm;
    QScrollArea *const scbSeries;
    std::vector<TStudyPanel *> FStudyPanels;
    TPanelImage *FActivePanel = nullptr;
    const std::vector<TPanelImage *> FNoPanels;
    TSeriesPanelOrientation FPanelOrientation = spoVert;
    bool FGlyphGrayed = false;
    bool FChangeActiveImageDisabled = false; // the strip itself has asked for the image
};
