#pragma once

#include "imaging/draw/coord_zoom.h"
#include "imaging/draw/draw_object_kinds.h"

#include <QColor>
#include <QString>

#include <functional>
#include <memory>
#include <string>
#include <vector>

class TDicomAttributes;
class TDicomDrawObjects;
class TDicomImage;
class TDrawTarget;
class TVitexObject;
class QPainter;

// What an image says about the letters on it; their size follows the picture's.
struct TOverlayFont {
    QString Family; // empty = the program's
    QColor Color = Qt::red;
};

constexpr int AllFrames = -1;

struct TMeanAndArea {
    double AV = 0, SD = 0; // mean and standard deviation of the pixels' values
    double AR = 0;         // square centimetres
};

// What the mouse has hold of: the whole object, a point (-1 = its text), or for boxes also
// the corner (0 = x of the first and y of the second point, 1 = the other) and an edge
// (0 and 2 = across at the first and second point, 3 and 1 = upright there).
enum TCineDragState : std::uint8_t { cdsNone, cdsMove, cdsSizePoint, cdsSizePoint1, cdsSizeLine };
struct TDragHit {
    TCineDragState State = cdsNone;
    int Index = 0;
    bool operator==(const TDragHit &) const = default;
};

// One annotation on an image. Its points are pixels of the image as it was before it was
// turned or mirrored.
class TDicomDrawObject {
public:
    TDicomDrawObject(TDicomDrawObjects &parent, TLeaderMouserInspect kind) : FParent(parent), FKind(kind) {}
    TDicomDrawObject(const TDicomDrawObject &) = delete;
    TDicomDrawObject &operator=(const TDicomDrawObject &) = delete;

    TLeaderMouserInspect Kind() const { return FKind; }
    void AddPoint(float x, float y); // the first one also places the text
    void ClearPoints();
    int GetCount() const { return static_cast<int>(FPoints.size()); }
    bool IsBox() const { return IsBoxKind(FKind) && GetCount() == 2; }
    bool IsEllipse() const { return FKind == ldmiCycle && GetCount() == 4; } // the ends of its axes
    bool IsOnFrame(int index) const
    {
        return index == AllFrames || RelateFrameIndex == AllFrames || RelateFrameIndex == index;
    }
    TPointF Point(int index) const // 0, 0 when there is none
    {
        return index >= 0 && index < GetCount() ? FPoints[static_cast<std::size_t>(index)] : TPointF();
    }
    void SetPoint(int index, TPointF value); // ignored when there is none
    void PlaceText();                        // beside the first point, or the corner of an angle
    TPoint ScreenPoint(int index) const;
    TPoint ScreenTextPoint() const;
    TRect Rect() const;                  // around all points, in whole pixels
    bool IsNearLine(int x, int y) const; // within 3 pixels of the line between the first two points

    TDragHit HitTest(TPoint mouse) const; // on the screen
    void Drag(TDragHit hit, TPointF step);
    Qt::CursorShape CursorFor(TDragHit hit) const;

    // Lengths and areas in centimetres, or lengths in millimetres with that ruler unit.
    double CalcLength() const;
    double CalcArea() const;
    double CalcVolume() const;    // of the contour turned about its long axis
    double CalcAngle() const;     // degrees at point 1
    double CalcCalLength() const; // between points 0 and 1, in pixels
    std::string Calc2Text() const;
    TMeanAndArea CalAverage() const; // regions of grey images only
    void Measure();                       // brings CalText up to date

    void DrawTo(TDrawTarget &target) const;

    const char *RulerUnitString() const { return RulerUnit == ruMillimeter ? "MM" : "CM"; }

