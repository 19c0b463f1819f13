/*
 * Adds notes and overlays to the lists of one image, deletes overlays, finds the region under a
 * point and hands the lists to a canvas for drawing. Adding and deleting hold FLock; the list
 * accessors, the search and the drawing take no lock here.
 */
#include "image_model/image/isobr.h"
#include "measure/overlays/image_overlay.h"
#include "measure/regions/ismer_canvas.h"
#include "measure/regions/ismer_lists.h"

#include <algorithm>

// The image's side of its regions, lines, angles, labels and overlays.

TIsmerList<TIsmerLine> &TIsobr::IsmerLineList()
{
    return FIsmerLists->Lines;
}
TIsmerList<TIsmerUgol> &TIsobr::IsmerUgolList()
{
    return FIsmerLists->Angles;
}
TIsmerList<TInfoLabel> &TIsobr::InfoLabelList()
{
    return FIsmerLists->Labels;
}
TIsmerList<TOblastj> &TIsobr::OblastjList()
{
    return FIsmerLists->Regions;
}

template <class T>
void TIsobr::AddNote(TIsmerList<T> &list, std::shared_ptr<T> note)
{
    if (!note)
        return;
    // Add gives the note its image but, unlike Delete and Clear of the list, doesn't mark the
    // image as modified, so that is done here under the same lock.
    const std::scoped_lock lock(FLock);
    list.Add(std::move(note));
    FModified = true;
}

void TIsobr::AddNewIsmerLine(std::shared_ptr<TIsmerLine> line)
{
    AddNote(IsmerLineList(), std::move(line));
}

void TIsobr::AddNewIsmerUgol(std::shared_ptr<TIsmerUgol> angle)
{
    AddNote(IsmerUgolList(), std::move(angle));
}

void TIsobr::AddNewInfoLabel(std::shared_ptr<TInfoLabel> label)
{
    AddNote(InfoLabelList(), std::move(label));
}

void TIsobr::AddNewOblastj(std::shared_ptr<TOblastj> region)
{
    if (!region)
        return;
    const std::scoped_lock lock(FLock);
    // One more than the highest number in use: 1 and 3 give 4, so gaps stay open, and an empty
    // list gives 1. The lock covers search and adding, or two threads could pick the same number.
    int number = 1;
    for (const auto &other : OblastjList())
        number = std::max(number, other->Number() + 1);
    region->SetNumber(number);
    AddNote(OblastjList(), std::move(region));
}

std::shared_ptr<TOblastj> TIsobr::GetOblastjWithPoint(TPoint point, double kratnUvelith)
{
    // Regions are drawn in list order, so the search from the end finds the one on top where
    // several overlap.
    for (int i = OblastjList().Count() - 1; i >= 0; --i)
        if (OblastjList().Items(i)->PointInOblastjCurrentZoom(point, kratnUvelith))
            return OblastjList().Items(i);
    return nullptr;
}

void TIsobr::DrawIsmer(QPainter &canvas, const TImageCanvasPos &pos, double kratnUvelith)
{
    FIsmerLists->Draw(TIsmerCanvas(canvas, pos, kratnUvelith));
}

void TIsobr::PrintIsmer(QPainter &canvas, const TImageCanvasPos &pos, double kratnUvelith,
                        const TIsmerPrint &print)
{
    FIsmerLists->Draw(TIsmerCanvas(canvas, pos, kratnUvelith, print));
}

void TIsobr::ADDOverlay(const std::shared_ptr<TkivImageOverlay> &overlay)
{
    // Adding comes first because it assigns the image to the overlay. The list gets its own shared
    // pointer, so this one is still valid for CalcValue.
    AddNote(OverlayList(), overlay);
    if (overlay)
        overlay->CalcValue(); // reads pixels: not under the lock
}

void TIsobr::DeleteOverlay(const TkivImageOverlay *overlay)
{
    const std::scoped_lock lock(FLock);
    // The pointer is only compared, and one that isn't in the list changes nothing. Search and
    // deletion share the lock, which keeps the index right.
    if (const int index = OverlayList().IndexOf(overlay); index >= 0)
        OverlayList().Delete(index);
}

void TIsobr::DeleteAllOverlays()
{
    const std::scoped_lock lock(FLock);
    OverlayList().Clear();
}
