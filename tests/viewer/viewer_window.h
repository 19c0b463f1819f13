/*
 * Runs the whole viewer over a sample study in a temporary folder, as a base for test fixtures.
 * Open writes the study and shows the window; WaitForImages then lets events run until loading has
 * ended. Frame, Panel and View reach through Window, so they may be used only after Open.
 */
#pragma once

#include "platform/files/paths.h"
#include "sample_study/sample_study.h"
#include "viewer/frame/analysis_window.h"

#include <QLabel>
#include <QPointer>
#include <QTemporaryDir>
#include <QTest>

#include <gtest/gtest.h>

// What the window goes on to say about images that are missing.
inline QString NoticeOf(const TframeAnalisIsobr &frame)
{
    const auto *notice = frame.findChild<QLabel *>("LeftOut");
    // isHidden tells whether the label itself was hidden, even when its window isn't on the
    // screen.
    return notice->isHidden() ? QString() : notice->text();
}

// A viewer over a made-up study package.
class ViewerWindow : public testing::Test {
protected:
    ViewerWindow() { qputenv(kProgramFolderVariable, Package.path().toUtf8()); }
    ~ViewerWindow() override
    {
        // QPointer doesn't own the window. It is deleted here, while DataModule and Package still
        // exist; if it is already gone the pointer is null and nothing happens.
        delete Window;
        qunsetenv(kProgramFolderVariable);
    }

    void Open(int slices, TAnalisIsobrMode mode = raImageViewer, const TImagesProtocolIDList &protocols = {})
    {
        WriteSampleStudy(Package.path(), {slices, 64});
        Window = new TfrmAnalisIsobr(DataModule, mode, protocols);
        Window->resize(900, 700);
        Window->show();
    }
    void WaitForImages() const
    {
        ASSERT_TRUE(QTest::qWaitFor([&] { return !Frame().IsLoading(); }));
        QCoreApplication::processEvents();
    }

    QString Notice() const { return NoticeOf(Frame()); }
    TframeAnalisIsobr &Frame() const { return Window->Frame(); }
    TPanelImage &Panel() const { return *Frame().ImagesPanel().ActivePanel(); }
    TImageView &View() const { return *Panel().ActiveImage(); }

    void Wheel(int delta, Qt::MouseButtons buttons = {}) const
    {
        const QPointF pos(300, 300), global = View().mapToGlobal(pos);
        QWheelEvent event(pos, global, {}, {0, delta}, buttons, {}, Qt::NoScrollPhase, false);
        QApplication::sendEvent(&Frame(), &event);
    }

    const QTemporaryDir Package;
    const TdtmAnalisIMG DataModule{};
    QPointer<TfrmAnalisIsobr> Window;
};
