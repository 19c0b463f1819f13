#pragma once

#include "measure/measuring_tools/pixel_mapping.h"

#include <QCursor>
#include <QString>

#include <cstdint>
#include <functional>
#include <vector>

class QPainter;
class TByteStream;
class ThxCustomMeasuringTool;
class ThxMeasuringToolList;
class TIsobr;

enum TMeasureUnit : std::uint8_t { muPixel, muMM };
enum TMouseProcessingProc : std::uint8_t {
    mmNone,
    mmNewTool,
    mmMoveTool,
    mmMovePoint,
    mmMoveLabel,
    mmSizeLabelTop,
    mmSizeLabelBottom
};
// What a released button did, and with it what the view does next.
enum TMouseUpResult : std::uint8_t {
    murToolNotChanged, // a plain click: the view offers the tool's menu
    murToolChanged,
    murNewToolRemove,
    murNewToolInProcessing, // the new tool needs more clicks and stays captured
    murNewToolEndProc,
    murNewToolEndProcMSReset // and the user is done with measuring
};
using TProfilePoints = std::vector<TPointF>;

// A text that the user types on the view.
struct TMeasuringText {
    TPoint Pos; // of the editor, in canvas pixels
    int FontHeight = 0;
    QString Text;
    bool ManyLines = false;
    // Gets what was typed, also when the user cancelled; the view then does what it does
    // after a released button.
    std::function<TMouseUpResult(const QString &text, bool accepted)> Edited;
};

// What a view does for the tools of its image.
class IhxMeasuringOwner {
public:
    virtual ~IhxMeasuringOwner() = default;
    virtual QString GetMeasuringFontName() = 0;
    virtual int MeasuringFontSize() = 0; // the height of the tools' texts in pixels
    virtual void RepaintImage() = 0;
    virtual void SetMeasuringCursor(const QCursor &cursor) = 0; // while the mouse is over the view
    // Returns at once. The tool no longer has the mouse; when it is gone before the user is
    // ready, nobody hears of the text.
    virtual void EditText(ThxCustomMeasuringTool &tool, TMeasuringText text) = 0;
    // Opens the window of the tool's further parameters; false without one.
    virtual bool ShowAddParams(ThxCustomMeasuringTool &tool) = 0;
};

// Where the mouse is and what is pressed. Modifiers are Shift, Control and Alt alone:
// a keypad or another keyboard layout changes nothing here.
struct TMeasuringMouse {
    TPoint Pos;                            // canvas pixels of the view
    Qt::MouseButton Button = Qt::NoButton; // that went down or up
    Qt::MouseButtons Buttons;              // that are down, the pressed one included
    Qt::KeyboardModifiers Modifiers;

    bool OnlyPressed(Qt::MouseButton button) const
    {
        return Button == button && Buttons == Qt::MouseButtons(button) && Modifiers == Qt::NoModifier;
    }
};

// Millimetres per pixel; 1 for an image without calibration.
struct TMeasuringScale {
    float Mx = 1, My = 1;
};
float MeasuredLength(TPointF a, TPointF b, const TMeasuringScale &scale);
// The height of the image's pixels by their width, for angles and perpendiculars (see
// plane_geometry.h); 1 without an image.
double PixelAspect(const TIsobr *image);

// From canvas pixels of the view to the paper; see ImageToPrintPoint.
struct TMeasuringPrint {
    float OfsX = 0, OfsY = 0, Mxprn = 1, Myprn = 1;
    bool ColorPrint = true;
};

// A measurement or annotation over one image. Its points are image pixels; the mouse,
// and every distance to it, are canvas pixels.
class ThxCustomMeasuringTool {
public:
    virtual ~ThxCustomMeasuringTool() = default;

    // Marks the tool in records, and is the mode in which the user draws it.
    virtual std::uint16_t ToolID() const { return 0; }
    virtual float ToolLabelDistanceCanvasDef() const { return 15; }
    ThxMeasuringToolList *Owner() const { return FOwner; }
    virtual void SetOwner(ThxMeasuringToolList *value) { FOwner = value; }
    // Makes a new object the one that the user begins to draw.
    virtual void StartDrawing(TPointF startPoint, TPoint mousePos);

    virtual void Draw(QPainter &, const TMeasuringScale &, const TImageViewArea &) {}
    virtual void Print(QPainter &, const TMeasuringScale &, const TImageViewArea &, const TMeasuringPrint &)
    {
    }

    // While the tool is captured; a right button goes down on it to capture it.
    virtual void MouseDown(IhxMeasuringOwner &, const TMeasuringMouse &, const TImageViewArea &) {}
    virtual void MouseMove(IhxMeasuringOwner &, const TMeasuringMouse &, const TImageViewArea &) {}
    virtual void MouseUp(IhxMeasuringOwner &sender, const TMeasuringMouse &mouse, const TImageViewArea &area,
                         TMouseUpResult &result);
    // While no tool is captured; true when the tool lies there and has set the cursor.
    virtual bool MouseMoveUnCaptured(IhxMeasuringOwner &, const TMeasuringMouse &, const TImageViewArea &)
    {
        return false;
    }
    virtual bool DblClick(IhxMeasuringOwner &, const TImageViewArea &) { return false; } // true: handled
    virtual bool PointInTool(TPoint, const TImageViewArea &) const { return false; }

    virtual void Convert(const TPixelMapping &) {} // follows the pixels to their new places
    // The tool's own data, without its ID.
    virtual void LoadFromStream(TByteStream &) {}
    virtual void SaveToStream(TByteStream &) const {}

    bool Drawing() const { return FMouseProcessingProc == mmNewTool; } // for the first time
    TIsobr &Image() const;                                             // of the list that holds the tool
    TMeasureUnit MeasureUnit() const;
    QString MeasureUnitCaption() const; // follows a length without a space
    double PixelAspect() const;

    bool Visible = true;
    bool Active = false;
    bool Changed = false;       // by the edit that is under way
    bool MouseCaptured = false; // drawn by the view, over the other tools

protected:
    TPoint FSaveMousePos;
    TMouseProcessingProc FMouseProcessingProc = mmNone;

private:
    ThxMeasuringToolList *FOwner = nullptr;
};

// How far the mouse went, in image pixels.
TPointF CanvasDelta(TPoint from, TPoint to, const TImageViewArea &area);
