// Cars of the traffic, on their way through several rooms.
#include "city/core/CullComponents.h"
#include "city/core/CullPhysics.h"
#include "city/core/EntityPools.h"
#include "city/run/CityRun.h"
#include "city/traffic/Components.h"
#include "city/vehicles/Components.h"
#include "city/vehicles/HullAdapters.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"

#include <gtest/gtest.h>

#include <map>

namespace city {
namespace {

// Follows each car from the frame it is first found until its entity is gone, and ends as soon as
// one car has met all five events in its own life. Events of different cars don't add up.
TEST(TourOfTheCars, OneMeetsAllThatACarCanMeetBetweenItsPlaceOutOfViewAndThePool) {
    CityRun city({.Roads = {.Columns = 4, .Rows = 4, .Lanes = 2, .StreetLength = 120},
                  .Cars = 250,
                  .People = 0,
                  .LivingDistance = 200,
                  .VisibleDistance = 80});
    ASSERT_TRUE(city.Start());
    EntityManager& entities = city.Entities();
    struct Life {
        float Speed = 0;
        bool BeganUnseen = false, HasBraked = false, HasWaitedAtRed = false, HasChangedLanes = false, WasHeard = false;
    };
    std::map<Entity, Life> lives;
    bool hasOneSeenAll = false;
    int appearedInView = 0;
    for (int frame = 0; frame < 60 * 300 && !hasOneSeenAll; ++frame) {
        // The cull point keeps a distance of 120 from the origin while it turns about it, so what
        // is in view changes all the time.
        city.SetCullPoint(AngleAxis(static_cast<float>(frame) / 60, Up) * Vec3(120, 0, 0));  // somebody strolls about
        city.Frame();
        Query<On<TrafficTag>, const SpeedComponent, const TrafficStateComponent, const CarSoundData>(entities).Each(
            [&](Entity car, const SpeedComponent& speed, const TrafficStateComponent& state, const CarSoundData& sound) {
                const auto [found, isNew] = lives.try_emplace(car);
                Life& life = found->second;
                // Cars found in frame 0 are there from the start, so they count neither as begun
                // unseen nor as appeared in view. A full life therefore belongs to a car that came
                // later.
                if (isNew) life.BeganUnseen = frame > 0 && !entities.IsOn<InViewOfCameraTag>(car);
                appearedInView += isNew && frame > 0 && !life.BeganUnseen;
                // A drop of more than 0.05 between two frames is braking: from 10 to 9.9 counts,
                // from 10 to 9.97 doesn't. A new life starts with speed 0, so a car that drives
                // forward can't brake in its first frame.
                life.HasBraked |= speed.Value < life.Speed - 0.05f;
                life.HasWaitedAtRed |= state.TrafficState == TrafficState::IsWaitingForGreenLight && speed.Value < 0.1f;
                life.HasChangedLanes |= entities.IsOn<TrafficChangingLaneEventTag>(car);
                life.WasHeard |= static_cast<bool>(sound.SoundEntity);
                life.Speed = speed.Value;
            });
        // A life is judged only once its entity no longer exists, which is what makes the way back
        // part of the test. Erasing it then keeps the map to living cars.
        std::erase_if(lives, [&](const auto& each) {
            const auto& [car, life] = each;
            if (entities.Exists(car)) return false;
            hasOneSeenAll |= life.BeganUnseen && life.HasBraked && life.HasWaitedAtRed && life.HasChangedLanes && life.WasHeard;
            return true;
        });
    }
    EXPECT_TRUE(hasOneSeenAll);
    EXPECT_EQ(appearedInView, 0);
}

TEST(TourOfTheCars, TheirObjectsAndEntitiesLieTogetherAtAnyFrameRate) {
    for (const float rate : {30.0f, 60.0f, 144.0f}) {
        CityRun city("Scenes/HybridCity", [](CityPlan& plan) {
            static_cast<CityValues&>(plan) = {.Roads = {.Columns = 2, .Rows = 2, .StreetLength = 200}, .Cars = 30};
        });
        ASSERT_TRUE(city.Start());
        // Lets the traffic run before the first comparison, at the same frame rate as the measured
        // frames.
        city.Run(5, 1 / rate);
        int compared = 0;
        float farthest = 0;
        for (int frame = 0; frame < 300; ++frame) {
            city.Frame(1 / rate);
            Query<On<TrafficTag>, const LocalTransform, const SceneObjectLink>(city.Entities())
                .Each([&](const LocalTransform& place, const SceneObjectLink& link) {
                    const auto* body = link.Object->Get<PhysicsHybridEntityAdapter>();
                    if (body->CurrentPhysicsState() != PhysicsState::FullEnabled) return;  // far away it only trails
                    farthest = std::max(farthest, Distance(link.Object->Position(), place.Position));
                    ++compared;
                });
        }
        EXPECT_LT(farthest, 0.01f) << rate << " frames a second";
        // Guards the check above, which would pass with a distance of 0 if no car were ever in the
        // full state. More than 1000 in 300 frames means over three cars a frame on average.
        EXPECT_GT(compared, 1000);
    }
}

}  // namespace
}  // namespace city
