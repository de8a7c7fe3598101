#include "city/core/Groups.h"
#include "city/core/HashMapHelper.h"
#include "city/traffic/casts/TrafficCasts.h"
#include "engine/base/KeyedLists.h"
#include "engine/base/Random.h"
#include "engine/entities/System.h"

namespace city {

struct TrafficDisableCustomMovementStateSystem;

// Casts are dear. Each car decides only now and then whether it needs one, and mostly finds that nothing is near.
struct TrafficEnableRaycastSystem : System {
    Query<Touch<TrafficRaycastObstacleComponent>, Touch<TrafficRaycastTag>, const LocalTransform, const TrafficPathComponent,
          const SpeedComponent, const TrafficSettingsComponent, Maybe<const TrafficCustomRaycastTargetTag>,
          On<TrafficTag, HasDriverTag>, Off<TrafficRaycastTag>>
        cars_{Required};
    Query<const LocalToWorld, Any<TrafficCustomRaycastTargetTag, CarExplodeRequestedTag, TrafficCollidedTag>> candidates_;
    Setting<RaycastConfigReference> config_;
    Setting<TrafficCommonSettingsConfigBlobReference> common_;
    Setting<TrafficGeneralSettingsReference> features_;

    struct Target {
        Entity Self;
        Vec3 Position;
    };
    std::vector<Target> found_;
    std::vector<int> keys_;
    KeyedLists<Target> targets_;  // in cells as wide as the longest cast

    void OnUpdate() override {
        const bool always = common_->RaycastAlways();
        if (!always) FileTargets();
        const float now = static_cast<float>(Time().Elapsed), frame = Time().Delta;
        const Vec2 interval = config_->CastFrequency;
        cars_.Parallel([&](Entity car, Touch<TrafficRaycastObstacleComponent> cast, Touch<TrafficRaycastTag> due,
                           const LocalTransform& at, const TrafficPathComponent& path, const SpeedComponent& speed,
                           const TrafficSettingsComponent& settings, const TrafficCustomRaycastTargetTag* isTarget) {
            if (cast->HasObstacle) cast.Edit().Room -= std::abs(speed.Value) * frame;  // dead reckoning until the next cast
            if (cast->NextCastTime > now) return;
            cast.Edit().NextCastTime = now + GetRandomValue(interval.x, interval.y, now, car.Index);
            const float toStop = TrafficCasts::WayToStop(*config_, settings.BrakePower, speed.Value);
            if (always || isTarget || cast->HasObstacle || HasTargetAhead(car, at, path.PathDirection, toStop))
                due.Switch(true);
        });
    }

    void FileTargets() {
        found_.clear();
        keys_.clear();
        candidates_.Each([&](Entity target, const LocalToWorld& place) {
            if (!TrafficCasts::IsCustomTarget(Entities(), target, features_->AvoidanceSupport)) return;
            found_.push_back({target, place.Position});
            keys_.push_back(HashMapHelper::GetHashMapPosition(Flat(place.Position), config_->MaxRayLength));
        });
        targets_.File(keys_, [&](int i) { return found_[i]; });
    }

    bool HasTargetAhead(Entity car, const LocalTransform& at, PathForwardType direction, float toStop) const {
        if (found_.empty()) return false;
        const float cell = config_->MaxRayLength, reach = std::max(cell, toStop);
        const Vec3 heading = direction == PathForwardType::Backward ? -at.Forward() : at.Forward();
        const auto isAhead = [&](const Target& target) {
            const Vec3 offset = target.Position - at.Position;
            return target.Self != car && LengthSquared(offset) < reach * reach && Dot(heading, offset) > config_->DotDirection;
        };
        // Only trains look further than a cell.
        if (reach > cell) return std::ranges::any_of(found_, isAhead);
        return std::ranges::any_of(HashMapHelper::GetHashMapPosition9Cells(Flat(at.Position), cell, cell),
                                   [&](int key) { return std::ranges::any_of(targets_[key], isAhead); });
    }
};
SYSTEM(TrafficEnableRaycastSystem).In<EarlyEventGroup>();

// A driven car of the traffic is a target for exactly as long as it goes backwards, or reaches into the next lane after a
// collision, or after a way round somebody that it gave up.
struct TrafficRaycastTargetSelectorSystem : System {
    Query<On<TrafficTag, HasDriverTag, TrafficBackwardMovementTag>, Absent<TrafficCustomRaycastTargetTag>> reversing_;
    Query<On<TrafficTag, HasDriverTag, TrafficCollidedTag>, Absent<TrafficCustomRaycastTargetTag>> collided_;
    Query<On<TrafficTag, TrafficCustomRaycastTargetTag, TrafficBackwardMovementTag>, Absent<HasDriverTag>> abandoned_;
    Query<On<TrafficTag, TrafficCustomRaycastTargetTag>, Off<TrafficBackwardMovementTag>> forward_;
    Singleton<PathGraph> graph_;

    void OnUpdate() override {
        for (const Entity car : reversing_.Snapshot()) Entities().Add<TrafficCustomRaycastTargetTag>(car);
        for (const Entity car : collided_.Snapshot())
            if (IsInNextLane(car)) Entities().Add<TrafficCustomRaycastTargetTag>(car);
        for (const Entity car : abandoned_.Snapshot()) Entities().Remove<TrafficCustomRaycastTargetTag>(car);
        for (const Entity car : forward_.Snapshot())
            if (!IsInNextLane(car)) Entities().Remove<TrafficCustomRaycastTargetTag>(car);
    }

    bool IsInNextLane(Entity car) const {
        return Entities().Has<HasDriverTag>(car) &&
               ReachesIntoNextLane(*graph_, Entities().Get<const TrafficPathComponent>(car).CurrentGlobalPathIndex,
                                   Entities().Get<const LocalTransform>(car),
                                   Entities().Get<const BoundsComponent>(car).Size.z);
    }
};
SYSTEM(TrafficRaycastTargetSelectorSystem).In<MainThreadEventGroup>().After<TrafficDisableCustomMovementStateSystem>();

}  // namespace city
