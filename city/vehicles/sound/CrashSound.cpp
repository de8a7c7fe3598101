/*
 * Plays one crash sound at the first point of a contact that is hard enough, louder for a harder
 * blow.
 */
#include "city/vehicles/CrashSound.h"

#include "city/core/DefaultWorldUtils.h"
#include "city/vehicles/Configs.h"
#include "engine/physics/Contact.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(HullCrashSounds) {}

// Empty below 450 N s. From there 450 gives 0.45, 600 gives 0.6, and 1000 or more gives 1.
std::optional<float> CrashVolume(float impulse) {
    constexpr float Bang = 450, Loudest = 1000;  // N s. Somebody who runs against a car makes less
    return impulse >= Bang ? std::optional(std::min(impulse / Loudest, 1.0f)) : std::nullopt;
}

void HullCrashSounds::OnContactEnter(const Contact& contact) {
    const EntityManager& entities = DefaultWorldUtils::EntityManager();
    // Either single may be missing; the crash is then silent.
    const auto* ids = entities.TrySingle<CarSoundCommonConfigReference>();
    const auto* sounds = entities.TrySingle<SoundEventQueue>();
    if (const std::optional<float> volume = CrashVolume(contact.Impulse); volume && ids && sounds)
        sounds->PlayOneShot(ids->Config->CollisionSoundId, contact.Points.front().Point, *volume);
}

}  // namespace city
