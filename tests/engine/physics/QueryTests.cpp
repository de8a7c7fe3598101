/*
 * Puts colliders on a stage and asks what rays, swept shapes and overlaps find, without any
 * physics step in between. Most tests line things up along z and cast from the origin, so a
 * distance is the z of a front face. They cover order, filters, buffers that are too small, and
 * changes made just before a query. The last test compares the answers with a plain loop over a
 * large moving crowd.
 */
#include "engine/base/Random.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"
#include "engine/scene/Stage.h"
#include "tests/engine/scene/TestContent.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace engine {
namespace {

using testing::ElementsAre;

// A row of things along z that a ray from the origin meets one after the other.
class Queries : public testing::Test {
protected:
    Stage stage{StageMode::Editing};

    template <typename T>
    T& Add(std::string name, const Vec3& position) {
        SceneObject& object = stage.Create(std::move(name));
        object.SetPosition(position);
        return object.Add<T>();
    }
    static std::vector<std::string> Names(const std::vector<Hit>& hits) {
        std::vector<std::string> names;
        for (const Hit& hit : hits) names.push_back(hit.Object->Name());
        return names;
    }
    static std::vector<std::string> Names(const std::vector<Collider*>& colliders) {
        std::vector<std::string> names;
        for (const Collider* collider : colliders) names.push_back(collider->Name());
        return names;
    }
    // An empty string stands for no hit, so a test can compare names without checking first.
    static std::string First(const QueryFilter& filter = {}) {
        const auto hit = CastRay(Zero, Forward, Endless, filter);
        return hit ? hit->Object->Name() : "";
    }
};

TEST_F(Queries, RaysLeaveOutWhatContainsTheirOrigin) {
    Add<SphereCollider>("around", Zero).SetRadius(2);
    Add<BoxCollider>("near", {0, 0, 5});
    Add<CapsuleCollider>("far", {0, 0, 9});
    // The direction is three long, yet the distance below is in metres: the near box begins at 5 -
    // 0.5 = 4.5.
    const auto hit = CastRay(Zero, Forward * 3.0f);
    ASSERT_TRUE(hit);
    EXPECT_EQ(hit->Object->Name(), "near");
    EXPECT_EQ(hit->Collider, hit->Object->Get<BoxCollider>());
    EXPECT_EQ(hit->Point, Vec3(0, 0, 4.5f));
    EXPECT_EQ(hit->Normal, -Forward);
    EXPECT_EQ(hit->Distance, 4.5f);
    EXPECT_FALSE(CastRay(Zero, Forward, 4.4f));
    EXPECT_THAT(Names(CastRayAll(Zero, Forward)), ElementsAre("near", "far"));
    // Swept shapes also tell what they touch already.
    EXPECT_THAT(Names(CastSphereAll(Zero, 0.1f, Forward, 6)), ElementsAre("around", "near"));
    // The capsule's lower end starts at y = 2.5 and sweeps down to 1.5, past the top of the sphere
    // at 2.
    EXPECT_THAT(Names(CastCapsuleAll({0, 3, 0}, {0, 5, 0}, 0.5f, -Up, 1)), ElementsAre("around"));
    EXPECT_THAT(Names(OverlapSphere({0, 0, 7}, 2)), ElementsAre("near", "far"));
}

TEST_F(Queries, EquallyFarOnesComeInOrderOfCreation) {
    for (const char* name : {"a", "b", "c", "d", "e"}) Add<BoxCollider>(name, {0, 0, 1000.1f});
    EXPECT_EQ(First(), "a");
    EXPECT_THAT(Names(CastRayAll(Zero, Forward)), ElementsAre("a", "b", "c", "d", "e"));
    stage.Find("a")->SetPosition({0, 0, 1000.1f});  // placed anew, but not younger
    stage.Find("a")->SetPosition({5, 0, 0});
    // The result does not matter. A query between the two moves makes sure that the box has been
    // seen elsewhere before it returns to its old rank.
    CastRay(Zero, Forward);
    stage.Find("a")->SetPosition({0, 0, 1000.1f});
    EXPECT_EQ(First(), "a");
}

// Each change is followed at once by a query, so nothing remembered from the last one may be used.
// With the parent at 10 and scaled by 2, the box is centred at 10 + 2 * 5 = 20 and begins at 19; a
// size of 4 along z, doubled to 8, brings that to 16.
TEST_F(Queries, SeeThingsAsTheyAreNow) {
    SceneObject& parent = stage.Create("parent");
    auto& box = Add<BoxCollider>("box", {0, 0, 5});
    box.Owner().SetParent(&parent);
    const auto distance = [] {
        const auto hit = CastRay(Zero, Forward);
        return hit ? hit->Distance : -1;
    };
    EXPECT_EQ(distance(), 4.5f);
    parent.SetPosition({0, 0, 10});
    EXPECT_EQ(distance(), 14.5f);
    parent.SetLocalScale({2, 2, 2});
    EXPECT_EQ(distance(), 19);
    box.SetSize({1, 1, 4});
    EXPECT_EQ(distance(), 16);
    // Turned about the parent, the box is centred on the origin, and a ray leaves out what
    // contains its start.
    parent.SetRotation(AngleAxis(180, Up));
    EXPECT_EQ(distance(), -1);
    parent.SetRotation(Identity);
    box.SetEnabled(false);
    EXPECT_EQ(distance(), -1);
    box.SetEnabled(true);
    parent.SetActive(false);
    EXPECT_EQ(distance(), -1);
    parent.SetActive(true);
    EXPECT_EQ(distance(), 16);

    stage.Copy(parent).SetPosition({0, 0, 2});  // a copy of the whole tree, 8 m nearer
    EXPECT_EQ(distance(), 8);
    // As a template it is out of the scene: at z = -2 its box would begin at 4, but the answer
    // stays 8.
    SceneObject& prefab = stage.MakeTemplate(stage.Copy(parent));
    prefab.SetPosition({0, 0, -2});
    EXPECT_EQ(distance(), 8);
    // The copy has the same name. The original is found and destroyed first, which leaves the
    // nearer copy in place, and the second call removes that one.
    DestroyNow(stage.Find("parent"));
    EXPECT_EQ(distance(), 8);
    DestroyNow(stage.Find("parent"));
    EXPECT_EQ(distance(), -1);
}

TEST_F(Queries, ChooseByLayerAndTrigger) {
    Add<BoxCollider>("trigger", {0, 0, 2}).SetTrigger(true);
    auto& box = Add<BoxCollider>("node", {0, 0, 4});
    Add<BoxCollider>("ground", {0, 0, 6});
    box.Owner().SetLayer(8);
    EXPECT_EQ(First(), "trigger");
    EXPECT_EQ(First({.Triggers = false}), "node");
    EXPECT_EQ(First({.Layers = 1 << 8}), "node");
    // Bit 0 is the default layer. The node is on layer 8 and the trigger is filtered out, which
    // leaves the ground.
    EXPECT_EQ(First({.Layers = 1, .Triggers = false}), "ground");
    EXPECT_EQ(First({.Layers = 0}), "");
    box.Owner().SetLayer(9);
    EXPECT_EQ(First({.Layers = 1 << 8}), "");
    // The sphere reaches from 2.4 to 5.6 and touches all three, so only the filter keeps the
    // trigger out.
    EXPECT_THAT(Names(OverlapSphere({0, 0, 4}, 1.6f, {.Triggers = false})), ElementsAre("node", "ground"));

    EXPECT_EQ(Layers::IndexOf("Default"), 0);
    EXPECT_EQ(Layers::IndexOf("no such layer"), -1);
    EXPECT_EQ(Layers::IndexOf(""), -1);
    // An unknown name adds no bit to the mask.
    EXPECT_EQ(Layers::MaskOf({"Default", "no such layer"}), 1u);
}

TEST_F(Queries, SurviveObjectsThatGotLost) {
    auto& lost = Add<BoxCollider>("lost", {0, 0, 3});
    Add<BoxCollider>("box", {0, 0, 5});
    EXPECT_EQ(First(), "lost");
    // A position that is no number must take the box out of the answers without harming the search
    // for others, and a proper position must bring it back.
    lost.Owner().SetPosition({NAN, 0, 0});
    EXPECT_EQ(First(), "box");
    lost.Owner().SetPosition({0, 0, 2});
    EXPECT_EQ(First(), "lost");
}

TEST_F(Queries, OfLinesBoxesAndIntoBuffers) {
    for (const char* name : {"a", "b", "c"}) Add<BoxCollider>(name, {0, 0, 3 * (name[0] - 'a' + 1)});
    EXPECT_FALSE(CastLine(Zero, {0, 0, 2.4f}));
    EXPECT_EQ(CastLine({0, 0, 20}, Zero)->Object->Name(), "c");
    // The sphere's lowest point is exactly on the box's top at 0.5, and that counts as touching.
    // The next one is 0.57 from the nearest edge, more than its radius, though their bounds
    // overlap.
    EXPECT_TRUE(SphereTouches({0, 1, 3}, 0.5f));
    EXPECT_FALSE(SphereTouches({0.9f, 0.9f, 3}, 0.5f));
    // The sizes are half extents. Turned by 90 degrees, the long side lies along z from 3.4 to 5.6
    // and just reaches a, which ends at 3.5, and b, which begins at 5.5.
    EXPECT_THAT(Names(OverlapBox({{0, 0, 4.5f}, {1.1f, 0.1f, 0.1f}, AngleAxis(90, Up)})), ElementsAre("a", "b"));
    // A negative half extent counts as flat. Taken as 0.02, the second box would reach down to
    // 0.49 and touch.
    EXPECT_TRUE(BoxTouches({{0, 0.49f, 3}, {2, -0.02f, 2}}));
    EXPECT_FALSE(BoxTouches({{0, 0.51f, 3}, {2, -0.02f, 2}}));

    std::vector<Hit> hits(2);
    // The return value counts everything found, even beyond the size of the buffer, which gets the
    // nearest ones. Callers must not use it as an index limit unchecked.
    EXPECT_EQ(CastRayAll(hits, {0, 0, 20}, -Forward), 3);
    EXPECT_THAT(Names(hits), ElementsAre("c", "b"));
    std::vector<Collider*> colliders(1);
    EXPECT_EQ(OverlapSphere(colliders, {0, 0, 8}, 2), 2);
    EXPECT_THAT(Names(colliders), ElementsAre("b"));

    // They start inside the first box, and get ever wider.
    std::vector<BoxCast> casts;
    // The side of the row is 1 m away from the centre at x = 1.5. Half the width is 0.995 for i =
    // 99 and 1.005 for i = 100, so hits begin there.
    for (int i = 0; i < 200; ++i) casts.push_back({{{1.5f, 0, 3}, {0.005f + i * 0.01f, 0.2f, 0.01f}}, Forward, 10});
    const std::vector<std::optional<Hit>> found = CastBoxes(casts);
    for (int i = 0; i < 200; ++i) {
        ASSERT_EQ(found[i].has_value(), i >= 100) << i;
        if (!found[i]) continue;
        // What a box overlaps at its start is left out, so the hit is the second one: 5.5 - 3.01 =
        // 2.49.
        EXPECT_NEAR(found[i]->Distance, 2.49f, 1e-4f);
        EXPECT_NEAR(found[i]->Point.z, 5.5f, 1e-3f);
        EXPECT_NEAR(found[i]->Normal.z, -1, 1e-4f);
    }
}

struct QueriesOfContent : TestContent {};

TEST_F(QueriesOfContent, KnowItsCollidersAndLayers) {
    // Layer 0 keeps its name Default: the attempt to rename it is refused with one line in the
    // log, while the name for layer 2 is taken.
    Write("Settings/PhysicsLayers.asset", "PhysicsLayers\n  names\n    - 2 = Water\n    - 0 = Boat\n");
    Write("Street.scene", "object \"wall\"\n  position 0 0 9\n  layer 2\n  BoxCollider\n    Size 4 4 6\n    IsTrigger true\n");
    LogCapture log;
    ASSERT_TRUE(stage->LoadScene("Street"));
    const auto hit = CastRay(Zero, Forward, Endless, {.Layers = Layers::MaskOf("Water")});
    ASSERT_TRUE(hit);
    // The wall is centred at 9 and 6 deep, so it begins at 6.
    EXPECT_EQ(hit->Distance, 6);
    EXPECT_TRUE(hit->Collider->IsTrigger());
    EXPECT_EQ(Layers::IndexOf("Default"), 0);
    ASSERT_EQ(log.Lines().size(), 1);
    EXPECT_TRUE(log.Contains("layer 0 cannot be \"Boat\""));
}

// Against asking every collider one by one, while they move and go.
TEST_F(Queries, FindTheSameInACrowd) {
    RandomGenerator random(3);
    const auto vector = [&](float reach) {
        // The numbers are drawn in separate steps because C++ leaves the order of arguments open,
        // and the same seed should give the same crowd everywhere.
        const float x = random.NextFloat(-reach, reach), y = random.NextFloat(-reach, reach);
        return Vec3(x, y, random.NextFloat(-reach, reach));
    };
    std::vector<std::pair<SceneObject*, Solid>> spheres;
    for (int i = 0; i < 2000; ++i) {
        auto& sphere = Add<SphereCollider>(std::to_string(i), vector(50));
        sphere.SetRadius(random.NextFloat(0.1f, 3));
        spheres.emplace_back(&sphere.Owner(), Solid{.Center = sphere.Owner().Position(), .Radius = sphere.Radius()});
    }
    for (int round = 0; round < 300; ++round) {
        for (int i = 0; i < 20; ++i) {
            auto& [object, solid] = spheres[random.NextInt(0, static_cast<int>(spheres.size()))];
            // Odd turns throw a sphere anywhere, even ones nudge it a little, so both far and tiny
            // moves are covered.
            solid.Center = i % 2 ? vector(50) : solid.Center + vector(0.3f);
            object->SetPosition(solid.Center);
        }
        const int gone = random.NextInt(0, static_cast<int>(spheres.size()));
        DestroyNow(spheres[gone].first);
        // Erasing keeps the rest in order of creation, which the comparison of names below relies
        // on.
        spheres.erase(spheres.begin() + gone);

        const Vec3 origin = vector(60), direction = Normalized(vector(1));
        const SceneObject* nearest = nullptr;
        float distance = Endless;
        std::vector<std::string> near;
        for (const auto& [object, solid] : spheres) {
            const Vec3 toCenter = solid.Center - origin;
            const float along = Dot(toCenter, direction), aside = Distance(toCenter, direction * along);
            const float entry = along - std::sqrt(solid.Radius * solid.Radius - aside * aside);  // no number: it misses
            // A negative entry means that the sphere contains the origin or lies behind it. With
            // along 5, aside 3 and radius 5 the ray enters at 5 - 4 = 1.
            if (entry > 0 && entry < distance) nearest = object, distance = entry;
            if (Length(toCenter) <= solid.Radius + 4) near.push_back(object->Name());
        }
        const auto hit = CastRay(origin, direction);
        ASSERT_EQ(hit ? hit->Object : nullptr, nearest) << round;
        ASSERT_EQ(Names(OverlapSphere(origin, 4)), near) << round;
    }
}

}  // namespace
}  // namespace engine
