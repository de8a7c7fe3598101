#include "city/core/EntityPools.h"
#include "city/core/Groups.h"
#include "city/core/Trackers.h"
#include "city/pedestrians/Components.h"
#include "city/vehicles/Components.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"
#include "engine/physics/Components.h"
#include "engine/physics/Righting.h"
#include "engine/physics/RigidBody.h"
#include "engine/scene/SceneObject.h"

namespace city {

// On its side or its roof the player's car doesn't drive, so it rolls back onto its wheels.
struct FallenCarSystem : System {
    Query<const LocalTransform, On<PlayerTag, CarTag>> cars_{Required};
    Righting righting_;

    // A hull that is a scene object has a body of its own.
    void OnUpdate() override {
        if (cars_.Count() != 1) return;
        const Entity car = cars_.Single();
        const LocalTransform& at = Entities().Get<const LocalTransform>(car);
        const auto roll = [&](const Vec3& velocity, const Vec3& angular) {
            return righting_.Step(at.Rotation, std::max(Length(velocity), Length(angular)), Time().Delta,
                                  [&] { return IsSomebodyBeside(at.Position); });
        };
        const auto* link = Entities().TryGet<const SceneObjectLink>(car);
        if (auto* hull = link && link->Object ? link->Object->Get<RigidBody>() : nullptr) {
            if (const auto spin = roll(hull->Velocity(), hull->AngularVelocity())) hull->SetAngularVelocity(*spin);
        } else if (auto* body = Entities().TryEdit<BodyVelocity>(car)) {
            if (const auto spin = roll(body->Linear, body->Angular))
                SetAngularVelocityInWorld(*body, Entities().Get<const BodyMass>(car), at.Rotation, *spin);
        }
    }

    bool IsSomebodyBeside(const Vec3& car) const {
        constexpr float Reach = 3;  // metres
        const auto* people = Entities().TrySingle<NpcHashMap>();
        bool isBeside = false;
        if (people)
            people->NpcMultiHashMap->Around(car - Reach, car + Reach, [&](const NpcHashEntityComponent&) { isBeside = true; });
        return isBeside;
    }
};
SYSTEM(FallenCarSystem).In<StructuralSystemGroup>().WithWorld();

}  // namespace city
