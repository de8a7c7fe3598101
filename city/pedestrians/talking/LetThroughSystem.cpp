#include "city/core/CullComponents.h"
#include "city/core/Groups.h"
#include "city/pedestrians/Components.h"
#include "city/pedestrians/LocalAvoidance.h"
#include "city/utility/VectorExtensions.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

namespace {

// How far a talker has to step to the side, so that no player or officer runs into him.
Vec3 WayToLetPass(const PeopleGrid& people, const Vec3& position, float radius) {
    constexpr float Reach = 4, SameFloor = 1.5f;  // metres
    constexpr float Notice = 0.8f;                // seconds before they would meet
    Vec3 step = Zero;
    people.Near(position, Reach, [&](const NpcHashEntityComponent& other) {
        const Vec3 way = position - other.Position, pace = Flat(other.Velocity);
        if (!other.IsCharacter || std::abs(way.y) > SameFloor) return false;
        const float speedSQ = LengthSquared(pace), seconds = speedSQ > 0 ? Dot(way, pace) / speedSQ : 0;
        if (seconds < 0 || seconds > Notice) return false;
        const Vec3 beside = Flat(way) - pace * seconds;
        const float missing = radius + other.ColliderRadius - Length(beside);
        const Vec3 side = beside != Zero ? Normalized(beside) : speedSQ > 0 ? Cross(Up, Normalized(pace)) : Right;
        if (missing > 0) step += side * missing;
        return false;
    });
    return step;
}

}  // namespace

struct PersonalSpaceSystem;

// Talkers in view let a player or an officer through their group, and step back when he has passed.
struct LetThroughSystem : System {
    Query<LocalTransform, TalkComponent, const CircleColliderComponent, On<AliveTag, InViewOfCameraTag>,
          Absent<PedestrianInteractTempInfo>>
        talkers_{Required};
    Singleton<NpcHashMap> everybody_;
    struct StepAside {
        Entity Talker;  // null: this one stays
        Vec3 Aside{0, 0, 0};
    };
    std::vector<StepAside> steps_;  // one for each talker

    void OnUpdate() override {
        using VectorExtensions::Capped;
        constexpr float Rate = 6, Fastest = 2, Back = 0.5f;  // the share of the way that a second makes; m/s
        constexpr float Farthest = 0.8f;                     // metres from the place of the talk
        const PeopleGrid& everybody = *everybody_->NpcMultiHashMap;
        const float seconds = Time().Delta;
        steps_.assign(talkers_.Count(), {});
        talkers_.Parallel([&](Step self, LocalTransform& at, TalkComponent& talk, const CircleColliderComponent& collider) {
            const Vec3 place = at.Position - talk.Aside, way = WayToLetPass(everybody, at.Position, collider.Radius);
            if (way == Zero && (talk.Aside == Zero || WayToLetPass(everybody, place, collider.Radius) != Zero)) return;
            const Vec3 step = way != Zero ? Capped(way * Rate, Fastest) * seconds : Capped(-talk.Aside, Back * seconds);
            const Vec3 aside = Capped(talk.Aside + step, Farthest);
            if (way != Zero) return void(steps_[self.Index] = {self.Self, aside});
            talk.Aside = aside;
            at.Position = place + aside;
        });
        for (const StepAside& step : steps_)
            if (step.Talker) TakeStep(step);
    }

    // Only the main thread can ask for walls that are scene objects. Few have to step aside in one frame.
    void TakeStep(const StepAside& step) {
        auto& at = Entities().Edit<LocalTransform>(step.Talker);
        auto& talk = Entities().Edit<TalkComponent>(step.Talker);
        const Vec3 there = at.Position - talk.Aside + step.Aside;
        if (LocalAvoidance::MeetsWall(PhysicsWorld::Of(GetWorld()), at.Position, {there})) return;
        talk.Aside = step.Aside;
        at.Position = there;
    }
};
SYSTEM(LetThroughSystem).In<EarlyJobGroup>().After<PersonalSpaceSystem>();

}  // namespace city
