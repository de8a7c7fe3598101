#pragma once

#include "city/core/SystemBases.h"
#include "city/sound/SoundExtension.h"

namespace city {

class ISoundPlayer;

// Empties the SoundEventQueue once a frame. Until the level has said who plays them, the sounds wait.
struct SoundEventPlaybackSystem : BeginSimulationSystemBase {
    void Initialize(ISoundPlayer* soundPlayer);
    void Discard();                                // the level has no sound
    void Forget(const ISoundPlayer* soundPlayer);  // it is about to go

private:
    enum class Mode { Waiting, Playing, Discarding };

    void OnCreate() override;
    void OnUpdate() override;
    void Play();
    void SayOnce(std::string_view reason);

    SoundQuery soundPrefabQuery_{SoundType::OneShot};
    std::vector<SoundEventData> eventQueue_;
    ISoundPlayer* soundPlayer_ = nullptr;
    Mode mode_ = Mode::Waiting;
    bool hasSaid_ = false;
};

}  // namespace city
