#pragma once

#include "image_model/image/isobr.h"

// Whom an image or a study names. Empty values are unknown.
struct TPatient {
    QString Name;
    TDateTime DateOfBirth = 0;
};

TPatient PatientOf(const TIsobr &image); // as its own header says
TPatient PatientOf(const IProtocolItem &study);

// Letters' case and what stands between the parts of a name make no difference.
bool IsSameName(const QString &a, const QString &b);

// What is known of two patients: nothing, that they could be one, or that they are two.
enum TSamePatient : std::uint8_t { spUnknown, spSame, spOther };
TSamePatient ComparePatients(const TPatient &a, const TPatient &b);
// A host gives each patient a card: two cards of one database are two patients, whatever their names.
TSamePatient ComparePatients(const IProtocolItem &a, const IProtocolItem &b);
TSamePatient ComparePatients(const TIsobr &image1, const TIsobr &image2);

// Where a name alone is not enough: without a card its date of birth has to be the same, too.
bool IsSamePatient(const IProtocolItem &a, const IProtocolItem &b);

// Why two pictures must not become one object; empty when they may.
QString ReasonAgainstOneObject(const TIsobr &image1, const TIsobr &image2);
