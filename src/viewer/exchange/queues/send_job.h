#pragma once

#include "viewer/exchange/queues/job_folder.h"

#include <QStringList>

#include <vector>

struct TSendServer {
    QString Caption, Host, AETitle;
    int Port = 0;
};

// DICOM files of one patient's study.
struct TPatImages {
    QString FIO;
    TJobFolder Folder; // where they lie
    QStringList ImageList;
    QStringList WithoutData = {}; // names of its images that can't be sent

    qsizetype ImageCount() const { return ImageList.size() + WithoutData.size(); }
};
using TPatImagesList = std::vector<TPatImages>;
