#pragma once

#include "image_model/geometry/polygon.h"
#include "measure/regions/ellipse_data.h"
#include "platform/colors.h"

#include <QString>

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

class QPainter;
class QPainterPath;
class TByteStream;
class TIsmerCanvas;
class TIsobr;
struct TPixelMapping;

enum TTypeOblastj : std::uint8_t { toPieLine, toEllipse };
using TDataObl = std::vector<TPoint>;
using TGistogram = std::vector<std::int32_t>; // 256 bins

// A drawn axis: where it starts and where it ends.
struct TOblastjAxis {
    TPoint Start, End;
};

// A region that the user has outlined on one image. Its points are image pixels times
// FUvelith, the zoom at which it was drawn. What it tells of the pixels is that of its image as
// it is now; a detached region tells nothing.
class TOblastj : public std::enable_shared_from_this<TOblastj> {
public:
    explicit TOblastj(TTypeOblastj type = toPieLine, double uvelith = 1, TColor color = {255})
        : FTypeOblastj(type), FUvelith(uvelith), FColor(color)
    {
    }
    TOblastj(double uvelith, TColor color, const TOblastjAxis &axis1, const TOblastjAxis &axis2,
             double glubinaMM);

    void AssignIsobr(TIsobr *value);
    TIsobr *Isobr() const { return FIsobr; }
    void Assign(const TOblastj &source); // all but colour, number and image
    void ADD(TPoint point);              // unless it is the last one again

    TTypeOblastj Type() const { return FTypeOblastj; }
    double Uvelith() const { return FUvelith; }
    TColor Color() const { return FColor; }
    void SetColor(TColor value) { Change(FColor, value); }
    int Number() const { return FNumberObl; } // within the image; 0 until it is added to one
    void SetNumber(int value) { FNumberObl = value; }
    const TDataObl &Data() const { return FDataObl; }
    const TEllipseData &EllipseData() const { return FEllipseData; }
    TRect Bounds() const; // the last points included; of an ellipse a square

    // The pixels whose middles lie inside, on an image of this size.
    std::vector<TPolygonRows::TSpan> PixelSpans(int width, int height) const;
    // The pixels inside. Densities are modality values, of colours the sum of the three parts.
    std::int64_t CountPointImage() const { return Density().Count; }
    std::int64_t PlotnostjSum() const { return Density().Sum; }
    int PlotnostjSredn() const;                        // the mean without its fraction
    int PlotnostjMin() const { return Density().Min; } // 0 without pixels
    int PlotnostjMax() const { return Density().Max; }
    const TGistogram &Gistogram() const { return Density().Gistogram; }
    int GistogramMax() const { return Density().GistogramMax; }
    double PerimetrSM() const; // cm, cm² and cm³
    double PloshSM() const;
    double VolumeSM() const; // of ellipses
    double GlubinaMM() const { return FGlubinaMM; }
    void SetGlubinaMM(double value) { Change(FGlubinaMM, value); }
    // An ellipse that nobody gave a depth is as deep as its shorter axis is long; without an image it
    // has none yet.
    bool HasOwnDepth() const;
    void TakeOwnDepth() { FGlubinaMM = 2 * EllipseAxesMM().B; }

    // Against a region of this or another image, in percent; 0 without one.
    std::shared_ptr<TOblastj> OpornOblastj() const { return FOpornOblastj.lock(); }
    void SetOpornOblastj(const std::shared_ptr<TOblastj> &value) { FOpornOblastj = value; }
    double PerimetrOtn() const { return Relative(&TOblastj::PerimetrSM); }
    double PloshOtn() const { return Relative(&TOblastj::PloshSM); }
    double VolumeOtn() const { return Relative(&TOblastj::VolumeSM); }
    std::int64_t PlotnostjPrived() const; // the sum on the other one's area
    double PlotnostjOtnosit() const;      // the sums per area

    QString FullNameObl() const;

    bool PointInOblastj(TPoint point) const;
    bool PointInOblastjCurrentZoom(TPoint point, double kratnUvelith) const;

    void MoveObl(int dx, int dy);
    void CopyToObl(TOblastj &obl) const;                           // a little beside itself
    void CopySerkToObl(TOblastj &obl, TPoint t1, TPoint t2) const; // mirrored in the line through both
    void Convert(const TPixelMapping &mapping);

    void Draw(const TIsmerCanvas &canvas) const;
    // The outline alone, while it is being moved.
    void DrawMoveObl(QPainter &painter, const TIsmerCanvas &canvas, int dtx, int dty) const;
    void StretchDraw(QPainter &canvas, int width, int height) const; // fitted into the box

    void LoadFromStream(TByteStream &stream);
    void SaveToStream(TByteStream &stream) const;

private:
    // Of the pixels as they were at that count of changes.
    struct TDensity {
        std::int64_t Count = 0, Sum = 0;
        int Min = 0, Max = 0, GistogramMax = 0;
        TGistogram Gistogram;
        std::uint32_t PixelChanges = 0;
        int PlotnMin = 0, PlotnMax = 0;
    };
    struct TAxes {
        double A = 0, B = 0;
    };

    template <class T>
    void Change(T &field, const T &value)
    {
        if (field == value)
            return;
        field = value;
        SetModified();
    }
    void SetModified();
    void ShapeChanged();
    void CalcEllipseData();
    const TDensity &Density() const;
    TAxes EllipseAxesMM() const;
    double Relative(double (TOblastj::*value)() const) const;

    TPoint TextPos() const;
    QPainterPath Outline(const std::function<QPointF(QPointF)> &place, double stepRadius,
                         double smallestStep) const;

    TTypeOblastj FTypeOblastj;
    double FUvelith;
    TColor FColor;
    TDataObl FDataObl; // of an ellipse the ends of both drawn axes
    double FGlubinaMM = 0;
    int FNumberObl = 0;
    TIsobr *FIsobr = nullptr;
    std::weak_ptr<TOblastj> FOpornOblastj;
    TEllipseData FEllipseData;
    mutable std::unique_ptr<const TDensity> FDensity;
    mutable std::unique_ptr<const TPoint> FTextPos;
};
