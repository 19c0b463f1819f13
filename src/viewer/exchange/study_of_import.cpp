/*
 * Finds the open study that an image from outside goes to. FindStudyOf decides without the user,
 * first by study UID and then by patient. TAskedStudies asks only when that gives null, and keeps
 * the answer in FAnswers for further images of the same patient. Null from FindStudyOf means no
 * certain match; from TAskedStudies it means that the image is left out.
 */
#include "viewer/exchange/study_of_import.h"

#include "foundation/application.h"
#include "foundation/dialog_layout.h"
#include "foundation/message_dialog.h"
#include "image_model/study/isobr_list.h"
#include "image_model/study/study_item.h"
#include "viewer/panels/over_text.h"

#include <QDialogButtonBox>
#include <QLabel>
#include <QPushButton>
#include <QRadioButton>
#include <QVBoxLayout>

#include <algorithm>

namespace {

std::vector<IProtocolItem> StudiesOf(const TIsobrList &images)
{
    std::vector<IProtocolItem> studies;
    for (int i = 0; i < images.ProtocolCount(); ++i)
        studies.push_back(images.GetProtocolItem(i));
    return studies;
}

// The first study of each.
std::vector<IProtocolItem> OpenPatients(const TIsobrList &images)
{
    // Studies of patients A, B and A again give two entries, in the order of the list.
    std::vector<IProtocolItem> patients;
    for (const IProtocolItem &study : StudiesOf(images))
        if (std::ranges::none_of(
                patients, [&study](const IProtocolItem &known) { return IsSamePatient(known, study); }))
            patients.push_back(study);
    return patients;
}

// With the card, by which namesakes are told apart.
QString ChoiceText(const IProtocolItem &patient)
{
    const TImagesProtocolData2 &data = patient->ProtocolData();
    const QString text = PatientText(PatientOf(patient));
    return data.DatabaseID == 0 ? text : text + QString(", карта № %1").arg(data.NumberKartProt);
}

// Nobody is chosen beforehand: a name that was not read would be a wrong patient.
class TPatientChoice : public QDialog {
public:
    TPatientChoice(const QString &question, const std::vector<IProtocolItem> &patients)
    {
        setWindowTitle("Импорт изображений");
        AttachToActiveWindow(*this);
        auto *const layout = new QVBoxLayout(this);
        auto *const text = new QLabel(question);
        text->setObjectName("Message");
        // Names come from files, and anything in them that looks like markup is to be shown as
        // written.
        text->setTextFormat(Qt::PlainText);
        layout->addWidget(text);
        auto *const buttons = new QDialogButtonBox;
        auto *const import = buttons->addButton("Импортировать", QDialogButtonBox::AcceptRole);
        auto *const leaveOut = buttons->addButton("Не импортировать", QDialogButtonBox::RejectRole);
        import->setObjectName("Yes");
        import->setEnabled(false);
        leaveOut->setObjectName("No");
        // Enter leaves the images out unless the user moves to the other button.
        leaveOut->setDefault(true);
        for (const IProtocolItem &patient : patients) {
            // A single ampersand in a button's text would mark a shortcut and vanish; "A&&B" is
            // shown as "A&B".
            auto *const choice = new QRadioButton(ChoiceText(patient).replace('&', "&&"));
            layout->addWidget(choice);
            // Import is enabled only here, after Chosen is set, so an accepted dialog has a
            // patient.
            ConnectHandler(choice, &QRadioButton::clicked, this, [this, import, patient] {
                Chosen = patient;
                import->setEnabled(true);
            });
        }
        layout->addWidget(buttons);
        layout->setSizeConstraint(QLayout::SetFixedSize);
        connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
        connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    }

