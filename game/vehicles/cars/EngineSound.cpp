/*
 * Lets clients hear a car's engine, worked out from its speed and throttle alone, so nothing about
 * the sound is sent. OnStartClient adds a looping source for each clip, and OnFrame runs them
 * while there is a driver. Shift first brings gear and revolutions up to date, from which pitch
 * and volumes then follow. The order of the sources ties both halves together.
 */
#include "engine/audio/AudioClip.h"
#include "engine/audio/AudioSource.h"
#include "engine/net/NetworkComponent.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/vehicles/CarController.h"
#include "game/vehicles/VehicleSync.h"

namespace game {

enum class EngineAudioOptions : uint8_t { Simple, FourChannel };

// The engine of the car beside it, for as long as somebody sits at the wheel. It has five gears, which only its sound knows.
// Four clips are mixed by its revolutions and its load, or a single one follows the revolutions.
class EngineSound final : public NetworkComponent {
public:
    EngineAudioOptions engineSoundStyle = EngineAudioOptions::FourChannel;
    Ref<AudioClip> lowAccelClip, lowDecelClip, highAccelClip, highDecelClip;
    float pitchMultiplier = 1, lowPitchMin = 1, lowPitchMax = 6, highPitchMultiplier = 0.25f;
    float volume = 1, nearDistance = 5, farDistance = 120;

    void OnStartClient() override {
        controller_ = Owner().Get<CarController>();
        seats_ = Owner().Get<VehicleSync>();
        // OnFrame relies on this order: 0 and 3 are the high clips, and shares lists its volumes
        // in the same way. The highAccelClip has to be first, as Simple takes only that.
        const Ref<AudioClip>* const clips[] = {&highAccelClip, &lowAccelClip, &lowDecelClip, &highDecelClip};
        for (const Ref<AudioClip>* clip : std::span(clips).first(engineSoundStyle == EngineAudioOptions::Simple ? 1 : 4)) {
            AudioSource& source = Owner().Add<AudioSource>();
            // Off until it is set up and somebody drives; with playOnEnable, enabling it in
            // OnFrame starts the loop.
            source.SetEnabled(false);
            source.clip = *clip;
            source.loop = true;
            source.playOnEnable = true;
            source.nearDistance = nearDistance;
            source.farDistance = farDistance;
            sources_.emplace_back(source);
        }
    }

    void OnFrame() override {
        if (sources_.empty() || !controller_ || !seats_) return;
        const bool runs = seats_->Driver() != nullptr;
        for (const Ref<AudioSource>& source : sources_)
            if (source->Enabled() != runs) source->SetEnabled(runs);
        if (!runs) return;
        Shift(GetStage().Time.Now().Delta);
        // Revolutions of 0.5 between 1 and 6 give 3.5; the high clips play that at a quarter,
        // 0.875, by default.
        const float pitch = std::min(lowPitchMax, Lerp(lowPitchMin, lowPitchMax, revs_)) * pitchMultiplier;
        // The high clips come in from 0.2 of the revolutions and have taken over at 0.8.
        const float load = std::abs(controller_->verticalInput), high = std::clamp((revs_ - 0.2f) / 0.6f, 0.0f, 1.0f);
        const float accelerates = 1 - (1 - load) * (1 - load), rolls = 1 - load * load;
        // Both curves stay above a straight fade: halfway each clip has 0.75, not 0.5, so the
        // sound doesn't sag between two clips.
        const float highFade = 1 - (1 - high) * (1 - high), lowFade = 1 - high * high;
        const float shares[] = {accelerates * highFade, accelerates * lowFade, rolls * lowFade, rolls * highFade};
        for (size_t i = 0; i < sources_.size(); ++i) {
            const bool isHigh = i == 0 || i == 3;
            sources_[i]->pitch = pitch * (isHigh ? highPitchMultiplier : 1);
            sources_[i]->volume = volume * (sources_.size() == 1 ? 1 : shares[i]);
        }
    }

private:
    static constexpr int Gears = 5;

    void Shift(float seconds) {
        constexpr float Settling = 5;  // 1/s
        const float share = std::abs(controller_->currentSpeed) / controller_->topSpeed;
        const float low = static_cast<float>(gear_) / Gears, high = static_cast<float>(gear_ + 1) / Gears;
        // Each gear covers a fifth of the top speed: at half of it, the third runs from 0.4 to 0.6
        // and the factor heads for 0.5. The limit of 1 keeps a frame longer than 0.2 s from
        // overshooting.
        factor_ = Lerp(factor_, std::clamp((share - low) / (high - low), 0.0f, 1.0f), std::min(1.0f, seconds * Settling));
        // Higher gears start at higher revolutions: the first at 0, the second at 0.36, the third
        // at 0.64.
        revs_ = Lerp(1 - (1 - low) * (1 - low), 1.0f, factor_);
        // One gear a frame at most. The smoothed factor_ carries over, so the revolutions don't
        // jump to the new gear's target.
        if (gear_ > 0 && share < low) --gear_;
        else if (gear_ < Gears - 1 && share > high) ++gear_;
    }

    Ref<CarController> controller_;
    Ref<VehicleSync> seats_;
    std::vector<Ref<AudioSource>> sources_;
    int gear_ = 0;
    float factor_ = 0, revs_ = 0;  // within its gear; of all that the engine can
};
COMPONENT(EngineSound) {
    using T = EngineSound;
    field("engineSoundStyle", &T::engineSoundStyle).Help("Simple takes only the highAccelClip");
    field("lowAccelClip", &T::lowAccelClip);
    field("lowDecelClip", &T::lowDecelClip);
    field("highAccelClip", &T::highAccelClip);
    field("highDecelClip", &T::highDecelClip);
    field("pitchMultiplier", &T::pitchMultiplier).Range(0, 10);
    field("lowPitchMin", &T::lowPitchMin).Range(0, 10);
    field("lowPitchMax", &T::lowPitchMax).Range(0, 10);
    field("highPitchMultiplier", &T::highPitchMultiplier).Range(0, 10);
    field("volume", &T::volume).Range(0, 10);
    field("nearDistance", &T::nearDistance).Range(0, 1000).Unit("m");
    field("farDistance", &T::farDistance).Range(0, 10000).Unit("m");
}

}  // namespace game
