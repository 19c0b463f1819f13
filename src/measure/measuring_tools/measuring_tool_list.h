#pragma once

#include "measure/measuring_tools/measuring_tool.h"

#include <memory>
#include <span>

// A kind of tool that lists can hold.
struct TMeasuringToolClass {
    std::uint16_t ToolID;
    std::unique_ptr<ThxCustomMeasuringTool> (*Create)();
    bool DrawnByUser; // else the program alone makes such tools
};
std::span<const TMeasuringToolClass> MeasuringToolClasses();

// The tools over one image. It belongs to the image, and the tools to it. Used by the
// main thread, or while nobody else knows the image.
class ThxMeasuringToolList {
public:
    explicit ThxMeasuringToolList(TIsobr &image,
                                  std::span<const TMeasuringToolClass> classes = MeasuringToolClasses());
    ~ThxMeasuringToolList();
    ThxMeasuringToolList(const ThxMeasuringToolList &) = delete;
    ThxMeasuringToolList &operator=(const ThxMeasuringToolList &) = delete;

    TIsobr &Image() const { return FImage; }
    int Count() const { return static_cast<int>(FTools.size()); }
    ThxCustomMeasuringTool &GetItem(int index) const { return *FTools[index]; }
    bool Contains(const ThxCustomMeasuringTool *tool) const;
    ThxCustomMeasuringTool &Add(std::unique_ptr<ThxCustomMeasuringTool> tool);
    void Remove(const ThxCustomMeasuringTool *tool); // and deletes it
    void Clear() { FTools.clear(); }
    void TakeTools(ThxMeasuringToolList &other); // in place of its own
    void DeleteTools(std::span<const std::uint16_t> toolIDs);
    void SetVisible(std::span<const std::uint16_t> toolIDs, bool value);

    // All but the captured tool.
    void Draw(QPainter &canvas, const TMeasuringScale &scale, const TImageViewArea &area) const;
    void Print(QPainter &canvas, const TMeasuringScale &scale, const TImageViewArea &area,
               const TMeasuringPrint &print) const;

    // For a button that goes down while no tool is captured: the tool that the view sends
    // the mouse to from now on, or null. The left button begins a new tool of that ID, the
    // right one takes hold of the tool under the mouse.
    ThxCustomMeasuringTool *MouseCaptured(IhxMeasuringOwner &sender, const TMeasuringMouse &mouse,
                                          std::uint16_t newToolID, const TImageViewArea &area);
    void MouseMoveUnCaptured(IhxMeasuringOwner &sender, const TMeasuringMouse &mouse,
                             const TImageViewArea &area) const;
    bool DblClick(IhxMeasuringOwner &sender, TPoint mousePos, const TImageViewArea &area) const;

    // After the pixels were turned, mirrored or cropped: the image has its new size.
    void Convert(const TPixelMapping &mapping) const;
    void Rotate90(TImageRotateMode mode) const;
    void MirrorConvert(TImageMirrorMode mode) const;
    void MoveBy(TPointF delta) const;

    // Adds the tools of the record: all, or none of a damaged one. Records do not say how long
    // a tool is; one that is not known here raises, because nothing behind it can be read.
    void LoadFromStream(TByteStream &stream);
    void SaveToStream(TByteStream &stream) const; // but those that are still being drawn

    bool Calculated = false; // the program's own marks on this image are up to date

private:
    const TMeasuringToolClass *FindClass(std::uint16_t toolID) const;

    TIsobr &FImage;
    std::span<const TMeasuringToolClass> FClasses;
    std::vector<std::unique_ptr<ThxCustomMeasuringTool>> FTools;
};
