/*
 * Sounds a car's horn by copying a template below the car, playing the chosen one of its three
 * clips once, and destroying the copy when the clip is over.
 */
#include "game/vehicles/CarHorn.h"

#include "engine/audio/AudioClip.h"
#include "engine/audio/AudioSource.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/scene/Tween.h"

namespace game {

COMPONENT(CarHorn) {
    field("Horn0", &CarHorn::Horn0);
    field("Horn1", &CarHorn::Horn1);
    field("Horn2", &CarHorn::Horn2);
    field("HornVolume", &CarHorn::HornVolume).Range(0, 10);
}

void CarHorn::PlayCarHorn(const Ref<CarHorn>& original, int32_t hornID, SceneObject& car) {
    if (!original) return;
    const Ref<AudioClip>* const horns[] = {&original->Horn0, &original->Horn1, &original->Horn2};
    // A negative ID becomes a huge number here, so the one comparison below rejects it as well as
    // 3 and above; both stay silent.
    const auto number = static_cast<size_t>(hornID);
    const AudioClip* clip = number < std::size(horns) ? horns[number]->Get() : nullptr;
    if (!clip) return;
    SceneObject& horn = car.GetStage().Copy(*original, &car).Owner();
    horn.SetLocalPosition(Zero);
    if (AudioSource* source = horn.Get<AudioSource>()) source->PlayOneShot(clip, original->HornVolume);
    CallLater(horn, clip->Length(), [&horn] { Destroy(&horn); });
}

}  // namespace game
