#pragma once

#include "image_model/image/image_types.h"

#include <string>
#include <unordered_map>
#include <vector>

// The index of a study's local image database: what lies where in its data files, and
// what a list of images shows without reading them.

struct TldbImageData {
    int ProtocolSerialNumber = 0;
    std::int64_t ImageDataStartPos = 0, ImageDataSize = 0;
    QString ImageDBID; // identifies the entry
    int NumberSerii = 0, NumberIsobr = 0;
    bool Kino = false;
    QString KinoFileName;
    TDateTime ImageDateTime = 0;
    std::string ImageProps;
    TldbImageState ImageState = isSavedToServer;
    int MGIndex = 0;
    QString SeriesUID;

    bool SynchronizeDB = true; // not stored; false: the next save leaves the entry out

    void LoadFromStream(TByteStream &stream);
    void SaveToStream(TByteStream &stream) const;
};

class TldbImageDataList {
public:
    explicit TldbImageDataList(const QString &indexFile) : FImagesIndexFile(indexFile) {}

    // Takes over what another object has written to the file. Changes that were not saved are
    // lost, but for temporary images, which are this object's own and never in the file.
    // False for a missing or damaged file, which does not tell what the study has.
    bool Refresh();
    bool Changed() const { return FChanged; }
    void SaveToIndexFile();

    std::unordered_map<QString, TldbImageData> &Items() { return FItems; } // by ImageDBID
    std::vector<const TldbImageData *> SortedItems() const;
    void AddImage(TldbImageData entry);
    void DeleteImage(const QString &imageDBID);
    TldbImageData *FindImageData(const QString &imageDBID);
    void SetChanged() { FChanged = true; }
    void Clear();

private:
    const QString FImagesIndexFile;
    std::unordered_map<QString, TldbImageData> FItems;
    std::size_t FFileContent = 0; // its hash
    bool FChanged = false;
};
