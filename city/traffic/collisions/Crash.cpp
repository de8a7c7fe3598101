#include "city/traffic/Crash.h"

#include "city/pedestrians/AreaTriggerUtils.h"
#include "city/vehicles/Configs.h"
#include "engine/entities/EntityManager.h"
#include "engine/entities/Query.h"
#include "engine/entities/World.h"
#include "engine/physics/Contact.h"
#include "engine/scene/Describe.h"

namespace city {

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
    if (IsCrash(contact.Impulse)) Crash(World::Default(), contact.Points.front().Point, contact.Impulse);
}

}  // namespace city
