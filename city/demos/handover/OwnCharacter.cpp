// What the two scenes with a character of their own need beside the examples: cars that keys drive, and words on the screen.
#include "city/core/DefaultWorldUtils.h"
#include "city/core/PedestrianSkinFactory.h"
#include "city/core/SwitchedOff.h"
#include "city/demos/handover/CarInteractServices.h"
#include "city/demos/handover/PlayerInteractors.h"
#include "city/npc/PedestrianInteractable.h"
#include "city/player/PlayerCarSpawner.h"
#include "city/player/PlayerSpawn.h"
#include "city/run/CityBuilder.h"
#include "city/traffic/TrafficSpawnUtils.h"
#include "city/vehicles/ArcadeVehicleController.h"
#include "city/vehicles/KeyDriving.h"
#include "engine/input/Input.h"
#include "engine/physics/Colliders.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "engine/ui/Blocks.h"

namespace city {

// Keys work the IVehicleInput of an arcade car. Its engine is heard while somebody drives.
class KeyDrivenCar : public PlayerCarBehaviourExample {
public:
    // The base switches the component off until somebody gets in, so OnFrame leaves a parked car
    // alone. A hull may come without an IVehicleInput or an ArcadeVehicleController, which is why
    // Steer and OnFrame check for them.
    void OnCreate() override {
        PlayerCarBehaviourExample::OnCreate();
        input_ = Owner().Get<IVehicleInput>();
        car_ = Owner().Get<ArcadeVehicleController>();
        if (input_) input_->SwitchEnabledState(false);  // nothing else may write it
        if (car_) KeyDriving::Tune(*car_);
    }
    // EnterCar calls this before it switches the component on. It releases the handbrake that
    // DisableInput left on, and sets the steering to 0, from where the first Drive goes on.
    void EnableInput() override {
        Steer(0, 0, /*handbrake=*/false);
        DefaultWorldUtils::EntityManager().Add(EntityOf(Owner()), ComponentSet::Of<HasDriverTag, CarEngineStartedTag>());
    }
    void DisableInput() override {
        // The handbrake stays on after this, as OnFrame no longer runs to write another value.
        Steer(0, 0, /*handbrake=*/true);
        ShowBraking(false);
        const Entity car = EntityOf(Owner());
        // ExitCar lets the interactor, and through it the service, deal with the car before this
        // runs, so the entity may be gone by now. Then there is nothing to take the tags from.
        if (!car) return;
        DefaultWorldUtils::EntityManager().Remove<HasDriverTag>(car);
        DefaultWorldUtils::EntityManager().Remove<CarEngineStartedTag>(car);
    }
    void OnFrame() override {
        // Has to come before the base, which may end the drive on the exit key. ExitCar then sets
        // the handbrake, and a Drive after it would release it again and write the pedal once
        // more.
        if (input_ && car_) Drive(Input::Current());
        PlayerCarBehaviourExample::OnFrame();
    }

private:
    void Drive(const Input& keys) {
        const float pedal = keys.Axis("Pedals");
        const bool handbrake = keys.IsHeld(Key::Space);
        Steer(pedal, KeyDriving::Steer(*car_, input_->Steering, keys.Axis("Horizontal"), GetStage().Time.Now().Delta),
              handbrake);
        // A pedal against the motion brakes: -1 at a forward speed of 10 gives -10, and the lights
        // go on. -1 while rolling back at -3 gives 3, which is reversing, and at rest the product
        // is 0.
        ShowBraking(handbrake || pedal * car_->ForwardSpeed() < 0);
    }
    void Steer(float throttle, float steering, bool handbrake) {
        if (!input_) return;
        input_->Throttle = throttle;
        input_->Steering = steering;
        input_->Handbrake = handbrake;
    }
    void ShowBraking(bool brakes) {
        if (auto* looks = Owner().GetInChildren<MeshRenderer>()) looks->values[StandardValue::Braking] = brakes;
    }

    Ref<IVehicleInput> input_;
    Ref<ArcadeVehicleController> car_;
};
COMPONENT(KeyDrivenCar) { field.Base<PlayerCarBehaviourExample>(); }

// Converted cars sound like their model, obey keys, and are culled when they are left behind.
class KeyDrivenCarService : public PlayerCustomInteractCarServiceBase {
public:
    bool ConvertCar(SceneObject& enteredCar, SceneObject& enteredNPC) override {
        // The model is read before the base converts the car, because the car gets a new entity
        // then. InitCustomComponents puts the model on that one.
        auto* adapter = enteredCar.Get<CarEntityAdapter>();
        const auto* model =
            adapter ? DefaultWorldUtils::EntityManager().TryGet<CarModelComponent>(adapter->RelatedEntity()) : nullptr;
        if (model) model_ = *model;
        return PlayerCustomInteractCarServiceBase::ConvertCar(enteredCar, enteredNPC);
    }
    void InitCustomComponents(SceneObject& enteredCar) override {
        EntityManager& entities = DefaultWorldUtils::EntityManager();
        const Entity car = Ref(enteredCar.Get<IHybridEntityRef>())->RelatedEntity();
        entities.Add(car, model_);
        entities.Add(car, CullStateComponent{.State = CullState::InViewOfCamera});
        entities.Add(car, ComponentSet::Of<InViewOfCameraTag, CarSoundData>());
        AddSwitchedOff<InPermittedRangeTag, CulledEventTag, CarUpdateSound, HasSoundTag>(entities, car);
        // Enter looks for a PlayerCarBehaviourBase after the conversion. Without this one it would
        // refuse the car and hand it back.
        enteredCar.Add<KeyDrivenCar>();
    }

private:
    // Carries the model from ConvertCar to InitCustomComponents, for one car at a time.
    CarModelComponent model_;
};
COMPONENT(KeyDrivenCarService) { field.Base<PlayerCustomInteractCarServiceBase>(); }

// Names the keys that do something now.
struct OwnCharacterKeys : Component {
    Ref<PlayerInteractorExampleBase> character;
    Ref<PlayerInteractorNpcExample> talker;
    Ref<ui::Label> move, use;
    Ref<SceneObject> brake, talk;
    Ref<ui::Panel> prompt;
    Ref<ui::Label> promptText;  // what E does here

