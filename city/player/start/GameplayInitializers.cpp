/*
 * Turns the settings of a city into running systems for its player, and into what the screen
 * shows. Two tables pair systems with a condition on GeneralSettingData, and CreateSystems is
 * given a table along with the settings; systems that need services of the scene are made one by
 * one and initialised by hand. Each initializer stores its services in Construct and uses them
 * afterwards, so Construct has to come first. Dispose then restores the stepping of physics and
 * switches off the systems that hold services of the scene.
 */
#include "city/player/start/GameplayInitializers.h"

#include "city/core/SystemTable.h"
#include "city/pedestrians/PedestrianSpawnerConfigHolder.h"
#include "city/player/CameraShakeEventSystem.h"
#include "city/player/FPSDisplay.h"
#include "city/player/GameplayScreen.h"
#include "city/player/GeneralSettingData.h"
#include "city/player/PlayerInputSystems.h"
#include "city/player/PlayerSession.h"
#include "city/player/ScreenControls.h"
#include "city/player/triggers/PlayerEnterTriggerSystem.h"
#include "city/player/triggers/PlayerScaryTriggerSystem.h"
#include "engine/physics/ScenePhysics.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Elements.h"
#include "engine/ui/Panel.h"

namespace city {

// Names are enough here: the tables use these types only as template arguments, so their
// definitions need not be included. A system new to a table needs its declaration in this list,
// unless a header above has it.
struct BandDodgeSystem;
struct BulletHitReactionSystem;
struct BurstingCarSystem;
struct CarAnimateHitReactionSystem;
struct CarEngineDamageSystem;
struct CarIgnitionStateSystem;
struct CarStoppingEngineSystem;
struct CarVfxExplodeSystem;
struct CrossHairScaleSystem;
struct EnemyNpcSpacingSystem;
struct EnemyNpcTargetSystem;
struct ItemDestroySystem;
struct NavAgentCleanStateSystem1;
struct NavAgentCleanStateSystem2;
struct NavAgentNavigationSystem;
struct NpcAnimatorGroundSystem;
struct NpcAnimatorMovementSystem;
struct NpcControllerSystem;
struct NpcCustomTargetHandlerSystem;
struct NpcFreezeVerticalRotationSystem;
struct NpcGroundStateSystem;
struct NpcInputSystem;
struct NpcRaycastGroundSystem;
struct PlayerCarSceneSyncVelocitySystem;
struct PlayerInitSoundSystem;
struct PlayerMobCatchUpSystem;
struct PlayerMobTargetSystem;
struct PlayerSoundFootstepsSystem;
struct PlayerTargetSystem;
struct RunOverSystem;
struct UpdateNavAgentTargetSystem;

COMPONENT(CommonEntitySystemsInitializer) { field.Inject<&CommonEntitySystemsInitializer::Construct>(); }
COMPONENT(PlayerInitializer) { field.Inject<&PlayerInitializer::Construct>(); }
COMPONENT(UIInitializer) { field.Inject<&UIInitializer::Construct>(); }

namespace {

using Row = SystemRow<GeneralSettingData>;
// Without captures and constexpr, so it can be used in the constexpr rows below.
constexpr auto IsBuiltIn = [](const GeneralSettingData& on) { return on.BuiltInSolution(); };

// Rows are judged one by one, so a city may show hits on cars without letting them explode. The
// two rows for hits ask the same question and therefore come or stay away together.
constexpr Row commonSystems[] = {
    Row::When<CarVfxExplodeSystem>([](auto& on) { return on.CarsExplode(); },
                                   /*ignoreDuplicate=*/true),
    // Also without guns: a blast hits cars, and so does whoever is run over.
    Row::When<BulletHitReactionSystem>([](auto& on) { return on.CarsShowHits(); }, /*ignoreDuplicate=*/true),
    Row::When<CarAnimateHitReactionSystem>([](auto& on) { return on.CarsShowHits(); }, /*ignoreDuplicate=*/true),
    Row::When<CarEngineDamageSystem>([](auto& on) { return on.carVisualDamageSystemSupport; }, /*ignoreDuplicate=*/true),
};

// Of a player with a character.
constexpr Row playerSystems[] = {
    Row::When<CarStoppingEngineSystem>(IsBuiltIn, /*ignoreDuplicate=*/true),
    Row::When<CarIgnitionStateSystem>(IsBuiltIn, /*ignoreDuplicate=*/true),
    Row::When<PlayerTargetSystem>(IsBuiltIn),
    Row::When<PlayerMobTargetSystem>(IsBuiltIn),
    Row::When<PlayerMobCatchUpSystem>(IsBuiltIn),
    Row::When<BandDodgeSystem>(IsBuiltIn),
    Row::When<CrossHairScaleSystem>(IsBuiltIn),
    Row::When<NpcAnimatorGroundSystem>(IsBuiltIn),
    Row::When<NpcControllerSystem>(IsBuiltIn),
    Row::When<NpcGroundStateSystem>(IsBuiltIn),
    Row::When<NpcCustomTargetHandlerSystem>(IsBuiltIn),
    Row::When<NpcFreezeVerticalRotationSystem>(IsBuiltIn),
    Row::When<NpcAnimatorMovementSystem>(IsBuiltIn),
    Row::When<ItemDestroySystem>(IsBuiltIn),
    Row::When<NpcInputSystem>(IsBuiltIn),
    Row::When<EnemyNpcTargetSystem>(IsBuiltIn),
    Row::When<EnemyNpcSpacingSystem>(IsBuiltIn),
    Row::When<BurstingCarSystem>(IsBuiltIn),
    Row::When<RunOverSystem>(IsBuiltIn),
    // Characters plan their ways, even where pedestrians don't.
    Row::When<UpdateNavAgentTargetSystem>(IsBuiltIn, /*ignoreDuplicate=*/true),
    Row::When<NavAgentNavigationSystem>(IsBuiltIn, /*ignoreDuplicate=*/true),
    Row::When<NavAgentCleanStateSystem1>(IsBuiltIn, /*ignoreDuplicate=*/true),
    Row::When<NavAgentCleanStateSystem2>(IsBuiltIn, /*ignoreDuplicate=*/true),
    Row::When<NpcRaycastGroundSystem>(IsBuiltIn),  // characters are bodies of the entity world in both
    Row::When<PlayerInitSoundSystem>(IsBuiltIn),
    Row::When<PlayerSoundFootstepsSystem>(IsBuiltIn),
    Row::When<PlayerCarSceneSyncVelocitySystem>([](auto& on) { return !on.PellowSimulation(); }),
};

}  // namespace

// --- CommonEntitySystemsInitializer ---

void CommonEntitySystemsInitializer::Construct(const GeneralSettingData& settings, CameraController* cameraController,
                                               PedestrianSpawnerConfigHolder* people) {
    // Settings are required; the camera controller and the people may be null, and both are tested
    // before use.
    settings_ = settings;
    cameraController_ = cameraController;
    people_ = people;
}

void CommonEntitySystemsInitializer::Initialize() {
    // The shake needs a camera to move as well as health that can be lost, so either one missing
    // leaves the system out.
    if (cameraController_ && settings_->healthSystemSupport)
        DefaultWorldUtils::CreateAndAddSystemManaged<CameraShakeEventSystem>()->Initialize(*cameraController_);
    CreateSystems(commonSystems, *settings_);
    // This is a switch for the whole of ScenePhysics and not just for this scene, which is why
    // Dispose has to turn it on again.
    ScenePhysics::SetStepping(NeedsObjectPhysics());
}

void CommonEntitySystemsInitializer::Dispose() { ScenePhysics::SetStepping(true); }  // the next scene may need it

// Where cars and people are entities, only those who fall as ragdolls are moved by the physics of scene objects.
bool CommonEntitySystemsInitializer::NeedsObjectPhysics() const {
    // The forced setting outweighs all others, and without PellowSimulation the physics of scene
    // objects is needed in any case.
    if (settings_->forceLegacyPhysics || !settings_->PellowSimulation()) return true;
    const PedestrianSettingsConfig* people = people_ ? people_->pedestrianSettingsConfig.Get() : nullptr;
    // Without a config for people the answer leans towards stepping. For example, with
    // PellowPhysics on, people with hasRagdoll off give false, and no config at all gives true;
    // with PellowPhysics off it is false either way.
    return settings_->PellowPhysics() && (!people || people->hasRagdoll);
}

// --- PlayerInitializer ---

void PlayerInitializer::Construct(const GeneralSettingData& settings, const IMotionInput& motionInput,
                                  const ICarMotionInput& carMotionInput, IShootTargetProvider& targetProvider,
                                  PlayerSession& playerSession, IPlayerEntityTriggerProccesor& triggerProccesor,
                                  PlayerEnterCarStatePresenter* playerEnterCarStatePresenter) {
    settings_ = settings;
    // Only addresses are kept, so these services must live for as long as the systems that get
    // them are running. The presenter alone may be null.
    motionInput_ = &motionInput;
    carMotionInput_ = &carMotionInput;
    targetProvider_ = &targetProvider;
    playerSession_ = playerSession;
    triggerProccesor_ = &triggerProccesor;
    playerEnterCarStatePresenter_ = playerEnterCarStatePresenter;
}

void PlayerInitializer::Initialize() {
    // Done before the player is asked for, so the presenter starts from a known state with a free
    // camera too.
    if (playerEnterCarStatePresenter_)
        playerEnterCarStatePresenter_->SwitchPlayerInteractState(PlayerInteractCarState::OutOfCar);
    // A free camera needs no characters, no input for them and nobody to be afraid of.
    if (!settings_->PlayerSelected()) return;
    CreateSystems(playerSystems, *settings_);
    if (settings_->BuiltInSolution()) StartInput();
    // Made for every selected player, also without the built-in solution. It is not a row of the
    // table because it has to be given the session.
    DefaultWorldUtils::CreateAndAddSystemManaged<PlayerScaryTriggerSystem>()->Initialize(
        *playerSession_, /*peopleFlee=*/settings_->PedestrianTriggerSystemSupport());
}

void PlayerInitializer::StartInput() const {
    using namespace DefaultWorldUtils;
    // These three are given references to services of the scene. A system added here that keeps
    // such a reference must also be switched off in Dispose.
    CreateAndAddSystemManaged<PlayerVehicleInputSystem>()->Initialize(*carMotionInput_);
    // Also where the player is a scene object: the crosshair and the band ask for what it aims at.
    CreateAndAddSystemManaged<PlayerInputSystem>()->Initialize(*motionInput_, *targetProvider_);
    CreateAndAddSystemManaged<PlayerEnterTriggerSystem>()->Initialize(*triggerProccesor_);
}

// The world may outlive the scene's services.
void PlayerInitializer::Dispose() {
    // The world may also be gone first, and then there is nothing left to switch off.
    World* world = World::FindDefault();
    if (!world) return;
    // The systems are stopped, not removed, so they no longer reach for services that go away with
    // the scene. Those from the tables were given none by this class and keep running.
    world->SwitchSystem<PlayerVehicleInputSystem>(false);
    world->SwitchSystem<PlayerInputSystem>(false);
    world->SwitchSystem<PlayerEnterTriggerSystem>(false);
    world->SwitchSystem<PlayerScaryTriggerSystem>(false);
}

// --- UIInitializer ---

void UIInitializer::Construct(const GeneralSettingData& settings, UIManagerCity& screen) {
    settings_ = settings;
    screen_ = screen;
}

void UIInitializer::Initialize() {
    // Hidden until LateInitialize has decided whether it is wanted at all, so it does not show up
    // for a moment in between.
    screen_->canvas->SetEnabled(false);
    if (settings_->showFps) screen_->fpsDisplay->SetEnabled(true);
}

void UIInitializer::LateInitialize() {
    constexpr float UntilSteady = 1;                                                               // seconds
    screen_->canvas->SetEnabled(settings_->BuiltInSolution() || settings_->BuiltInInteraction());  // else the scene has its own
    // Has to follow the line that enables the canvas, or the hidden screen would come back.
    if (settings_->hideUI) HideScreen();
    if (!settings_->PlayerSelected()) screen_->keys->Owner().SetActive(false);  // they are those of a character
    // Counts afresh after a second, as the uneven frames of the start would spoil the figures.
    if (settings_->showFps) screen_->fpsDisplay->ResetWithDelay(UntilSteady);
}

// All that lies around the picture of the city, whoever has put it there. What fingers play with stays: the sticks, the doors
// of cars and the way to the menu. So does the frame rate, which has a switch of its own.
void UIInitializer::HideScreen() const {
    const InputManager* sticks = InputManager::Instance();
    // The menu being active serves as the sign that fingers are in use.
    const bool isTouched = screen_->menu->Owner().IsActive();
    // With fingers in use the main canvas stays because the menu needs it, so the weapons on it
    // have to be hidden by themselves.
    if (isTouched) screen_->playerWeaponPresenter->Hide();
    // Takes the canvases that are in the stage now; one that is added later is not reached by this
    // pass.
    for (ui::Canvas* canvas : GetStage().FindAll<ui::Canvas>()) {
        const bool isWanted = canvas->isInWorld || canvas->Owner().IsBelow(screen_->fpsDisplay->Owner()) ||
                              (sticks && canvas == sticks->inputCanvas) || (isTouched && canvas == screen_->canvas);
        // Only canvases at ViewOrder are switched off; one with another order stays even if
        // nothing above asks for it. Without fingers the main canvas is not wanted and goes too,
        // if it has that order.
        if (canvas->order == ui::Canvas::ViewOrder && !isWanted) canvas->SetEnabled(false);
    }
}

}  // namespace city
