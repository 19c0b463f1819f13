#pragma once

#include "database/client_dataset.h"
#include "foundation/host_interfaces.h"
#include "viewer/reference/atlas_protocols.h"

#include <QTimer>
#include <QWidget>

class QCheckBox;
class QPlainTextEdit;
class QSplitter;
class QToolButton;
class TdtmAnalisIMG;
class TEmbeddedViewer;
class TReferenceGrid;
class TfrmTreeLexem;
struct TAtlasSettings;

// The host's collection of studies to learn from: its sections, the studies of the selected ones,
// and a viewer for their images.
class TfrmAtlas : public QWidget {
public:
    // cardClick, owner: null leaves out what needs them
    TfrmAtlas(std::shared_ptr<IPatientCardClick> cardClick, const TdtmAnalisIMG &dataModule,
              std::shared_ptr<IAtlasImagesOwner> owner);
    ~TfrmAtlas() override;

    // Opens a viewer window.
    std::function<void(const TImagesProtocolIDList &protocols, TProtocolType type, int workstationID)>
        OnShowImages;

protected:
    void resizeEvent(QResizeEvent *event) override;

private:
    QWidget *CreateSections();
    QWidget *CreateProtocols();
    QToolButton *AddButton(QLayout &bar, const char *name, const char *icon, const QString &hint,
                           void (TfrmAtlas::*handler)());
    void AddSettingsMenu(QLayout &bar);
    void OpenSections();
    void NewSection();
    void RememberSizes();

    void SectionsSelected();
    void RowChanged();
    bool CanDeleteProtocol() const;

    TImagesProtocolID CurrentProtocol() const;
    TImagesProtocolIDList Protocols(const std::vector<TkivClientDataSet::TBookmark> &rows) const;
    void LoadCurrent();
    void LoadAll();
    void LoadSelected();

    void ShowKart();
    void ShowProtokol();
    void ShowIsobr();
    void PrintList();
    void SelectFields();
    void SelectSort();
    void DeleteProtocol();
    void SaveSettings();

    const TdtmAnalisIMG &FDataModule;
    const std::shared_ptr<IPatientCardClick> FPacientKartClick;
    const std::shared_ptr<IAtlasImagesOwner> FAtlasImagesOwner;
    TAtlasSettings &FSettings;
    TkivClientDataSet cdsAtlasStruct{"cdsAtlasStruct"};
    TAtlasProtocols FProtocols;
    TkivClientDataSet &cdsSapros = FProtocols.cdsSapros;

    TfrmTreeLexem *frmTreeLexemObl = nullptr;
    QPlainTextEdit *Memo1 = nullptr;
    TReferenceGrid *dbgSapros = nullptr;
    QCheckBox *chbAutoLoadImages = nullptr;
    QToolButton *sbtViborField = nullptr, *sbtSort = nullptr, *sbtDeleteProtocolFromAtlas = nullptr;
    std::vector<QToolButton *> FRowButtons; // for the current row
    TEmbeddedViewer *FViewer = nullptr;
    QSplitter *FUpper = nullptr, *FWhole = nullptr;
    QTimer FAutoLoad;         // until the user stays on a row
    QTimer FSectionsGone;     // until all are deleted
    bool FRowsChange = false; // the list is being filled
};
