#pragma once

#include "city/utility/SingletonSceneComponent.h"
#include "engine/scene/SceneObject.h"

#include <map>

// How a car of the traffic becomes the player's, for a character that is the game's own: a scene object with an entity. Each
// scene has one of these two services. With `addPlayerTag` the simulation takes the car for the player while it is driven, and
// the character on foot.
namespace city {

class HybridComponentBase;
class PlayerCarSpawner;

// The car stays the same object, and gets a new entity.
class PlayerCustomInteractCarServiceBase : public SingletonSceneComponent<PlayerCustomInteractCarServiceBase> {
public:
    bool addPlayerTag = false;

    virtual void ConvertCarBeforeEnter(SceneObject& enteredCar, SceneObject& enteredNPC);
    virtual void ExitCar(SceneObject& exitCar, SceneObject& enteredNPC) { ProcessExitCar(exitCar, enteredNPC); }
    virtual bool ConvertCar(SceneObject& enteredCar, SceneObject& enteredNPC);  // false: it is no car of the traffic
    virtual void InitCustomComponents(SceneObject& /*enteredCar*/) {}           // gives a converted car what the game needs
    virtual void ProcessExitCar(SceneObject& exitCar, SceneObject& exitNpc);

private:
    std::vector<Ref<HybridComponentBase>> entityParts_;  // shared by all converted cars
};

// Another car of the same model takes its place.
class PlayerCustomInteractSwitchCarServiceBase : public SingletonSceneComponent<PlayerCustomInteractSwitchCarServiceBase> {
public:
    bool copyVelocity = true;
    bool addPlayerTag = false;
    float yOffset = 0;  // metres that it appears higher

    virtual SceneObject* GetPlayerCar(int carModel) = 0;  // null: there is none
    // The car to get into: the same one if it is the player's already. Null, and nothing has changed: the log says why.
    virtual SceneObject* ConvertCarBeforeEnter(SceneObject& enteredTrafficCar, SceneObject& enteredNPCObj);
    virtual void ExitCar(SceneObject& exitPlayerCar, SceneObject& npcObj);
    virtual bool HasPlayerCar(int /*carModel*/) const { return true; }

    bool CanEnter(const SceneObject& car) const;  // false: the player has no such model

private:
    void AddPlayerTagToCar(const SceneObject& npc, const SceneObject& car) const;
};

// Takes the cars that players have everywhere.
class PlayerCustomInteractCarExampleService1 : public PlayerCustomInteractSwitchCarServiceBase {
public:
    Ref<PlayerCarSpawner> playerCarSpawner;

    SceneObject* GetPlayerCar(int carModel) override;
    bool HasPlayerCar(int carModel) const override;
    void Reset();  // takes the scene's spawner, if it has none
};

// Copies templates of the scene's own.
class PlayerCarFactoryExample : public Component {
public:
    std::vector<Ref<SceneObject>> prefabs;  // each with a CarModelRuntimeAuthoring

    SceneObject* Get(int carModel) const;  // null, and a line in the log: no template has this model
    void OnCreate() override;

private:
    std::map<int, Ref<SceneObject>> prefabData_;  // by model
};
class PlayerCustomInteractCarExampleService2 : public PlayerCustomInteractSwitchCarServiceBase {
public:
    Ref<PlayerCarFactoryExample> playerCarFactory;

    SceneObject* GetPlayerCar(int carModel) override { return playerCarFactory ? playerCarFactory->Get(carModel) : nullptr; }
};

}  // namespace city
