#pragma once

#include "database/client_dataset.h"
#include "network/association/association.h"
#include "viewer/exchange/import_notice.h"
#include "viewer/exchange/query/study_server.h"

#include <QDialog>
#include <QPointer>

#include <map>

class QCheckBox;
class QComboBox;
class QLineEdit;
class QPushButton;
class QSpinBox;
class TdtmAnalisIMG;
class ThxDateTimePicker;
class ThxDBGrid;
class TkivCheckedComboBox;
class TSendCmdMoveThread;
class TStudyQueryThread;
struct TLeftOutLine;
enum TStudyStatus : std::uint8_t;

// Searches DICOM archives for studies, brings them here and opens them in viewer windows, which
// stay when this one closes.
class TfrmAnalisIsobrQueryRetrieve : public QDialog, private IStudyArrivals {
public:
    explicit TfrmAnalisIsobrQueryRetrieve(const TdtmAnalisIMG &imageDM);
    ~TfrmAnalisIsobrQueryRetrieve() override;

protected:
    void keyPressEvent(QKeyEvent *event) override;

private:
    struct TStudyState {
        TStudyStatus Status{};
        bool Opened = false;                    // as it lies on the disk
        bool Incomplete = false;                // until a retrieve brings all
        std::shared_ptr<TStudyReceipt> Receipt; // of the last retrieve, if there was one
        std::set<QString> Retrieved;            // files that retrieves have brought
        std::optional<QString> PatientID;       // in images that came by themselves
    };

    void CreateStudyList();
    QWidget *NewQueryFields();
    QWidget *NewLocalServerFields();
    void FillServers(const QString &selected);
    void SaveSettings();
    void StartServer();

    void Query();
    void QueryDone(const TAssociation::TDatasets &studies, const QString &error);
    void ClearImagesFolder();
    void AddStudyRow(const TDicomAttributes &study);

    void Retrieve();
    void SetStudyStatus(const QString &study, TStudyStatus status);
    void RetrieveGoesOn(const std::shared_ptr<TStudyReceipt> &receipt, TStudyStatus status);
    void DeleteRemovedImages(TStudyState &state);
    void CheckRetrieved(const std::shared_ptr<TStudyReceipt> &receipt);
    QString RetrievedWith(const QString &study) const; // the study of a retrieve that may bring this one
    bool IsUnfinished(const QString &study) const;     // is any of it on its way?
    bool IsArriving(const QString &study) const;       // without having been asked for
    void StudyArrives(const TStudyArrival &arrival) override;
    void StudyReceived(const TStudyArrival &arrival) override;

    QStringList SelectedStudies();
    // Of the study's images that came by themselves with another ID of its patient.
    QStringList UnlistedFoldersOf(const QString &study);
    QStringList FoldersOf(const QStringList &studies); // with images
    void TellOtherPatients(const QStringList &studies);
    TLeftOutLine PatientOf(const QString &study);
    void OpenImages();

    const TdtmAnalisIMG &FImageDM;
    const QString FImagesFolder;
    std::map<QString, TStudyState> FStudies;      // by the names of their folders
    QStringList FRetrieves;                       // studies whose retrieve has not ended
    std::vector<const TStudyArrival *> FArrivals; // that no job of ours has asked for

    TkivClientDataSet cdsStudy; // before the grid, which goes first
    ThxDBGrid *const dbgStudy;
    QWidget *FQueryFields = nullptr;
    QWidget *FControls = nullptr; // all of them: disabled while an archive is asked
    QPointer<QWidget> FFocused;   // before that
    QCheckBox *chbSetDate = nullptr;
    ThxDateTimePicker *FDateFrom = nullptr, *FDateTo = nullptr;
    QLineEdit *FPatientFIO = nullptr, *FAccessionNumber = nullptr, *FPatientID = nullptr;
    TkivCheckedComboBox *FModality = nullptr;
    QComboBox *FDicomServer = nullptr;
    QLineEdit *FAETitle = nullptr;
    QSpinBox *FPort = nullptr;

    TImportNotice FNotice;
    TStudyServer FServer;
    std::shared_ptr<TSendCmdMoveThread> FSendThread;
    std::shared_ptr<TStudyQueryThread> FQueryThread; // null when no archive is being asked
};
