// What moves on an aeroplane. Each part follows the AeroplaneController, on every peer.
#include "engine/base/Damping.h"
#include "engine/physics/WheelCollider.h"
#include "engine/render/Effects.h"
#include "engine/render/MeshRenderer.h"
#include "engine/render/Values.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/scene/Tween.h"
#include "game/vehicles/AeroplaneController.h"
#include "game/vehicles/Vehicle.h"

namespace game {

// Ailerons, elevators, rudders and brakes

struct ControlSurface {
    enum class Type : uint8_t { Aileron, Elevator, Rudder, RuddervatorNegative, RuddervatorPositive, Airbrake };

    Ref<SceneObject> transform;
    float amount = 20;  // degrees
    Type type = Type::Aileron;
    // The rest position, read from the scene in OnStart and not a described field.
    Quat originalLocalRotation = Identity;

    // Gives the deflection from the rest position as Euler angles in degrees, from whatever
    // control the type listens to.
    Vec3 AnglesFor(const AeroplaneController& plane) const {
        switch (type) {
            case Type::Aileron:
                return {amount * plane.RollInput, 0, 0};
            case Type::Elevator:
                return {-amount * plane.PitchInput, 0, 0};
            case Type::Rudder:
                return {0, amount * plane.YawInput, 0};
            case Type::RuddervatorNegative:
                // The two ruddervators share yaw and oppose each other in pitch. With an amount of
                // 20, full yaw turns both by 20, full pitch turns them by -20 and 20, and both
                // together give 0 and 40.
                return {0, 0, amount * (plane.YawInput - plane.PitchInput)};
            case Type::RuddervatorPositive:
                return {0, 0, amount * (plane.YawInput + plane.PitchInput)};
            case Type::Airbrake:
                return {plane.AirBrakes ? amount : 0, 0, 0};
        }
        // Reached just by a value outside the enumeration, which then leaves the surface at rest.
        return Zero;
    }
};
RECORD(ControlSurface) {
    field("transform", &ControlSurface::transform);
    field("amount", &ControlSurface::amount).Range(-90, 90).Unit("degrees");
    field("type", &ControlSurface::type);
}

class AeroplaneControlSurfaceAnimator final : public Component {
public:
    float m_Smoothing = 5;  // 1/s
    std::vector<ControlSurface> m_ControlSurfaces;

    void OnCreate() override { m_Plane = Owner().Get<AeroplaneController>(); }
    void OnStart() override {
        // Has to happen before the first OnFrame moves anything, or a deflected position would be
        // taken for the rest. Each entry needs its transform.
        for (ControlSurface& each : m_ControlSurfaces) each.originalLocalRotation = each.transform->LocalRotation();
    }
    void OnFrame() override {
        // At a smoothing of 5 and a frame of 0.02 s a surface covers a tenth of what is missing.
        // The cap keeps a long frame from overshooting.
        const float share = std::min(1.0f, m_Smoothing * GetStage().Time.Now().Delta);
        for (const ControlSurface& each : m_ControlSurfaces) {
            // Built from the rest rotation anew in each frame, so deflections don't add up.
            const Quat wanted = each.originalLocalRotation * FromEuler(each.AnglesFor(*m_Plane));
            each.transform->SetLocalRotation(Slerp(each.transform->LocalRotation(), wanted, share));
        }
    }

private:
    Ref<AeroplaneController> m_Plane;
};
COMPONENT(AeroplaneControlSurfaceAnimator) {
    field("m_Smoothing", &AeroplaneControlSurfaceAnimator::m_Smoothing).Range(0, 100).Unit("1/s");
    field("m_ControlSurfaces", &AeroplaneControlSurfaceAnimator::m_ControlSurfaces);
}

// The propeller, about its y axis. Fast ones are only a disc, fainter the faster they are.
class AeroplanePropellerAnimator final : public Component {
public:
    Ref<SceneObject> m_PropellorModel;
    Ref<MeshRenderer> m_PropellorBlur;
    float m_ThrottleBlurStart = 0.25f, m_ThrottleBlurEnd = 0.5f, m_MaxRpm = 2000;
    // Given as a field, unlike in the other parts here, which look for their aeroplane themselves.
    Ref<AeroplaneController> m_Plane;

    void OnFrame() override {
        constexpr float DegreesPerSecond = 6, Densest = 0.45f, Faintest = 0.2f;  // of an rpm; opacity
        const float throttle = m_Plane->Throttle;
        // At 2000 rpm and half throttle this is 6000 degrees a second, or 120 in a frame of 0.02
        // s.
        m_PropellorModel->SetLocalRotation(m_PropellorModel->LocalRotation() *
                                           AngleAxis(m_MaxRpm * throttle * DegreesPerSecond * GetStage().Time.Now().Delta, Up));
        // Without a disc the model stays visible at any throttle.
        if (!m_PropellorBlur) return;
        const bool blurs = throttle > m_ThrottleBlurStart;
        const float share =
            std::clamp((throttle - m_ThrottleBlurStart) / (m_ThrottleBlurEnd - m_ThrottleBlurStart), 0.0f, 1.0f);
        // With the defaults, a throttle of 0.3 is a fifth of the way from start to end, so the
        // opacity is 0.45 - 0.2 * 0.25 = 0.4.
        m_PropellorBlur->values[StandardValue::PaneOpacity] = Lerp(Densest, Faintest, share);
        // The model and the disc swap places: one is shown exactly when the other is hidden. They
        // are touched just when their state is wrong.
        if (m_PropellorModel->IsActive() == blurs) m_PropellorModel->SetActive(!blurs);
        if (m_PropellorBlur->Owner().IsActive() != blurs) m_PropellorBlur->Owner().SetActive(blurs);
    }
};
COMPONENT(AeroplanePropellerAnimator) {
    using T = AeroplanePropellerAnimator;
    field("m_PropellorModel", &T::m_PropellorModel);
    field("m_PropellorBlur", &T::m_PropellorBlur).Help("Shown in its place while it is fast");
    field("m_ThrottleBlurStart", &T::m_ThrottleBlurStart).Range(0, 1);
    field("m_ThrottleBlurEnd", &T::m_ThrottleBlurEnd).Range(0, 1);
    field("m_MaxRpm", &T::m_MaxRpm).Range(0, 10000);
    field("m_Plane", &T::m_Plane);
}

// The exhaust beside it grows with the throttle. Its aeroplane is above it.
class JetParticleEffect final : public Component {
public:
    Color minColour{1, 1, 1, 0};

