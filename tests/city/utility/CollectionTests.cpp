/*
 * Checks helpers for lists, bit flag enums and labels made from identifiers. The tests share no
 * state; the one about destroyed objects needs a stage, because its list holds references to scene
 * objects that can die under it.
 */
#include "city/utility/CollectionExtension.h"
#include "city/utility/EnumMembers.h"
#include "city/utility/StringExtension.h"
#include "engine/scene/Stage.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace city {
namespace {

using testing::ElementsAre;

TEST(CollectionExtension, AddsOnceAndRemovesTheFirst) {
    using namespace CollectionExtension;
    std::vector<int> list{1, 2, 1};
    EXPECT_FALSE(TryToAdd(list, 2));
    EXPECT_TRUE(TryToAdd(list, 3));
    EXPECT_TRUE(TryToRemove(list, 1));
    EXPECT_FALSE(TryToRemove(list, 7));
    EXPECT_THAT(list, ElementsAre(2, 1, 3));
    // An empty list gives the index -1 and a value-initialised element, which a caller cannot tell
    // from a real 0.
    EXPECT_EQ(GetRandomIndex(std::vector<int>()), -1);
    EXPECT_EQ(GetRandomElement(std::vector<int>()), 0);
    EXPECT_THAT(list, testing::Contains(GetRandomElement(list)));
}

TEST(CollectionExtension, NoticesWhatWasDestroyed) {
    using namespace CollectionExtension;
    Stage stage(StageMode::Editing);
    std::vector<Ref<SceneObject>> list;
    for (const char* name : {"a", "b", "c", "d"}) EXPECT_TRUE(TryToAdd(list, stage.Create(name)));
    EXPECT_FALSE(TryToAdd(list, nullptr));
    DestroyNow(list[1].Get());
    DestroyNow(list[3].Get());
    ClearNullObjects(list);
    ASSERT_EQ(list.size(), 2u);
    // The copy keeps both references after the list is emptied, so it shows that the objects
    // themselves are gone.
    const auto kept = list;
    DestroySceneObjects(list);
    EXPECT_TRUE(list.empty());
    EXPECT_FALSE(kept[0] || kept[1]);
}

enum class Faction : int { None = 0, Player = 1, City = 2, Mafia = 4, All = 7, Police = 1 << 20 };
enum class Side : int8_t { Left = -1, Right = 1, Both = 3 };

TEST(EnumExtension, KnowsItsMembers) {
    using namespace EnumExtension;
    const Faction both = SetFlags(Faction::Player, Faction::City);
    // The value is 1 | 2 = 3. GetFlags lists members that share a bit with it, so All (7) counts
    // and None does not; GetUniqueFlags wants all of a member's bits inside it, so the reverse
    // holds.
    EXPECT_THAT(GetFlags(both), ElementsAre(Faction::Player, Faction::City, Faction::All));
    EXPECT_THAT(GetUniqueFlags(both), ElementsAre(Faction::None, Faction::Player, Faction::City));
    EXPECT_EQ(GetAllFlags<Faction>().back(), Faction::Police);
    // The order is that of the unsigned bits: -1 is 0xFF in an int8_t and so comes after 3.
    EXPECT_THAT(GetAllFlags<Side>(), ElementsAre(Side::Right, Side::Both, Side::Left));
    EXPECT_EQ(ClearFlags(Faction::All, both), Faction::Mafia);
    EXPECT_THAT(GetIndexLayers(0x80000001u), ElementsAre(0, 31));
    EXPECT_EQ(LayerToIndex(8), 3);
}

TEST(StringExtension, MakesLabels) {
    const std::pair<const char*, const char*> cases[] = {
        {"maxSpeed", "Max Speed"}, {"_carModel", "Car Model"}, {"NPCCount", "N P C Count"}, {"", ""}};
    for (const auto& [name, label] : cases) EXPECT_EQ(StringExtension::CamelToLabel(name), label);
}

}  // namespace
}  // namespace city
