#include "game/generator/StreetPost.h"

#include "engine/physics/Colliders.h"
#include "engine/physics/RigidBody.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "engine/scene/Stage.h"
#include "engine/things/PostFall.h"
#include "game/generator/Audience.h"

namespace game {

COMPONENT(StreetPost) {}

void StreetPost::KnockOver(const Vec3& push) {
    if (IsDown()) return;
    StartRoutine(StandUpUnseen());
    const PostFall fall = PostFallAfter(push);
    Ref(Owner().Get<Collider>())->LetPass(~Layers::MaskOf("Ground"));
    body_ = Owner().Add<RigidBody>();
    body_->SetMass(Mass);
    body_->SetVelocity(fall.Velocity);
    body_->SetAngularVelocity(fall.Turning);
}

Routine StreetPost::StandUpUnseen() {
    constexpr float Rest = 60, Pause = 2, Size = 7;  // s; s; m
    const Vec3 place = Owner().Position();
    const Quat rotation = Owner().Rotation();
    const auto isSeen = [&] { return IsSeen(GetStage(), place, Size) || IsSeen(GetStage(), Owner().Position(), Size); };
    co_await Seconds(Rest);
    while (isSeen()) co_await Seconds(Pause);
    Destroy(body_.Get());
    body_ = nullptr;
    Owner().SetPositionAndRotation(place, rotation);
    Ref(Owner().Get<Collider>())->LetPass(0);
}

}  // namespace game
