/*
 * Holds the measuring tools of one image and hands drawing, mouse, geometry and record calls on to
 * them. A table of tool classes ties an ID to a factory; a new tool begun with the mouse and a
 * tool read from a record are both made through it. The vector owns the tools and keeps them in
 * the order they were added. Painting and mouse searches both walk it from the front, so where
 * tools overlap the oldest is asked first though it is painted first. Every way into the list also
 * sets the tool's owner.
 */
#include "measure/measuring_tools/measuring_tool_list.h"

#include "image_model/image/isobr.h"
#include "measure/angles/angles.h"
#include "measure/angles/ferguson_angle.h"
#include "measure/angles/hip_angles.h"
#include "measure/areas/outlined_areas.h"
#include "measure/areas/round_areas.h"
#include "measure/indices/indices.h"
#include "measure/indices/vertebra_offset.h"
#include "measure/measuring_tools/distance_line.h"
#include "measure/measuring_tools/program_marks.h"
#include "measure/measuring_tools/text_label.h"
#include "platform/files/record_fields.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

namespace {

// A plain function per tool type, so that its address fits the Create pointer of the table. The
// type needs a default constructor.
template <class T>
std::unique_ptr<ThxCustomMeasuringTool> CreateTool()
{
    return std::make_unique<T>();
}

template <class T>
constexpr TMeasuringToolClass Tool(bool drawnByUser = true)
{
    return {T::ID, CreateTool<T>, drawnByUser};
}

// FindClass takes the first row with a matching ID, so IDs must be unique here. Rows with false
// cannot be begun with the mouse, but their tools still load from records. TOldFreeForm is written
// out because its row goes by StoredID and not by an ID member.
constexpr TMeasuringToolClass ToolClasses[] = {
    Tool<ThxMeasuringLabel>(),
    Tool<ThxMeasuringLine>(),
    Tool<TDoubleAngle>(),
    Tool<ThxMeasuringArrow>(),
    {TOldFreeForm::StoredID, CreateTool<TOldFreeForm>, false},
    Tool<TAreaEllipse>(),
    Tool<ThxMeasuringFootOLD>(false),
    Tool<TAcetabularAngle>(),
    Tool<TCircle>(false),
    Tool<TProfile>(false),
    Tool<TVertebraOffset>(),
    Tool<TCardioToracIndex>(),
    Tool<TCardioTimicoToracIndex>(),
    Tool<TIndexGishizk>(),
    Tool<TMetaCarpIndex>(),
    Tool<TBarnettNordenIndex>(),
    Tool<TIndexMura>(),
    Tool<TIndexSponiloCervical>(),
    Tool<TSimpleAngle>(),
    Tool<TCobAngle>(),
    Tool<TChaklinAngle>(),
    Tool<TFergussonAngle>(),
    Tool<ThxMeasuringFoot>(),
    Tool<TSharpAngle>(),
    Tool<ThxAreaRectAngle>(),
    Tool<ThxAreaPoligon>(),
    Tool<ThxAreaCircle>(),
    Tool<ThxAreaFreeForm>(),
    Tool<ThxAngle90>(),
};

bool HasID(const ThxCustomMeasuringTool &tool, std::span<const std::uint16_t> toolIDs)
{
    return std::ranges::find(toolIDs, tool.ToolID()) != toolIDs.end();
}

} // namespace

std::span<const TMeasuringToolClass> MeasuringToolClasses()
{
    return ToolClasses;
}

// Keeps only a reference and a span, so the image and the class table must both outlive the list.
ThxMeasuringToolList::ThxMeasuringToolList(TIsobr &image, std::span<const TMeasuringToolClass> classes)
    : FImage(image), FClasses(classes)
{
}

ThxMeasuringToolList::~ThxMeasuringToolList() = default;

const TMeasuringToolClass *ThxMeasuringToolList::FindClass(std::uint16_t toolID) const
{
    const auto found = std::ranges::find(FClasses, toolID, &TMeasuringToolClass::ToolID);
    // Points into the table itself, not at a copy. Null means that no class has this ID, and
    // callers must check for it.
    return found == FClasses.end() ? nullptr : &*found;
}

bool ThxMeasuringToolList::Contains(const ThxCustomMeasuringTool *tool) const
{
    // Only addresses are compared and the pointer is never followed, so null or a tool that is
    // already gone simply gives false.
    return std::ranges::any_of(FTools, [tool](const auto &item) { return item.get() == tool; });
}

ThxCustomMeasuringTool &ThxMeasuringToolList::Add(std::unique_ptr<ThxCustomMeasuringTool> tool)
{
    // The owner is set first because the move below leaves this pointer empty. The returned
    // reference is to the tool on the heap, so it stays valid when the vector grows.
    tool->SetOwner(this);
    return *FTools.emplace_back(std::move(tool));
}

void ThxMeasuringToolList::Remove(const ThxCustomMeasuringTool *tool)
{
    // A pointer that is not in the list removes nothing. After a hit the caller's pointer dangles.
    std::erase_if(FTools, [tool](const auto &item) { return item.get() == tool; });
}

void ThxMeasuringToolList::TakeTools(ThxMeasuringToolList &other)
{
    // The assignment destroys the tools held so far and leaves the other list empty. The tools
    // that came over still name that list as their owner, hence the loop.
    FTools = std::exchange(other.FTools, {});
    for (const auto &tool : FTools)
        tool->SetOwner(this);
}

void ThxMeasuringToolList::DeleteTools(std::span<const std::uint16_t> toolIDs)
{
    std::erase_if(FTools, [&](const auto &tool) { return HasID(*tool, toolIDs); });
}

