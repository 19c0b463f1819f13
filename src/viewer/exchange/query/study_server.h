#pragma once

#include "network/server/dicom_server.h"
#include "viewer/exchange/query/study_folders.h"

#include <QStringList>

// What one association brings. Its own thread changes it, and the main thread while that waits.
struct TStudyArrival {
    QStringList Studies; // the names of their folders, in the order in which they began
    TImportFailures Failures;
};

// What the window is told of them, on the main thread.
class IStudyArrivals {
public:
    virtual ~IStudyArrivals() = default;
    // The first image of a study is here; it is the last one in the list.
    virtual void StudyArrives(const TStudyArrival &arrival) = 0;
    virtual void StudyReceived(const TStudyArrival &arrival) = 0; // the association has ended
};

// Takes the images that archives send here for a C-MOVE, or by themselves.
class TStudyServer {
public:
    TStudyServer(IStudyArrivals &owner, const QString &imagesFolder);

    void Start(int port); // raises when it cannot listen there
    void Stop() { DicomServerCore1.Stop(); }
    int Port() const { return DicomServerCore1.LocalPort(); }

private:
    void DicomServerCore1DicomAssociation(TDicomClientThread &thread);
    void DicomServerCore1DicomImage(TDicomClientThread &thread, TDicomDataset &image);
    void StudyReceived(TQWClientThread &thread, TStudyArrival &arrival);

    IStudyArrivals &FOwner;
    const QString FImagesFolder;
    TDicomServerCore DicomServerCore1;
};
