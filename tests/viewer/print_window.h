/*
 * Gives each test a printer that writes to a temporary PDF, a made-up study and, after Open, a
 * print window over its images. AddImages comes before Open when the first sheet is to show them.
 * The other helpers reach through Form and need an open window.
 */
#pragma once

#include "support/files.h"
#include "viewer/frame/frame_settings.h"
#include "viewer/made_images.h"
#include "viewer/print/print_form.h"

#include <gtest/gtest.h>

#include <QPrinter>
#include <QTemporaryDir>
#include <QTest>

// The print window over a made-up study: A4 paper, printed into a PDF file.
class PrintWindow : public testing::Test {
protected:
    PrintWindow()
    {
        // The printer is shared by all tests, and some change its paper or resolution, so
        // everything is set afresh.
        QPrinter &printer = PaperPrinter();
        printer.setOutputFormat(QPrinter::PdfFormat);
        printer.setOutputFileName(Folder.filePath("sheets.pdf"));
        printer.setPageSize(QPageSize(QPageSize::A4));
        printer.setPageOrientation(QPageLayout::Portrait);
        printer.setFullPage(true);
        printer.setResolution(300);
    }
    ~PrintWindow() override { FrameSettings() = {}; }

    void AddImages(int count, TMadeImage made = {})
    {
        for (int i = 0; i < count; ++i) {
            // Numbers go on over several calls: 2 images, then 1 more, are 1, 2 and 3.
            made.NumberIsobr = Images.Count() + 1;
            Images.AddNewIsobr(made(Study), false, 0);
        }
    }
    void Open(TPrintedProtocol protocol = {}, bool printNew = false)
    {
        Form = std::make_unique<TfrmPrintIsobr>(nullptr, DataModule, Images, std::move(protocol), QString(),
                                                printNew);
        Form->resize(1000, 800);
        Form->show();
        ASSERT_TRUE(QTest::qWaitForWindowExposed(Form.get()));
    }
    TPrintSheets &Sheets() const { return Form->Sheets(); }
    // The sheet must have images; a sheet of pure protocol text has no page.
    TPanelImage &Panel(int tab, int panel = 0) const
    {
        return *Sheets().Page(tab)->ImagePanels()[static_cast<std::size_t>(panel)];
    }
    // The image numbers in the cells of a sheet, 0 for a free one.
    std::vector<int> Numbers(int tab) const
    {
        std::vector<int> numbers;
        for (const TPanelImage *panel : Sheets().Page(tab)->ImagePanels())
            for (int i = 0; i < panel->ImageViewCount(); ++i) {
                const IIsobr image = panel->ImageView(i)->IsobrView();
                numbers.push_back(image && !image->Empty() ? image->DataID().NumberIsobr : 0);
            }
        return numbers;
    }
    void Choose(const QString &menuItem) const
    {
        for (const QMenu *menu : Form->findChildren<QMenu *>())
            for (QAction *item : menu->actions())
                if (item->text() == menuItem)
                    return item->trigger();
        // Ends only Choose; the calling test goes on.
        FAIL() << menuItem.toStdString();
    }

    const QTemporaryDir Folder;
    const TdtmAnalisIMG DataModule{};
    const IProtocolItem Study = MakeStudy();
    TIsobrList Images;
    // Declared last and so destroyed first, while the images and the data module it uses still
    // exist.
    std::unique_ptr<TfrmPrintIsobr> Form;
};
