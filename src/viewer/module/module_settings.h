#pragma once

#include <QString>

// What a host's settings file says for all windows of the module.
struct TModuleSettings {
    // What is printed with the images.
    bool ImageSizeZoomWLPrintered = true;
    bool ArhNumberPrintered = false;
    bool ImageOrientationPrintered = true;
    bool PatientIDPrintered = false;
};

inline const char kModuleSection[] = "Модуль изображений";

// Also sets where the local images lie, how long they stay, and what is done to mammograms.
TModuleSettings ReadModuleSettings(const QString &configFileName);
