#include "game/match/MPRigidbody.h"

#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "engine/scene/NamedNumbers.h"
#include "engine/scene/Stage.h"
#include "game/character/NetworkInfo.h"

namespace game {

RECORD(RemoteBodySettings) {
    using T = RemoteBodySettings;
    field("Rate", &T::Rate).Range(0, 1000).Unit("1/s").Help("Of the gap that it closes while it doesn't predict");
    field("PredictPosition", &T::PredictPosition).Help("It goes on with the speed that it was sent");
    field("SafePrediction", &T::SafePrediction).Help("But only while nothing is in a ball around it");
    field("SafePredictionCheckRadius", &T::SafePredictionCheckRadius).Range(0, 100).Unit("m");
    field("SafePredictionCheckHeight", &T::SafePredictionCheckHeight).Range(-100, 100).Unit("m");
    field("SafePredictionLayers", Named<Layers::Names>(&T::SafePredictionLayers));
    field("GroundLayers", Named<Layers::Names>(&T::GroundLayers)).Help("It never sinks into these");
    field("GroundSnapRange", &T::GroundSnapRange).Range(0, 100).Unit("m").Help("In which it is pulled down while it falls");
    field("MaxDeviation", &T::MaxDeviation).Unit("m").Help("Across and upwards from where it was sent; 0: no limit");
    field("SimulateLostFrames", &T::SimulateLostFrames).Range(0, 1000).Help("Takes over only each n-th frame, for tests");
}
// Platforms move before those who stand on them.
COMPONENT(MPRigidbody) { field.Order(-10); }
COMPONENT(MPRigidbodyAdvanced) {
    field.Base<MPRigidbody>();
    field.Order(-10);
    field("remote", &MPRigidbodyAdvanced::remote);
}

RemoteBodySettings MPRigidbody::Following() const {
    return {.Rate = 15, .PredictPosition = false, .GroundLayers = 0, .MaxDeviation = {0, 0}};
}

void MPRigidbody::OnCreate() {
    rigidbody_ = Owner().Get<RigidBody>();
    wasKinematic_ = rigidbody_ && rigidbody_->IsKinematic();
    body_.Settings = Following();
}

void MPRigidbody::OnStart() {
    if (RoomView* view = Owner().Get<RoomView>()) view->AddStream(*this);
}

void MPRigidbody::OnStep() {
    RefreshMasterControl();
    if (!*isMaster_) body_.LookAhead(Owner());
}

void MPRigidbody::OnFrame() {
    RefreshMasterControl();
    if (!*isMaster_) body_.Follow(Owner(), GetStage().Time.Now().Delta);
}

void MPRigidbody::RefreshMasterControl() {
    const bool isMaster = !RoomClient::CurrentRoom() || RoomClient::IsMasterClient();
    if (isMaster_ == isMaster) return;
    isMaster_ = isMaster;
    if (rigidbody_) rigidbody_->SetKinematic(!isMaster || wasKinematic_);
    if (!isMaster) return body_.StartAt(Owner());
    // Whoever takes over goes on with the motion that was seen.
    if (rigidbody_ && !wasKinematic_) rigidbody_->SetVelocity(body_.Received().Velocity);
}

void MPRigidbody::WriteState(NetWriter& out) {
    out.Write(Owner().Position(), Owner().EulerAngles());
    if (SendsVelocity() && rigidbody_) out.Write(rigidbody_->Velocity());
}

void MPRigidbody::ReadState(NetReader& in, const RoomMessage& /*message*/) {
    BodyState state;
    in.ReadInto(state.Position, state.EulerAngles);
    if (SendsVelocity() && rigidbody_) in.ReadInto(state.Velocity);
    body_.Receive(state, /*platform=*/nullptr);
}

}  // namespace game
