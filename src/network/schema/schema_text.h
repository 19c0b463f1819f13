#pragma once

#include <QString>
#include <QStringList>

// Names that schemas contain: Chinese words, whose GBK bytes were read in code page 1251.
inline const QString OrdinaryPlugin = "ЖХНЁ";
inline const QString InheritedGroup = "јМіР";
inline const QString MasterKeyGroup = "Цч±нЦчЅЎ";
inline const QString AuxiliaryPrefix = "ёЁЦъ,";
inline const QString TaskWord = "ИООс";
inline const QString GroupWord = "ЧйЈє";

inline const QString LineEnd = "\r\n";
inline const QString NoMasterTable = "//error no parent table" + LineEnd; // of a detail table

// The language's keywords know only the Latin letters' case.
QString ToUpperLatin(QString text);

// In double quotes, or in single ones when it holds a double quote: it cannot hold both.
QString Quoted(const QString &text);

// "( A,B )"
QString InParentheses(const QStringList &names, const QString &separator = ",");

template <class TItems>
QString JoinTexts(const TItems &items, const QString &separator, const QString &pre)
{
    QString text;
    bool first = true;
    for (const auto &item : items) {
        if (!first)
            text += separator;
        first = false;
        text += item->GetText(pre);
    }
    return text;
}