    void OnStart() override {
        m_Jet = Owner().GetInParents<AeroplaneController>();
        m_System = Owner().Get<ParticleEffect>();
        if (!m_Jet || !m_System)
            throw std::runtime_error("An exhaust needs a ParticleEffect, and an AeroplaneController above it");
        // OnFrame overwrites the effect's own values, so the full-throttle ones are kept here to
        // scale from.
        m_OriginalStartSize = m_System->startSize;
        m_OriginalLifetime = m_System->startLifetime;
        m_OriginalStartColor = m_System->startColor;
    }
    void OnFrame() override {
        constexpr float Smallest = 0.3f;
        const float throttle = m_Jet->Throttle;
        m_System->startLifetime = m_OriginalLifetime * throttle;
        // Half throttle gives 0.65 of the size and half the lifetime. The size doesn't go below
        // 0.3 of the original, while the lifetime can shrink to nothing.
        m_System->startSize = m_OriginalStartSize * Lerp(Smallest, 1, throttle);
        m_System->startColor = Lerp(minColour, m_OriginalStartColor, throttle);
        // Near zero throttle the lifetime is almost nothing, so the effect is stopped. Play and
        // Stop are called just when the state changes.
        const bool smokes = throttle > 0.01f;
        if (m_System->IsEmitting() != smokes) smokes ? m_System->Play() : m_System->Stop();
    }

private:
    Ref<AeroplaneController> m_Jet;
    Ref<ParticleEffect> m_System;
    float m_OriginalStartSize = 0, m_OriginalLifetime = 0;
    Color m_OriginalStartColor;
};
COMPONENT(JetParticleEffect) { field("minColour", &JetParticleEffect::minColour).Help("Without any throttle"); }

// The landing gear goes up while it climbs, and down while it sinks.

struct GearLeg {
    Ref<SceneObject> leg;
    Ref<WheelCollider> wheel;
    // Its rotation when fully up; partway it gets the matching share.
    Vec3 raised{0, 0, 0};  // degrees
    // Filled in by OnStart and not described as a field; the spring's travel is added to it.
    Vec3 place{0, 0, 0};   // its own at first
};
RECORD(GearLeg) {
    field("leg", &GearLeg::leg);
    field("wheel", &GearLeg::wheel).Help("Whose spring it follows");
    field("raised", &GearLeg::raised).Unit("degrees");
}

class LandingGear final : public Component {
public:
    float raiseAtAltitude = 40, lowerAtAltitude = 40;  // metres
    std::vector<GearLeg> legs;

    void OnCreate() override { m_Plane = Owner().Get<AeroplaneController>(); }
    void OnStart() override {
        for (GearLeg& each : legs) each.place = each.leg->LocalPosition();
    }
    // A wreck may have had them up. The new aeroplane stands on the ground.
    void OnEnable() override {
        isRaised_ = false;
        raised_ = 0;
    }
    void OnFrame() override {
        constexpr float Moving = 2.5f;  // s
        const float climb = Vehicle::VelocityOf(Owner()).y;
        // Height and direction must both agree, so level flight at the threshold changes nothing.
        // If raiseAtAltitude is set above lowerAtAltitude, the gear keeps its state between the
        // two.
        if (m_Plane->Altitude > raiseAtAltitude && climb > 0) isRaised_ = true;
        if (m_Plane->Altitude < lowerAtAltitude && climb < 0) isRaised_ = false;
        // Runs from 0, down, to 1, up, in 2.5 s: half a second moves it by 0.2. A change of mind
        // halfway turns it round from where it is.
        raised_ = std::clamp(raised_ + GetStage().Time.Now().Delta / Moving * (isRaised_ ? 1.0f : -1.0f), 0.0f, 1.0f);
        for (const GearLeg& each : legs) {
            const SceneObject& rest = each.wheel->Owner();
            // How far the spring has moved the wheel from its object, along the aeroplane's up. It
            // fades out as the leg folds: 0.1 m of travel counts as 0.05 at half way.
            const float lift = Dot(each.wheel->WorldPose().Position - rest.Position(), Owner().Up()) * (1 - raised_);
            each.leg->SetLocalPosition(each.place + Up * lift);
            // Set outright and not added to a rest rotation, so a lowered leg has no local
            // rotation.
            each.leg->SetLocalRotation(FromEuler(each.raised * raised_));
        }
    }

private:
    Ref<AeroplaneController> m_Plane;
    bool isRaised_ = false;
    float raised_ = 0;
};
COMPONENT(LandingGear) {
    field("raiseAtAltitude", &LandingGear::raiseAtAltitude).Range(0, 10000).Unit("m");
    field("lowerAtAltitude", &LandingGear::lowerAtAltitude).Range(0, 10000).Unit("m");
    field("legs", &LandingGear::legs);
}

}  // namespace game
