#pragma once

#include "image_model/image/isobr.h"

#include <QWidget>

// An image's structured report as a page.
class TfrmStructReportView : public QWidget {
public:
    // configFileName: keeps the window's place; empty: nothing does.
    TfrmStructReportView(QWidget *owner, const IIsobr &image, const QString &configFileName);

    bool IsReportOf(const IIsobr &image) const { return FImage.lock() == image; }

private:
    void PlaceWindow();
    void AddSettingsMenu();
    void SavePlace(const QRect &place) const;

    const std::weak_ptr<TIsobr> FImage;
    const QString FConfigFileName;
};
