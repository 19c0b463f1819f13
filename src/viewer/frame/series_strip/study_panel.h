/*
 * Declares the panel that groups the series of one study. Its owner adds the series, asks for the
 * size needed in one direction and sets the geometry, upon which the panel arranges its children.
 */
#pragma once

#include "viewer/frame/series_strip/series_panel.h"

class TkivArrowButton;

enum TSeriesPanelOrientation : std::uint8_t { spoVert, spoHorz };

// One study in the strip: its texts, and its series below or beside them.
class TStudyPanel : public QWidget {
public:
    TStudyPanel(QWidget *parent, const IProtocolItem &protocol, const TSeriesPanelOrientation &orientation);

    const IProtocolItem &Protocol() const { return FProtocol; }
    const std::vector<TSeriesPanel *> &Series() const { return FSeries; }
    void AddSeries(TSeriesPanel *series);
    void UpdatePanel();
    int GetNewWidth(int newHeight) const;
    int GetNewHeight(int newWidth) const;
    // A resize calls this by itself; after adding a series that leaves the size unchanged, the
    // owner has to.
    void Arrange();
    void SetGlyphGrayed(bool value);

    // Both callbacks are called without a test, so they must be set before the buttons can be
    // clicked.
    std::function<void()> OnSizeChange; // the series were shown or hidden
    std::function<void()> OnLoadStudy;

protected:
    void paintEvent(QPaintEvent *event) override;
    void resizeEvent(QResizeEvent *) override { Arrange(); }

private:
    void ShowSeries(bool value);

    const IProtocolItem FProtocol;
    // A reference, so the variable behind it must outlive the panel.
    const TSeriesPanelOrientation &FOrientation; // the strip's
    THeadInfo FHeadInfo{*this};
    std::vector<TSeriesPanel *> FSeries;
    TkivArrowButton *const FShowSeriesButton, *const FLoadStudy;
    bool FSeriesShown = true;
};
