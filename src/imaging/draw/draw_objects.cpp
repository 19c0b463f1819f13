#include "imaging/draw/draw_objects.h"

TDicomDrawObject &TDicomDrawObjects::Add(TLeaderMouserInspect kind)
{
    Modify = true;
    return *FList.emplace_back(std::make_unique<TDicomDrawObject>(kind));
}

TDicomDrawObject *TDicomDrawObjects::GetDrawObject(int index) const
{
    return index >= 0 && index < GetCount() ? FList[static_cast<std::size_t>(index)].get() : nullptr;
}

void TDicomDrawObjects::RemoveKind(TLeaderMouserInspect kind)
{
    if (std::erase_if(FList, [kind](const auto &object) { return object->Kind() == kind; }) > 0)
        Modify = true;
}
