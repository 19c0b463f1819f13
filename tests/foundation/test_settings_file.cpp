/*
 * Checks the settings file by writing raw bytes, working on them through TIniFileKIV and looking
 * at the bytes that are left. Changes reach the disk when the object is destroyed or Save is
 * called, so most tests keep it in an inner block or a temporary before they look at the result.
 * Reading counts as a change too when the key is missing, because the default is then stored.
 */
#include "foundation/message_dialog.h"
#include "foundation/settings_file.h"
#include "platform/files/byte_stream.h"
#include "platform/text/code_page.h"
#include "support/full_disk.h"

#include <QApplication>
#include <QFile>
#include <QLabel>
#include <QLocale>
#include <QTemporaryDir>
#include <QTimer>

#include <gtest/gtest.h>

namespace {

class SettingsFile : public testing::Test {
protected:
    void Put(const QByteArray &content) const
    {
        QFile file(FName);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(content);
    }
    // Demands the three-byte UTF-8 mark and takes it off, so each test that calls this also checks
    // that the file was saved as UTF-8, whatever encoding it had before.
    QString Saved() const
    {
        QFile file(FName);
        EXPECT_TRUE(file.open(QIODevice::ReadOnly));
        const QByteArray content = file.readAll();
        EXPECT_TRUE(content.startsWith("\xEF\xBB\xBF"));
        return QString::fromUtf8(content.mid(3));
    }

    QTemporaryDir FFolder;
    QString FName = FFolder.filePath("viewer.ini");
};

// The second line holds an equals sign inside a comment and must not become a key. The section
// line has a comment of its own behind the bracket.
const QString kHandWritten = QStringLiteral("; Настройки рабочего места\n"
                                            "// Режим = любой\n"
                                            "[Кино]   // петли\n"
                                            "Скорость = 300 // по умолчанию 200\n"
                                            "\n"
                                            "[Печать]\n"
                                            "Шрифт=Arial\n");

// The mark FF FE announces little-endian text, and the units are copied as they lie in memory, two
// bytes each.
QByteArray Utf16(const QString &text)
{
    return "\xFF\xFE" + QByteArray(reinterpret_cast<const char *>(text.utf16()), text.size() * 2);
}

} // namespace

TEST_F(SettingsFile, AHandWrittenFileIsReadInEveryEncodingAndKeepsItsComments)
{
    const QByteArray encodings[] = {QByteArray::fromStdString(ToAnsi(kHandWritten)), kHandWritten.toUtf8(),
                                    "\xEF\xBB\xBF" + kHandWritten.toUtf8(), Utf16(kHandWritten)};
    for (const QByteArray &content : encodings) {
        Put(content);
        {
            // The block ends the object's life and so saves the file before Saved reads it.
            TIniFileKIV file(FName);
            EXPECT_EQ(file.ReadInteger("кино", "СКОРОСТЬ", 1), 300);
            EXPECT_EQ(file.ReadString("Печать", "Шрифт", ""), "Arial");
            // The key is missing: the default 5 is returned and also stored, at the end of the
            // section's keys. The ReadBool below adds a whole section in the same way.
            EXPECT_EQ(file.ReadInteger("Кино", "Кадры", 5), 5);
            file.WriteInteger("Кино", "Скорость", 400);
            EXPECT_FALSE(file.ReadBool("Новая", "Да", false));
        }
        // Only the changed line loses the blanks around its equals sign, and its comment follows
        // the new value after two blanks. Other lines, comments and the empty line stay as they
        // were.
        const QString expected = QString(kHandWritten)
                                     .replace("Скорость = 300 // по", "Скорость=400  // по")
                                     .replace("200\n", "200\nКадры=5\n");
        EXPECT_EQ(Saved(), expected + "\n[Новая]\nДа=0\n");
    }
}

TEST_F(SettingsFile, OnlyWhatChangedIsSaved)
{
    Put(ToAnsi(kHandWritten).c_str());
    {
        TIniFileKIV file(FName);
        file.ReadString("Печать", "Шрифт", "");
        // Neither reading a key that exists nor deleting one that does not counts as a change. The
        // bytes compared below would show any save, as it would turn the file into UTF-8 with a
        // mark.
        file.DeleteKey("Печать", "нет");
    }
    QFile untouched(FName);
    ASSERT_TRUE(untouched.open(QIODevice::ReadOnly));
    EXPECT_EQ(untouched.readAll().toStdString(), ToAnsi(kHandWritten));

    // The temporary is destroyed at the end of this statement, which saves the file.
    TIniFileKIV(FName).DeleteKey("Печать", "Шрифт");
    EXPECT_EQ(Saved(), QString(kHandWritten).remove("Шрифт=Arial\n"));
}

