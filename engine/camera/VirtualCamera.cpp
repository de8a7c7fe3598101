#include "engine/camera/VirtualCamera.h"

#include "engine/base/Damping.h"
#include "engine/base/Peer.h"
#include "engine/base/Random.h"
#include "engine/physics/Queries.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace engine {

COMPONENT(VirtualCamera) {
    using T = VirtualCamera;
    field("follow", &T::follow);
    field("lookAt", &T::lookAt);
    field("priority", &T::priority).Help("The highest is live, and of equal ones the last that was switched on");
    field("fieldOfView", &T::fieldOfView).Range(1, 179).Unit("degrees");
    field("offset", &T::offset).Unit("m").Help("From what it follows");
    field("turnsWithTarget", &T::turnsWithTarget).Help("The offset does, and the view while there is nothing to look at");
    field("damping", &T::damping).Range(0, 60).Unit("s").Help("In which it catches up with what it follows");
    field("obstacleLayers", &T::obstacleLayers).Help("One bit for each layer that may not hide its target");
}

COMPONENT(OrbitCamera) {
    field.Base<VirtualCamera>();
    field("horizontalAxis", &OrbitCamera::horizontalAxis).Unit("degrees");
    field("verticalAxis", &OrbitCamera::verticalAxis).Range(0, 1);
    field("bottomRing", &OrbitCamera::bottomRing).Unit("m").Help("Radius and height");
    field("middleRing", &OrbitCamera::middleRing).Unit("m");
    field("topRing", &OrbitCamera::topRing).Unit("m");
}

COMPONENT(CameraNoise) {
    field("amplitudeGain", &CameraNoise::amplitudeGain).Range(0, 100);
    field("frequencyGain", &CameraNoise::frequencyGain).Range(0, 100);
    field("shift", &CameraNoise::shift).Unit("m").Help("At a gain of 1");
    field("turn", &CameraNoise::turn).Unit("degrees").Help("At a gain of 1");
}

COMPONENT(CameraDirector) {
    field("blendSeconds", &CameraDirector::blendSeconds).Range(0, 60).Unit("s").Help("0 cuts");
    field.Order(10000);  // late hooks turn what the cameras follow
}

namespace {

PerPeer<uint64_t> switches;

float SmoothStep(float share) { return share * share * (3 - 2 * share); }

// Perlin noise along a line, from -1 to 1.
float Noise(double at, uint32_t channel) {
    const double cell = std::floor(at);
    const auto share = static_cast<float>(at - cell);
    const auto slope = [&](uint32_t ahead) {
        return RandomGenerator::FromIndex((static_cast<uint32_t>(cell) + ahead) * 8 + channel).NextFloat(-2, 2);
    };
    return Lerp(slope(0) * share, slope(1) * (share - 1), SmoothStep(share));
}

}  // namespace

// One camera

void VirtualCamera::OnEnable() {
    switchedOn_ = ++*switches;
    followed_ = nullptr;
}

void VirtualCamera::Cut() {
    wantsCut_ = true;
    followed_ = nullptr;
}

CameraPose VirtualCamera::Advance(float seconds) {
    CameraPose pose{Owner().Position(), Owner().Rotation(), fieldOfView};
    if (follow) pose.Position = PlaceBehind(*follow, seconds);
    if (follow && turnsWithTarget) pose.Rotation = follow->Rotation();
    const Vec3 way = lookAt ? lookAt->Position() - pose.Position : Zero;
    if (LengthSquared(way) > 1e-6f) {  // otherwise it stands where it is to look at
        // Straight up or down there is no heading, so the picture's upper edge keeps the one that it had.
        const bool isVertical = LengthSquared(Flat(way)) < 1e-6f;
        pose.Rotation = isVertical ? FromEuler({way.y > 0 ? -90 : 90, ToEuler(pose.Rotation).y, 0}) : LookRotation(way);
    }
    Owner().SetPositionAndRotation(pose.Position, pose.Rotation);
    if (CameraNoise* noise = Owner().Get<CameraNoise>(); noise && noise->Enabled()) noise->Shake(pose, seconds);
    return pose;
}

