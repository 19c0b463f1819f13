#pragma once

#include "image_model/study/isobr_list.h"
#include "platform/files/byte_stream.h"

#include <QWidget>

// A viewer whose images are filtered.
class IFilterDLGOwner {
public:
    virtual ~IFilterDLGOwner() = default;
    // The selected images of the active panel, or the active one.
    virtual std::unique_ptr<TIsobrItemList> GetListActiveImages() = 0;
    virtual void RestorePrimaryImage() = 0; // of the active images
    virtual void FilterFormClosed() = 0;
};

// Filters the active images in place. The state before the last filter waits in a file, from which it
// can be brought back.
class TfrmFiltr : public QWidget {
public:
    TfrmFiltr(QWidget *viewer, IFilterDLGOwner &owner);
    ~TfrmFiltr() override;

private:
    // Pixels in the file, and the picture that they belong to.
    struct TSavedPixels {
        IIsobr Image;
        std::int64_t Position;
        int Width, Height, BitCount;
        TImageProcessProcedures Steps;
        bool Modified; // before

        bool FitImage() const;
    };

    void Filter(int filterType);
    void FilterImage(const IIsobr &image, int filterType);
    void Return();
    void RestorePrimary();
    void Forget();
    void PixelsChanged(const IIsobr &image);

    IFilterDLGOwner &FOwner;
    std::unique_ptr<TFileStream> FBufferStream;
    std::vector<TSavedPixels> FSavedPixels;
};
