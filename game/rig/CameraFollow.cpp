#include "game/rig/CameraFollow.h"

#include "engine/base/Damping.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/rig/ChaseView.h"

namespace game {

RECORD(ChaseView) {
    field("Cameradistance", &ChaseView::Cameradistance).Range(0, 100).Unit("m");
    field("Cameraheight", &ChaseView::Cameraheight).Range(-10, 100).Unit("m");
    field("CamerarotationDamping", &ChaseView::CamerarotationDamping).Range(0, 100).Unit("1/s");
    field("CameraheightDamping", &ChaseView::CameraheightDamping).Range(0, 100).Unit("1/s");
    field("CamerazoomRatio", &ChaseView::CamerazoomRatio).Range(0, 100).Help("Degrees that 50 m/s add to its field of view");
    field("CameradefaultFOV", &ChaseView::CameradefaultFOV).Range(10, 150).Unit("degrees");
    field("CameralookOffset", &ChaseView::CameralookOffset).Help("From the vehicle to what the camera looks at");
    field("CameraseesThrough", &ChaseView::CameraseesThrough)
        .Help("What hides the vehicle thins out. So would the wings of an aeroplane");
    field("CamerafollowsNose", &ChaseView::CamerafollowsNose)
        .Help("Also up and down, so that whoever dives sees where he aims");
}

COMPONENT(CameraFollow) { field.Base<TrailingCamera>(); }

namespace {

// What an approach by a share of the gap each second comes to as the time that DampedShare takes.
float SettleTime(float damping) { return damping > 0 ? std::log(100.0f) / damping : 1e6f; }

}  // namespace

void CameraFollow::OnEnable() {
    TrailingCamera::OnEnable();
    if (follow) FaceAlong(follow->EulerAngles().y);
}

void CameraFollow::Take(const ChaseView& view, float speed) {
    constexpr float SpeedOfZoom = 50, OverRoof = 0.7f;  // m/s; metres
    offset = {0, view.Cameraheight, -view.Cameradistance};
    lookOffset = view.CameralookOffset;
    nearest = Up * (lookOffset.y + OverRoof);
    damping = SettleTime(view.CameraheightDamping);
    fieldOfView = view.CameradefaultFOV + speed * view.CamerazoomRatio / SpeedOfZoom;
}

void CameraFollow::TurnByHand(Vec2 degrees) {
    if (degrees == Vec2(0)) return;
    Tilt(degrees.y);
    turned_ += degrees.x;
    rested_ = 0;
}

float CameraFollow::TurnAfter(const Following& now, float heading) {
    constexpr float DrivesOn = 1.5f, Patience = 1.2f, Level = 0.3f;  // m/s; s; a vehicle that stands on its nose has no heading
    const ChaseView* view = now.Target.Get<ChaseView>();
    if (now.IsNew) glance_ = turned_ = tilt_ = 0;
    if (!view || now.Seconds <= 0) return 0;
    const float speed = Dot(now.Step, now.Target.Forward()) / now.Seconds;
    Take(*view, Length(now.Step) / now.Seconds);
    if (speed < 0)
        offset.z += 2 * speed / std::max(view->CameraheightDamping, 1.0f);  // or it would back into the eye, which lags
    const float share = DampedShare(SettleTime(view->CamerarotationDamping), now.Seconds);
    const Vec3 ahead = Flat(now.Target.Forward());
    const float behind = Length(ahead) > Level ? DeltaAngle(heading - glance_, ToEuler(LookRotation(ahead)).y) * share : 0;
    rested_ += now.Seconds;
    const bool comesBack = rested_ > Patience && speed > DrivesOn;
    const float aside = comesBack ? -glance_ * share : std::exchange(turned_, 0.0f);
    if (comesBack) tilt_ *= 1 - share;
    glance_ = DeltaAngle(0, glance_ + aside);
    const float nose = view->CamerafollowsNose ? std::asin(std::clamp(-now.Target.Forward().y, -1.0f, 1.0f)) : 0;
    const float leaning = nose * RadiansToDegrees * std::cos(glance_ * DegreesToRadians);  // less for who looks aside
    dive_ = Lerp(dive_, leaning, now.IsNew ? 1 : share);
    return behind + aside;
}

}  // namespace game
