#pragma once

#include "city/utility/SingletonSceneComponent.h"
#include "engine/input/Buttons.h"
#include "engine/scene/Event.h"
#include "engine/scene/SceneObject.h"

namespace engine {
class VirtualCamera;
}

// How a character that is the game's own gets into cars and out of them, and stops pedestrians. The bases run the order of
// things; a game overrides the steps. The examples press keys, and hide the character in the car.
namespace city {

class PedestrianInteractable;

// On a car that the character can drive.
class PlayerCarBehaviourBase : public Component {
public:
    virtual bool EnterCar(SceneObject& playerNpc) = 0;
    virtual SceneObject* ExitCar() = 0;  // the character; null: nobody was in it
    virtual void Init() {}
};

// Is on only while somebody drives.
class PlayerCarBehaviourExample : public PlayerCarBehaviourBase {
public:
    Key exitKey = Key::E;
    Ref<SceneObject> playerNpcRef;  // who is inside

    bool EnterCar(SceneObject& playerNpc) override;
    SceneObject* ExitCar() override;
    virtual bool ClickedExitCarButton();
    virtual void EnableInput() {}
    virtual void DisableInput() {}

    void OnCreate() override { SetEnabled(false); }
    void OnFrame() override;
    void OnDisable() override;
};

// On the character.
class PlayerInteractorBase : public Component {
public:
    Event<SceneObject&> EnterCarFinished;  // the car
    Event<SceneObject&> ExitCarFinished;   // the character

    // Both take their time, during which further calls of EnterCar do nothing.
    void EnterCar(SceneObject& car);
    void ExitCar(SceneObject& car);

    virtual SceneObject& CameraOrigin() = 0;
    // The car to get into. Null: the character stays on foot.
    virtual SceneObject* ConvertCarBeforeEnter(SceneObject& car) = 0;
    virtual void BeforeExitCarInternal(SceneObject& car, SceneObject& npc) = 0;
    virtual void StartEnteringCarNpcAction(SceneObject& /*car*/, SceneObject& /*npc*/) {}
    virtual void StartEnteringCarAction(SceneObject& /*car*/, SceneObject& /*npc*/) {}
    virtual bool EnterFinished() { return true; }
    virtual void EnterCarNpcActionFinished(SceneObject& car, SceneObject& npc) = 0;
    virtual void EnterCarActionFinished(SceneObject& car, SceneObject& npc);
    virtual void StartExitCarNpcAction(SceneObject& car, SceneObject& npc) = 0;
    virtual void ExitCarNpcActionFinished(SceneObject& car, SceneObject& npc) = 0;
    virtual bool ExitFinished() { return true; }
    virtual void SetCameraTarget(SceneObject& target, bool playerNpcCamera) = 0;

private:
    Routine Enter(Ref<SceneObject> entered);
    Routine Exit(Ref<SceneObject> car);
    RoutineHandle change_;
};

// The character rides along below the car, switched off.
class PlayerInteractorExampleBase : public PlayerInteractorBase {
public:
    Ref<SceneObject> cameraOrigin;  // none: the character
    Ref<SceneObject> car;           // within reach

    virtual void ProcessNewCar(SceneObject* newCar);
    virtual bool ProcessUserInput() = 0;
    virtual bool IsAvailable(const SceneObject* reached) const { return reached; }

    SceneObject& CameraOrigin() override { return cameraOrigin ? *cameraOrigin : Owner(); }
    void EnterCarNpcActionFinished(SceneObject& entered, SceneObject& npc) override;
    void StartExitCarNpcAction(SceneObject& left, SceneObject& npc) override;
    void ExitCarNpcActionFinished(SceneObject& left, SceneObject& npc) override;
    void SetCameraTarget(SceneObject& target, bool playerNpcCamera) override;
    void OnFrame() override;
};

// With a PlayerCustomInteractCarServiceBase. Something else says which car is within reach ...
class PlayerInteractorConvertExample : public PlayerInteractorExampleBase {
public:
    Key enterCarKey = Key::E;

    bool ProcessUserInput() override;
    SceneObject* ConvertCarBeforeEnter(SceneObject& entered) override;
    void BeforeExitCarInternal(SceneObject& left, SceneObject& npc) override;
};
// ... and here with a PlayerCustomInteractSwitchCarServiceBase.
class PlayerInteractorSwitchExample : public PlayerInteractorExampleBase {
public:
    Key enterCarKey = Key::E;

    bool ProcessUserInput() override;
    SceneObject* ConvertCarBeforeEnter(SceneObject& entered) override;
    void BeforeExitCarInternal(SceneObject& left, SceneObject& npc) override;
};

// Notices what stands in front of its object.
class PlayerInteractCastExample : public Component {
public:
    uint32_t raycastLayer = 0;  // the layers that count
    float castDistance = 0.5f;
    float castFrequncy = 0.1f;  // seconds from one cast to the next
    double nextCastTime = 0;
    Ref<SceneObject> Interactable;  // in front now

    Event<SceneObject*> OnCastStateChanged;  // null: nothing any more

    virtual bool IsAvailable(const SceneObject* object) const { return object; }
    virtual SceneObject* GetRootFromCollider(SceneObject& colliderObject) { return &colliderObject; }
    virtual Vec3 GetCastOrigin() const;
    virtual Vec3 GetCastDirection() const { return Owner().Forward(); }

    void OnStep() override;
    void OnDisable() override { Report(nullptr); }

private:
    SceneObject* Cast();
    void Report(SceneObject* found);
};

// The car within reach is the one in front of the character.
class PlayerInteractorCastAndConvertExample : public PlayerInteractorConvertExample {
public:
    Ref<PlayerInteractCastExample> playerInteractCastExample;

    virtual void PlayerInteractCastExample_OnCastStateChanged(SceneObject* reached) { ProcessNewCar(reached); }
    void OnCreate() override;
};
class PlayerInteractorCastAndSwitchExample : public PlayerInteractorSwitchExample {
public:
    Ref<PlayerInteractCastExample> playerInteractCastExample;

    virtual void PlayerInteractCastExample_OnCastStateChanged(SceneObject* reached) { ProcessNewCar(reached); }
    void OnCreate() override;
};

// Stops the pedestrian in front of the character.
class PlayerInteractorNpcExample : public Component {
public:
    Ref<PlayerInteractCastExample> playerInteractCastExample;
    Ref<PedestrianInteractable> pedestrianInteractable;  // in front now

    virtual bool ProcessUserInput();
    void Interact(PedestrianInteractable& npc);

    void OnCreate() override;
    void OnFrame() override;
};

// Switches between two cameras, or has one follow whatever the player controls.
// The right mouse button turns them, if they are TrailingCameras.
class PlayerCameraBehaviourExample : public SingletonSceneComponent<PlayerCameraBehaviourExample> {
public:
    Ref<VirtualCamera> _camera, _carCamera;  // the second may be missing

    bool HasCarCamera() const { return static_cast<bool>(_carCamera); }
    void SetTarget(SceneObject& target, bool playerNpcCamera);
    void OnFrame() override;
};

}  // namespace city
