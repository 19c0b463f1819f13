/*
 * Puts a viewer into an ordinary window that belongs to somebody else and checks how the two get
 * along. Closing the window during loading brings up a question, and notices sent to all forms
 * must neither be taken as the viewer's own nor close that window. Overlay changes still have to
 * reach its images.
 */
#include "support/dialog_answers.h"
#include "viewer/frame/embedded_viewer.h"
#include "viewer/panels/overlays/overlay_notices.h"
#include "viewer/viewer_window.h"

#include <QVBoxLayout>

namespace {

// A host's window with a viewer inside.
class EmbeddedViewer : public ViewerWindow {
protected:
    EmbeddedViewer()
    {
        // The study has to exist before the viewer is made, as loading starts from there. The
        // layout then makes the viewer a child of the window, which deletes it.
        WriteSampleStudy(Package.path(), {3, 64});
        Viewer = new TEmbeddedViewer(DataModule, {{-1, 127, 1, ptDiagnost}});
        (new QVBoxLayout(&HostWindow))->addWidget(Viewer);
        HostWindow.resize(800, 600);
        HostWindow.show();
    }

    struct TPaintCounter : QObject {
        bool eventFilter(QObject *, QEvent *event) override
        {
            Count += event->type() == QEvent::Paint;
            return false;
        }
        int Count = 0;
    };

    QWidget HostWindow;
    TEmbeddedViewer *Viewer;
};

} // namespace

TEST_F(EmbeddedViewer, AsksBeforeItsHostsWindowCloses)
{
    // The question comes only while images are loading, so the test would mean nothing without
    // this.
    ASSERT_TRUE(Viewer->Frame().IsLoading());
    QString question;
    WhenTold([&](QWidget &dialog) {
        question = dialog.findChild<QLabel *>("Message")->text();
        Click(dialog, "Cancel");
    });
    EXPECT_FALSE(HostWindow.close());
    EXPECT_EQ(question, "Загрузка изображений не завершена. Прервать загрузку?");
    ASSERT_TRUE(QTest::qWaitFor([&] { return !Viewer->Frame().IsLoading(); }));
    EXPECT_TRUE(HostWindow.close());
}

TEST_F(EmbeddedViewer, HearsOfItsImagesButLeavesTheWindowAlone)
{
    ASSERT_TRUE(QTest::qWaitFor([&] { return !Viewer->Frame().IsLoading(); }));
    // Works off repaints that are already waiting, so that only the one caused by the overlay is
    // counted.
    QCoreApplication::processEvents();
    TImageView &view = *Viewer->Frame().ImagesPanel().ActivePanel()->ActiveImage();
    ASSERT_TRUE(view.IsobrView());
    TPaintCounter paints;
    view.installEventFilter(&paints);
    OverlayChanged(view.IsobrView());
    QCoreApplication::processEvents();
    EXPECT_EQ(paints.Count, 1);

    // Zero means that no form took the request to show the study.
    EXPECT_EQ(
        BroadcastToForms(WM_MODULE_NOTIFY, meShowProtocols, TImagesProtocolIDList{{-1, 127, 1, ptDiagnost}}),
        0);
    BroadcastToForms(WM_MODULE_NOTIFY, meCloseProtocol, TProtocolID{127, 1});
    BroadcastToForms(WM_MODULE_NOTIFY, meCloseSingleProtocol, TProtocolID{127, 1});
    EXPECT_TRUE(HostWindow.isVisible());
}
