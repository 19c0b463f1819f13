/*
 * Handles two questions about image numbers: which image serves the active ones as their scan
 * plan, and which numbers the active ones get. Both read a series and an image number from one
 * line of text, and do nothing if the user cancels. Changes are made after the input has been
 * checked, and the panels are brought up to date last.
 */
#include "viewer/frame/actions/image_numbers.h"

#include "foundation/input_query.h"
#include "platform/text/locale_text.h"
#include "viewer/panels/viewing_area.h"

#include <algorithm>
#include <stdexcept>

namespace {

// Null: the one that their headers name.
void SetReferenceImage(const std::vector<IIsobr> &images, const IIsobr &reference)
{
    if (reference)
        reference->SetRefImage(nullptr); // images that refer to each other would never leave memory
    for (const IIsobr &image : images)
        if (image != reference)
            image->SetRefImage(reference);
}

} // namespace

void ChooseScanPlan(TfrmPanelImageAll &panels)
{
    const TImageView *const view = panels.ActiveImage();
    const IProtocolItem study = view && view->IsobrView() ? view->IsobrView()->Protocol() : nullptr;
    std::vector<IIsobr> images;
    panels.ActivePanel()->ApplyToActiveItems(
        [&images](TIsobrListPanelItem &item, TPanelImage &) { images.push_back(item.Isobr); });
    QString text = "1 1";
    if (!ShowInputQuery("Установка скан-плана", "Введите № серии/изображения", text))
        return;
    // An empty text that was confirmed takes the chosen reference away again, unlike Cancel, which
    // leaves it.
    if (text.isEmpty()) {
        SetReferenceImage(images, nullptr);
        panels.RePaintPanelImageAll();
        return;
    }
    // The first character that is no digit parts the two numbers, whatever it is. In "3/12" it is
    // at 1, so the series is "3" and the image "12".
    const auto end = std::ranges::find_if(text, [](QChar c) { return c < '0' || c > '9'; }) - text.begin();
    const int series = StrToInt(text.left(end).trimmed()), number = StrToInt(text.mid(end + 1).trimmed());

    const std::vector<IIsobr> loaded = panels.GetIsobrList()->Images();
    // The study has to match too, because series and image numbers repeat from one study to
    // another.
    const auto found = std::ranges::find_if(loaded, [&](const IIsobr &image) {
        const TIsobrDataID id = image->DataID();
        return image->Protocol() == study && id.NumberSerii == series && id.NumberIsobr == number;
    });
    // Thrown before any image has been given a new reference.
    if (found == loaded.end())
        throw std::runtime_error(
            QString("Изображение (№ серии = %1, № изображения = %2) для скан-плана не найдено.")
                .arg(QString::number(series), QString::number(number))
                .toStdString());
    SetReferenceImage(images, *found);
    panels.RePaintPanelImageAll();
}

void ChangeImageNumbers(TfrmPanelImageAll &panels)
{
    const std::vector<IIsobr> images = panels.GetListActiveImages()->Images();
    if (images.empty())
        return;
    const TIsobrDataID first = images.front()->DataID();
    QString text =
        QStringLiteral("%1/%2").arg(QString::number(first.NumberSerii), QString::number(first.NumberIsobr));
    if (!ShowInputQuery("Ввод данных", "Введите № серии/изображения", text))
        return;
    bool isSeries = false, isNumber = false;
    // Everything behind the first slash has to be one number: "3/4/5" leaves "4/5", which is none,
    // and nothing is changed.
    const int series = text.section('/', 0, 0).trimmed().toInt(&isSeries);
    int number = text.section('/', 1).trimmed().toInt(&isNumber);
    if (!isSeries || !isNumber)
        return;
    // The number rises only for images that take it. Starting from 10, a still, a film and another
    // still end with 10, unchanged and 11.
    for (const IIsobr &image : images)
        if (!image->IsSavedBD() && !image->IsKino())
            panels.GetIsobrList()->RenumberIsobr(image, series, number++);
    panels.LoadPanelsDefault();
    if (panels.OnReLoad)
        panels.OnReLoad();
}
