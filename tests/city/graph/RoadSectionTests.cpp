#include "city/graph/BakingRecords.h"
#include "city/graph/Components.h"
#include "city/graph/RoadConfigAuthoring.h"
#include "city/graph/SectionObjectAuthoring.h"
#include "city/road/TrafficLightCrossroad.h"
#include "city/road/TrafficLightObject.h"
#include "engine/baking/Baking.h"
#include "engine/base/Log.h"
#include "engine/entities/Transforms.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

#include <gtest/gtest.h>

#include <map>
#include <set>

namespace city {

// Where a pedestrian will stand.
struct SectionWalker : Component {
    Ref<TrafficLightCrossroad> crossroad;
    std::vector<Ref<SectionWalker>> next;
};
COMPONENT(SectionWalker) {
    field("crossroad", &SectionWalker::crossroad);
    field("next", &SectionWalker::next);
}
BAKER(SectionWalker) {
    baker.Add(baker.Self(Place::Fixed), PedestrianNodeBakingData{.CrossroadEntity = baker.Of(authoring.crossroad, Place::None),
                                                                 .Position = authoring.Owner().Position()});
    baker.Add(baker.Self(Place::Fixed), ComponentSet::Of<NodeConnectionDataElement>());
    for (const Ref<SectionWalker>& next : authoring.next) {
        baker.Entities()
            .Buffer<NodeConnectionDataElement>(baker.Self(Place::Fixed))
            .Add({.ConnectedEntity = baker.Of(next, Place::Fixed)});
    }
}

namespace {

// Things along the x axis, and sections of 50 m.
struct SectionRoad : testing::Test {
    LogCapture log;
    Stage stage{StageMode::Editing};
    RoadStreamingConfigAuthoring& settings = stage.Create("Roads").Add<RoadStreamingConfigAuthoring>();

    SectionRoad() { settings.Owner().Add<RoadSceneAuthoring>(); }

    SceneObject& Thing(float x, SceneObject* parent = nullptr) {
        SceneObject& object = stage.Create("Thing", parent);
        object.SetPosition({x, 0, 10});
        object.Add<MeshRenderer>();
        return object;
    }
    TrafficLightCrossroad& Crossroad(float x) { return Thing(x).Add<TrafficLightCrossroad>(); }
    SceneObject& Joining(float x, SectionObjectType type, SceneObject* custom = nullptr) {
        SceneObject& object = Thing(x);
        auto& joins = object.Add<SectionObjectAuthoring>();
        joins.sectionObjectType = type;
        joins.customSectionObject = custom;
        return object;
    }
    // Where the things of each section are, from section 0 on.
    std::vector<std::set<float>> Sections() {
        std::vector<std::set<float>> sections;
        const auto baked = Bake(stage.ActiveScene().Roots());
        for (const BakedScene::Part& part : baked->Parts()) {
            sections.emplace_back();
            for (const Entity entity : part.Entities) {
                if (const auto* place = baked->Entities().TryGet<LocalToWorld>(entity))
                    sections.back().insert(place->Position.x);
            }
        }
        return sections;
    }
};

TEST_F(SectionRoad, WalkwaysIntoOtherSectionsGetKeysAtBothEnds) {
    SceneObject& parent = Thing(1000);
    const auto walker = [&](float x) -> SectionWalker& { return Thing(x, &parent).Add<SectionWalker>(); };
    SectionWalker &home = walker(10), &near = walker(12), &far = walker(210), &oneWayEnd = walker(210.01f);
    home.next = {near, far, oneWayEnd};
    near.next = far.next = {home};

    const auto baked = Bake(stage.ActiveScene().Roots());
    const EntityManager& entities = baked->Entities();
    std::map<float, int> keys;
    std::map<float, std::vector<int>> links;
    size_t listed = 0;
    for (const BakedScene::Part& part : baked->Parts()) {
        for (const Entity entity : part.Entities) {
            listed += entities.TryGet<SegmentPedestrianNodeData>(entity).size();
            if (!entities.Has<PedestrianSectionData>(entity)) continue;
            const float x = entities.Get<LocalToWorld>(entity).Position.x;
            keys[x] = entities.Get<PedestrianSectionData>(entity).NodeHash;
            for (const auto& link : entities.TryGet<NodeSectionConnectionDataElement>(entity))
                links[x].push_back(link.ConnectedHash);
        }
    }
    ASSERT_EQ(keys.size(), 3u);
    EXPECT_EQ(listed, 3u);
    const int farKey = keys[210], endKey = keys.rbegin()->second;
    EXPECT_NE(farKey, endKey);  // though they lie in one cell
    EXPECT_EQ(links, (std::map<float, std::vector<int>>{{10, {-1, farKey, endKey}}, {210, {keys[10]}}}));
}

TEST_F(SectionRoad, ThingsJoinTheSectionsOfTheRoads) {
    using enum SectionObjectType;
    TrafficLightCrossroad& first = Crossroad(10);
    TrafficLightCrossroad& second = Crossroad(20);
    TrafficLightCrossroad& far = Crossroad(210);

    Joining(11, CustomObject, &first.Owner());
    Joining(21, CustomObject, &second.Owner());
    Thing(213, &Joining(212, CustomObject, &far.Owner()));
    Joining(55, AttachToClosest);        // 35 m from the second
    Joining(75, AttachToClosest);        // nothing in the cells within 10 m
    Joining(90, CreateNewIfNessesary);   // the same cell
    Joining(152, CreateNewIfNessesary);  // though the next one is near
    Joining(400, ProviderObject);
    Joining(401, CustomObject);
    Thing(192).Add<SectionWalker>();  // 18 m from the far one
    Thing(258).Add<SectionWalker>();  // 48 m
    Thing(240).Add<SectionWalker>().crossroad = second;

    // Crossroads come first, then who walks, then the other things. Only what joins leaves section 0.
    EXPECT_EQ(Sections(), (std::vector<std::set<float>>{
                              {10, 20, 210, 400, 401}, {11, 21, 55, 240}, {192, 212, 213}, {258}, {75, 90}, {152}}));
    EXPECT_TRUE(log.Contains("doesn't have a component that implements 'IRelatedObjectProvider'"));
}

TEST_F(SectionRoad, AllThatHangsOnALightPostFollowsIt) {
    SceneObject& post = Thing(11);
    post.Add<TrafficLightObject>().trafficLightCrossroad = Crossroad(10);
    Thing(13, &Thing(12, &post));
    EXPECT_EQ(Sections(), (std::vector<std::set<float>>{{10}, {11, 12, 13}}));
}

TEST_F(SectionRoad, WithoutStreamingThereAreNone) {
    settings.streamingIsEnabled = false;
    Crossroad(10);
    Joining(60, SectionObjectType::CreateNewIfNessesary);
    EXPECT_EQ(Sections(), (std::vector<std::set<float>>{{10, 60}}));
}

}  // namespace
}  // namespace city
