#include "city/sound/Components.h"
#include "city/sound/SoundExtension.h"
#include "city/sound/SoundManager.h"
#include "engine/entities/System.h"

// What docs/sound.md shows.
namespace city::sound_page {

struct BellSystem : System {
    Singleton<SoundEventQueue> sounds_;

    void OnUpdate() override { sounds_->PlayOneShot(/*id=*/30, Zero); }  // not from a parallel loop
};

void Ring(const SoundData& bell, const Vec3& position) {  // from a scene object
    SoundManager::Instance()->PlayOneShot(&bell, position);
}

Entity AddSiren(EntityManager& entities, int id, Entity car) {  // it follows the car, and goes with it
    const Entity siren = SoundExtension::CreateTrackedSoundEntity(entities, id, car);
    entities.Set(siren, SoundVolume{.Volume = 0.5f, .Pitch = 1.2f});
    return siren;
}

}  // namespace city::sound_page
