#include "game/match/MPCharacterTransformMonitor.h"

#include "engine/physics/Colliders.h"
#include "engine/render/DebugLayers.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "engine/scene/NamedNumbers.h"
#include "engine/scene/Stage.h"
#include "game/character/CharacterAbility.h"
#include "game/character/CharacterLocomotion.h"
#include "game/character/EventBus.h"
#include "game/character/FootEffects.h"
#include "game/match/MathUtility.h"

namespace game {

COMPONENT(MPCharacterTransformMonitor) {
    using T = MPCharacterTransformMonitor;
    field.Order(10);  // platforms have moved
    field("remote", &T::remote);
    field("groundLayers", &T::groundLayers).Help("Instead of those that are solid for the character");
    field("safePredictionLayers", &T::safePredictionLayers).Help("The same for what is in its way");
}

static void DrawCopies(LayerCanvas& canvas, World& /*world*/, const Camera& /*camera*/) {
    constexpr Color Sent = Rgb(0xFFE14A), Shown = Rgb(0x5FE6FF);
    constexpr float Radius = 0.3f;
    for (const auto* copy : Stage::Current().FindAll<MPCharacterTransformMonitor>()) {
        const Vec3 place = copy->Owner().Position(), sent = copy->ReceivedPlace();
        canvas.Shapes.Disc(place, Radius, Shown);
        canvas.Shapes.Disc(sent, Radius, Sent);
        canvas.Shapes.Line(place, sent, Sent);
    }
}
DEBUG_LAYER("copies", "Where characters of a match are, and where their owners last had them", DrawCopies);

void MPCharacterTransformMonitor::OnCreate() {
    view_ = Owner().Get<RoomView>();
    character_ = Owner().Get<CharacterLocomotion>();
    feet_ = Owner().Get<FootEffects>();
    body_.StartAt(Owner());
    // Who is put somewhere is there at once.
    EventBus::ListenOn(Owner(), *this, "OnRespawn", [this] { body_.StartAt(Owner()); });
    EventBus::ListenOn(Owner(), *this, "OnCharacterImmediateTransformChange", [this](bool) { body_.StartAt(Owner()); });
}

void MPCharacterTransformMonitor::OnStart() {
    body_.Settings = remote;
    if (!character_) return;
    body_.Settings.GroundLayers = groundLayers ? groundLayers->Value : character_->SolidObjectLayers();
    body_.Settings.SafePredictionLayers = safePredictionLayers ? safePredictionLayers->Value : character_->SolidObjectLayers();
}

bool MPCharacterTransformMonitor::Follows() const {
    if (!character_ || !view_ || !RoomClient::CurrentRoom() || view_->IsMine()) return false;
    const RagdollAbility* ragdoll = Owner().Get<RagdollAbility>();
    return body_.Platform() || (character_->IsAlive() && !(ragdoll && ragdoll->IsActive()));
}

void MPCharacterTransformMonitor::OnStep() {
    if (Follows()) body_.LookAhead(Owner());
}

void MPCharacterTransformMonitor::OnFrame() {
    if (!Follows()) return;
    const Vec3 before = Owner().Position();
    body_.Follow(Owner(), GetStage().Time.Now().Delta);
    if (feet_) feet_->canPlaceFootstep = DistanceSquared(before, Owner().Position()) > 0;
}

// Rounded, so that who stands still sends nothing.
void MPCharacterTransformMonitor::WriteState(NetWriter& out) {
    constexpr float Least = 0.01f;  // m/s
    if (!character_) return;
    const SceneObject* platform = character_->MovingPlatform();
    const int32_t platformId = RoomView::IdOf(platform);
    Vec3 place = Owner().Position();
    if (platformId != 0) {
        place = platform->ToLocal(place);
        for (int axis = 0; axis < 3; ++axis) place[axis] = MathUtility::ReduceDecimals(place[axis], 1000);
    }
    out.Write(platformId, place, Owner().EulerAngles(), MathUtility::SnapToZero(character_->Velocity(), Least));
}

void MPCharacterTransformMonitor::ReadState(NetReader& in, const RoomMessage& /*message*/) {
    const auto platformId = in.Read<int32_t>();
    BodyState state;
    in.ReadInto(state.Position, state.EulerAngles, state.Velocity);
    if (!character_) return;
    SceneObject* platform = RoomView::ObjectOf(platformId);
    if (platform && !platform->Get<Collider>()) platform = nullptr;
    if (platformId != 0 && !platform) return;  // what it was seen from is not here: the place says nothing
    if (character_->MovingPlatform() != platform) character_->SetMovingPlatform(platform);
    body_.Receive(state, platform);
}

}  // namespace game
