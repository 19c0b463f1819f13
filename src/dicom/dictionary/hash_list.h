#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

class EHashList : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

// A map from texts to pointers that it does not own: a fixed number of buckets,
// each a binary search tree. Size it for the number of keys to come.
class THashList {
public:
    using THashFunc = std::function<std::int32_t(std::string_view)>;
    using TCompareFunc = std::function<int(std::string_view, std::string_view)>;
    // May change the data; false ends the iteration.
    using TIterateFunc = std::function<bool(const std::string &key, const void *&data)>;

    // Without functions: the hash below, and ordinal comparison.
    explicit THashList(int hashSize, TCompareFunc compare = {}, THashFunc hash = {});
    ~THashList();

    void Add(std::string_view key, const void *data); // raises for a key that is present
    const void *Remove(std::string_view key);         // raises for one that is absent
    void RemoveData(const void *data);
    bool Has(std::string_view key) const { return FindNode(key) != nullptr; }
    bool Find(std::string_view key, const void *&data) const;
    bool FindData(const void *data, std::string &key) const;
    const void *GetData(std::string_view key) const; // null when absent
    void SetData(std::string_view key, const void *data);
    void Iterate(const TIterateFunc &visit);
    void Clear();
    int Count() const { return FCount; }

    static std::int32_t DefaultHash(std::string_view key);

private:
    struct THashNode;
    using TSlot = std::unique_ptr<THashNode>; // a root, or the link in a parent

    const TSlot &FindSlot(std::string_view key) const;
    TSlot &FindSlot(std::string_view key);
    const THashNode *FindNode(std::string_view key) const;
    void Insert(TSlot &slot, std::string_view key, const void *data);
    void Delete(TSlot &slot);

    TCompareFunc FCompareFunc;
    THashFunc FHashFunc;
    std::vector<TSlot> FList;
    int FCount = 0;
    bool FLeftDelete = false;
};
