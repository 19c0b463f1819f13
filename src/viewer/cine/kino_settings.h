#pragma once

#include <QString>

// Where the cine windows of the process open, and whether they play then. Read once.
struct TKinoSettings {
    void Load(const QString &fileName);
    void Save(const QString &fileName) const;

    int Width = 543, Height = 585, WindowPosX = 0, WindowPosY = 0;
    bool AutoPlayShow = true;

private:
    bool FLoaded = false;
};

TKinoSettings &KinoSettings();
