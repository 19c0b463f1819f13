#pragma once

#include "dicom/dataset.h"
#include "imaging/draw/draw_object_kinds.h"
#include "platform/geometry2d.h"

class QPainter;

enum TDicomDatasetSortBy : std::uint8_t {
    dsbImageNumber,
    dsbSliceLocation,
    dsbReverseSliceLocation,
    dsbAcquisitionTime,
    dsbImageTime
};

// DICOM objects in an order, such as a study received or opened. It owns them, knows where
// their series begin, and draws on scout images where the slices lie. While
// OnlyViewMultiSelected2 is set, it shows only objects that are selected for printing or
// have several frames.
class TDicomDatasets {
public:
    using TNotifyEvent = std::function<void(TDicomDatasets &)>;
    using TModilityChangeEvent = std::function<void(TDicomDatasets &, const std::string &)>;
    using TAddDatasetEvent = std::function<void(TDicomDatasets &, TDicomDataset &)>;
    using TOnReadAttributeEvent = std::function<void(TDicomDatasets &, TDicomAttribute &, std::int64_t)>;

    TDicomDatasets() = default;
    TDicomDatasets(const TDicomDatasets &) = delete;
    TDicomDatasets &operator=(const TDicomDatasets &) = delete;

    TDicomDataset &Add(std::unique_ptr<TDicomDataset> dataset);
    TDicomDataset &Insert(int index, std::unique_ptr<TDicomDataset> dataset);
    TDicomDataset &LoadFromFile(const QString &fileName, bool keepStream, bool loadFrameInThread = false);
    TDicomDataset &LoadFromStream(TByteStream &stream, bool keepStream);
    std::unique_ptr<TDicomDataset> Remove(const TDicomDataset &dataset); // hands it over
    void Remove(const TDicomAttributes &attributes);
    void RemoveDataset(int index);
    void RemoveSelected() { DeleteSelectedImages(); }
    std::string DeleteSelectedImages(); // returns their SOP Instance UIDs, a line each, last image first
    void Clear();
    void SwapDataDataset(int from, int to); // moves it there; beyond the list is its end

    int GetCount() const;
    TDicomDataset *GetItemByIndex(int index) const;
    TDicomDataset *GetItemByInstanceUID(std::string_view uid) const;
    int IndexOf(const TDicomDataset &dataset) const; // -1 when it is not there or not shown
    TDicomAttributes *GetSelected(int index) const;
    TDicomAttributes *GetSelectedForPrint(int index) const;
    int GetSelectedCount() const;
    int GetSelectedCountForPrint() const;

    int GetSeriesCount() const { return static_cast<int>(FSeriesList.size()); }
    TDicomDataset *GerSeries(int index) const; // its first object
    int GetSeriesImageCount(const TDicomDataset &dataset) const;
    int GetCurrentSeriesIndex(const TDicomDataset &dataset) const;
    int GetCurrentSeriesStart(const TDicomDataset &dataset) const;
    int GetSeriesStart(std::string_view seriesUID) const;
    int GetSeriesEnd(std::string_view seriesUID) const;
    void SortDatasets(TDicomDatasetSortBy mode);

    void ResetModify(); // marks every object as changed by the user
    void ResaveToStream();
    void ResetDataToStream();
    void SaveAsRawFile(std::string_view seriesUID, const QString &prefix); // prefix.1, prefix.2 ...
    void SetPresentationSates(const TDicomDatasets &states);               // each to the image that it names
    bool OnlyViewMultiSelected2() const { return FOnlyViewMultiSelected2; }
    void SetOnlyViewMultiSelected2(bool value);
    void SetLabelPosition(TDicomDrawObjectLabelPosition value); // of what annotations measure
    TDicomImageBufferLength BufferLength = dibl16Bit;           // of objects added from now on

    // Into the cells of a grid, row by row from cell `index` on, which then is the next free one.
    void PrintImages(QPainter &canvas, const TRect &area, int &index, int columns, int rows,
                     bool isSelected) const;
    void PrintImage(QPainter &canvas, const TRect &cell, int index, bool isSelected) const;

    // Scout images (topograms) and the lines of the slices on them. New lines go to the
    // last one.
    void SetTopoDataset(TDicomAttributes &topogram);
    bool AddTopoDataset(TDicomDataset &slice, bool autoDefineTopo); // false when it got no line
    void ClearTopo();
    void ClearTopoLine(); // keeps the topograms
    void AddTopoAndClearLine();
    void ScanTopoDataset(bool autoDefineTopo);
    void ScanSeriesTopoDataset(const TDicomDataset &series, bool autoDefineTopo);
    void ScanFLTopoDataset(bool autoDefineTopo); // the first and last slice of each series
    void ScanSeriesFLTopoDataset(const TDicomDataset &series, bool autoDefineTopo);
    bool AutoShowReffrenceLine() const { return FAutoShowReffrenceLine; }
    void SetAutoShowReffrenceLine(bool value);

    TModilityChangeEvent OnModilityChange;
    TNotifyEvent OnDatasetChange;
    TAddDatasetEvent OnAddDataset;
    TOnReadAttributeEvent OnReadAttribute;
    TDicomAttributes::TNotifyEvent OnLoadFrame, OnLoadFrameFinish;

private:
    std::unique_ptr<TDicomDataset> NewDataset();
    std::vector<TDicomDataset *> Shown() const;
    std::unique_ptr<TDicomDataset> TakeOut(std::size_t index);
    void DoDatasetChange();
    void BuildSeriesList();
    void FindTopograms();

    std::vector<std::unique_ptr<TDicomDataset>> FDatasetList;
    std::vector<TDicomDataset *> FSeriesList; // the first object of each series
    std::vector<TDicomAttributes *> FTopoDicomDatasets;
    std::string FModility;
    bool FOnlyViewMultiSelected2 = false;
    bool FAutoShowReffrenceLine = false;
    TDicomDrawObjectLabelPosition FLabelPosition = dlmStartPoint;
};
