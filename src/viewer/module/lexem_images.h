#pragma once

#include "database/client_dataset.h"
#include "image_model/image/image_types.h"

#include <memory>
#include <optional>
#include <vector>

class TIBDatabase;

// What the rows of the table are for.
enum TLexemGroup : int { lgWindows = 43, lgEtalons = 47, lgMarkers = 48, lgRegions = 49 };

// One named entry of a department. What the group has no use for has no value.
struct TLexImgData {
    QString LexemText;
    std::optional<int> Int1 = {}, Int2 = {};
    std::optional<double> Float1 = {}, Float2 = {};
    QByteArray BlobData = {};
};
using TLexImgList = std::vector<TLexImgData>;

// Named windows, calibration references, markers and regions, from the host's database. Without
// one they live in memory and begin with those of the package.
class TLexemImages {
public:
    explicit TLexemImages(TIBDatabase *hostDatabase);

    // The host's rows of one group for somebody who edits them, any number at a time. What is posted
    // is stored at once, and new rows belong to the group.
    std::shared_ptr<TkivClientDataSet> EditGroup(int studyOtdelID, int lexemGroup);
    // Takes the rows of another table in place of these, and puts them into the package.
    void UpdateReference(TByteStream &lexImgStream);

    void WritePackageFile(const QString &fileName); // for a package of studies; not synced

    TLexImgList GetLexemImgList(int studyOtdelID, int lexemGroup); // as the users have ordered them
    std::optional<TLexImgData> GetLexemImg(int studyOtdelID, int lexemGroup, const QString &lexem);
    // In place of the entry of the same name, if there is one. A failure raises.
    void SaveLexemImg(int studyOtdelID, int lexemGroup, const TLexImgData &data);
    bool DeleteLexemImg(int studyOtdelID, int lexemGroup, const QString &lexem); // false: there was none
    TWindowWCDataList GetWindowWidthCenterDataList();                            // of all departments

private:
    struct TRow {
        TkivClientDataSet::TBookmark Bookmark = 0;
        QVariant ID;
        int NumberSort = 0;
        TLexImgData Data;
    };

    TkivClientDataSet &DataSet(); // opens it
    void ReadPackageFile();
    void StoredRowsChanged(const TkivClientDataSet *editor = nullptr);            // who changed them
    std::vector<TRow> Rows(int lexemGroup, std::optional<int> studyOtdelID = {}); // sorted
    std::optional<TRow> FindRow(int studyOtdelID, int lexemGroup, const QString &lexem);
    void Store(QVariantMap &values); // gives a new row its ID

    TIBDatabase *const FDatabase;
    TkivClientDataSet cdsLexemIMG{"cdsLexemIMG"};
    std::vector<std::weak_ptr<TkivClientDataSet>> FEditors;
};