    void OnFrame() override {
        if (!character) return;
        // EnterCarNpcActionFinished switches the character's object off and StartExitCarNpcAction
        // switches it on again, so its state tells whether it is in a car.
        const bool drives = !character->Owner().IsActiveInHierarchy();
        move->text = drives ? "Drive" : "Run";
        use->text = drives ? "Get out" : "Take the car in front";
        brake->SetActive(drives);
        talk->SetActive(!drives && talker);
        const bool meets = talker && talker->pedestrianInteractable && !talker->pedestrianInteractable->Activated();
        // The character keeps its car while it drives, so this can be true in the car as well;
        // that is why the prompt also asks for !drives. With both a car and a person in reach, the
        // words name the car.
        const bool reachesCar = character->car && CanEnter(*character->car);
        promptText->text = reachesCar ? "Get into the car" : "Stop this person";
        prompt->SetShown(!drives && (reachesCar || meets));
    }

private:
    static bool CanEnter(const SceneObject& car) {
        const auto* service = PlayerCustomInteractSwitchCarServiceBase::InstanceIfExist();
        // Without a service that switches cars, the car in front is itself converted, and no model
        // has to be in stock.
        return !service || service->CanEnter(car);
    }
};
COMPONENT(OwnCharacterKeys) {
    field("character", &OwnCharacterKeys::character);
    field("talker", &OwnCharacterKeys::talker);
}

SCREEN(OwnCharacterKeys) {
    const ui::Box keys = screen.Keys();
    self.move = keys.KeyHint("W A S D", "Run");
    keys.KeyHint("Right mouse|Right stick", "Look around");
    // KeyHint gives the label. Its parent is kept here, so that the key and its words vanish
    // together.
    self.brake = *keys.KeyHint("Space", "Brake").Owner().Parent();
    self.use = keys.KeyHint("E", {});
    self.talk = *keys.KeyHint("E", "Stop the person in front").Owner().Parent();
    keys.KeyHint("Esc", "Menu");
    const ui::Box prompt = screen.Corner(ui::Corner::Bottom).Plate();
    self.promptText = prompt.KeyHint("E", {});
    self.prompt = prompt.Panel();
    // Hidden from the start, because without a character OnFrame returns before it decides about
    // the prompt.
    self.prompt->Owner().SetActive(false);
}

namespace {

// Works on the templates, so that cars copied from them afterwards come with the component.
// Converted traffic cars get theirs in InitCustomComponents.
void LetKeysDrive(TrafficCarPoolPreset& cars) {
    for (const CarPrefabPair& car : cars.Cars())
        if (car.HullPrefab) car.HullPrefab->Add<KeyDrivenCar>();
}

// A ray finds only what has a collider.
void LetPeopleBeMet(const PedestrianSkinFactoryData& people) {
    for (const auto& [name, person] : people.ragdollPrefabDataDictionary) {
        constexpr float Height = 1.8f, Radius = 0.3f;
        // The cast hands on the object whose collider it hit, and PlayerInteractorNpcExample looks
        // for the PedestrianInteractable on that very object. So both have to sit together, in a
        // layer that raycastLayer includes.
        auto& body = person.Skin->Add<CapsuleCollider>();
        body.SetHeight(Height);
        body.SetRadius(Radius);
        // Raised by half its height, 0.9 m, so that it stands on the object's origin and not half
        // below it.
        body.SetCenter(Up * (Height / 2));
        person.Skin->SetLayer(Layers::IndexOf("Character"));
        person.Skin->Add<PedestrianInteractable>();
    }
}

}  // namespace

// After the player's cars and the people.
CITY_PART(OwnCharacter, 51) {
    auto* character = city.Find<PlayerInteractorExampleBase>();
    if (!character) return;
    if (const auto* start = city.Find<PlayerCitySpawnController>(); start && start->spawnPoint)
        character->Owner().SetPositionAndRotation(start->spawnPoint->Position(), start->spawnPoint->Rotation());
    if (const auto* cars = city.Find<PlayerCarPool>(); cars && cars->drivingHulls) LetKeysDrive(*cars->drivingHulls);
    if (auto* service = city.Find<PlayerCustomInteractCarExampleService1>()) service->Reset();
    if (const auto* rigs = city.Find<PedestrianSkinFactory>(); rigs && rigs->pedestrianSkinFactoryData)
        LetPeopleBeMet(*rigs->pedestrianSkinFactoryData);
}

}  // namespace city
