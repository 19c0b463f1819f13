#pragma once

#include <QString>

// What the atlas's windows keep, of the process.
struct TAtlasSettings {
    int Width = 800, Height = 600;         // of a window that does not fill the screen
    int PanelAtlasWidth = 420;             // of the sections
    int PanelProtocolHeight = 178;         // of the list of studies
    QString SortFields, SortFieldsCaption; // names and titles of columns, separated by ";"
    bool AutoLoadImages = false;

    struct TPrint {
        QString FontName = "Times New Roman";
        int FontSize = 10;
        int Top = 5, Left = 10, Right = 5, Bottom = 5; // margins in mm
        bool Landscape = true;
    } Print;

    void Save(const QString &configFileName) const; // all but how lists are printed
};

// Read by the first who asks.
TAtlasSettings &AtlasSettings(const QString &configFileName);
