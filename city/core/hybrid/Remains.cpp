/*
 * Decides when a dead body may be taken away without the player noticing. Bodies enter a shared
 * list when made and leave it when destroyed. Whoever owns one asks MayGo repeatedly; it agrees
 * once the body is long unseen, has lost its limb or was picked as one too many.
 */
#include "city/core/Remains.h"

#include "engine/base/Peer.h"
#include "engine/physics/RigidBody.h"
#include "engine/render/SceneCamera.h"
#include "engine/render/ViewVolume.h"
#include "engine/scene/Stage.h"

namespace city {

// A place that is NAN fails the distance test and so counts as not seen.
std::optional<float> DistanceIfLookedAt(const Vec3& place, float radius) {
    constexpr float FarAway = 150;  // metres
    const Stage* stage = Stage::FindCurrent();
    const SceneCamera* camera = stage ? SceneCamera::Main(*stage) : nullptr;
    if (!camera) return std::nullopt;
    const Camera eyes = camera->View();
    const float distance = Distance(eyes.Position, place);
    const bool isSeen = distance <= FarAway && ViewVolume(eyes.ViewProjection()).Touches(place, radius);
    return isSeen ? std::optional(distance) : std::nullopt;
}

static PerPeer<std::vector<LyingBody*>> All;

constexpr float BodyRadius = 1.5f;

LyingBody::LyingBody(const SceneObject& body) : since_(body.GetStage().Time.Now().Elapsed) {
    const std::vector<RigidBody*> parts = body.GetAllInChildren<RigidBody>();
    // The last part stands for the whole body, as limbs move away from the root when they fall.
    limb_ = parts.empty() ? body : parts.back()->Owner();
    // A body made out of sight starts at -INFINITY, so it needn't wait the 10 seconds.
    lastSeen_ = DistanceIfLookedAt(Place(), BodyRadius) ? since_ : -INFINITY;
    All->push_back(this);
    if (All->size() <= Most) return;
    // Unseen bodies go first, then those far away and long dead: 20 metres and 30 seconds give
    // 600, 50 metres and 5 seconds only 250. The new body has age 0, so in view it scores 0.
    const auto remoteness = [&](const LyingBody* one) {
        const std::optional<float> distance = DistanceIfLookedAt(one->Place(), BodyRadius);
        return distance ? *distance * (since_ - one->since_) : INFINITY;
    };
    (*std::ranges::max_element(*All, {}, remoteness))->isOneTooMany_ = true;
}

LyingBody::~LyingBody() { std::erase(*All, this); }

Vec3 LyingBody::Place() const { return limb_ ? limb_->Position() : Vec3(NAN); }

bool LyingBody::MayGo() {
    constexpr double Unseen = 10;  // seconds: whoever turns round for a moment finds everybody where they lay
    constexpr double BetweenLooks = 0.5;
    if (!limb_ || isOneTooMany_) return true;
    const double now = limb_->GetStage().Time.Now().Elapsed;
    if (now < nextLook_) return false;
    nextLook_ = now + BetweenLooks;
    if (DistanceIfLookedAt(Place(), BodyRadius)) lastSeen_ = now;
    return now - lastSeen_ > Unseen;
}

}  // namespace city
