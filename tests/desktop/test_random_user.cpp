#include "desktop/several_patients.h"
#include "foundation/message_dialog.h"
#include "measure/measuring_tools/measuring_tool_list.h"
#include "viewer/frame/series_strip/select_serii.h"
#include "viewer/panels/scroll_bar.h"

#include <QLabel>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QTimer>

#include <cstring>
#include <map>
#include <random>

// A user who does whatever comes to hand. RANDOM_USER_STEPS asks for more steps than a quick run has.

namespace {

struct TLook {
    int Width = 0, Height = 0, Tools = 0;
    std::vector<std::uint8_t> Pixels;
    bool operator==(const TLook &) const = default;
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

TLook LookOf(TIsobr &image)
{
    const TImgRef inUse(image);
    const std::uint8_t *const bits = image.BitsPtr();
    return {image.Width(), image.Height(), image.MeasuringToolList().Count(),
            bits ? std::vector(bits, bits + image.SizeIsobr()) : std::vector<std::uint8_t>()};
}

class RandomUser : public SeveralPatients, public testing::WithParamInterface<int> {
protected:
    RandomUser()
    {
        QObject::connect(&FAnswers, &QTimer::timeout, [this] { Answer(); });
        FAnswers.start(5);
    }

    int Any(std::size_t count) { return static_cast<int>(FRandom() % count); }
    TPanelImage &AnyPanel() { return Panel(Any(Area().ImagePanels().size())); }
    TImageView &AnyView()
    {
        TPanelImage *panel = &AnyPanel();
        while (!panel->isVisible()) // beside an enlarged plane
            panel = &AnyPanel();
        return *panel->ImageView(Any(static_cast<std::size_t>(panel->ImageViewCount())));
    }
    void Trigger(TViewerAction action) const
    {
        if (Action(action).isEnabled() && Action(action).isVisible())
            Action(action).trigger();
    }

    // Of menus the first command; questions get any answer.
    void Answer()
    {
        if (QWidget *const popup = QApplication::activePopupWidget()) {
            QTest::keyClick(popup, FChoose ? Qt::Key_Down : Qt::Key_Escape);
            if (FChoose)
                QTest::keyClick(popup, Qt::Key_Return);
        } else if (auto *const question = dynamic_cast<TMessageForm *>(QApplication::activeModalWidget())) {
            if (question->Message->text().startsWith("Удалить изображение")) {
                EXPECT_TRUE(question->Message->text().toStdString().ends_with(ActivePatient()));
            }
            const auto buttons = question->findChildren<QPushButton *>();
            buttons[Any(static_cast<std::size_t>(buttons.size()))]->click();
        }
    }
    void ChooseFrom(TViewerAction menu)
    {
        FChoose = true;
        Trigger(menu);
        EXPECT_TRUE(QTest::qWaitFor([] { return !QApplication::activePopupWidget(); }));
        FChoose = false;
    }

    void Remember()
    {
        FKnown.clear();
        for (const IIsobr &image : Frame().Images().Images())
            FKnown[image] = LookOf(*image);
    }
    void Check(const std::vector<IIsobr> &meant, const std::string &patient) const
    {
        const TPanelImage *const active = Area().ActivePanel();
        ASSERT_TRUE(active);
        EXPECT_TRUE(active->isVisible());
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
            EXPECT_EQ(PatientOf(image), Patients[look.Brightest() / PatientsValues]) << "whose pixels it has";
            const auto known = FKnown.find(image);
            if (known == FKnown.end() || look == known->second)
                continue;
            EXPECT_TRUE(image->Modified() || !image->IsSavedBD()) << "a change would be lost";
            EXPECT_TRUE(std::ranges::find(meant, image) != meant.end() || PatientOf(image) == patient
                        || PatientOf(image) == ActivePatient())
                << "an image of " << PatientOf(image) << " has changed in place of " << patient;
        }
    }

    std::map<IIsobr, TLook> FKnown;
    std::mt19937 FRandom{static_cast<unsigned>(GetParam())};
    bool FChoose = false;
    QTimer FAnswers;
};

} // namespace

