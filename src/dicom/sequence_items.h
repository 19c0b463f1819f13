#pragma once

#include "dicom/element_list.h"

// An item of a sequence; null when there is none.
inline const TDicomAttributes *ItemOf(const TDicomAttributes &attributes, std::uint16_t group,
                                      std::uint16_t element, int index = 0)
{
    const TDicomAttribute *sequence = attributes.GetItem(group, element);
    return sequence ? sequence->GetAttributes(index) : nullptr;
}

// visit(TDicomAttributes &) for each item of a sequence that may be missing.
template <class TVisit>
void ForEachItem(const TDicomAttributes &attributes, std::uint16_t group, std::uint16_t element,
                 const TVisit &visit)
{
    if (const TDicomAttribute *sequence = attributes.GetItem(group, element))
        for (int i = 0; i < sequence->GetCount(); ++i)
            if (TDicomAttributes *item = sequence->GetAttributes(i))
                visit(*item);
}
