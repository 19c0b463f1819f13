/*
 * Checks how panel layouts are stored as bytes and how the frame settings are read from and
 * written to an ini file. Layouts go through memory streams and are compared as hex text; cut or
 * inconsistent bytes must load as the default layout. The settings tests write a small file, load
 * it and then look both at the fields and at the keys in the file, because loading also changes
 * the file.
 */
#include "foundation/settings_file.h"
#include "viewer/frame/frame_settings.h"

#include "platform/files/byte_stream.h"

#include <QFile>
#include <QTemporaryDir>

#include <gtest/gtest.h>

namespace {

template <class TLayout>
TLayout Loaded(const QByteArray &hex)
{
    const QByteArray bytes = QByteArray::fromHex(hex);
    TMemoryStream stream({bytes.begin(), bytes.end()});
    TLayout layout;
    layout.LoadFromStream(stream);
    return layout;
}

// The hex text comes out in lower case, so a value read from the ini file is lowered before it is
// compared with it.
template <class TLayout>
QByteArray Saved(const TLayout &layout)
{
    TMemoryStream stream;
    layout.SaveToStream(stream);
    return QByteArray(reinterpret_cast<const char *>(stream.Bytes().data()), static_cast<int>(stream.Size()))
        .toHex();
}

// 2 x 2 panels of 1 x 1, 2 x 2, 1 x 1 and 1 x 3 images.
constexpr char FourPanels[] = "504e4c4346473031"
                              "02000000020000000400000001000000010000000200000002000000"
                              "01000000010000000100000003000000";

class SettingsOfTheFrame : public testing::Test {
protected:
    void Write(const QString &text) const
    {
        QFile file(FileName);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        // Replaces the whole file, so keys left by an earlier write are gone.
        file.write(("[Анализ изображений]\n" + text).toUtf8());
    }
    QString Stored(const char *key) const
    {
        // Opens the file anew at each call, so the answer is what was written to it and not what
        // Settings holds in memory.
        TIniFileKIV file(FileName);
        return file.ValueExists("Анализ изображений", key) ? file.ReadString("Анализ изображений", key, {})
                                                           : "missing";
    }

    const QTemporaryDir Folder;
    // Built from Folder, which therefore has to be declared first.
    const QString FileName = Folder.filePath("viewer.ini");
    TFrameSettings Settings;
};

} // namespace

TEST(PanelLayouts, StoredFormIsKept)
{
    const auto layout = Loaded<TPanelsConfig>(FourPanels);
    EXPECT_EQ(layout, (TPanelsConfig{2, 2, {{1, 1}, {2, 2}, {1, 1}, {1, 3}}}));
    EXPECT_EQ(Saved(layout), FourPanels);

    // Two heights, one width and one cell in each row, the second left empty, must come back
    // unchanged.
    const TPanelsMPRConfig rows{5, {0.25, 0.75}, {1}, {{{2, 1, 1}}, {{}}}};
    EXPECT_EQ(Loaded<TPanelsMPRConfig>(Saved(rows)), rows);
    const TPanelsMPRConfig empty{0, {}, {}, {}};
    EXPECT_EQ(Loaded<TPanelsMPRConfig>(Saved(empty)), empty);
}

