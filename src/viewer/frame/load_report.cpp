#include "viewer/frame/load_report.h"

#include "platform/text/locale_text.h"

namespace {

QString StudyName(const QString &patient, TDateTime date)
{
    return date == 0 ? patient : patient + ", " + DateToStr(date);
}

} // namespace

void TLoadReport::StudyStarted(const IProtocolItem &study, int imageCount)
{
    FCount = FMissing = imageCount;
    FStarted.insert(study->SerialNumber());
}

void TLoadReport::StudyLoaded(const IProtocolItem &study, bool allFound)
{
    const QString name = StudyName(ShownPatientName(study), study->ProtocolData().DateTimeIssl);
    if (FMissing > 0)
        FIncomplete += QString("%1: загружено изображений %2 из %3")
                           .arg(name, QString::number(FCount - FMissing), QString::number(FCount));
    else if (!allFound)
        FIncomplete += QString("%1: часть изображений недоступна").arg(name);
    FMissing = 0;
}

QStringList TLoadReport::LeftOut(const TLoadDBStudyList &studies) const
{
    QStringList lines = FIncomplete;
    for (const auto &[id, data] : studies) {
        if (FStarted.contains(id.IndexNumber))
            continue;
        // Of a study that its database does not know there is no name.
        const QString name = data.PatientName.isEmpty()
                                 ? QString("Карта %1, протокол %2").arg(id.CardID).arg(id.ProtocolID)
                                 : StudyName(ShownPatientName(data.PatientName), data.DateTimeIssl);
        lines += QString("%1: исследование не загружено").arg(name);
    }
    return lines;
}