// An obstacle pulls it in at once, and lets it out slowly.
Vec3 VirtualCamera::PlaceBehind(const SceneObject& target, float seconds) {
    constexpr float BackingOut = 0.8f;  // seconds
    const bool isNew = std::exchange(followed_, follow) != follow;
    anchor_ = isNew ? target.Position() : Lerp(anchor_, target.Position(), DampedShare(damping, seconds));
    const Vec3 wanted = anchor_ + OffsetFrom(target);
    if (obstacleLayers == 0) return wanted;

    const Vec3 seen = lookAt ? lookAt->Position() : target.Position();
    const float free = FreeShare(seen, wanted);
    reach_ = isNew ? free : std::min(free, Lerp(reach_, free, DampedShare(BackingOut, seconds)));
    return Lerp(seen, wanted, reach_);
}

Vec3 VirtualCamera::OffsetFrom(const SceneObject& target) { return turnsWithTarget ? target.Rotation() * offset : offset; }

float VirtualCamera::FreeShare(const Vec3& from, const Vec3& to) const {
    constexpr float Radius = 0.2f;  // around the near plane
    const float length = Distance(from, to);
    const QueryFilter obstacles{.Layers = obstacleLayers, .Triggers = false, .WorldOf = follow.Get()};
    for (const Hit& hit : CastSphereAll(from, Radius, to - from, length, obstacles)) {
        if (hit.Distance > 0) return hit.Distance / length;  // what it touches from the start is the target itself
    }
    return 1;
}

Vec3 OrbitCamera::OffsetFrom(const SceneObject&) {
    verticalAxis = std::clamp(verticalAxis, 0.0f, 1.0f);
    horizontalAxis = DeltaAngle(0, horizontalAxis);
    const float off = 2 * verticalAxis - 1;  // on the parabola through the rings
    const Vec2 ring =
        middleRing + (topRing - bottomRing) * (off / 2) + ((topRing + bottomRing) / 2.0f - middleRing) * (off * off);
    return AngleAxis(horizontalAxis, Up) * (offset + Vec3(0, ring.y, -ring.x));
}

void CameraNoise::Shake(CameraPose& pose, float seconds) {
    constexpr float Frequency = 5;  // swings a second, at a gain of 1
    if (amplitudeGain == 0) return;
    phase_ += seconds * Frequency * std::max(0.0f, frequencyGain);
    const auto swing = [&](uint32_t first) {
        const auto channel = [&](uint32_t number) { return Noise(phase_ + 0.37 * number, number); };
        return Vec3(channel(first), channel(first + 1), channel(first + 2)) * amplitudeGain;
    };
    pose.Position += pose.Rotation * (shift * swing(0));
    pose.Rotation = pose.Rotation * FromEuler(turn * swing(3));
}

// The director

VirtualCamera* CameraDirector::Choose() const {
    std::vector<VirtualCamera*> cameras = GetStage().FindAll<VirtualCamera>();
    std::erase_if(cameras, [](const VirtualCamera* camera) { return !camera->Enabled(); });
    const auto rank = [](const VirtualCamera* camera) { return std::pair(camera->priority, camera->switchedOn_); };
    return cameras.empty() ? nullptr : std::ranges::max(cameras, {}, rank);
}

void CameraDirector::OnLateFrame() {
    VirtualCamera* chosen = Choose();
    const Ref<VirtualCamera> before = std::exchange(live_, chosen);
    if (!chosen) {
        shown_.reset();
        blend_.reset();
        return;
    }
    if (before != live_ && shown_) blend_ = Blend{blend_ ? nullptr : before, *shown_};
    if (std::exchange(chosen->wantsCut_, false)) blend_.reset();

    const float seconds = GetStage().Time.Now().Delta;
    shown_ = Blended(chosen->Advance(seconds), seconds);
    Owner().SetPositionAndRotation(shown_->Position, shown_->Rotation);
    if (SceneCamera* camera = Owner().Get<SceneCamera>()) camera->fieldOfView = shown_->FieldOfView;
}

CameraPose CameraDirector::Blended(const CameraPose& to, float seconds) {
    if (blend_ && (blend_->Seconds += seconds) >= blendSeconds) blend_.reset();
    if (!blend_) return to;
    if (blend_->Outgoing) blend_->From = blend_->Outgoing->Advance(seconds);
    const CameraPose& from = blend_->From;
    const float share = SmoothStep(blend_->Seconds / blendSeconds);
    return {Lerp(from.Position, to.Position, share), Slerp(from.Rotation, to.Rotation, share),
            Lerp(from.FieldOfView, to.FieldOfView, share)};
}

}  // namespace engine
