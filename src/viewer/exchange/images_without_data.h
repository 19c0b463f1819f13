#pragma once

#include "foundation/message_dialog.h"
#include "image_model/image/image_name.h"
#include "image_model/image/isobr.h"

#include <stdexcept>
#include <vector>

// Segmentations that were stored without their data stay in the house; the rest leaves.

inline QString WithoutDataText(const QStringList &imageNames)
{
    return "Данные сегментации не сохранились, в базе данных есть только её описание: "
           + imageNames.join(", ") + '.';
}

// Tells the user which they are. Raises when nothing is left.
inline std::vector<IIsobr> LeaveImagesWithoutDataOut(const std::vector<IIsobr> &images)
{
    std::vector<IIsobr> leaving;
    QStringList leftOut;
    for (const IIsobr &image : images)
        if (image->IsSegmentationWithoutData())
            leftOut += ImageName(*image);
        else
            leaving.push_back(image);
    if (leftOut.isEmpty())
        return leaving;
    if (leaving.empty())
        throw std::runtime_error(WithoutDataText(leftOut).toStdString());
    ShowMessageDlg("Будут записаны не все изображения.\r\n" + WithoutDataText(leftOut), mtWarning, {mbOK});
    return leaving;
}
