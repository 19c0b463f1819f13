#pragma once

#include "measure/overlays/bitmap_overlay.h"
#include "measure/regions/image_notes.h"
#include "measure/regions/ismer_list.h"
#include "measure/regions/oblastj.h"

// All that the measurement dialog has put on one image, and the template that lies over it.
struct TIsmerLists {
    explicit TIsmerLists(TIsobr &owner) : Lines(owner), Angles(owner), Labels(owner), Regions(owner) {}

    void Draw(const TIsmerCanvas &canvas) const
    {
        ForEach([&](auto &list) { list.Draw(canvas); });
    }
    void Clear()
    {
        Lines.Clear();
        Angles.Clear();
        Labels.Clear();
        Regions.Clear();
        BitmapOverlay.reset();
    }
    void Convert(const TPixelMapping &mapping) const
    {
        ForEach([&](auto &list) { list.Convert(mapping); });
        if (BitmapOverlay)
            BitmapOverlay->Convert(mapping);
    }
    void SaveToStream(TByteStream &stream) const
    {
        ForEach([&](auto &list) { list.SaveToStream(stream); });
    }

    void LoadFromStream(TByteStream &stream, bool withAngles) // the oldest records have none
    {
        Lines.LoadFromStream(stream);
        if (withAngles)
            Angles.LoadFromStream(stream);
        Labels.LoadFromStream(stream);
        Regions.LoadFromStream(stream);
    }
    void TakeItems(TIsmerLists &other)
    {
        Lines.TakeItems(other.Lines);
        Angles.TakeItems(other.Angles);
        Labels.TakeItems(other.Labels);
        Regions.TakeItems(other.Regions);
    }

    TIsmerList<TIsmerLine> Lines;
    TIsmerList<TIsmerUgol> Angles;
    TIsmerList<TInfoLabel> Labels;
    TIsmerList<TOblastj> Regions;
    std::unique_ptr<TkivBitmapOverlay> BitmapOverlay; // not stored; null: none

private:
    template <class TVisit>
    void ForEach(TVisit visit) const // in the order of the records, which is also that of drawing
    {
        visit(Lines);
        visit(Angles);
        visit(Labels);
        visit(Regions);
    }
};
