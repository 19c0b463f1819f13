#pragma once

#include <QStringView>

// Below 0 when `a` stands before `b` in a Russian list: Ё among Е, capitals among small letters,
// Latin ones last.
// Only equal texts give 0.
int CompareRussian(QStringView a, QStringView b);
