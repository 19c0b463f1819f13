#pragma once

#include "network/server/dicom_server.h"
#include "viewer/exchange/query/study_receipt.h"

#include <QStringList>

#include <atomic>
#include <memory>
#include <set>

// What one association brings. Its own thread changes it, and the main thread while that waits.
struct TStudyArrival {
    void Fail(const QString &study, const QString &reason); // empty: it can't be told whose image it was
    bool IsWhole(const QString &study) const { return !Damaged.contains(study); }

    QStringList Studies;                   // the names of their folders, in the order in which they began
    std::map<QString, QString> PatientIDs; // by them
    QString Current;                       // of the last image
    std::set<QString> Damaged;             // those that lack an image
    TImportFailures Failures;
    std::shared_ptr<TStudyReceipt> Asked; // for which the last image came, or null
};

// What the window is told of them, on the main thread.
class IStudyArrivals {
public:
    virtual ~IStudyArrivals() = default;
    // The first image of a study is here; it is the last one in the list.
    virtual void StudyArrives(const TStudyArrival &arrival) = 0;
    // The association has ended. Without studies it has brought only what could not be taken.
    virtual void StudyReceived(const TStudyArrival &arrival) = 0;
};

// Takes the images that archives send here for a C-MOVE, or by themselves.
class TStudyServer {
public:
    TStudyServer(IStudyArrivals &owner, const QString &imagesFolder);

    void Start(int port); // raises when it cannot listen there
    void Stop() { DicomServerCore1.Stop(); }
    // What a C-MOVE brings from now on. Null: nothing.
    void Expect(std::shared_ptr<TStudyReceipt> study) { FExpected = std::move(study); }
    int Port() const { return DicomServerCore1.LocalPort(); }

private:
    void DicomServerCore1DicomAssociation(TDicomClientThread &thread);
    void DicomServerCore1DicomImage(TDicomClientThread &thread, TDicomDataset &image);
    void StudyReceived(TQWClientThread &thread, TStudyArrival &arrival);

    IStudyArrivals &FOwner;
    const QString FImagesFolder;
    std::atomic<std::shared_ptr<TStudyReceipt>> FExpected;
    TDicomServerCore DicomServerCore1;
};