    std::string CalText; // what was measured, lines apart by CR LF
    std::string UserText;
    std::string Name; // stands before the measured
    std::string ObjectName;
    double CalLength = 1; // what a calibration ruler says
    int RelateFrameIndex = 0;
    int TextIndex = 0;    // place in the legend from the bottom, negative from the top; 0 = none
    int PloyID = -1;      // two contours: the last point of the first one
    int ImageNumber = -1; // for a reference line: the image whose plane it shows
    TRulerUnitType RulerUnit = ruCentimeter;
    TDicomDrawObjectLabelPosition LabelPosition = dlmStartPoint;
    TPointF TextPoint;
    TOverlayFont Font;
    std::uint32_t PenColor32 = 0xFFFF0000u; // alpha, red, green, blue
    bool CanNotMove = false, CanNotResize = false;
    TVitexObject *VitexObject = nullptr; // not owned

private:
    struct TPosition {
        double X, Y;
    };
    // In widths of a pixel, whose height may be another.
    TPosition At(int index) const;
    double Distance(int from, int to) const;
    double LengthUnit() const;
    TPoint ScreenCorner(int x, int y) const; // of a box, with these points' x and y
    bool IsUnder(TPoint mouse) const;

    TDicomDrawObjects &FParent;
    const TLeaderMouserInspect FKind;
    std::vector<TPointF> FPoints;
};

// The annotations of one image, in the order in which they are drawn.
class TDicomDrawObjects {
public:
    using TEvent = std::function<void(TDicomDrawObject &)>;

    explicit TDicomDrawObjects(TDicomImage &image) : FOwnImageData(image) {}
    TDicomDrawObjects(const TDicomDrawObjects &) = delete;
    TDicomDrawObjects &operator=(const TDicomDrawObjects &) = delete;

    TDicomImage &Image() const { return FOwnImageData; }
    TDicomDrawObject &Add(TLeaderMouserInspect kind);
    int GetCount() const { return static_cast<int>(FList.size()); }
    TDicomDrawObject *GetDrawObject(int index) const; // null when there is none
    TDicomDrawObject *FindByObjectName(std::string_view name) const;
    void RemoveAll();
    void RemoveKind(TLeaderMouserInspect kind);
    void CopyFrom(const TDicomDrawObjects &source, int frameIndex); // of one frame, to frame 0

    // Making and changing objects with the mouse, in screen pixels. A tool makes objects of its
    // kind, ldmiNone selects and drags them. MouseDown and MouseUp answer false, MouseMove true,
    // for what making an object has used up. The view shows Cursor and DrawRubberBand.
    TLeaderMouserInspect LeaderMouserInspect() const { return FLeaderMouserInspect; }
    void SetLeaderMouserInspect(TLeaderMouserInspect value);
    bool MouseDown(Qt::MouseButton button, TPoint mouse, int frameIndex);
    bool MouseMove(TPoint mouse);
    bool MouseUp(Qt::MouseButton button, TPoint mouse);
    void DrawRubberBand(QPainter &canvas) const;
    Qt::CursorShape Cursor() const { return FCursor; }
    TDicomDrawObject *NewDrawObject() const { return FNewDrawObject; } // selected, or being made
    bool ObjectInserting() const { return FObjectInserting; }
    void RemoveSelectedDrawObject();
    std::function<QString()> OnAskText; // for a new text or arrow

    // As graphic annotations of a presentation state. They lie on the pixels that the data
    // set holds now. Only what is for the image of that SOP Instance UID is read.
    void SaveAll(TDicomAttributes &state) const;
    void LoadAll(const TDicomAttributes &state, std::string_view imageUID);

    // On a target for which the image's UpdateCood was called.
    void DrawAll(TDrawTarget &target, int frameIndex = AllFrames);

    TDicomDrawObjectLabelPosition LabelPosition() const { return FLabelPosition; }
    void SetLabelPosition(TDicomDrawObjectLabelPosition value);

    TEvent OnAfterNewDrawObject, OnAfterObjectSize, OnAfterObjectMove;
    bool Modify = false;

private:
    void Deselect();
    void DragTo(TPoint mouse, TDragHit hit);
    void AddPointAt(TPoint mouse);
    void AddLastPoint();
    void CloseContour(TPoint mouse);
    void FinishContour();

    TDicomImage &FOwnImageData;
    std::vector<std::unique_ptr<TDicomDrawObject>> FList;
    TDicomDrawObject *FNewDrawObject = nullptr;
    TLeaderMouserInspect FLeaderMouserInspect = ldmiNone;
    bool FObjectInserting = false;
    TDragHit FDrag;
    TPoint FMouseMovePoint;
    Qt::CursorShape FCursor = Qt::ArrowCursor;
    TDicomDrawObjectLabelPosition FLabelPosition = dlmStartPoint;
};
