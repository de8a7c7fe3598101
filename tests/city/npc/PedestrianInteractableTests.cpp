#include "city/npc/PedestrianInteractable.h"

#include "city/core/HybridEntity.h"
#include "engine/scene/Stage.h"
#include "tests/city/pedestrians/TestStreet.h"

#include <gtest/gtest.h>

namespace city {
namespace {

TEST(PedestrianInteractable, StopsWhoeverIsTalkedTo) {
    TestStreet street;
    const Entity west = street.Node({0, 0, 0}), east = street.Node({40, 0, 0});
    street.Join(west, east);
    const Entity person = street.Person(west, east);
    engine::Stage stage;
    SceneObject& rig = stage.Create("Rig");
    rig.Add<NpcHybridEntityRef>().Initialize(person, street.Entities);
    auto& talk = rig.Add<PedestrianInteractable>();
    EXPECT_FALSE(talk.Deactivate());

    street.Run(2);
    EXPECT_TRUE(talk.Activate());
    EXPECT_FALSE(talk.Activate()) << "once is enough";
    street.Run(0.1f);
    const float place = street.Position(person).x;
    street.Run(2);
    EXPECT_FLOAT_EQ(street.Position(person).x, place);

    EXPECT_TRUE(talk.Deactivate());
    street.Run(2);
    EXPECT_GT(street.Position(person).x, place + 1);
}

}  // namespace
}  // namespace city