TEST_F(SettingsFile, ACommentBeginsAtTheFirstSlashes)
{
    Put("[S]\nK=a//b//c\n");
    TIniFileKIV file(FName);
    EXPECT_EQ(file.ReadString("S", "K", ""), "a");
    EXPECT_EQ(file.ReadSectionValues("S"), QStringList("K=a"));
    // Replaces only the value "a"; the rest of the line, "//b//c", is kept as its comment.
    file.WriteString("S", "K", "d");
    EXPECT_EQ(file.ReadStringWithComment("S", "K", ""), "d  //b//c");
    // A line break inside a value would start a new line of the file, so CR and LF together become
    // one blank.
    file.WriteString("S", "K", "two\r\nlines");
    EXPECT_EQ(file.ReadString("S", "K", ""), "two lines");
}

TEST_F(SettingsFile, IntegersAreDecimalOrHexadecimal)
{
    TIniFileKIV file(FName);
    // Eight hexadecimal digits are taken as the bits of a 32-bit number, hence -1 for 0XFFFFFFFF.
    // Text that is no whole number, does not fit or is empty gives the default 99.
    const std::pair<const char *, int> cases[] = {
        {"0x1f", 31}, {"0X1F", 31}, {"31 // x", 31}, {"0XFFFFFFFF", -1}, {"-7", -7},
        {"0Xzz", 99}, {"0x", 99},   {"1.5", 99},     {"9999999999", 99}, {"", 99}};
    for (const auto &[text, expected] : cases) {
        file.WriteString("S", "K", text);
        EXPECT_EQ(file.ReadInteger("S", "K", 99), expected) << text;
        EXPECT_EQ(file.ReadInteger16S("S", "K", 99), expected) << text;
    }
    file.WriteInteger16S("S", "K", -1);
    EXPECT_EQ(file.ReadString("S", "K", ""), "0XFFFFFFFF");
    // The missing key is stored in hexadecimal here: 255 becomes 0XFF.
    EXPECT_EQ(file.ReadInteger16S("S", "New", 255), 255);
    EXPECT_EQ(file.ReadString("S", "New", ""), "0XFF");
}

TEST_F(SettingsFile, NumbersDatesAndBytesComeBack)
{
    const TDateTime when = EncodeDate(2024, 2, 3) + EncodeTime(14, 5, 9, 0);
    TMemoryStream layout({0, 0xAB, 0xFF});
    {
        // Under the Russian locale the fraction is written with a comma. The locale is put back
        // before the block ends, so the later ReadFloat must understand 0,333 under another one.
        QLocale::setDefault(QLocale("ru_RU"));
        TIniFileKIV file(FName);
        EXPECT_EQ(file.ReadFloat("S", "Float", 0.333), 0.333);
        EXPECT_EQ(file.ReadDateTime("S", "When", when), when);
        file.WriteBinaryStream("S", "Layout", layout);
        // An empty stream as the default stores an empty value and gives the length 0.
        TMemoryStream missing;
        EXPECT_EQ(file.ReadBinaryStream("S", "Missing", missing), 0);
        QLocale::setDefault(QLocale::system());
    }
    EXPECT_EQ(Saved(), "[S]\nFloat=0,333\nWhen=03.02.2024 14:05:09\nLayout=00ABFF\nMissing=\n");
    TIniFileKIV file(FName);
    EXPECT_EQ(file.ReadFloat("S", "Float", 0), 0.333); // written under another locale
    TMemoryStream read;
    EXPECT_EQ(file.ReadBinaryStream("S", "Layout", read), 3);
    EXPECT_EQ(read.Bytes(), layout.Bytes());
}

TEST_F(SettingsFile, AFailedSaveRaisesAndLeavesTheOldFile)
{
    Put("[S]\nK=old\n");
    TIniFileKIV file(FName);
    // Far more than the 4096 given to TFullDisk below, so that saving cannot succeed.
    file.WriteString("S", "K", QString(100000, 'x'));

    {
        const TFullDisk full(4096);
        EXPECT_THROW(file.Save(), std::runtime_error);
    }

    // Read through a second object while the first still holds its unsaved change, so this sees
    // what is really on the disk.
    EXPECT_EQ(TIniFileKIV(FName).ReadString("S", "K", ""), "old");
}

TEST_F(SettingsFile, AFailureAtTheEndIsShownOnceWindowsAreServed)
{
    const QString name = FFolder.filePath("missing/viewer.ini");
    // The folder "missing" does not exist, so the save at the end of this statement fails. The
    // statement itself must not raise; the message appears when events are handled below.
    TIniFileKIV(name).WriteInteger("S", "K", 1);
    QString shown;
    QTimer::singleShot(0, [&shown] {
        auto *dialog = dynamic_cast<TMessageForm *>(QApplication::activeModalWidget());
        ASSERT_TRUE(dialog);
        shown = dialog->Message->text();
        dialog->reject();
    });
    QCoreApplication::processEvents();
    QCoreApplication::processEvents();
    EXPECT_TRUE(shown.contains(name)) << shown.toStdString();
}
