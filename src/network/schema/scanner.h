#pragma once

#include <QString>

#include <cstdint>

// The literal ones from syTablegroup on stand in the order of scanner.cpp's table.
// clang-format off
enum TBrlSymbol : std::uint8_t {
    syEof, syIdent, syNumber, syString, sySpecial, syTablegroup, syOpenBrace, syCloseBrace,
    syTaskgroup, syViewgroup, syView, syPlugin, syIs, syDatabase, syFetch, syEqual, syOpen, syClose,
    syFrom, syWhere, syTask, syDataset, syMaster, syBy, syComma, syTable, syAutocreate,
    syMultidatabase, syNeedlock, syOwner, syUserfield, syState, syField, syProfile, syUsergroup,
    syReport, syPrimary, syKey, syAnalyzefield, syTrigger, syProgram, syTo, syAll, syHint,
    syImageindex, syQuery, syCombin, syAnalyze, syRow, syCol, sySum, syCount, syCal, syRange,
    sySemicolon, syLess, syValue, syGreater, syReadonly, syWriteonly, syDefault, syDisable,
    syEnable, syColor, syFor, sySelf, syOrder, syClass, syGroup, sySperate, syOn, syDetail, syAfter,
    syLookup, syOf, sySameProfile, syPrompt1, syPrompt2, syPrompt3, syPrompt4, syPrompt5, syPrompt,
    syValues, syNot, syNull, syByname, syMin, syMinimum, syMax, syMaximum, syAsc, syAscending,
    syDesc, syDescending, syControl, syPicturemask, syCan, syAuto, syRemmber, syTreefield,
    syWidthingrid, syWidthindialog, syWidthinmaster, syDisplay, sySmallint, syInteger, syInt,
    syLargeint, syDate, syBoolean, syTime, syTimestamp, syMoney, syAutoinc, syBlob, syMemo, syChar,
    syCharacter, syVarchar, syDecimal, syNumeric, syFloat, syBytes, syInvalid
};
// clang-format on

struct TBrlToken {
    TBrlSymbol Symbol = syEof;
    qsizetype Position = 0;
    qsizetype Length = 0;
    int Line = 0;
    int Column = 0; // from 2, after a bare line feed from 1
};

QString SymbolName(TBrlSymbol symbol); // for messages

// Cuts a schema's text, which must outlive it, into tokens. After the last one it
// gives syEof again and again.
class TBrlSQLScanner {
public:
    explicit TBrlSQLScanner(QStringView source) : FSource(source) { NextCh(); }
    TBrlToken Get();

private:
    char16_t CharAt(qsizetype position) const;
    void NextCh();
    void SkipBlanks();
    bool SkipComment();
    TBrlSymbol ReadToken();
    TBrlSymbol ReadString(char16_t quote);

    QStringView FSource;
    qsizetype FPosition = -1;
    int FLine = 1;
    qsizetype FLineStart = -2;
};
