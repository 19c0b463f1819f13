#pragma once

#include "image_model/study/patient.h"

#include <optional>
#include <vector>

class TIsobrList;

// The open study that an image from outside belongs to. Null when the image names another patient, or
// nobody while those of several are open.
IProtocolItem FindStudyOf(const TIsobr &image, const TIsobrList &images);

QString PatientText(const TPatient &patient); // as people may see it

// Asks the user where that has no answer, once for each patient.
class TAskedStudies {
public:
    struct TAnswer {
        TPatient Patient;
        IProtocolItem Study;    // null: the images are left out
        QStringList Files = {}; // one for each image
    };

    explicit TAskedStudies(const TIsobrList &images) : FImages(images) {}

    IProtocolItem StudyOf(const TIsobr &image, const QString &file = {}); // null: the user leaves it out
    const std::vector<TAnswer> &Answers() const { return FAnswers; }

private:
    TAnswer &AnswerFor(const TPatient &patient);

    const TIsobrList &FImages;
    std::vector<TAnswer> FAnswers;
};
