#pragma once

#include <QString>
#include <QStringList>

#include <string>
#include <string_view>

class QFontMetrics;

// "Иванов Иван Иванович" gives "Иванов И. И."; a single word comes back unchanged.
QString FormatSurnameInitials(const QString &fullName);

// An SQL expression that joins the named fields with blanks, the surname first;
// fields with an empty name are left out. The names are the program's or the
// host's own, never typed or received ones.
QString BuildSqlConcat(const QString &alias, const QString &name, const QString &surname,
                       const QString &patronymic);

// Takes the next run of a text in which "|" begins marked (bold) text and "\"
// ends it.
QString NextMarkedToken(QString &text, bool &marked);
int MarkedTextWidth(const QFontMetrics &metrics, const QString &text); // without its markers

// The parts between delimiters, which blanks outside of double quotes are too.
QStringList CreateDelimitedList(QStringView text, QChar delimiter);

// Without the bytes 0 to 32 at both ends.
std::string TrimAnsiStr(std::string_view text);
