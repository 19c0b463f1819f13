#pragma once

#include "image_model/study/isobr_list.h"

#include <QMenu>

class TfrmPanelImageAll;
class TPanelImage;

// What a right click on an image offers: selecting images, and the series for the active panel.
class TSeriesMenu : public QMenu {
public:
    // The menu of an image also has the selecting, and the action that shows the series strip.
    explicit TSeriesMenu(TfrmPanelImageAll &panels, QAction *strip = nullptr);

    void LoadSeries(TPanelImage &panel, int seriesID);
    void LoadStudy(const IProtocolItem &study); // into the active panel

private:
    void CreateSelectionItems();
    void AddStripItem(QAction &strip);
    void ShowSeries();
    void AddStudy(const IProtocolItem &study);
    void AddSeries(const ISeriesItem &series, const QString &indent, bool isActive);
    void SelectRange(const QString &prompt, void (TPanelImage::*select)(const QString &));

    TfrmPanelImageAll &FPanels;
    QList<QAction *> FSeriesItems; // from one opening to the next
};
