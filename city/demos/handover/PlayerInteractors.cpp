/*
 * Moves a character from the street into a car and back, and lets it stop the pedestrian ahead. A
 * ray cast at intervals reports what stands in front; an interactor keeps that as the car within
 * reach, and a key starts a routine that converts or swaps the car, waits, hides the character and
 * hands it to the car's behaviour as the driver. Leaving starts at that behaviour, which calls the
 * interactor back before it cuts its own input. Both ways share the handle change_, and while it
 * runs EnterCar does nothing.
 */
#include "city/demos/handover/PlayerInteractors.h"

#include "city/demos/handover/CarInteractServices.h"
#include "city/npc/PedestrianInteractable.h"
#include "engine/base/Log.h"
#include "engine/camera/VirtualCamera.h"
#include "engine/entities/World.h"
#include "engine/input/Input.h"
#include "engine/input/Look.h"
#include "engine/physics/Queries.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "engine/scene/NamedNumbers.h"
#include "engine/scene/Stage.h"

namespace city {

COMPONENT(PlayerCarBehaviourExample) { field("exitKey", &PlayerCarBehaviourExample::exitKey); }
COMPONENT(PlayerInteractorExampleBase) {
    field("cameraOrigin", &PlayerInteractorExampleBase::cameraOrigin).Help("What the camera follows on foot");
    field("car", &PlayerInteractorExampleBase::car).Help("Within reach");
}
COMPONENT(PlayerInteractorConvertExample) {
    field.Base<PlayerInteractorExampleBase>();
    field("enterCarKey", &PlayerInteractorConvertExample::enterCarKey);
}
COMPONENT(PlayerInteractorSwitchExample) {
    field.Base<PlayerInteractorExampleBase>();
    field("enterCarKey", &PlayerInteractorSwitchExample::enterCarKey);
}
COMPONENT(PlayerInteractorCastAndConvertExample) {
    field.Base<PlayerInteractorConvertExample>();
    field("playerInteractCastExample", &PlayerInteractorCastAndConvertExample::playerInteractCastExample);
}
COMPONENT(PlayerInteractorCastAndSwitchExample) {
    field.Base<PlayerInteractorSwitchExample>();
    field("playerInteractCastExample", &PlayerInteractorCastAndSwitchExample::playerInteractCastExample);
}
COMPONENT(PlayerInteractCastExample) {
    using T = PlayerInteractCastExample;
    field("raycastLayer", Named<Layers::Names>(&T::raycastLayer)).Help("What counts");
    field("castDistance", &T::castDistance).Range(0, 100).Unit("m");
    field("castFrequncy", &T::castFrequncy).Range(0, 10).Unit("s").Help("From one cast to the next");
}
COMPONENT(PlayerInteractorNpcExample) {
    field("playerInteractCastExample", &PlayerInteractorNpcExample::playerInteractCastExample);
}
COMPONENT(PlayerCameraBehaviourExample) {
    field("_camera", &PlayerCameraBehaviourExample::_camera).Help("On foot");
    field("_carCamera", &PlayerCameraBehaviourExample::_carCamera).Help("In a car. None: the other one follows it, too");
}

// --- the car ---

bool PlayerCarBehaviourExample::EnterCar(SceneObject& playerNpc) {
    playerNpcRef = playerNpc;
    // The input is reset before the component goes on, so that the first OnFrame starts from clean
    // controls.
    EnableInput();
    SetEnabled(true);
    return true;
}

SceneObject* PlayerCarBehaviourExample::ExitCar() {
    // The driver is forgotten before anything else happens. SetEnabled(false) below can lead to
    // OnDisable, which would call ExitCar a second time if playerNpcRef were still set. With
    // nobody inside, the input is still cut and the result is null.
    const Ref<SceneObject> npc = std::exchange(playerNpcRef, {});
    if (auto* interactor = npc ? npc->Get<PlayerInteractorBase>() : nullptr) interactor->ExitCar(Owner());
    DisableInput();
    SetEnabled(false);
    return npc.Get();
}

bool PlayerCarBehaviourExample::ClickedExitCarButton() { return Input::Current().WasPressed(exitKey); }

void PlayerCarBehaviourExample::OnFrame() {
    if (ClickedExitCarButton()) ExitCar();
}

// A car that explodes or goes for another reason leaves its driver behind, unless all goes.
void PlayerCarBehaviourExample::OnDisable() {
    // After an ordinary exit playerNpcRef is empty, and this does nothing.
    if (playerNpcRef && World::FindDefault()) ExitCar();
}

// --- in and out ---

void PlayerInteractorBase::EnterCar(SceneObject& car) {
    if (!change_.Running()) change_ = StartRoutine(Enter(car));
}

// The car comes as a Ref by value, because the routine outlives the call and the object may be
// destroyed while it waits. A plain reference could not tell.
Routine PlayerInteractorBase::Enter(Ref<SceneObject> entered) {
    const Ref<SceneObject> car = ConvertCarBeforeEnter(*entered);
    if (!car) co_return;
    // Asked after the conversion, which may have added the behaviour or returned another object.
    const bool canDrive = car->Get<PlayerCarBehaviourBase>();
    if (canDrive) {
        StartEnteringCarNpcAction(*car, Owner());
        StartEnteringCarAction(*car, Owner());
        co_await Until([this] { return EnterFinished(); });
        // A destroyed car leaves nothing to hand back, and the character has not been hidden yet.
        if (!car) co_return;
    }
    // Nobody gets into a wall, nor into a car that has gone meanwhile.
    if (!canDrive || !car->IsActiveInHierarchy()) {
        if (!canDrive) Log::Information("{} cannot get into {}, which has no PlayerCarBehaviourBase.", Name(), car->Name());
        // Undoes ConvertCarBeforeEnter: in the examples the service gets the car back, just as
        // after a drive.
        BeforeExitCarInternal(*car, Owner());
        co_return;
    }
    // The character is put away before the car's behaviour takes over, and the event comes last,
    // so that its listeners find driver, input and camera in place.
    EnterCarNpcActionFinished(*car, Owner());
    EnterCarActionFinished(*car, Owner());
    SetCameraTarget(*car, /*playerNpcCamera=*/false);
    EnterCarFinished(*car);
}

void PlayerInteractorBase::EnterCarActionFinished(SceneObject& car, SceneObject& npc) {
    if (auto* behaviour = car.Get<PlayerCarBehaviourBase>()) behaviour->EnterCar(npc);
}

void PlayerInteractorBase::ExitCar(SceneObject& car) {
    // The character has to be off the car before BeforeExitCarInternal, where the service may take
    // the car away together with its children.
    StartExitCarNpcAction(car, Owner());
    BeforeExitCarInternal(car, Owner());
    SetCameraTarget(CameraOrigin(), /*playerNpcCamera=*/true);
    change_ = StartRoutine(Exit(car));
}

Routine PlayerInteractorBase::Exit(Ref<SceneObject> car) {
    co_await Until([this] { return ExitFinished(); });
    // If the car vanished during the wait, the character stays where it is, but ExitCarFinished is
    // still raised.
    if (car) ExitCarNpcActionFinished(*car, Owner());
    ExitCarFinished(Owner());
}

// --- the example ---

void PlayerInteractorExampleBase::ProcessNewCar(SceneObject* newCar) { car = IsAvailable(newCar) ? newCar : nullptr; }

// What went back to its pool is no longer there.
void PlayerInteractorExampleBase::OnFrame() {
    if (car && car->IsActiveInHierarchy() && ProcessUserInput()) EnterCar(*car);
}

// Within reach is what it gets out of. The car that was there may have gone back to the traffic, and soon drives elsewhere.
void PlayerInteractorExampleBase::EnterCarNpcActionFinished(SceneObject& entered, SceneObject& npc) {
    car = entered;
    npc.SetParent(&entered);
    npc.SetActive(false);
}

void PlayerInteractorExampleBase::StartExitCarNpcAction(SceneObject&, SceneObject& npc) {
    // The parent goes first: under a car that is switched off, the character would stay inactive
    // in spite of SetActive(true).
    npc.SetParent(nullptr);
    npc.SetActive(true);
}

// Upright, and never below a car that lies on its side.
void PlayerInteractorExampleBase::ExitCarNpcActionFinished(SceneObject& left, SceneObject&) {
    constexpr float Beside = 1.5f;
    // Only the car's yaw is used. With its roll, the left of an overturned car would point up or
    // down. Where Right is x, a car at x 10 with yaw 0 puts the character at x 8.5, at the car's
    // own height.
    const Quat heading = AngleAxis(left.EulerAngles().y, Up);
    Owner().SetPositionAndRotation(left.Position() - heading * Right * Beside, heading);
}

void PlayerInteractorExampleBase::SetCameraTarget(SceneObject& target, bool playerNpcCamera) {
    // On foot the target may be just the cameraOrigin, so the character itself is named here.
    if (SceneCamera* camera = SceneCamera::Main(GetStage())) camera->opensFor = playerNpcCamera ? Owner() : target;
    if (auto* cameras = PlayerCameraBehaviourExample::InstanceIfExist()) cameras->SetTarget(target, playerNpcCamera);
}

bool PlayerInteractorConvertExample::ProcessUserInput() { return Input::Current().WasPressed(enterCarKey); }

SceneObject* PlayerInteractorConvertExample::ConvertCarBeforeEnter(SceneObject& entered) {
    if (auto* service = PlayerCustomInteractCarServiceBase::Instance()) service->ConvertCarBeforeEnter(entered, Owner());
    // The same object comes back whatever the service did. Whether it can be driven is for Enter
    // to find out.
    return &entered;
}

void PlayerInteractorConvertExample::BeforeExitCarInternal(SceneObject& left, SceneObject&) {
    if (auto* service = PlayerCustomInteractCarServiceBase::InstanceIfExist()) service->ExitCar(left, Owner());
}

bool PlayerInteractorSwitchExample::ProcessUserInput() { return Input::Current().WasPressed(enterCarKey); }

SceneObject* PlayerInteractorSwitchExample::ConvertCarBeforeEnter(SceneObject& entered) {
    auto* service = PlayerCustomInteractSwitchCarServiceBase::InstanceIfExist();
    // Null from the service ends Enter before anything has changed, so nothing has to be undone.
    if (service) return service->ConvertCarBeforeEnter(entered, Owner());
    Log::Error("{}: its scene has no service that switches cars. Add a PlayerCustomInteractCarExampleService1.", Name());
    return nullptr;
}

void PlayerInteractorSwitchExample::BeforeExitCarInternal(SceneObject& left, SceneObject&) {
    if (auto* service = PlayerCustomInteractSwitchCarServiceBase::InstanceIfExist()) service->ExitCar(left, Owner());
}

// --- what stands in front ---

Vec3 PlayerInteractCastExample::GetCastOrigin() const {
    // Half a metre up, the ray meets the 1.8 m capsules from LetPeopleBeMet well above their
    // rounded lower ends.
    constexpr float Height = 0.5f;
    return Owner().Position() + Up * Height;
}

void PlayerInteractCastExample::OnStep() {
    const double now = GetStage().Time.Now().Elapsed;
    if (now < nextCastTime) return;
    // castFrequncy is a pause in seconds, counted from this cast and not from the planned time.
    // With 0.1, a cast at 2.03 allows the next at 2.13, and a late step is not followed by a
    // burst. With 0 it casts at each step.
    nextCastTime = now + castFrequncy;
    Report(Cast());
}

SceneObject* PlayerInteractCastExample::Cast() {
    const auto hit = CastRay(GetCastOrigin(), GetCastDirection(), castDistance, {.Layers = raycastLayer, .Triggers = false});
    // IsAvailable judges the object with the collider, before GetRootFromCollider turns it into
    // the one to report. A hit that is refused counts as nothing in front.
    return hit && IsAvailable(hit->Object) ? GetRootFromCollider(*hit->Object) : nullptr;
}

void PlayerInteractCastExample::Report(SceneObject* found) {
    // Listeners hear of changes only: a car that stays in front for ten casts raises one event.
    // OnDisable comes through here with null, so that they let go of what they had.
    if (Interactable.Get() == found) return;
    Interactable = found;
    OnCastStateChanged(found);
}

void PlayerInteractorCastAndConvertExample::OnCreate() {
    // Without a cast nothing here sets the car; then ProcessNewCar has to be called from
    // elsewhere.
    if (playerInteractCastExample) {
        playerInteractCastExample->OnCastStateChanged.Add(
            this, [this](SceneObject* reached) { PlayerInteractCastExample_OnCastStateChanged(reached); });
    }
}

void PlayerInteractorCastAndSwitchExample::OnCreate() {
    if (playerInteractCastExample) {
        playerInteractCastExample->OnCastStateChanged.Add(
            this, [this](SceneObject* reached) { PlayerInteractCastExample_OnCastStateChanged(reached); });
    }
}

// --- pedestrians ---

void PlayerInteractorNpcExample::OnCreate() {
    if (!playerInteractCastExample) return;
    playerInteractCastExample->OnCastStateChanged.Add(this, [this](SceneObject* reached) {
        // Null also when the thing in front is no pedestrian, such as a car, so an earlier person
        // is not kept.
        pedestrianInteractable = reached ? reached->Get<PedestrianInteractable>() : nullptr;
    });
}

bool PlayerInteractorNpcExample::ProcessUserInput() { return Input::Current().WasPressed(Key::E); }

void PlayerInteractorNpcExample::Interact(PedestrianInteractable& npc) { npc.Activate(); }

void PlayerInteractorNpcExample::OnFrame() {
    if (pedestrianInteractable && ProcessUserInput()) Interact(*pedestrianInteractable);
}

// --- cameras ---

void PlayerCameraBehaviourExample::SetTarget(SceneObject& target, bool playerNpcCamera) {
    if (HasCarCamera()) {
        _camera->SetEnabled(playerNpcCamera);
        _carCamera->SetEnabled(!playerNpcCamera);
    }
    // Without a car camera, _camera follows the car too. On foot its lookAt is left as it was.
    if (HasCarCamera() && !playerNpcCamera) _carCamera->follow = _carCamera->lookAt = target;
    else _camera->follow = target;
}

void PlayerCameraBehaviourExample::OnFrame() {
    const Input& input = Input::Current();
    const Vec2 byMouse = input.IsHeld(MouseButton::Right) ? LookMotion(input) : Vec2(0);
    // The mouse gives a distance already covered in this frame, the stick a speed. At 90 per
    // second and a frame of 0.02 s, the stick adds 1.8.
    const Vec2 turn = byMouse + StickLook(input) * GetStage().Time.Now().Delta;
    // The mouse part does not depend on the frame time, so without this check it would turn the
    // camera while the time stands still.
    if (turn == Vec2(0) || GetStage().Time.Scale == 0) return;
    for (const Ref<VirtualCamera>& each : {_camera, _carCamera}) {
        // The cast gives null for a missing camera as well as for one of another kind.
        auto* camera = dynamic_cast<TrailingCamera*>(each.Get());
        if (camera && camera->Enabled()) camera->TurnByHand(turn);
    }
}

}  // namespace city
