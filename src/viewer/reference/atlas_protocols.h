#pragma once

#include "database/client_dataset.h"
#include "foundation/host_interfaces.h"

#include <map>
#include <set>

// The studies that an atlas shows as examples. Those of a section are read once, when it is first
// asked for.
class TAtlasProtocols {
public:
    // owner: null leaves the sections empty
    TAtlasProtocols(TIBDatabase *hostDatabase, std::shared_ptr<IAtlasImagesOwner> owner);

    // Those of the shown sections, a row for each section in which a study is.
    TkivClientDataSet cdsSapros{"cdsSapros"};

    void ShowSections(const std::vector<int> &sections);
    // By names separated by ";"; those that do not exist are left out.
    void Sort(const QString &fieldNames);

private:
    using TAreas = std::map<std::pair<int, int>, QString>; // by card and study

    void LoadSections(const QString &condition);
    TAreas ReadAreas(const QString &condition) const;
    void CalcFields();

    TIBDatabase *const FDatabase;
    const std::shared_ptr<IAtlasImagesOwner> FOwner;
    std::set<int> FLoadedSections, FShownSections;
    bool FAllLoaded = false;
    TAreas FAreas;
};
