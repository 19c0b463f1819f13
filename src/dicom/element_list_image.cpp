#include "dicom/element_list.h"
#include "imaging/dicom_image.h"

TDicomImage *TDicomAttributes::ImageData()
{
    if (!FImageData && GetItem(0x7FE0, 0x0010))
        FImageData = std::make_shared<TDicomImage>(*this);
    return FImageData.get();
}

bool TDicomAttributes::MultiSelected2()
{
    TDicomImage *image = ImageData();
    return image && (FMultiSelected[1] || image->GetFrameCount() > 1);
}
