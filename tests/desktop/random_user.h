/*
 * Base for tests that use the viewer at random while images of several patients are open. The
 * test's parameter seeds the generator that picks panels, views and answers. A timer keeps
 * answering the menus and dialogs that the actions open, as nobody else would close them. A test
 * calls Remember, acts, and then calls Check, which compares each image with its earlier look and
 * finds changes that reached the wrong patient or would be lost.
 */
#pragma once

#include "desktop/several_patients.h"
#include "foundation/message_dialog.h"
#include "measure/measuring_tools/measuring_tool_list.h"

#include <QFileDialog>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QTemporaryDir>
#include <QTimer>

#include <cstring>
#include <map>
#include <random>

// Holds a copy of the pixels, so a look stays comparable after the image has changed. Two looks
// are equal only if size, number of tools and all bytes agree.
struct TLook {
    int Width = 0, Height = 0, Tools = 0;
    std::vector<std::uint8_t> Pixels;
    bool operator==(const TLook &) const = default;
    // Reads the bytes as signed 16-bit values. Starting from 0 means that an image without pixels,
    // or with negative ones only, gives 0; an odd last byte is left out.
    int Brightest() const
    {
        std::int16_t brightest = 0, value = 0;
        for (std::size_t i = 0; i + sizeof value <= Pixels.size(); i += sizeof value) {
            std::memcpy(&value, &Pixels[i], sizeof value);
            brightest = std::max(brightest, value);
        }
        return brightest;
    }
};

inline TLook LookOf(TIsobr &image)
{
    const TImgRef inUse(image);
    const std::uint8_t *const bits = image.BitsPtr();
    return {image.Width(), image.Height(), image.MeasuringToolList().Count(),
            bits ? std::vector(bits, bits + image.SizeIsobr()) : std::vector<std::uint8_t>()};
}

class RandomUserBase : public SeveralPatients, public testing::WithParamInterface<int> {
protected:
    RandomUserBase()
    {
        QObject::connect(&FAnswers, &QTimer::timeout, [this] { Answer(); });
        FAnswers.start(5);
    }

    // The count must not be 0, as the remainder would be undefined.
    int Any(std::size_t count) { return static_cast<int>(FRandom() % count); }
    TPanelImage &AnyPanel() { return Panel(Any(Area().ImagePanels().size())); }
    TImageView &AnyView()
    {
        TPanelImage *panel = &AnyPanel();
        // Draws until it meets a visible panel, so at least one must be visible or this never
        // ends.
        while (!panel->isVisible()) // beside an enlarged plane
            panel = &AnyPanel();
        return *panel->ImageView(Any(static_cast<std::size_t>(panel->ImageViewCount())));
    }
    // Leaves out what a user could not click, so a random choice may do nothing.
    void Trigger(TViewerAction action) const
    {
        if (Action(action).isEnabled() && Action(action).isVisible())
            Action(action).trigger();
    }

    void ShowSeries() const // whatever has taken their place
    {
        for (const TViewerAction mode : {actMPR, actSectorViewing})
            if (mode == actMPR ? Area().HasMPR() : Area().SectorViewing())
                Trigger(mode);
    }
    template <class TWindow>
    static TWindow *ShownWindow()
    {
        for (QWidget *const widget : QApplication::topLevelWidgets())
            if (auto *const window = dynamic_cast<TWindow *>(widget); window && window->isVisible())
                return window;
        return nullptr;
    }

