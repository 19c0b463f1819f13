#pragma once

#include "image_model/image/isobr.h"
#include "platform/window_hub.h"

#include <QWidget>

class QTextBrowser;

// An image's structured report as a page.
class TfrmStructReportView : public QWidget, public TBroadcastForm {
public:
    // configFileName: keeps the window's place; empty: nothing does.
    TfrmStructReportView(QWidget *owner, const IIsobr &image, const QString &configFileName);

    std::intptr_t HandleFormMessage(const TFormMessage &message) override;
    bool IsReportOf(const IIsobr &image) const { return FImage.lock() == image; }

private:
    void ShowReport(TIsobr &image);
    void PlaceWindow();
    void AddSettingsMenu();
    void SavePlace(const QRect &place) const;

    const std::weak_ptr<TIsobr> FImage;
    const QString FConfigFileName;
    QTextBrowser *const FPage;
};
