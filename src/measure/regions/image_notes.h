#pragma once

#include "platform/geometry2d.h"

#include <QString>

class TByteStream;
class TIsmerCanvas;
class TIsobr;
struct TPixelMapping;

// The simple notes on an image. Points are image pixels times FUvelith, the zoom at which the
// note was drawn.

// What lines and labels have in common.
struct TStoredPoints {
    void Convert(const TPixelMapping &mapping); // follows the pixels to their new places
    void LoadFromStream(TByteStream &stream);
    void SaveToStream(TByteStream &stream) const;

    TPoint FT1, FT2;
    double FUvelith = 1;
};

// A distance line with its length in mm.
class TIsmerLine : public TStoredPoints {
public:
    TIsmerLine() = default;
    TIsmerLine(TPoint t1, TPoint t2, double uvelith) : TStoredPoints{t1, t2, uvelith} {}

    void AssignIsobr(TIsobr *value) { FIsobr = value; }
    void Draw(const TIsmerCanvas &canvas) const;
    double Length() const;

private:
    TIsobr *FIsobr = nullptr;
};

// The angle at FT0 in the patient; that among the pixels while it has no image.
class TIsmerUgol {
public:
    TIsmerUgol() = default;
    TIsmerUgol(TPoint t0, TPoint t1, TPoint t2, double uvelith) : FT0(t0), FT1(t1), FT2(t2), FUvelith(uvelith)
    {
    }

    void AssignIsobr(TIsobr *value) { FIsobr = value; }
    void Draw(const TIsmerCanvas &canvas) const;
    void Convert(const TPixelMapping &mapping);
    void LoadFromStream(TByteStream &stream);
    void SaveToStream(TByteStream &stream) const;
    double Ugol() const; // in degrees; 0 when an arm has no length

    TPoint FT0, FT1, FT2;
    double FUvelith = 1;

private:
    TIsobr *FIsobr = nullptr;
};

// An arrow that points at FT1, with a text at FT2.
class TInfoLabel : public TStoredPoints {
public:
    TInfoLabel() = default;
    TInfoLabel(TPoint t1, TPoint t2, double uvelith, const QString &caption)
        : TStoredPoints{t1, t2, uvelith}, FCaption(caption)
    {
    }

    void AssignIsobr(TIsobr *) {}
    void Draw(const TIsmerCanvas &canvas) const;
    void LoadFromStream(TByteStream &stream);
    void SaveToStream(TByteStream &stream) const;

    QString FCaption;
};
