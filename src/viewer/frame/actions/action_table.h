#pragma once

#include "foundation/theme.h"

#include <QActionGroup>

#include <array>
#include <cstdint>

enum TActionKind : std::uint8_t { akCommand, akSwitch, akMouseTool }; // at most one mouse tool is on

template <typename TAction>
struct TActionInfo {
    TAction Action;
    TActionKind Kind;
    const char *Icon, *Hint;
};

// Actions are found by their enumerators, so that each row has to stand at the place of its own.
template <typename TAction, std::size_t Count>
constexpr bool IsInOrder(const std::array<TActionInfo<TAction>, Count> &table)
{
    for (std::size_t i = 0; i < Count; ++i)
        if (table[i].Action != i)
            return false;
    return true;
}

// They belong to the parent of the group, which takes the mouse tools.
template <typename TAction, std::size_t Count>
std::array<QAction *, Count> NewActions(const std::array<TActionInfo<TAction>, Count> &table,
                                        QActionGroup &mouseTools)
{
    mouseTools.setExclusionPolicy(QActionGroup::ExclusionPolicy::ExclusiveOptional);
    std::array<QAction *, Count> actions;
    for (const TActionInfo<TAction> &info : table) {
        auto *const action = actions[info.Action] =
            new QAction(ThemeIcon(info.Icon), info.Hint, mouseTools.parent());
        action->setCheckable(info.Kind != akCommand);
        if (info.Kind == akMouseTool)
            mouseTools.addAction(action);
    }
    return actions;
}
