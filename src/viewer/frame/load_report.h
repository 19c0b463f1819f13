#pragma once

#include "image_model/study/study_item.h"

#include <set>

// Something that a window cannot show, and whose it is.
struct TLeftOutLine {
    QString Patient;        // empty: nobody's
    QString Text;           // behind the name
    QStringList Files = {}; // that were not imported
};
using TLeftOutLines = std::vector<TLeftOutLine>;

// Counts what a load brings, so that nobody takes a part of a study for the whole.
class TLoadReport {
public:
    void StudyStarted(const IProtocolItem &study, int imageCount);
    void ImageLoaded() { --FMissing; }
    void StudyLoaded(const IProtocolItem &study, bool allFound);

    // A line for each study that is not there or not complete.
    TLeftOutLines LeftOut(const TLoadDBStudyList &studies) const;

private:
    int FCount = 0, FMissing = 0; // of the study under way
    std::set<int> FStarted;       // by serial number
    TLeftOutLines FIncomplete;
};