    // Of menus the first command; questions get any answer, and files go into the folder.
    void Answer()
    {
        // Menus come first. Down and Return take the first command while ChooseFrom is waiting,
        // and at other times Escape closes the menu.
        if (QWidget *const popup = QApplication::activePopupWidget()) {
            QTest::keyClick(popup, FChoose ? Qt::Key_Down : Qt::Key_Escape);
            if (FChoose)
                QTest::keyClick(popup, Qt::Key_Return);
        } else if (auto *const question = dynamic_cast<TMessageForm *>(QApplication::activeModalWidget())) {
            const std::vector<IIsobr> images = Frame().Images().Images();
            const auto isOthers = [&](const IIsobr &image) { return PatientOf(image) != ActivePatient(); };
            // As soon as images of another patient are open, a question about deletion must end
            // with the name of the active one.
            if (question->Message->text().startsWith("Удалить изображение")
                && std::ranges::any_of(images, isOthers)) {
                EXPECT_TRUE(question->Message->text().toStdString().ends_with(ActivePatient()));
            }
            const auto buttons = question->findChildren<QPushButton *>();
            buttons[Any(static_cast<std::size_t>(buttons.size()))]->click();
        } else if (auto *const files = dynamic_cast<QFileDialog *>(QApplication::activeModalWidget())) {
            // The field is found by the name it has in Qt's own dialog. The accept of QFileDialog
            // is protected, hence the call by name.
            files->findChild<QLineEdit *>("fileNameEdit")->setText(Folder.filePath("image.dcm"));
            QMetaObject::invokeMethod(files, "accept");
        }
    }
    void ChooseFrom(TViewerAction menu)
    {
        FChoose = true;
        Trigger(menu);
        // The wait runs the event loop, which the timer needs in order to answer the menu.
        EXPECT_TRUE(QTest::qWaitFor([] { return !QApplication::activePopupWidget(); }));
        FChoose = false;
    }

    void Remember()
    {
        FKnown.clear();
        for (const IIsobr &image : Frame().Images().Images())
            FKnown[image] = LookOf(*image);
    }
    static const char *PatientWithPixelsOf(const TLook &look)
    {
        // Each patient's pixels have their own range of values: a brightest value from n *
        // PatientsValues up to just below the next multiple belongs to patient n.
        return Patients[look.Brightest() / PatientsValues];
    }
    void Check(const std::vector<IIsobr> &meant, const std::string &patient) const
    {
        const TPanelImage *const active = Area().ActivePanel();
        ASSERT_TRUE(active);
        EXPECT_TRUE(active->isVisible());
        // Searches all widgets of the frame rather than the list of the area, so a panel that has
        // left the list but is still active is counted too.
        EXPECT_EQ(std::ranges::count_if(Frame().findChildren<QWidget *>(),
                                        [&](QWidget *child) {
                                            const auto *const panel = dynamic_cast<TPanelImage *>(child);
                                            return panel && panel->PanelImageOwner() == &Area()
                                                   && panel->Active();
                                        }),
                  1);
        for (const IIsobr &image : Area().GetListActiveImages()->Images())
            EXPECT_TRUE(std::ranges::any_of(Area().ImagePanels(), [&](const TPanelImage *panel) {
                return panel->isVisible() && panel->IsobrListPanel().Contains(image);
            }));
        for (const IIsobr &image : Frame().Images().Images()) {
            const TLook look = LookOf(*image);
            EXPECT_EQ(PatientOf(image), PatientWithPixelsOf(look)) << "whose pixels it has";
            const auto known = FKnown.find(image);
            // Images that were added since Remember have no earlier look to compare with.
            if (known == FKnown.end() || look == known->second)
                continue;
            const bool isCopyOfPhase = image->DataID().NumberPhase > 0;
            // A changed image must be marked as modified. One not yet saved in the database may do
            // without the mark, unless it is a copy of a phase.
            EXPECT_TRUE(image->Modified() || (!image->IsSavedBD() && !isCopyOfPhase))
                << "a change would be lost";
            // A change is accepted in the images that were meant, in those of the given patient
            // and in those of the patient active now.
            EXPECT_TRUE(std::ranges::find(meant, image) != meant.end() || PatientOf(image) == patient
                        || PatientOf(image) == ActivePatient())
                << "an image of " << PatientOf(image) << " has changed in place of " << patient;
        }
    }

    const QTemporaryDir Folder;
    std::map<IIsobr, TLook> FKnown;
    // The same parameter gives the same sequence, but the answers of the timer draw from it too,
    // so their timing affects what comes next.
    std::mt19937 FRandom{static_cast<unsigned>(GetParam())};
    bool FChoose = false;
    // Declared last and so destroyed first: no answer can come once the other members are being
    // destroyed.
    QTimer FAnswers;
};
