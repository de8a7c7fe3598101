/*
 * Lets a street post fall when it is pushed and puts it back later. KnockOver does nothing to a
 * post that is down; otherwise it hides the lamps and adds a body with the speeds from
 * PostFallAfter. StandUpUnseen, which it starts, waits and then undoes all of that.
 */
#include "game/generator/StreetPost.h"

#include "engine/physics/Colliders.h"
#include "engine/physics/RigidBody.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "engine/scene/Stage.h"
#include "engine/things/PostFall.h"
#include "game/generator/Audience.h"
#include "game/generator/streets/traffic/WaypointLight.h"

namespace game {

COMPONENT(StreetPost) {}

// Drivers and walkers go on by the colour that it would show: the other lights of the junction count on that.
static void ShowLamps(const SceneObject& post, bool areShown) {
    // Inactive ones are included because hidden lamps have to be found again to be shown.
    for (WaypointLight* lamp : post.GetAllInChildren<WaypointLight>(/*includeInactive=*/true))
        lamp->Owner().SetActive(areShown);
}

void StreetPost::KnockOver(const Vec3& push) {
    if (IsDown()) return;
    StartRoutine(StandUpUnseen());
    ShowLamps(Owner(), false);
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
    // Asks about both places, as the post vanishes from one and appears at the other.
    const auto isSeen = [&] { return IsSeen(GetStage(), place, Size) || IsSeen(GetStage(), Owner().Position(), Size); };
    co_await Seconds(Rest);
    while (isSeen()) co_await Seconds(Pause);
    Destroy(body_.Get());
    body_ = nullptr;
    Owner().SetPositionAndRotation(place, rotation);
    Ref(Owner().Get<Collider>())->LetPass(0);
    ShowLamps(Owner(), true);
}

}  // namespace game
