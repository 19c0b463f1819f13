#pragma once

#include "viewer/panels/output/print_data.h"
#include "viewer/print/print_page.h"
#include "viewer/print/print_target.h"
#include "viewer/print/protocol_view.h"

class QHBoxLayout;
class QTabBar;

// The sheets of a print window, a numbered tab for each. A sheet has a page with images, a page of
// the study's protocol, or both: the protocol lies on the first sheets, and the first page of
// images comes below its end or, when it is kept separate, on a sheet of its own.
class TPrintSheets : public QWidget {
public:
    explicit TPrintSheets(QWidget *parent);
    ~TPrintSheets() override;

    std::function<void()> OnTabChange;
    QHBoxLayout &TabRow() const { return *FTabRow; } // has room behind the tabs

    int Count() const { return PagesBegin() + static_cast<int>(FPages.size()); }
    int PrintedCount() const; // without the empty ones at the end, but the first
    int TabIndex() const;
    void SetTabIndex(int value);
    TfrmPanelImageAllPrint *Page(int tab) const; // null for one that only has a protocol page
    TfrmPanelImageAllPrint *PanelImagePrintCurr() const { return Page(TabIndex()); }
    const std::vector<std::unique_ptr<TfrmPanelImageAllPrint>> &Pages() const { return FPages; }
    QWidget &PageParent() const { return *pnlImagePrint; }
    void AddPage(std::unique_ptr<TfrmPanelImageAllPrint> page); // and shows it
    void DeletePage(int tab); // not one with a protocol page, nor the last page of images
    void KeepFirstPage();

    const TPrintTarget &Target() const { return FTarget; }
    void SetTarget(const TPrintTarget &value);
    void scbPrintIsobrResize(); // fits all sheets to the page and to the window
    // Of a sheet on the screen, in pixels.
    QSizeF SheetSize() const { return FImagePrintPanelRect.size(); }
    void MovePage(const QRect &rect); // the area of the current page, until all are fitted again

    // Built anew for another paper.
    void SetProtocol(std::function<TProtocolViews()> build, bool separately);
    void BuildProtocol();
    void SetProtocolSeparately(bool value);
    bool HasProtocol() const { return !FProtocolViewList.empty(); }
    bool ProtocolVisible() const { return FProtocolVisible && HasProtocol(); }
    void SetProtocolVisible(bool value);        // also of one that is built later
    TProtocolView *ProtocolView(int tab) const; // null unless the sheet has one that is shown

    // What the sheet's images are drawn from, on a page of that size.
    std::vector<TPrintDataItem> Capture(int tab, TPrintDest dest) const;

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    int PagesBegin() const; // the first tab with a page of images
    void UpdateTabs(int index);
    void ShowTab();
    void PlacePage(int tab);

    QHBoxLayout *const FTabRow;
    QTabBar *const TabControl1;
    QWidget *const scbPrintIsobr, *const pnlImagePrint; // the room for the sheet, and the sheet
    std::vector<std::unique_ptr<TfrmPanelImageAllPrint>> FPages;
    std::function<TProtocolViews()> FBuildProtocol;
    TProtocolViews FProtocolViewList;
    QSizeF FProtocolPaper; // that the views are laid out for
    bool FProtocolVisible = false, FProtocolSeparately = false;
    TPrintTarget FTarget;
    QRectF FImagePrintPanelRect{0, 0, 1, 1};
};