void ThxMeasuringToolList::SetVisible(std::span<const std::uint16_t> toolIDs, bool value)
{
    for (const auto &tool : FTools)
        if (HasID(*tool, toolIDs))
            tool->Visible = value;
}

void ThxMeasuringToolList::Draw(QPainter &canvas, const TMeasuringScale &scale,
                                const TImageViewArea &area) const
{
    for (const auto &tool : FTools)
        if (!tool->MouseCaptured)
            tool->Draw(canvas, scale, area);
}

void ThxMeasuringToolList::Print(QPainter &canvas, const TMeasuringScale &scale, const TImageViewArea &area,
                                 const TMeasuringPrint &print) const
{
    for (const auto &tool : FTools)
        if (!tool->MouseCaptured)
            tool->Print(canvas, scale, area, print);
}

ThxCustomMeasuringTool *ThxMeasuringToolList::MouseCaptured(IhxMeasuringOwner &sender,
                                                            const TMeasuringMouse &mouse,
                                                            std::uint16_t newToolID,
                                                            const TImageViewArea &area)
{
    // An ID outside the table gives null, and then a left press captures nothing.
    const auto *toolClass = FindClass(newToolID);
    if (toolClass && toolClass->DrawnByUser && mouse.OnlyPressed(Qt::LeftButton)) {
        ThxCustomMeasuringTool &tool = Add(toolClass->Create());
        // Tools keep their points in image pixels, so the press is converted from the canvas
        // first; the raw mouse position goes along as well.
        tool.StartDrawing(CanvasToImagePoint(PointToPointF(mouse.Pos), area, static_cast<float>(area.Zoom)),
                          mouse.Pos);
        // From now on Draw and Print pass over this tool, until the flag is cleared when the
        // drawing or dragging ends.
        tool.MouseCaptured = true;
        return &tool;
    }
    if (!mouse.OnlyPressed(Qt::RightButton))
        return nullptr;
    for (const auto &tool : FTools) {
        // Unfinished tools cannot be grabbed. Of several finished ones under the mouse, the first
        // in the list gets the press.
        if (tool->Drawing() || !tool->PointInTool(mouse.Pos, area))
            continue;
        tool->MouseDown(sender, mouse, area);
        tool->MouseCaptured = true;
        return tool.get();
    }
    return nullptr;
}

void ThxMeasuringToolList::MouseMoveUnCaptured(IhxMeasuringOwner &sender, const TMeasuringMouse &mouse,
                                               const TImageViewArea &area) const
{
    // The search stops at the first tool that takes the move, so the tools behind it are not
    // asked. The plain cursor returns only when none did.
    const auto takes = [&](const auto &tool) { return tool->MouseMoveUnCaptured(sender, mouse, area); };
    if (std::ranges::none_of(FTools, takes))
        sender.SetMeasuringCursor(QCursor());
}

bool ThxMeasuringToolList::DblClick(IhxMeasuringOwner &sender, TPoint mousePos,
                                    const TImageViewArea &area) const
{
    // A tool that is hit but returns false from its own DblClick does not end the search; the next
    // tool under the mouse gets its chance.
    return std::ranges::any_of(FTools, [&](const auto &tool) {
        return !tool->Drawing() && tool->PointInTool(mousePos, area) && tool->DblClick(sender, area);
    });
}

void ThxMeasuringToolList::Convert(const TPixelMapping &mapping) const
{
    for (const auto &tool : FTools)
        tool->Convert(mapping);
}

void ThxMeasuringToolList::Rotate90(TImageRotateMode mode) const
{
    // The size is read at this moment, so the image must already be turned. Before the turn, width
    // and height would still be swapped and the tools would land off their places.
    Convert(RotationMapping(mode, FImage.Width(), FImage.Height()));
}

void ThxMeasuringToolList::MirrorConvert(TImageMirrorMode mode) const
{
    Convert(MirrorMapping(mode, FImage.Width(), FImage.Height()));
}

void ThxMeasuringToolList::MoveBy(TPointF delta) const
{
    Convert(ShiftMapping(delta));
}

void ThxMeasuringToolList::LoadFromStream(TByteStream &stream)
{
    // Tools gather here first, so an exception halfway through leaves the list as it was.
    std::vector<std::unique_ptr<ThxCustomMeasuringTool>> tools;
    // A count of zero or less adds nothing.
    for (auto count = ReadValue<std::int32_t>(stream); count > 0; --count) {
        const auto toolID = ReadValue<std::uint16_t>(stream);
        const auto *toolClass = FindClass(toolID);
        if (!toolClass)
            throw std::runtime_error("Неизвестный измерительный инструмент: " + std::to_string(toolID));
        tools.push_back(toolClass->Create());
        // The tool reads its own part, and must consume exactly what its SaveToStream wrote, or
        // the next ID is read from the wrong place.
        tools.back()->LoadFromStream(stream);
    }
    for (auto &tool : tools)
        Add(std::move(tool));
}

void ThxMeasuringToolList::SaveToStream(TByteStream &stream) const
{
    // The count and the loop below share this test, since the loader reads exactly as many tools
    // as the count says. With three tools, one of them still being drawn, the count is 2 and two
    // tools follow.
    const auto finished = [](const auto &tool) { return !tool->Drawing(); };
    WriteValue<std::int32_t>(stream, static_cast<std::int32_t>(std::ranges::count_if(FTools, finished)));
    for (const auto &tool : FTools) {
        if (!finished(tool))
            continue;
        // The ID goes first because the loader needs it to choose the class that reads the rest.
        WriteValue<std::uint16_t>(stream, tool->ToolID());
        tool->SaveToStream(stream);
    }
}
