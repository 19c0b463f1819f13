#pragma once

// Finds the sought key in a sorted list of "size()" and "[]". compare(item) is
// negative when the item sorts before the key and 0 on a match. index becomes
// the match that the halving meets first, which among equals need not be the
// first of them, or the place where the key belongs. Stored orders among equal
// images rest on that choice, so std::lower_bound is no replacement.
template <class TList, class TCompare>
bool BinarySearchList(const TList &list, TCompare &&compare, int &index)
{
    int low = 0;
    int high = static_cast<int>(list.size()) - 1;
    bool found = false;
    while (low <= high) {
        const int middle = low + (high - low) / 2;
        const auto order = compare(list[middle]);
        if (order < 0) {
            low = middle + 1;
        } else {
            high = middle - 1;
            if (order == 0) {
                found = true;
                low = middle;
            }
        }
    }
    index = low;
    return found;
}
