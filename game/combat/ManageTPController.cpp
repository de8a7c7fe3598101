#include "game/combat/ManageTPController.h"

#include "engine/animation/Animator.h"
#include "engine/camera/VirtualCamera.h"
#include "engine/net/Networked.h"
#include "engine/people/Person.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Stage.h"
#include "game/combat/Health.h"
#include "game/rig/Aim.h"
#include "game/rig/ChaseView.h"
#include "game/rig/ClearView.h"
#include "game/rig/InputHandler.h"
#include "game/rig/ThirdPersonController.h"
#include "game/screens/WarningTextManager.h"
#include "game/world/Situation.h"

namespace game {

COMPONENT(ManageTPController) {
    field("carTheftCamera", &ManageTPController::carTheftCamera).Help("On while the player pulls somebody out of a car");
    field("fallCamera", &ManageTPController::fallCamera).Help("On while he tumbles over the street");
}
NETWORKED(ManageTPController, "ManageTPController") {
    net.Variable(&ManageTPController::aimValue);
    net.Command<&ManageTPController::CmdSetAimValue>();
}

void ManageTPController::OnStartServer() {
    if (Health* health = Owner().Get<Health>()) health->OnDied.Add(this, [this] { aimValue = 0; });
}

void ManageTPController::OnStartLocalPlayer() {
    if (Health* health = Owner().Get<Health>())
        health->OnRespawned.Add(this, [this] { Ref(Owner().Get<ThirdPersonController>())->LookAhead(); });
}

void ManageTPController::CmdSetAimValue(int32_t value) { aimValue = value != 0; }

bool ManageTPController::WantsToAim() const {
    const InputHandler* input = Owner().Get<InputHandler>();
    const Situation* now = Owner().Get<Situation>();
    return input && input->aimInput && (!now || now->LeavesRoomToAim());
}

// Whoever lies there may do so far from where he stood.
SceneObject& ManageTPController::FigureSeen() const {
    const Health* health = Owner().Get<Health>();
    const Person* person = Owner().Get<Person>();
    return health && health->IsLimp() && person ? person->BoneObject(Bone::Hips) : Owner();
}

void ManageTPController::OnFrame() {
    Aim* aim = Owner().Get<Aim>();
    if (!aim || !isClient()) return;
    if (!isLocalPlayer()) return aim->SetAiming(aimValue == 1);

    aim->SetAiming(WantsToAim() && aim->Weapon());
    Situation* now = Owner().Get<Situation>();
    if (SceneCamera* camera = SceneCamera::Main(GetStage())) {
        const VirtualCamera* ofVehicles = now && now->inCar ? GetVehicleCamera() : nullptr;
        const SceneObject* seen = ofVehicles ? ofVehicles->follow.Get() : &FigureSeen();
        const ChaseView* view = ofVehicles && seen ? seen->Get<ChaseView>() : nullptr;
        const ClearView* figure = Owner().Get<ClearView>();
        if (!figure || !figure->standsBeforeTheView)
            camera->opensFor = !ofVehicles || (view && view->CameraseesThrough) ? seen : nullptr;
    }
    const InputHandler* input = Owner().Get<InputHandler>();
    const bool raisesWeapon = input && !std::exchange(heldAim_, input->aimInput) && input->aimInput && aim->Weapon();
    if (raisesWeapon && now && now->inPropertyArea && !now->inCar)
        WarningTextManager::Instance().ShowWarning("Weapons stay down on building ground");
    if (now && std::exchange(now->isAiming, aim->IsAiming()) && !aim->IsAiming()) Send<&ManageTPController::CmdSetAimValue>(0);
    const Animator* animator = Owner().Get<Animator>();
    SceneObject& figure = FigureSeen();
    if (fallCamera) {
        fallCamera->follow = fallCamera->lookAt = figure;
        fallCamera->SetEnabled(&figure != &Owner());
    }
    if (carTheftCamera) carTheftCamera->SetEnabled(animator && animator->CurrentState().IsName("KickOut"));
}

}  // namespace game
