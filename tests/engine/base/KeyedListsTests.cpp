#include "engine/base/KeyedLists.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

namespace engine {
namespace {

TEST(KeyedLists, HoldWhatWasFiledInOrder) {
    KeyedLists<std::pair<int, int>> lists;
    EXPECT_TRUE(lists[0].empty());
    std::mt19937 random(3);
    for (const int count : {20'000, 50, 1, 0, 5'000}) {
        std::vector<int> keys(count);
        for (int& key : keys) key = static_cast<int>(random()) >> (random() % 2 ? 20 : 0);
        lists.File(keys, [&](int i) { return std::pair(keys[i], i); });

        std::map<int, std::vector<std::pair<int, int>>> expected;
        for (int i = 0; i < count; ++i) expected[keys[i]].emplace_back(keys[i], i);
        for (const auto& [key, values] : expected) ASSERT_TRUE(std::ranges::equal(lists[key], values)) << key;
        EXPECT_EQ(lists.All().size(), keys.size());
        EXPECT_TRUE(lists[12345].empty() || expected.contains(12345));
    }
}

}  // namespace
}  // namespace engine
