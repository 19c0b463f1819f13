/*
 * Imports two structured reports, opens a report window through the frame's action and checks that
 * it shows the report in view. One helper builds the reports in memory, the other finds the open
 * windows among the frame's children.
 */
#include "dicom/dataset.h"
#include "viewer/reports/structured_report_window.h"
#include "viewer_window.h"

#include <QTextBrowser>

namespace {

IIsobr MakeReport(const std::string &text)
{
    TDicomDataset dataset;
    TDicomAttributes &report = dataset.Attributes();
    report.AddVariant(0x0008, 0x0016, "1.2.840.10008.5.1.4.1.1.88.11");
    report.AddVariant(0x0008, 0x0060, "SR");
    report.AddVariant(0x0020, 0x000D, "1.2.3");
    report.AddVariant(0x0020, 0x000E, "1.2.3." + std::to_string(text.size()));
    report.AddVariant(0x0040, 0xA040, "TEXT");
    report.AddVariant(0x0040, 0xA160, text);
    const auto image = std::make_shared<TIsobr>();
    image->LoadDicomImage(dataset, false);
    return image;
}

std::vector<TfrmStructReportView *> ReportWindows(const QObject &frame)
{
    std::vector<TfrmStructReportView *> windows;
    for (QObject *child : frame.children())
        if (auto *window = dynamic_cast<TfrmStructReportView *>(child))
            windows.push_back(window);
    return windows;
}

} // namespace

TEST_F(ViewerWindow, OpensOneWindowForEachStructuredReport)
{
    Open(2, raDicomQRViewer);
    QAction &action = Frame().Actions()[actStructurReportView];
    EXPECT_FALSE(action.isEnabled());
    // Neither has an identity of its own in a database.
    ASSERT_TRUE(Frame().ImportIsobr(MakeReport("first")));
    ASSERT_TRUE(Frame().ImportIsobr(MakeReport("the second")));
    Frame().ImageListChanged();
    ASSERT_TRUE(action.isEnabled());
    action.trigger();
    // The second trigger finds the report already open and must not add a window.
    action.trigger();
    ASSERT_EQ(ReportWindows(Frame()).size(), 1);
    const IIsobr shown = View().IsobrView();
    const QString text =
        QString::fromStdString(shown->DicomDataset()->Attributes().GetString(0x0040, 0xA160));
    EXPECT_TRUE(ReportWindows(Frame())[0]->findChild<QTextBrowser *>()->toPlainText().contains(text));
    // Exactly the image in view may claim the window; the other report must be told apart from it.
    for (const IIsobr &image : Frame().Images().Images())
        EXPECT_EQ(ReportWindows(Frame())[0]->IsReportOf(image), image == shown);
}
