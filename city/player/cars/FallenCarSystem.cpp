#include "city/core/EntityPools.h"
#include "city/core/Groups.h"
#include "city/core/Trackers.h"
#include "city/pedestrians/Components.h"
#include "city/vehicles/Components.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"
#include "engine/physics/Components.h"
#include "engine/physics/RigidBody.h"
#include "engine/scene/SceneObject.h"

namespace city {

// On its side or its roof a car doesn't drive. Once the player's has come to rest like that, it rolls back onto its wheels. It
// does so as a body, so that walls and other cars hold it.
struct FallenCarSystem : System {
    Query<const LocalTransform, On<PlayerTag, CarTag>> cars_{Required};
    float secondsAtRest_ = 0;
    float secondsToRoll_ = 0;  // that are left; 0: it doesn't

    // A hull that is a scene object has a body of its own.
    void OnUpdate() override {
        if (cars_.Count() != 1) return;
        const Entity car = cars_.Single();
        const LocalTransform& at = Entities().Get<const LocalTransform>(car);
        const auto* link = Entities().TryGet<const SceneObjectLink>(car);
        RigidBody* hull = link && link->Object ? link->Object->Get<RigidBody>() : nullptr;
        if (hull) {
            const float speed = std::max(Length(hull->Velocity()), Length(hull->AngularVelocity()));
            if (ShouldRoll(at, speed)) hull->SetAngularVelocity(RollOf(at));
        } else if (auto* body = Entities().TryEdit<BodyVelocity>(car)) {
            const float speed = std::max(Length(body->Linear), Length(body->Angular));
            if (ShouldRoll(at, speed))
                SetAngularVelocityInWorld(*body, Entities().Get<const BodyMass>(car), at.Rotation, RollOf(at));
        }
    }

    bool ShouldRoll(const LocalTransform& at, float speed) {
        constexpr float Lies = 0.5f, Stands = 0.8f;  // the height of its upwards axis
        constexpr float Resting = 0.5f;              // metres or radians a second
        constexpr float Pause = 1.5f, Longest = 3;   // seconds
        constexpr float Patience = 6;                // seconds, with people who may walk on
        const float up = (at.Rotation * Up).y;
        secondsToRoll_ = up < Stands ? std::max(secondsToRoll_ - Time().Delta, 0.0f) : 0;
        if (secondsToRoll_ > 0) return true;
        secondsAtRest_ = up < Lies && speed < Resting ? secondsAtRest_ + Time().Delta : 0;
        if (secondsAtRest_ < Pause || (secondsAtRest_ < Patience && IsSomebodyBeside(at.Position))) return false;
        secondsAtRest_ = 0;
        secondsToRoll_ = Longest;
        return true;
    }

    bool IsSomebodyBeside(const Vec3& car) const {
        constexpr float Reach = 3;  // metres
        const auto* people = Entities().TrySingle<NpcHashMap>();
        bool isBeside = false;
        if (people)
            people->NpcMultiHashMap->Around(car - Reach, car + Reach, [&](const NpcHashEntityComponent&) { isBeside = true; });
        return isBeside;
    }

    // The shortest way back. From exactly on its roof, both sides are alike.
    static Vec3 RollOf(const LocalTransform& at) {
        constexpr float Speed = 1.2f;  // radians a second, so that it sets itself down gently
        const Vec3 axis = NormalizedSafe(Cross(at.Rotation * Up, Up));
        return (axis == Zero ? at.Forward() : axis) * Speed;
    }
};
SYSTEM(FallenCarSystem).In<StructuralSystemGroup>().WithWorld();

}  // namespace city
