/*
 * Pins down which traffic groups a mask lets through and how positions and objects become ids.
 * Hashes are compared with literal numbers, so that any change in how they are computed shows up
 * here.
 */
#include "city/road/TrafficGroupMask.h"

#include "city/road/PathNode.h"
#include "city/road/UniqueIdUtils.h"
#include "city/road/lanes/TrafficGroupMaskSettings.h"
#include "engine/scene/Stage.h"

#include <gtest/gtest.h>

namespace city {
namespace {

TEST(TrafficGroupMask, AsTheSettingsOfTheProjectSay) {
    using enum TrafficGroupType;
    using Type = TrafficGroupMask::MaskType;
    ASSERT_TRUE(TrafficGroupMaskSettings::Get());
    // A mask with nothing set and a custom group of index 5 both give everything but Tram; what
    // index 1 holds comes from the settings.
    struct {
        TrafficGroupMask Mask;
        TrafficGroupType Expected;
    } const cases[] = {
        {{}, ~Tram},
        {{.TrafficMaskGroup = Type::Allowed, .TrafficGroupAllowed = Taxi | Police}, Taxi | Police},
        {{.TrafficMaskGroup = Type::Forbidden, .TrafficGroupForbidden = Tram | Truck}, ~(Tram | Truck)},
        {{.TrafficMaskGroup = Type::CustomGroup, .GroupIndex = 1}, Default | Taxi | Police},
        {{.TrafficMaskGroup = Type::CustomGroup, .GroupIndex = 5}, ~Tram},
    };
    for (const auto& c : cases) EXPECT_EQ(c.Mask.GetValue(), c.Expected) << static_cast<int>(c.Mask.TrafficMaskGroup);
}

TEST(UniqueIds, CellsAndTheirHashAreForEver) {
    // -0.1 falls into cell -1, so positions are rounded down, not towards zero.
    EXPECT_EQ(UniqueIdUtils::GetHashPosition({0.1f, 0, -0.1f}), (Int3{0, 0, -1}));
    // 0.3 lies between 0.25 and 0.5: x and z become the middle, 0.375, but y the lower bound.
    EXPECT_EQ(UniqueIdUtils::GetCellPosition({0.3f, 0.3f, 0.3f}), (Vec3{0.375f, 0.25f, 0.375f}));
    EXPECT_EQ(UniqueIdUtils::GetHashMapPosition({0.1f, 0.2f, 0.1f}), -769849019);
}

// Or another asset would change the files that the game's commands write.
TEST(UniqueIds, DontDependOnWhatWasLoadedBefore) {
    const auto make = [](int others) {
        // Each call has a stage of its own, and how many objects came before the node must not
        // show in its id.
        Stage stage(StageMode::Editing);
        for (int i = 0; i < others; ++i) stage.Create("Other");
        const PathNode& node = stage.Create("Node").Add<PathNode>();
        return UniqueIdUtils::GetUniqueID(node, Zero);
    };
    EXPECT_EQ(make(0), make(3));
}

}  // namespace
}  // namespace city