TEST_P(RandomUser, ChangesWhatIsOnTheScreen)
{
    const auto click = [this](Qt::KeyboardModifiers keys) {
        TImageView &view = AnyView();
        Click(view, view.rect().center(), keys);
        EXPECT_TRUE(view.ParentPanel()->Active());
    };
    constexpr Qt::Key keys[] = {Qt::Key_Down, Qt::Key_Up, Qt::Key_End,    Qt::Key_Home,
                                Qt::Key_Tab,  Qt::Key_1,  Qt::Key_Delete, Qt::Key_PageDown};
    const std::pair<const char *, std::function<void()>> steps[] = {
        {"click", [&] { click({}); }},
        {"click again", [&] { click({}); }},
        {"select", [&] { click(Qt::ControlModifier); }},
        {"select by the mark",
         [&] {
             const TImageView &view = AnyView();
             Click(view, view.GetSelectMarkRect().center());
         }},
        {"scroll bar",
         [&] {
             const ThxScrollBar &bar = AnyView().ParentPanel()->ScrollBar();
             Click(bar, {bar.width() / 2, Any(static_cast<std::size_t>(bar.height()))});
         }},
        {"double click",
         [&] {
             const TImageView &view = AnyView();
             DoubleClick(view, view.rect().center());
         }},
        {"key", [&] { Key(keys[Any(std::size(keys))]); }},
        {"panels",
         [&] {
             if (Action(actSetImagesRowCol).isEnabled()) // else it offers other things
                 Area().SetColRowCount(1 + Any(3), 1 + Any(2), 1, 1, aldView);
         }},
        {"views",
         [&] {
             if (Action(actSetImagesRowCol).isEnabled())
                 Area().ActivePanel()->SetColRowCount(1 + Any(2), 1 + Any(2));
         }},
        {"menu",
         [&] {
             const TImageView &view = AnyView();
             QTest::mouseClick(Window->windowHandle(), Qt::RightButton, {},
                               view.mapTo(Window, view.rect().center()));
         }},
        {"hide and show",
         [&] {
             Window->hide();
             Window->show();
             Window->activateWindow();
             EXPECT_TRUE(QTest::qWaitForWindowActive(Window));
         }},
        {"save", [&] { Trigger(actSave); }},
        {"delete", [&] { Trigger(actDelete); }},
        {"turn", [&] { ChooseFrom(actRotate90); }},
        {"mirror", [&] { ChooseFrom(actMirror); }},
        {"primary image", [&] { Trigger(actPrimaryImage); }},
        {"next series", [&] { Trigger(actSerijaNext); }},
        {"load anew", [&] { Trigger(actRefresh); }},
        {"prior series", [&] { Trigger(actSerijaPrior); }},
        {"next image", [&] { Trigger(actImageNext); }},
        {"synchronous scrolling", [&] { Trigger(actSinchroScroll); }},
        {"3D cursor", [&] { Trigger(act3DCursor); }},
        {"text",
         [&] {
             Trigger(actIsmerLabel);
             click({});
             for (auto *const editor : Window->findChildren<QPlainTextEdit *>())
                 if (editor->isVisible()) {
                     QTest::keyClicks(editor, "text");
                     QTest::keyClick(editor, Any(2) ? Qt::Key_Return : Qt::Key_Escape);
                 }
             Action(actIsmerLabel).setChecked(false);
         }},
        {"series strip",
         [&] {
             const auto series = Window->findChildren<TfrmSelectSeriiNew *>();
             std::vector<TPanelImage *> shown;
             for (QWidget *child :
                  series.isEmpty() ? QWidgetList() : series.front()->findChildren<QWidget *>())
                 if (auto *const panel = dynamic_cast<TPanelImage *>(child);
                     panel && !panel->visibleRegion().isEmpty())
                     shown.push_back(panel);
             if (!shown.empty())
                 Click(*shown[static_cast<std::size_t>(Any(shown.size()))]->ImageView(0), {5, 5});
         }},
        {"sectors", [&] { Trigger(actSectorViewing); }},
        {"MPR", [&] { Trigger(actMPR); }},
        {"saved planes", [&] { Trigger(actMPRSave); }},
        {"new image", [&] {
             if (!ActiveImage() || !Action(actImport).isEnabled())
                 return;
             const IIsobr copy = ActiveImage()->CloneIsobr();
             copy->SetSeries(nullptr);
             Frame().AddNewImage(copy, 0);
         }}};
    const int wanted = qEnvironmentVariableIntValue("RANDOM_USER_STEPS");
    std::string done;
    for (int i = 0; i < (wanted ? wanted : 60) && !HasFailure(); ++i) {
        Window->activateWindow(); // a true click does it
        ASSERT_TRUE(QTest::qWaitForWindowActive(Window)) << done;
        Remember();
        const std::vector<IIsobr> meant = Area().GetListActiveImages()->Images();
        const std::string patient = ActivePatient();
        const auto &[name, step] = steps[Any(std::size(steps))];
        done += done.empty() ? name : std::string(", ") + name;
        step();
        ASSERT_TRUE(QTest::qWaitFor(
            [&] {
                return !QApplication::activePopupWidget() && !QApplication::activeModalWidget()
                       && !Frame().IsLoading()
                       && (Action(actSave).isEnabled() || Area().HasMPR() || Area().SectorViewing());
            },
            60000))
            << done;
        SCOPED_TRACE(done);
        Check(meant, patient);
    }
}

INSTANTIATE_TEST_SUITE_P(Seeds, RandomUser, testing::Range(1, 4));
