/*
 * Builds the Russian caption of an image from its series and image numbers, with the film flag
 * choosing between the two wordings.
 */
#include "image_model/image/image_name.h"

#include "image_model/image/isobr.h"

QString ImageName(const TIsobr &image)
{
    const TIsobrDataID id = image.DataID();
    return ImageName(image.IsKino(), id.NumberSerii, id.NumberIsobr);
}

QString ImageName(bool isKino, int numberSerii, int numberIsobr)
{
    return isKino ? QString("Серия изображений № %1").arg(numberSerii)
                  : QString("Изображение № %1/%2").arg(numberSerii).arg(numberIsobr);
}
