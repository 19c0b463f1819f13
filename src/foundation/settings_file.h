#pragma once

#include "platform/date_time.h"

#include <QString>
#include <QStringList>

#include <vector>

class TByteStream;

// A settings file: "[Section]" lines and "Key=Value" lines, found whatever their
// letter case. Reading a missing key writes its default, so that after a run the
// file lists every setting; so nothing secret is read through it. Lines that are
// not changed stay as they were written.
//
// A value ends where "//" begins a comment, and a rewrite keeps the comment. A
// path therefore goes through QDir::cleanPath before it is written, and an
// address with "//" cannot be stored.
//
// Hold an object briefly: of two over one file the last one saved wins.
class TIniFileKIV {
public:
    explicit TIniFileKIV(const QString &fileName); // a missing file is made by the first save
    ~TIniFileKIV();                                // saves what changed; a failure is shown to the user
    TIniFileKIV(const TIniFileKIV &) = delete;
    TIniFileKIV &operator=(const TIniFileKIV &) = delete;

    // Saves now and raises when that fails.
    void Save();

    bool ValueExists(const QString &section, const QString &key);
    void DeleteKey(const QString &section, const QString &key);
    QStringList ReadSectionValues(const QString &section); // "Key=Value", without comments

    // A value that is no such number, date or time reads as the default and stays.
    QString ReadString(const QString &section, const QString &key, const QString &defaultValue);
    QString ReadStringWithComment(const QString &section, const QString &key, const QString &defaultValue);
    int ReadInteger(const QString &section, const QString &key, int defaultValue); // also "0x1F"
    int ReadInteger16S(const QString &section, const QString &key, int defaultValue);
    bool ReadBool(const QString &section, const QString &key, bool defaultValue);
    double ReadFloat(const QString &section, const QString &key, double defaultValue);
    TDateTime ReadDate(const QString &section, const QString &key, TDateTime defaultValue);
    TDateTime ReadTime(const QString &section, const QString &key, TDateTime defaultValue);
    TDateTime ReadDateTime(const QString &section, const QString &key, TDateTime defaultValue);
    // Writes the bytes at the stream's position and returns their number.
    int ReadBinaryStream(const QString &section, const QString &key, TByteStream &stream);

    void WriteString(const QString &section, const QString &key, const QString &value);
    void WriteInteger(const QString &section, const QString &key, int value);
    void WriteInteger16S(const QString &section, const QString &key, int value); // as "0X1F"
    void WriteBool(const QString &section, const QString &key, bool value);
    void WriteFloat(const QString &section, const QString &key, double value);
    void WriteDate(const QString &section, const QString &key, TDateTime value);
    void WriteTime(const QString &section, const QString &key, TDateTime value);
    void WriteDateTime(const QString &section, const QString &key, TDateTime value);
    void WriteBinaryStream(const QString &section, const QString &key, TByteStream &stream); // all of it

private:
    struct TLine {
        QString Text; // as it stands in the file
        QString Key;  // empty for comments and blank lines
        QString Value;
    };
    struct TSection {
        QString Name;
        QString Header; // empty for the lines before the first section
        std::vector<TLine> Lines;
    };

    void Load(const QString &text);
    TSection *FindSection(const QString &name);
    TSection &AddSection(const QString &name, const QString &header);
    TLine *FindLine(const QString &section, const QString &key);
    void AddLine(const QString &section, const QString &key, const QString &value);
    static TLine ParseLine(const QString &text);
    static TLine MakeLine(const QString &key, const QString &value);

    QString FFileName;
    QString FLineEnd = "\n";
    std::vector<TSection> FSections;
    bool FModified = false;
};
