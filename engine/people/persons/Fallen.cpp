#include "engine/people/Fallen.h"

#include "engine/base/Peer.h"
#include "engine/people/Person.h"
#include "engine/physics/RigidBody.h"
#include "engine/render/SceneCamera.h"
#include "engine/render/Skinning.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace engine {

// Thrown

bool IsMetHeadOn(const HittingCar& car) {
    constexpr float Corner = 1, Middle = 0.4f;  // metres behind its front; a share of its width
    const Vec3 way = NormalizedSafe(Flat(car.Velocity));
    const float ahead = Dot(car.ToPerson, way), beside = std::abs(Dot(car.ToPerson, Cross(Up, way)));
    return ahead > car.Size.z / 2 - Corner || (ahead > 0 && beside < Middle * car.Size.x);
}

// In the middle it is always the right side, on all screens of a game.
static Vec3 SideOf(const Vec3& way, float beside) {
    constexpr float Middle = 0.15f;  // metres
    return Cross(Up, way) * (beside < -Middle ? -1.0f : 1.0f);
}

static Throw OverBonnet(const Vec3& velocity, float beside) {
    // Seen from the car, the feet rise before the bumper while he tips over the bonnet. He rolls off to the side before the
    // windscreen is there, and lies on the ground soon after: he flies as fast as the car, so he would seem to hang beside it.
    constexpr float FeetAhead = 5, HeadBack = 7.5f, Aside = 5, Lift = 1.5f;  // m/s
    const Vec3 way = Normalized(velocity), off = SideOf(way, beside) * Aside + Up * Lift;
    return {velocity + way * FeetAhead + off, velocity - way * HeadBack + off};
}

static Throw AsideOfCar(const Vec3& velocity, float beside, bool isHeadOn) {
    constexpr float AtFeet = 1.1f, AtHead = 1.2f, AtItsSide = 0.5f, Lift = 0.3f;  // shares of its speed
    constexpr float GentlyAside = 1.5f, Aside = 4, HighestLift = 2;               // m/s
    const float speed = Length(velocity), aside = std::clamp(speed, GentlyAside, Aside);
    const Vec3 off = SideOf(velocity / speed, beside) * aside + Up * std::min(speed * Lift, HighestLift);
    return {velocity * (isHeadOn ? AtFeet : AtItsSide) + off, velocity * (isHeadOn ? AtHead : AtItsSide) + off};
}

Throw Throw::ByCar(const HittingCar& car) {
    constexpr float Slow = 9, High = 2;  // m/s; metres, as vans and buses are
    const Vec3 velocity = Flat(car.Velocity);
    const float speed = Length(velocity);
    if (speed < 0.01f) return {};
    const float beside = Dot(car.ToPerson, Cross(Up, velocity / speed));
    const bool isHeadOn = IsMetHeadOn(car);
    if (isHeadOn && speed > Slow && car.Size.y < High) return OverBonnet(velocity, beside);
    return AsideOfCar(velocity, beside, isHeadOn);
}

Throw Throw::OutOfCar(const Vec3& velocity) {
    constexpr float AtFeet = 0.4f, AtHead = 0.8f, Fastest = 12;
    const Vec3 speed = NormalizedSafe(Flat(velocity)) * std::min(Length(Flat(velocity)), Fastest);
    return {speed * AtFeet, speed * AtHead};
}

// A limp body whose feet stay under it would stand for a third of a second, and draw more shots.
Throw Throw::ByShot(const Vec3& way) {
    constexpr float AtFeet = -2, AtHead = 3, Down = 2;  // m/s
    const Vec3 along = NormalizedSafe(Flat(way));
    return {along * AtFeet, along * AtHead - Up * Down};
}

// It sweeps him off his feet: whoever flew upright would seem to have lived through it.
Throw Throw::ByBlast(const Vec3& way) {
    constexpr float AtFeet = 11, AtHead = 1, Lift = 4.5f;  // m/s
    const Vec3 away = NormalizedSafe(Flat(way));
    return {away * AtFeet + Up * Lift, away * AtHead + Up * Lift};
}