    IProtocolItem Chosen;
};

// One open patient makes a yes or no question, several make a choice. With none open the dialog
// has no choices, import stays disabled and the result is null. Closing the dialog counts as a
// refusal too.
IProtocolItem AskForStudy(const TPatient &patient, const std::vector<IProtocolItem> &open)
{
    if (open.size() == 1) {
        const QString text = QString("Изображения пациента: %1.\r\nОткрыто исследование пациента: %2.\r\n"
                                     "Импортировать их в это исследование?")
                                 .arg(PatientText(patient), PatientText(PatientOf(open.front())));
        return ShowMessageDlg(text, mtWarning, TMsgDlgButtons{mbYes, mbNo}.WithDefault(mbNo)) == mrYes
                   ? open.front()
                   : nullptr;
    }
    TPatientChoice dialog(patient.Name.isEmpty()
                              ? "В файлах нет имени пациента. Чьи это изображения?"
                              : QString("Изображения пациента: %1.\nВ чьё исследование их импортировать?")
                                    .arg(PatientText(patient)),
                          open);
    return dialog.exec() == QDialog::Accepted ? dialog.Chosen : nullptr;
}

} // namespace

IProtocolItem FindStudyOf(const TIsobr &image, const TIsobrList &images)
{
    // An equal UID settles it without comparing patients. An empty one is not compared, or it
    // would match a study that has none either.
    const QString uid = image.StudyUIDDicom();
    for (const IProtocolItem &study : StudiesOf(images))
        if (!uid.isEmpty() && study->StudyUID() == uid)
            return study;
    const TPatient patient = PatientOf(image);
    std::vector<IProtocolItem> open = OpenPatients(images);
    // With a single patient open, whatever is not clearly another patient is accepted. With
    // several, the name itself has to match below.
    if (open.size() == 1 && ComparePatients(patient, PatientOf(open.front())) != spOther)
        return open.front();
    std::erase_if(open, [&patient](const IProtocolItem &study) {
        const TPatient other = PatientOf(study);
        return patient.Name.isEmpty() || !IsSameName(patient.Name, other.Name)
               || ComparePatients(patient, other) == spOther;
    });
    // The birth date is consulted only when the name leaves several. Of two namesakes born in 1950
    // and 1960, an image with 1960 keeps the second; an image without a date (0) removes both, and
    // the result is null.
    if (open.size() > 1) // namesakes
        std::erase_if(open, [&patient](const IProtocolItem &study) {
            return patient.DateOfBirth == 0 || PatientOf(study).DateOfBirth != patient.DateOfBirth;
        });
    return open.size() == 1 ? open.front() : nullptr;
}

QString PatientText(const TPatient &patient)
{
    QStringList parts = {patient.Name.isEmpty() ? "имя неизвестно" : ShownPatientName(patient.Name),
                         KnownDateText(patient.DateOfBirth, u"dd.MM.yyyy")};
    // An empty date text would leave a stray comma at the end.
    parts.removeAll(QString());
    return parts.join(", ");
}

TAskedStudies::TAnswer &TAskedStudies::AnswerFor(const TPatient &patient)
{
    for (TAnswer &known : FAnswers)
        if (IsSameName(known.Patient.Name, patient.Name)
            && ComparePatients(known.Patient, patient) != spOther) {
            // The first image may lack the date. Taking it from a later one gives the following
            // comparisons more to go by.
            if (known.Patient.DateOfBirth == 0)
                known.Patient.DateOfBirth = patient.DateOfBirth;
            return known;
        }
    // The question is asked before the answer is added. The returned reference holds only until
    // the next addition, which may move the vector's elements.
    return FAnswers.emplace_back(patient, AskForStudy(patient, OpenPatients(FImages)));
}

IProtocolItem TAskedStudies::StudyOf(const TIsobr &image, const QString &file)
{
    if (const IProtocolItem study = FindStudyOf(image, FImages))
        return study;
    TAnswer &answer = AnswerFor(PatientOf(image));
    // Files of refused patients are noted as well; images that FindStudyOf places do not appear
    // here.
    answer.Files += file;
    return answer.Study;
}
