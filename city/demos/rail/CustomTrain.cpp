/*
 * Drives a train round a closed spline by moving the rigid bodies of its cars. In each fixed step
 * LocomotiveEngine first turns the throttle into Speed, then CustomTrainController turns Speed
 * into a share of the spline and hands the same share to each car, so that their gaps stay as they
 * began. Stations act on the movement through the throttle alone: entering one closes it,
 * completing the stop opens it. The cars are gathered in OnCreate and get their spline in OnStart,
 * and both must have happened before a step may move them.
 */
#include "city/demos/rail/CustomTrain.h"

#include "city/transport/TrainAuthorings.h"
#include "engine/base/Log.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/RigidBody.h"
#include "engine/scene/Describe.h"
#include "engine/scene/EditAction.h"
#include "engine/scene/Stage.h"

namespace city {

COMPONENT(LocomotiveEngine) {
    using T = LocomotiveEngine;
    field("maxSpeed", &T::maxSpeed).Range(0, 100).Unit("m/s");
    field("acceleration", &T::acceleration).Range(0.01, 100).Unit("m/s²");
    field("deacceleration", &T::deacceleration).Range(0.01, 100).Unit("m/s²");
    field("throttle", &T::throttle).Range(0, 1).Help("Above 0 it drives from the start");
    field.Order(-1);  // the speed of a step is known before anything moves
}
COMPONENT(TrainWagonController) {
    field("rb", &TrainWagonController::rb);
    field("splinePosition", &TrainWagonController::splinePosition).Range(0, 1).Help("Where it starts");
}
COMPONENT(CustomTrainController) {
    using T = CustomTrainController;
    field("splineContainer", &T::splineContainer);
    field("trainRuntimeAuthoring", &T::trainRuntimeAuthoring).Help("Lists the wagons");
    field("locomotiveEngine", &T::locomotiveEngine);
    field("delay", &T::delay).Range(0, 60).Unit("s").Help("Between coming to rest and the start of the stop");
}
EDIT_ACTION(CustomTrainController, "Place the train", &CustomTrainController::PlaceTrain);

void LocomotiveEngine::OnStep() {
    const float seconds = GetStage().Time.FixedStep;
    Speed += (throttle > 0 ? acceleration : -deacceleration) * seconds;
    // The clamp ends braking at exactly 0, which the controller's OnStep compares with. At a
    // deacceleration of 3 and a step of 0.02 s, 0.05 m/s would become -0.01 and is held at 0.
    Speed = std::clamp(Speed, 0.0f, maxSpeed);
}

// One car

void TrainWagonController::SetSplinePosition(double place) {
    place_ = place;
    splinePosition = static_cast<float>(place);
}

void TrainWagonController::Init(SplineContainer& splineContainer) {
    splineContainer_ = splineContainer;
    if (!rb) rb = Owner().Get<RigidBody>();
    // After SetSplinePosition the float is just the rounded place_, and the exact value stays. If
    // the two differ, splinePosition was set by itself, and it wins.
    if (static_cast<float>(place_) != splinePosition) place_ = static_cast<double>(splinePosition);
}

void TrainWagonController::Move(double splineDt) {
    place_ += splineDt;
    // One subtraction is enough while a step is shorter than a whole round: 0.999 + 0.002 becomes
    // 0.001.
    if (place_ > 1) place_ -= 1;
    const SplineContainer::Point there = splineContainer_->Evaluate(place_);
    // The height comes from the car and not from the spline, unlike in Place, which takes over all
    // three coordinates.
    rb->MovePosition({there.Position.x, Owner().Position().y, there.Position.z});
    rb->MoveRotation(LookRotation(there.Tangent));
}

void TrainWagonController::Place(const SplineContainer& spline, double place) {
    const SplineContainer::Point there = spline.Evaluate(place);
    Owner().SetPositionAndRotation(there.Position, LookRotation(there.Tangent));
    SetSplinePosition(place);
}

// The train

void CustomTrainController::OnCreate() {
    TrainBehaviour::OnCreate();
    wagonControllers_.emplace_back(Owner().Get<TrainWagonController>());
    for (const Ref<TrainWagonRuntimeAuthoring>& wagon : trainRuntimeAuthoring->wagons) {
        // A wagon without a controller is reported and left out; the others still drive.
        if (auto* controller = wagon->Owner().Get<TrainWagonController>()) wagonControllers_.emplace_back(controller);
        else Log::Error("{} doesn't have 'TrainWagonController' component", wagon->Name());
    }
}

void CustomTrainController::OnStart() {
    if (!splineContainer) return;
    for (const Ref<TrainWagonController>& wagon : wagonControllers_) wagon->Init(*splineContainer);
}

void CustomTrainController::OnStep() {
    if (!splineContainer || locomotiveEngine->Speed == 0) return;
    const auto metres = static_cast<double>(locomotiveEngine->Speed * GetStage().Time.FixedStep);
    // At 5 m/s and a step of 0.02 s the train covers 0.1 m, which on a spline of 200 m is a share
    // of 0.0005.
    const double splineDt = metres / static_cast<double>(splineContainer->Length());
    for (const Ref<TrainWagonController>& wagon : wagonControllers_) wagon->Move(splineDt);
}

void CustomTrainController::ProcessEnteredStation() {
    locomotiveEngine->throttle = 0;
    TrainBehaviour::ProcessEnteredStation();
}

void CustomTrainController::ProcessStationComplete() { locomotiveEngine->throttle = 1; }

bool CustomTrainController::ShouldWait() const { return locomotiveEngine->Speed > 0.01f; }

void CustomTrainController::PlaceTrain() {
    const double front = splineContainer->Nearest(Owner().Position());
    Ref(Owner().Get<TrainWagonController>())->Place(*splineContainer, front);
    // From the middle of one car to the middle of the next: with a length of 10 and an offset of
    // 1, the wagons stand 11, 22 and 33 m behind.
    const float step = Ref(Owner().Get<BoxCollider>())->Size().z + trainRuntimeAuthoring->wagonOffset;
    float behind = 0;
    for (const Ref<TrainWagonRuntimeAuthoring>& wagon : trainRuntimeAuthoring->wagons) {
        // Counted before the check, so a wagon without a controller still leaves its gap in the
        // row.
        behind += step;
        if (auto* controller = wagon->Owner().Get<TrainWagonController>())
            controller->Place(*splineContainer, splineContainer->AtDistance(front, -behind));
    }
}

}  // namespace city
