#include "city/traffic/Crash.h"

#include "city/core/HybridEntity.h"
#include "city/core/Trackers.h"
#include "city/pedestrians/AreaTriggerUtils.h"
#include "city/traffic/collisions/TrafficCollisionUtils.h"
#include "city/vehicles/Configs.h"
#include "engine/entities/EntityManager.h"
#include "engine/entities/Query.h"
#include "engine/entities/World.h"
#include "engine/physics/Contact.h"
#include "engine/scene/Describe.h"

namespace city {

struct TrafficCollisionStateSystem;

COMPONENT(HullCrashes) {}

bool IsCrash(float impulse) { return impulse >= 450; }  // somebody who runs against a car makes less

void Crash(World& world, const Vec3& position, float impulse) {
    constexpr float Loudest = 1000, Frightening = 3000;  // N s
    const auto* ids = world.Entities().TrySingle<CarSoundCommonConfigReference>();
    const auto* sounds = world.Entities().TrySingle<SoundEventQueue>();
    if (ids && sounds) sounds->PlayOneShot(ids->Config->CollisionSoundId, position, std::min(impulse / Loudest, 1.0f));
    if (impulse >= Frightening) AreaTriggerUtils::CreateScaryTrigger(world, position);
}

void HullCrashes::OnContactEnter(const Contact& contact) {
    if (!IsCrash(contact.Impulse)) return;
    Crash(World::Default(), contact.Points.front().Point, contact.Impulse);
    StopWhomItHit(*contact.Object);
}

void HullCrashes::StopWhomItHit(const SceneObject& other) const {
    World& world = World::Default();
    EntityManager& entities = world.Entities();
    auto *self = Owner().Get<IHybridEntityRef>(), *hit = other.Get<IHybridEntityRef>();
    const auto* config = entities.TrySingle<TrafficCollisionConfigReference>();
    if (!self || !hit || !config || !world.FindSystem<TrafficCollisionStateSystem>()) return;
    const Entity car = hit->RelatedEntity();
    // Drivers make way for the police.
    if (!entities.Has<CarCollisionComponent>(car) || !entities.Has<PlayerTag>(self->RelatedEntity())) return;
    const TrafficCollisionUtils::Sides sides = TrafficCollisionUtils::CalculateDirection(
        *config->Config, {other.Position(), other.Rotation()}, {Owner().Position(), Owner().Rotation()});
    CommandBuffer commands(entities, Name());
    TrafficCollisionUtils::StopAfterCollision(entities, commands, *config->Config,
                                              {car, self->RelatedEntity(), sides, static_cast<float>(world.Time().Elapsed)});
    commands.Play();
}

}  // namespace city
