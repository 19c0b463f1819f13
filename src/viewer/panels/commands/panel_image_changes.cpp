/*
 * Turns, mirrors and restores images and finds their best window. ImagesToChange first gathers the
 * images that a command reaches; ChangeActiveImages hands that list to the change and then goes
 * through the items again, so that each view adapts to its changed image. After that the changed
 * images are passed on for fitting and the window is told. The search for the best window takes a
 * shorter way, since it only has to copy two numbers to the items.
 */
#include "viewer/panels/panel_image.h"

#include "foundation/work_progress.h"
#include "image_model/geometry/thread_calculator.h"
#include "image_model/image/image_name.h"
#include "platform/work_steps.h"

#include <algorithm>
#include <unordered_set>

// Commands that change the images themselves, not only how a panel shows them.

// Each once, in however many panels it stands.
std::vector<IIsobr> TPanelImage::ImagesToChange(TCommandReach reach)
{
    std::vector<IIsobr> images;
    std::unordered_set<IIsobr> known;
    ApplyToActiveItems(
        [&](TIsobrListPanelItem &item, TPanelImage &) {
            // The set only answers whether an image was met before; the vector keeps the order in
            // which the items were visited.
            if (!item.Isobr->Empty() && known.insert(item.Isobr).second)
                images.push_back(item.Isobr);
        },
        reach);
    return images;
}

// `show` follows for each item of the images.
void TPanelImage::ChangeActiveImages(const TImagesChange &change, const TItemCommand &show,
                                     TCommandReach reach)
{
    // Two passes are needed: an image that stands in three reached items must be turned once, not
    // three times, but each of the three items needs its own `show`.
    const std::vector<IIsobr> images = ImagesToChange(reach);
    ImagesPanelList().KeepCursors3D([&] { change(images); });
    TChangedImages changed;
    ApplyToActiveItems(
        [&](TIsobrListPanelItem &item, TPanelImage &panel) {
            // The same test as in ImagesToChange, so items whose image was left out of the change
            // are left out here too.
            if (item.Isobr->Empty())
                return;
            changed.emplace(item.Isobr, &panel);
            show(item, panel);
        },
        reach);
    ImagesPanelList().FitChangedImages(changed);
    FAnalisImageForm->ImageChanged(this, icfAll);
}

namespace {

// A series can have thousands. Stopped or failed, all are as they were before.
void TurnImages(const std::vector<IIsobr> &images, const std::function<void(TIsobr &)> &turn,
                const std::function<void(TIsobr &)> &turnBack)
{
    const QString title = "Поворот изображений";
    TWorkProgress progress(title, static_cast<int>(images.size()));
    // Holds just the images whose turn has come to its end, since an entry is added after `turn`
    // returns. These are the ones to be turned back.
    std::vector<std::pair<IIsobr, bool>> turned; // and whether it had been modified
    try {
        for (const IIsobr &image : images) {
            // Giving up raises here, between two images, so none is left in the middle of a turn.
            progress.StepOrCancel(ImageName(*image));
            // Has to be read before the turn, which may itself mark the image as modified.
            const bool modified = image->Modified();
            turn(*image);
            turned.emplace_back(image, modified);
        }
    } catch (...) {
        // The way back shows progress of its own, so this window goes first.
        progress.Hide();
        RunStepsToEnd(title, "Прежний вид…", static_cast<int>(turned.size()), [&](int i) {
            turnBack(*turned[i].first);
            // Set after turning back, as that is a change to the image as well and could leave its
            // own mark.
            turned[i].first->SetModified(turned[i].second);
        });
        // Passed on, so that the caller doesn't go on as if the images had been turned.
        throw;
    }
}

} // namespace

void TPanelImage::RotateImages90(TImageRotateMode mode)
{
    // The opposite turn, for undoing: right is undone by left, and any other mode by right.
    const TImageRotateMode back = mode == rtmRight ? rtmLeft : rtmRight;
    ChangeActiveImages(
        [=](const std::vector<IIsobr> &images) {
            TurnImages(
                images, [mode](TIsobr &image) { image.Rotate90(mode); },
                [back](TIsobr &image) { image.Rotate90(back); });
        },
        [](TIsobrListPanelItem &item, TPanelImage &panel) { panel.FitWholeImage(item); });
}

void TPanelImage::MirrorImages(TImageMirrorMode mode)
{
    // Mirroring twice gives the first picture again, so the same function serves as its own way
    // back.
    const auto mirror = [mode](TIsobr &image) { image.MirrorX(mode); };
    // Nothing to do for the items: mirroring keeps width and height, so zoom and position still
    // fit. A quarter turn swaps them, which is why RotateImages90 fits the image anew.
    ChangeActiveImages([&](const std::vector<IIsobr> &images) { TurnImages(images, mirror, mirror); },
                       [](TIsobrListPanelItem &, TPanelImage &) {});
}

namespace {

// Reading a header takes longer than reading the pixels of a slice, so that many are read at a time.
void RestoreImages(const std::vector<IIsobr> &images)
{
    constexpr int atOnce = 512;
    const int count = static_cast<int>(images.size());
    // Both ends are included. Ranges can be worked on side by side because each index touches its
    // own image, which rests on the list holding no image twice.
    const auto restore = [&images](int first, int last) {
        for (int i = first; i <= last; ++i)
            images[i]->RestorePrimaryImageData();
    };
    // Rounds the number of steps up: 1300 images make (1300 + 511) / 512 = 3 steps, namely 0 to
    // 511, 512 to 1023 and 1024 to 1299. An empty list makes none.
    RunStepsToEnd("Исходные изображения", "Восстановление…", (count + atOnce - 1) / atOnce, [&](int step) {
        const int first = step * atOnce;
        GlobalImageCalculator().StartCalcProc(restore, first, std::min(first + atOnce, count) - 1);
    });
}

} // namespace

void TPanelImage::RestorePrimaryImages()
{
    ChangeActiveImages(
        RestoreImages,
        [](TIsobrListPanelItem &item, TPanelImage &panel) {
            item.TakeLook();
            panel.FitWholeImage(item);
        },
        WholeVolume);
}

void TPanelImage::CalcOptimumWindowWidthCenterImages(int widthScale, int centerScale, int gammaIndex,
                                                     bool filter)
{
    const std::vector<IIsobr> images = ImagesToChange(WholeVolume);
    TWorkProgress progress("Яркость и контраст", 1);
    progress.Step("Подбор по изображениям");
    progress.RunToEnd([&] {
        for (const IIsobr &image : images) {
            // The distance from the start of the vector is the index of the image. This works
            // because the loop variable is a reference; with a copy the subtraction would be
            // meaningless.
            TellWorkDone(&image - images.data(), std::ssize(images));
            image->CalculateMinMaxOptimal(widthScale, centerScale, gammaIndex, filter);
        }
    });
    progress.Hide();
    ApplyToActiveItems(
        [](TIsobrListPanelItem &item, TPanelImage &) {
            // The items have their own copy of the window and would go on showing the old one
            // without this. Zoom and position stay as they are.
            item.IsobrPanelData.WindowWidth = item.Isobr->WindowWidth();
            item.IsobrPanelData.WindowCenter = item.Isobr->WindowCenter();
        },
        WholeVolume);
    FAnalisImageForm->ImageChanged(this, icfWindow);
}
