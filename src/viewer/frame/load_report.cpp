/*
 * Counts the images of one study at a time and turns what is lacking into lines for the user.
 * StudyStarted sets the count, ImageLoaded lowers it and StudyLoaded judges the rest, so these
 * calls must not mix two studies.
 */
#include "viewer/frame/load_report.h"

#include "platform/text/locale_text.h"

namespace {

QString DateText(TDateTime date)
{
    return date == 0 ? QString() : ", " + DateToStr(date);
}

} // namespace

void TLoadReport::StudyStarted(const IProtocolItem &study, int imageCount)
{
    FCount = FMissing = imageCount;
    FStarted.insert(study->SerialNumber());
}

void TLoadReport::StudyLoaded(const IProtocolItem &study, bool allFound)
{
    const TImagesProtocolData2 &data = study->ProtocolData();
    const QString date = DateText(data.DateTimeIssl);
    // With 10 images announced and 7 loaded, FMissing is 3 and the line says 7 of 10.
    if (FMissing > 0)
        FIncomplete.push_back(
            {data.PatientName,
             date + QString(": загружено изображений %1 из %2").arg(FCount - FMissing).arg(FCount)});
    else if (!allFound)
        FIncomplete.push_back({data.PatientName, date + ": часть изображений недоступна"});
    FMissing = 0;
}

TLeftOutLines TLoadReport::LeftOut(const TLoadDBStudyList &studies) const
{
    TLeftOutLines lines = FIncomplete;
    for (const auto &[id, data] : studies) {
        // A study that was started gets its line, if it needs one, from StudyLoaded.
        if (FStarted.contains(id.IndexNumber))
            continue;
        // Of a study that its database does not know there is no name.
        const QString which = data.PatientName.isEmpty()
                                  ? QString("Карта %1, протокол %2").arg(id.CardID).arg(id.ProtocolID)
                                  : DateText(data.DateTimeIssl);
        lines.push_back({data.PatientName, which + ": исследование не загружено"});
    }
    return lines;
}
