/*
 * Keeps text keys with a pointer each in a fixed array of buckets, every bucket being an
 * unbalanced binary search tree. The hash picks the bucket and the comparison steers left or right
 * within it. Lookups, insertions and removals by key rest on FindSlot, which returns the link
 * itself rather than the node, so the caller can fill or empty it without a second search.
 * Searches by pointer have no such path and walk the trees.
 */
#include "dicom/dictionary/hash_list.h"

#include <bit>
#include <utility>

// Owns its copy of the key and both subtrees, but not what Ptr points to. Lower keys are on the
// left, higher ones on the right.
struct THashList::THashNode {
    std::string Str;
    const void *Ptr;
    TSlot Left, Right;
};

namespace {

// Slots in pre-order, until the visitor returns false.
template <typename TSlot, typename TVisit>
bool VisitTree(TSlot &slot, const TVisit &visit)
{
    // An empty slot counts as success, so only the visitor ends the walk. The children are read
    // after the visit, so a visitor must not remove the node.
    return !slot || (visit(slot) && VisitTree(slot->Left, visit) && VisitTree(slot->Right, visit));
}

template <typename TSlots, typename TVisit>
void VisitAll(TSlots &slots, const TVisit &visit)
{
    for (auto &slot : slots)
        if (!VisitTree(slot, visit))
            return;
}

} // namespace

// The size must be at least 1. Keys that compare as equal must also hash alike, or they end up in
// different buckets and are not recognised as duplicates.
THashList::THashList(int hashSize, TCompareFunc compare, THashFunc hash)
    : FCompareFunc(std::move(compare)), FHashFunc(std::move(hash)), FList(hashSize)
{
    if (!FCompareFunc)
        FCompareFunc = [](std::string_view a, std::string_view b) { return a.compare(b); };
    if (!FHashFunc)
        FHashFunc = DefaultHash;
}

THashList::~THashList() = default;

std::int32_t THashList::DefaultHash(std::string_view key)
{
    std::uint32_t hash = 0;
    // Unsigned, so that bytes above 127 aren't sign-extended. "a" hashes to 97; "ab" to 67108868
    // once the top bit is cleared.
    for (const unsigned char c : key)
        hash = std::rotr(hash, 6) + (hash ^ c);
    return static_cast<std::int32_t>(hash & 0x7FFFFFFF);
}

// For an absent key this is the empty link where its node belongs. The reference is good until the
// tree changes.
const THashList::TSlot &THashList::FindSlot(std::string_view key) const
{
    const TSlot *slot = &FList[FHashFunc(key) % FList.size()];
    while (*slot) {
        const int order = FCompareFunc(key, (*slot)->Str);
        if (order == 0)
            break;
        slot = order < 0 ? &(*slot)->Left : &(*slot)->Right;
    }
    return *slot;
}

THashList::TSlot &THashList::FindSlot(std::string_view key)
{
    return const_cast<TSlot &>(std::as_const(*this).FindSlot(key));
}

const THashList::THashNode *THashList::FindNode(std::string_view key) const
{
    return FindSlot(key).get();
}

void THashList::Insert(TSlot &slot, std::string_view key, const void *data)
{
    slot.reset(new THashNode{std::string(key), data, {}, {}});
    ++FCount;
}

void THashList::Add(std::string_view key, const void *data)
{
    TSlot &slot = FindSlot(key);
    if (slot)
        throw EHashList("Duplicate hash list entry: " + std::string(key));
    Insert(slot, key, data);
}

void THashList::SetData(std::string_view key, const void *data)
{
    // The stored key keeps its first spelling, which matters if the comparison treats different
    // texts as equal.
    if (TSlot &slot = FindSlot(key))
        slot->Ptr = data;
    else
        Insert(slot, key, data);
}

const void *THashList::Remove(std::string_view key)
{
    TSlot &slot = FindSlot(key);
    if (!slot)
        throw EHashList("Tried to remove invalid node: " + std::string(key));
    const void *data = slot->Ptr;
    Delete(slot);
    return data;
}

// The nearest key of one side takes the node's place; the sides take turns, so
// that many deletions don't lean the tree.
void THashList::Delete(TSlot &slot)
{
    FLeftDelete = !FLeftDelete;
    // When FLeftDelete is set, the successor, the lowest key on the right, moves up; otherwise the
    // predecessor does.
    const auto side = FLeftDelete ? &THashNode::Right : &THashNode::Left;
    const auto other = FLeftDelete ? &THashNode::Left : &THashNode::Right;

    // Holds the node until the end of the function, as its subtrees are still needed.
    const TSlot node = std::move(slot);
    if (!((*node).*side)) {
        slot = std::move((*node).*other);
    } else {
        // With 5 to go, 8 on its right, 6 left of 8 and 7 right of 6, the walk stops at 6. Then 6
        // replaces 5, 7 takes the place of 6 and 8 hangs to the right of 6.
        TSlot *nearest = &((*node).*side);
        while ((**nearest).*other)
            nearest = &((**nearest).*other);
        // The order matters: nearest may be the node's own link, so it must receive the child left
        // behind before that side is hung on the moved node.
        slot = std::move(*nearest);
        *nearest = std::move((*slot).*side);
        (*slot).*side = std::move((*node).*side);
        (*slot).*other = std::move((*node).*other);
    }
    --FCount;
}

void THashList::RemoveData(const void *data)
{
    // Collected first, because deleting during the walk would move nodes under the visitor.
    std::vector<TSlot *> found;
    VisitAll(FList, [&](TSlot &slot) {
        if (slot->Ptr == data)
            found.push_back(&slot);
        return true;
    });
    // Deepest first: a deletion moves only what lies below its slot.
    for (auto slot = found.rbegin(); slot != found.rend(); ++slot)
        Delete(**slot);
}

bool THashList::Find(std::string_view key, const void *&data) const
{
    const THashNode *node = FindNode(key);
    // For an absent key data keeps the value the caller gave it.
    if (node)
        data = node->Ptr;
    return node != nullptr;
}

const void *THashList::GetData(std::string_view key) const
{
    const void *data = nullptr;
    Find(key, data);
    // A stored null looks like an absent key; Has and Find tell them apart.
    return data;
}

bool THashList::FindData(const void *data, std::string &key) const
{
    bool found = false;
    VisitAll(FList, [&](const TSlot &slot) {
        // Stops at the first match in bucket order, which is not the order of insertion. Without a
        // match key is left unchanged.
        found = slot->Ptr == data;
        if (found)
            key = slot->Str;
        return !found;
    });
    return found;
}

void THashList::Iterate(const TIterateFunc &visit)
{
    VisitAll(FList, [&](TSlot &slot) { return visit(slot->Str, slot->Ptr); });
}

void THashList::Clear()
{
    // Each root takes its whole tree with it. The number of buckets stays.
    for (TSlot &root : FList)
        root.reset();
    FCount = 0;
}
