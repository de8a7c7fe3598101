/*
 * Checks a dictionary that keeps its pairs in the order of insertion: lookups, changes, copying,
 * filling from two lists, and the refusal of null keys. The large table repeats removals and
 * additions at a size where lookups go by hash, so that an outdated index would show. The last
 * test covers the lookup of hotkeys with a fallback.
 */
#include "engine/base/Log.h"
#include "engine/scene/SerializableDictionary.h"
#include "engine/scene/Stage.h"

#include <gmock/gmock.h>

namespace engine {

enum class KeyCode : int { R = 114, CapsLock = 301 };

namespace {

using Prices = SerializableDictionary<std::string, int>;
using testing::ElementsAre;

TEST(SerializableDictionary, AnswersLikeATableThatKeepsItsOrder) {
    Prices prices;
    int value = 7;
    EXPECT_EQ(prices.Count(), 0);
    EXPECT_FALSE(prices.TryGetValue("Bread", value));
    // A failed lookup does not leave the variable alone: the 7 becomes 0.
    EXPECT_EQ(value, 0);
    EXPECT_THROW(prices["Bread"], std::out_of_range);

    prices.Add("Bread", 3);
    prices.Add("Apple", 1);
    prices.Add("Milk", 2);
    EXPECT_THROW(prices.Add("Apple", 9), std::invalid_argument);
    prices.Set("Bread", 4);
    EXPECT_TRUE(prices.Contains({"Bread", 4}));
    // Removing a pair needs the value to match too. Apple costs 1, so nothing happens.
    EXPECT_FALSE(prices.Remove(Prices::Pair{"Apple", 9}));
    EXPECT_TRUE(prices.Remove("Apple"));
    EXPECT_FALSE(prices.Remove("Apple"));
    // A key that was removed and added again goes to the end, while Set() above kept the place of
    // Bread.
    prices.Add("Apple", 5);
    EXPECT_THAT(prices.Keys(), ElementsAre("Bread", "Milk", "Apple"));
    EXPECT_THAT(prices.Values(), ElementsAre(4, 2, 5));

    std::vector<Prices::Pair> pairs(4);
    // Three pairs from index 2 on would need five slots, and there are four. From index 1 they
    // just fit.
    EXPECT_THROW(prices.CopyTo(pairs, 2), std::invalid_argument);
    prices.CopyTo(pairs, 1);
    EXPECT_EQ(pairs[3], (Prices::Pair{"Apple", 5}));
    // A change during the walk is refused, even one that only sets the value of a present key.
    EXPECT_THROW(prices.ForEach([&](const auto&) { prices.Set("Milk", 1); }), std::logic_error);
}

// Large ones are searched by hash. One removed and one added leaves the count as it was, and nothing old stays.
TEST(SerializableDictionary, LargeTablesFollowEveryChange) {
    SerializableDictionary<int, int> table;
    for (int i = 0; i < 1000; ++i) table.Add(i * 64, i);
    // Takes out 100 of the 1000 pairs, among them value 10 with key 640.
    table.RemoveAll([](const auto& pair) { return pair.second % 10 == 0; });
    EXPECT_EQ(table.Count(), 900);
    EXPECT_FALSE(table.ContainsKey(640));
    EXPECT_EQ(table[641 * 64], 641);
    table.Remove(64);
    table.Add(-1, -1);
    EXPECT_EQ(table[999 * 64], 999);
    EXPECT_EQ(table[-1], -1);

    // Key 1 comes twice: it keeps its first place and takes the later value, 30. Key 3 has no
    // value of its own and gets 0.
    const std::vector<int> keys{1, 2, 1, 3}, values{10, 20, 30};
    table.SetDictionary(keys, values);
    EXPECT_THAT(table.Keys(), ElementsAre(1, 2, 3));
    EXPECT_THAT(table.Values(), ElementsAre(30, 20, 0));
}

TEST(SerializableDictionary, NullKeysAreRefused) {
    Stage stage;
    SceneObject& road = stage.Create("Road");
    SerializableDictionary<Ref<SceneObject>, int> lengths;
    EXPECT_FALSE(lengths.ContainsKey(nullptr));
    EXPECT_THROW(lengths.Add(nullptr, 1), std::invalid_argument);
    LogCapture log;
    const std::vector<Ref<SceneObject>> keys{nullptr, road};
    lengths.SetDictionary(keys, std::vector{1, 2});
    // Add() throws on a null key, but filling from lists skips it with one line in the log and
    // keeps the rest.
    EXPECT_EQ(log.Lines().size(), 1u);
    EXPECT_EQ(lengths[road], 2);
    EXPECT_EQ(lengths.Count(), 1);
}

TEST(SerializableDictionary, HotkeysHaveADefault) {
    HotkeyDictionary keys;
    keys.Add("RotateRoad", KeyCode::CapsLock);
    EXPECT_EQ(HotkeyDictionaryExtension::GetKey(&keys, "RotateRoad", KeyCode::R), KeyCode::CapsLock);
    EXPECT_EQ(HotkeyDictionaryExtension::GetKey(&keys, "SelectNode", KeyCode::R), KeyCode::R);
    // Even without a dictionary the caller gets the default.
    EXPECT_EQ(HotkeyDictionaryExtension::GetKey(nullptr, "RotateRoad", KeyCode::R), KeyCode::R);
}

}  // namespace

}  // namespace engine
