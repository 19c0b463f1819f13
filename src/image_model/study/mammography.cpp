/*
 * Tells which standard view a mammogram shows and applies the settings for that view. MGImageType
 * reads the view from the header, and MGImageProcessing uses it as an index into MGImageProcs,
 * whose items it carries out in the order they are written.
 */
#include "image_model/study/mammography.h"

#include "dicom/dataset.h"
#include "image_model/image/isobr.h"

#include <QRegularExpression>
#include <QScopeGuard>

#include <string>

namespace {

bool Contains(const std::string &text, const char *part)
{
    return text.find(part) != std::string::npos;
}

TMGImageType TypeOfView(const std::string &view, const QString &laterality)
{
    const bool isCC = Contains(view, "CC");
    if (!isCC && !Contains(view, "MLO"))
        return mgNone;
    if (laterality == "R")
        return isCC ? mgRCC : mgRMLO;
    if (laterality == "L")
        return isCC ? mgLCC : mgLMLO;
    return mgNone;
}

} // namespace

TMGImageType MGImageType(const TIsobr &image)
{
    const TDicomDataset *dataset = image.DicomDataset();
    if (!dataset || image.DicomHeaderData().Modality != "MG")
        return mgNone;
    // A view position in the header decides alone: the device text is not looked at, even when the
    // position leads to mgNone.
    if (const TDicomAttribute *view = dataset->Attributes().GetItem(0x0018, 0x5101))
        return TypeOfView(view->GetAsString(), image.DicomHeaderData().ImageLaterality);
    const std::string device = dataset->Attributes().GetString(0x0018, 0x1400);
    const struct {
        const char *Name;
        TMGImageType Type;
    } names[] = {{"RCC", mgRCC}, {"LCC", mgLCC}, {"RMLO", mgRMLO}, {"LMLO", mgLMLO}};
    for (const auto &[name, type] : names)
        if (Contains(device, name))
            return type;
    return mgNone;
}

int MGImageProcessing(TIsobr &image, bool processRotateMirror)
{
    const auto restore = qScopeGuard([&image, modified = image.Modified()] { image.SetModified(modified); });
    static const QRegularExpression separators("[;\\s\"]+");
    int index = 0;
    for (const QString &item : MGImageProcs[MGImageType(image)].toUpper().split(separators)) {
        if (item == "R" && processRotateMirror)
            image.Rotate90(rtmRight);
        else if (item == "M" && processRotateMirror)
            image.MirrorX(mrX);
        else if (item.startsWith('I'))
            index = item.right(1).toInt();
    }
    return index;
}