void ThrowLimp(const SceneObject& person, const Throw& how) {
    constexpr float HeadHeight = 1.7f;  // metres
    if (how.Feet == Zero && how.Head == Zero) return;
    for (RigidBody* limb : person.GetAllInChildren<RigidBody>()) {
        if (&limb->Owner() == &person || limb->IsKinematic()) continue;
        const float height = std::clamp((limb->Position().y - person.Position().y) / HeadHeight, 0.0f, 1.0f);
        limb->SetVelocity(Lerp(how.Feet, how.Head, height));
    }
}

// The dead

static PerPeer<std::vector<LyingBody*>> All;

constexpr float BodyRadius = 1.5f;

LyingBody::LyingBody(const SceneObject& body) : since_(body.GetStage().Time.Now().Elapsed) {
    const std::vector<RigidBody*> parts = body.GetAllInChildren<RigidBody>();
    limb_ = parts.empty() ? body : parts.back()->Owner();
    lastSeen_ = SceneCamera::DistanceIfLookedAt(Place(), BodyRadius) ? since_ : -INFINITY;
    All->push_back(this);
    if (All->size() <= Most) return;
    const auto remoteness = [&](const LyingBody* one) {
        const std::optional<float> distance = SceneCamera::DistanceIfLookedAt(one->Place(), BodyRadius);
        return distance ? *distance * (since_ - one->since_) : INFINITY;
    };
    (*std::ranges::max_element(*All, {}, remoteness))->isOneTooMany_ = true;
}

LyingBody::~LyingBody() { std::erase(*All, this); }

Vec3 LyingBody::Place() const { return limb_ ? limb_->Position() : Vec3(NAN); }

bool LyingBody::MayGo() {
    constexpr double Unseen = 10;  // seconds: whoever turns round for a moment finds everybody where they lay
    constexpr double BetweenLooks = 0.5;
    constexpr double Longest = 120;  // seconds: somebody always looks at a busy corner
    constexpr float Near = 10;       // metres: there a body never vanishes before one's eyes
    if (!limb_ || isOneTooMany_) return true;
    const double now = limb_->GetStage().Time.Now().Elapsed;
    if (now < nextLook_) return false;
    nextLook_ = now + BetweenLooks;
    const std::optional<float> distance = SceneCamera::DistanceIfLookedAt(Place(), BodyRadius);
    if (distance) lastSeen_ = now;
    return now - lastSeen_ > Unseen || (distance && *distance > Near && now - since_ > Longest);
}

// Left behind

class BodyLeftBehind final : public Component {
    void OnFrame() override {
        if (!lying_) lying_ = std::make_unique<LyingBody>(Owner());
        if (lying_->MayGo()) Destroy(&Owner());
    }
    std::unique_ptr<LyingBody> lying_;
};
COMPONENT(BodyLeftBehind) {}

void LeaveBody(const Person& person, Scene& scene) {
    const SceneObject& left = person.Owner();
    const std::vector<SkinnedRenderer*> looks = left.GetAllInChildren<SkinnedRenderer>();
    const auto look = std::ranges::find_if(looks, [](const SkinnedRenderer* each) { return each->IsActiveAndEnabled(); });
    if (!person.HasBody() || look == looks.end()) return;
    Stage& stage = person.GetStage();
    SceneObject& object = stage.Create("Body of " + left.Name());
    stage.MoveToScene(object, scene);
    object.SetPositionAndRotation(left.Position(), left.Rotation());
    object.SetLayer(left.Layer());
    Person& body = object.Add<Person>();
    body.recipe = person.recipe;
    body.Build();
    body.Renderer().mesh = (*look)->mesh;
    body.Renderer().tint = (*look)->tint;
    body.Renderer().values = (*look)->values;
    for (const Bone bone : AllBones) {
        body.BoneObject(bone).SetLocalPosition(person.BoneObject(bone).LocalPosition());
        body.BoneObject(bone).SetLocalRotation(person.BoneObject(bone).LocalRotation());
    }
    body.SetLimp(true);
    for (const Bone bone : AllBones) {
        const RigidBody* before = person.BoneObject(bone).Get<RigidBody>();
        RigidBody* limb = body.BoneObject(bone).Get<RigidBody>();
        if (!before || !limb) continue;
        limb->SetVelocity(before->Velocity());
        if (before->IsSleeping()) limb->Sleep();
    }
    object.Add<BodyLeftBehind>();
}

}  // namespace engine
