/*
 * The tests check a string-keyed hash list whose buckets are binary trees. They pin the hash
 * values and the shape a tree takes after deletions, compare long random use with std::map, and
 * check the errors for bad keys.
 */
#include "dicom/dictionary/hash_list.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

namespace {

// Joins the keys in the order Iterate visits them; returning true keeps the iteration going.
std::string KeysInOrder(THashList &list)
{
    std::string keys;
    list.Iterate([&](const std::string &key, const void *&) {
        keys += key;
        return true;
    });
    return keys;
}

} // namespace

TEST(HashList, HashesAsStored)
{
    EXPECT_EQ(THashList::DefaultHash(""), 0);
    EXPECT_EQ(THashList::DefaultHash("A"), 65);
    EXPECT_EQ(THashList::DefaultHash("AB"), 0x04000004);
}

TEST(HashList, TakesTheDeletedNodesPlaceFromBothSidesInTurn)
{
    // A single bucket puts the keys into one tree. Iterate visits a node before its children, so
    // the key string shows the tree's shape, root first.
    THashList list(1);
    for (const char *key : {"d", "b", "f", "a", "c", "e", "g"})
        list.Add(key, key);
    EXPECT_EQ(KeysInOrder(list), "dbacfeg");
    list.Remove("d");
    EXPECT_EQ(KeysInOrder(list), "ebacfg"); // the next key
    list.Remove("e");
    // The root e is replaced by c, the largest key on its left. The removal before took e, the
    // smallest on the right of d.
    EXPECT_EQ(KeysInOrder(list), "cbafg"); // the previous key
}

TEST(HashList, AgreesWithAMapThroughRandomChanges)
{
    std::mt19937 random(1);
    int data[3];
    // One bucket gives a deep tree, seven spread the 200 possible keys over several.
    for (const int buckets : {1, 7}) {
        THashList list(buckets);
        std::map<std::string, const void *> expected;
        for (int i = 0; i < 5000; ++i) {
            const std::string key = std::to_string(random() % 200);
            const void *value = &data[random() % 3];
            if (random() % 2) {
                list.SetData(key, value);
                expected[key] = value;
            } else if (list.Has(key)) {
                EXPECT_EQ(list.Remove(key), expected[key]);
                expected.erase(key);
            }
        }
        // Removes whatever entries hold this pointer, not just the first, as erase_if does for the
        // map.
        list.RemoveData(&data[0]);
        std::erase_if(expected, [&](const auto &item) { return item.second == &data[0]; });
        std::string key;
        EXPECT_FALSE(list.FindData(&data[0], key));

        std::map<std::string, const void *> actual;
        list.Iterate(
            [&](const std::string &k, const void *&value) { return actual.emplace(k, value).second; });
        EXPECT_EQ(actual, expected);
        EXPECT_EQ(list.Count(), static_cast<int>(expected.size()));
    }
}

TEST(HashList, RaisesForDuplicateAndAbsentKeys)
{
    THashList list(3);
    list.Add("1.2", &list);
    EXPECT_THROW(list.Add("1.2", nullptr), EHashList);
    EXPECT_THROW(list.Remove("1.3"), EHashList);
    EXPECT_EQ(list.Count(), 1);
    EXPECT_EQ(list.GetData("1.2"), &list);
}
