/*
 * Gives an aeroplane two looped sounds, engine and wind, and retunes them in each frame from what
 * the AeroplaneController beside it reports. OnStart has to find that controller and start both
 * sources before OnFrame can use them. Where there is no client, the component switches itself off
 * and makes no sources.
 */
#include "engine/audio/AudioClip.h"
#include "engine/audio/AudioSource.h"
#include "engine/scene/Describe.h"
#include "game/vehicles/AeroplaneController.h"
#include "game/vehicles/Vehicle.h"

namespace game {

// The engine of the aeroplane beside it follows the throttle, and the wind the speed.
class AeroplaneAudio final : public Component {
public:
    Ref<AudioClip> m_EngineSound, m_WindSound;
    float m_EngineMinThrottlePitch = 0.4f, m_EngineMaxThrottlePitch = 2, m_EngineFwdSpeedMultiplier = 0.002f;
    float m_WindBasePitch = 0.2f, m_WindSpeedPitchFactor = 0.004f, m_WindMaxSpeedVolume = 100;  // m/s for its full volume
    // Despite its name, engineMasterVolume is a divisor in OnFrame, while windMasterVolume is a
    // factor.
    float engineMasterVolume = 0.5f, engineMinDistance = 50, engineMaxDistance = 1000;
    float windMasterVolume = 0.5f, windMinDistance = 10, windMaxDistance = 100;

    void OnStart() override {
        m_Plane = Owner().Get<AeroplaneController>();
        if (!m_Plane->isClient()) return SetEnabled(false);
        engine_ = Begin(m_EngineSound, engineMinDistance, engineMaxDistance);
        wind_ = Begin(m_WindSound, windMinDistance, windMaxDistance);
    }

    void OnFrame() override {
        const float power = m_Plane->Throttle, speed = Length(Vehicle::VelocityOf(Owner()));
        // With the defaults, half throttle gives a pitch of 1.2, and 100 m/s forwards adds 0.2 to
        // it.
        engine_->pitch = Lerp(m_EngineMinThrottlePitch, m_EngineMaxThrottlePitch, power) +
                         m_Plane->ForwardSpeed * m_EngineFwdSpeedMultiplier;
        // At the default of 0.5, a throttle of 0.25 gives half the volume, and from 0.5 on it is
        // full.
        engine_->volume = std::min(1.0f, power / engineMasterVolume);
        wind_->pitch = m_WindBasePitch + speed * m_WindSpeedPitchFactor;
        // The wind counts speed in any direction, the engine just the way forwards. At 50 m/s this
        // is 0.5 * 0.5 = 0.25.
        wind_->volume = std::min(1.0f, speed / m_WindMaxSpeedVolume) * windMasterVolume;
    }

private:
    Ref<AudioSource> Begin(const Ref<AudioClip>& clip, float nearDistance, float farDistance) {
        AudioSource& source = Owner().Add<AudioSource>();
        source.clip = clip;
        source.loop = true;
        // Silent until OnFrame sets the first real volume, so the loop doesn't start with a bang.
        source.volume = 0;
        source.nearDistance = nearDistance;
        source.farDistance = farDistance;
        source.Play();
        return source;
    }

    Ref<AeroplaneController> m_Plane;
    Ref<AudioSource> engine_, wind_;
};
COMPONENT(AeroplaneAudio) {
    using T = AeroplaneAudio;
    field("m_EngineSound", &T::m_EngineSound);
    field("m_WindSound", &T::m_WindSound);
    field("m_EngineMinThrottlePitch", &T::m_EngineMinThrottlePitch).Range(0, 10);
    field("m_EngineMaxThrottlePitch", &T::m_EngineMaxThrottlePitch).Range(0, 10);
    field("m_EngineFwdSpeedMultiplier", &T::m_EngineFwdSpeedMultiplier).Range(0, 1).Help("Pitch for each m/s");
    field("m_WindBasePitch", &T::m_WindBasePitch).Range(0, 10);
    field("m_WindSpeedPitchFactor", &T::m_WindSpeedPitchFactor).Range(0, 1).Help("Pitch for each m/s");
    field("m_WindMaxSpeedVolume", &T::m_WindMaxSpeedVolume).Range(1, 1000).Unit("m/s").Help("At which it is loudest");
    // The lower bound is above zero because OnFrame divides the throttle by it. The same goes for
    // m_WindMaxSpeedVolume.
    field("engineMasterVolume", &T::engineMasterVolume).Range(0.01f, 1).Help("The share of its power at which it is loudest");
    field("engineMinDistance", &T::engineMinDistance).Range(0, 10000).Unit("m");
    field("engineMaxDistance", &T::engineMaxDistance).Range(0, 10000).Unit("m");
    field("windMasterVolume", &T::windMasterVolume).Range(0, 1);
    field("windMinDistance", &T::windMinDistance).Range(0, 10000).Unit("m");
    field("windMaxDistance", &T::windMaxDistance).Range(0, 10000).Unit("m");
}

}  // namespace game
