/*
 * Plays footsteps for the player's characters at a rhythm that follows their gait. The baker
 * stores the sound and its interval as a config, one system gives each new character a child sound
 * entity, and another sends play and stop events to that entity. PlayerSoundComponent links the
 * two systems, as it holds the sound entity and the time of the next step.
 */
#include "city/player/PlayerNpcSounds.h"

#include "city/core/Groups.h"
#include "city/core/Trackers.h"
#include "city/npc/Components.h"
#include "city/npc/Locomotion.h"
#include "city/sound/SoundExtension.h"
#include "engine/baking/Baker.h"
#include "engine/base/Log.h"
#include "engine/entities/System.h"
#include "engine/scene/Describe.h"

namespace city {

struct EnemyNpcSpacingSystem;

COMPONENT(PlayerNpcSoundAuthoring) {
    field("footstepsSoundData", &PlayerNpcSoundAuthoring::footstepsSoundData);
    field("footstepFrequency", &PlayerNpcSoundAuthoring::footstepFrequency)
        .Range(0.05, 10)
        .Unit("s")
        .Help("From step to step at a run; a slow walk takes nearly twice as long");
}

BAKER(PlayerNpcSoundAuthoring) {
    if (!authoring.footstepsSoundData) {
        Log::Information("PlayerNpcSoundAuthoring sound data is missing");
        // Nothing is added without a sound, so there is no config for the systems to read.
        return;
    }
    const PlayerNpcSoundConfig config{authoring.footstepsSoundData->Id, authoring.footstepFrequency};
    baker.Add(baker.Extra(), PlayerNpcSoundConfigReference{MakeRecord(config)});
}

// Gives each character of the player its steps.
struct PlayerInitSoundSystem : System {
    // Adding PlayerSoundComponent takes a character out of this query, so each gets its steps
    // once.
    Query<On<PlayerTag, AnimatorMovementComponent>, Absent<PlayerSoundComponent>> silent_{Required};
    Setting<PlayerNpcSoundConfigReference> config_;

    void OnUpdate() override {
        // Works on a snapshot, because the loop creates entities and adds components, which would
        // disturb a live query.
        for (const Entity player : silent_.Snapshot()) {
            const Entity steps = SoundExtension::CreateChildSoundEntity(Entities(), config_->FootstepsSoundId, player);
            Entities().Add(player, PlayerSoundComponent{.FootstepsSound = steps,
                                                        .FootstepsPlaying = true,
                                                        .FootstepFrequency = config_->FootstepFrequency});
        }
    }
};
SYSTEM(PlayerInitSoundSystem).In<StructuralInitGroup>();

struct PlayerSoundFootstepsSystem : System {
    Query<const AnimatorMovementComponent, PlayerSoundComponent, On<PlayerTag>> players_{Required};

    void OnUpdate() override {
        const auto now = static_cast<float>(Time().Elapsed);
        players_.Each([&](const AnimatorMovementComponent& gait, PlayerSoundComponent& sound) {
            constexpr float SlowestHeard = 0.2f;
            auto* steps = Entities().TryEdit<SoundEventComponent>(sound.FootstepsSound);
            // The sound entity may be gone or lack the component. The character is then skipped
            // and its times stay as they are.
            if (!steps) return;
            const float pace = GaitShown(gait);
            sound.FootstepsPlaying = pace > SlowestHeard;
            if (!sound.FootstepsPlaying) {
                // The time of the next step is kept, so somebody who stops and starts again at
                // once can't squeeze in an extra step.
                steps->NewEvent = SoundEventType::StopFadeout;
            } else if (now >= sound.FootstepTimestep) {
                // With a frequency of 0.5 s, a pace of 1 gives a step every 0.5 s, and a pace of
                // 0.25 one every 0.5 * 1.75 = 0.875 s.
                sound.FootstepTimestep = now + sound.FootstepFrequency * (2 - pace);
                steps->NewEvent = SoundEventType::Play;
            }
        });
    }
};
SYSTEM(PlayerSoundFootstepsSystem).In<SimulationGroup>().After<EnemyNpcSpacingSystem>();

}  // namespace city