TEST(PanelLayouts, DamagedOnesGiveTheDefault)
{
    const QByteArray panels = FourPanels;
    // Two hex digits make a byte, so the layout is cut after every possible byte, starting with
    // nothing at all.
    for (qsizetype length = 0; length < panels.size(); length += 2)
        EXPECT_EQ(Loaded<TPanelsConfig>(panels.left(length)), TPanelsConfig()) << length;
    for (const char *number : {"ffffff7f", "ffffffff", "00000080", "00000000"})
        for (const int field : {16, 24, 40}) {
            // A fresh copy is needed because replace changes the array in place, and damage from
            // one round would stay for the next.
            QByteArray changed = panels;
            EXPECT_EQ(Loaded<TPanelsConfig>(changed.replace(field, 8, number)), TPanelsConfig())
                << number << " at " << field;
        }

    const QByteArray mpr = Saved(TPanelsMPRConfig{5, {0.25, 0.75}, {1}, {{{2, 1, 1}}, {{}}}});
    for (qsizetype length = 0; length < mpr.size(); length += 2)
        EXPECT_EQ(Loaded<TPanelsMPRConfig>(mpr.left(length)), TPanelsMPRConfig()) << length;
    // Each of these can be written but does not add up: a cell two wide where there is one column,
    // one cell for two widths, one row for two heights, and a negative size.
    for (const TPanelsMPRConfig &misfit :
         {TPanelsMPRConfig{0, {1}, {1}, {{{0, 1, 2}}}}, // spans too much
          TPanelsMPRConfig{0, {1}, {0.5, 0.5}, {{{0, 1, 1}}}},
          TPanelsMPRConfig{0, {0.5, 0.5}, {1}, {{{0, 1, 1}}}}, TPanelsMPRConfig{0, {-1}, {1}, {{{0, 1, 1}}}}})
        EXPECT_EQ(Loaded<TPanelsMPRConfig>(Saved(misfit)), TPanelsMPRConfig());
}

TEST_F(SettingsOfTheFrame, FileReceivesWhatItLacks)
{
    Write("Width=1000\nHeight=300\nSeriesPanelSize=10\nLupaZoom=2,5\n");
    Settings.LoadFrameSettings(FileName);
    EXPECT_EQ(Settings.Width, 1000);
    // The stored 10 is too small and is raised to 40.
    EXPECT_EQ(Settings.SeriesPanelSize, 40);
    // A decimal comma in the file is understood.
    EXPECT_EQ(Settings.LupaZoom, 2.5);
    // This key and the next were not in the file, so loading has written their defaults there.
    EXPECT_EQ(Stored("ShowInfoMode"), "13");
    EXPECT_EQ(Stored("PanelsConfig").toLower(), Saved(TPanelsConfig()));

    Write("Width=20\n");
    Settings.LoadFrameSettings(FileName);
    // The file now says 20, yet the second load keeps the 1000 of the first.
    EXPECT_EQ(Settings.Width, 1000) << "read once a process";
}

TEST_F(SettingsOfTheFrame, OlderKeysAreTakenOver)
{
    Write("ButtonWidthHeightNew=50\nShowIsmer=0\nShowScanPlan=1\n");
    Settings.LoadFrameSettings(FileName);
    // The old key held 50 and the new setting is twice that.
    EXPECT_EQ(Settings.PanelButtonsWidthHeight, 100);
    // The two old switches are merged into a single set of flags, here with ShowIsmer off and
    // ShowScanPlan on.
    EXPECT_EQ(Settings.ShowInfoMode, imText | imShowRefImage);
    // Old keys are removed once taken over, so they cannot override the new ones at a later load.
    for (const char *key : {"ButtonWidthHeightNew", "ShowIsmer", "ShowScanPlan"})
        EXPECT_EQ(Stored(key), "missing") << key;
}

TEST_F(SettingsOfTheFrame, DefaultsKeepTheSeriesStrip)
{
    Write("Width=1000\nSeriesPanelSize=90\nSeriesPanelVisible=0\nGrayGlyphButton=1\nPanelsConfig="
          + QString(FourPanels) + "\n");
    Settings.LoadFrameSettings(FileName);
    // Makes sure that the layout of four panels was really loaded, or the reset below would prove
    // nothing.
    EXPECT_EQ(Settings.PanelsConfig.PanelsConfig.size(), 4);
    Settings.SetFrameSettingsDefault(FileName);
    EXPECT_EQ(Stored("Width"), "800");
    EXPECT_EQ(Stored("PanelsConfig").toLower(), Saved(TPanelsConfig()));
    // The size and visibility of the strip survive the reset, and so does GrayGlyphButton, while
    // width and layout return to their defaults.
    EXPECT_EQ(Stored("SeriesPanelSize"), "90");
    EXPECT_EQ(Stored("SeriesPanelVisible"), "0");
    EXPECT_TRUE(Settings.GrayGlyphButton);
}
