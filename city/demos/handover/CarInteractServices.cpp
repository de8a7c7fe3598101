/*
 * Hands a car over to the character that enters it and takes it back on leaving. One service
 * rebuilds the very object of traffic: it drops the link to the traffic entity and gives the
 * object a new entity. The other fetches a player's car of the same model, puts it where the
 * traffic car stood and sends that one back to its pool. In both, PlayerTag can pass between the
 * entities of character and car. Where player's cars come from is left to the derived services,
 * such as one with a spawner, and a factory is there that copies prefabs by model.
 */
#include "city/demos/handover/CarInteractServices.h"

#include "city/core/DefaultWorldUtils.h"
#include "city/core/Trackers.h"
#include "city/player/PlayerCarSpawner.h"
#include "city/player/PlayerHybrids.h"
#include "city/vehicles/CarRuntimeAuthorings.h"
#include "engine/base/Log.h"
#include "engine/physics/RigidBody.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

COMPONENT(PlayerCustomInteractCarServiceBase) {
    field("addPlayerTag", &PlayerCustomInteractCarServiceBase::addPlayerTag)
        .Help("The character is the player again when it gets out");
}
COMPONENT(PlayerCustomInteractSwitchCarServiceBase) {
    using T = PlayerCustomInteractSwitchCarServiceBase;
    field("copyVelocity", &T::copyVelocity).Help("The player's car goes on as fast as the other one");
    field("addPlayerTag", &T::addPlayerTag).Help("The simulation takes the car for the player while it is driven");
    field("yOffset", &T::yOffset).Range(-10, 10).Unit("m").Help("How much higher the player's car appears");
}
COMPONENT(PlayerCustomInteractCarExampleService1) {
    field.Base<PlayerCustomInteractSwitchCarServiceBase>();
    field("playerCarSpawner", &PlayerCustomInteractCarExampleService1::playerCarSpawner);
}
COMPONENT(PlayerCustomInteractCarExampleService2) {
    field.Base<PlayerCustomInteractSwitchCarServiceBase>();
    field("playerCarFactory", &PlayerCustomInteractCarExampleService2::playerCarFactory);
}
COMPONENT(PlayerCarFactoryExample) { field("prefabs", &PlayerCarFactoryExample::prefabs).Help("One car for each model"); }

namespace {

// Does nothing for an entity that does not exist or already has the tag, so callers need not
// check.
void AddTag(Entity player) {
    EntityManager& entities = DefaultWorldUtils::EntityManager();
    if (entities.Exists(player) && !entities.Has<PlayerTag>(player)) entities.Add<PlayerTag>(player);
}
void RemoveTag(Entity other) {
    EntityManager& entities = DefaultWorldUtils::EntityManager();
    if (entities.Has<PlayerTag>(other)) entities.Remove<PlayerTag>(other);
}
// Takes the tag away before giving it, so that there are not two players in between.
void MoveTag(const SceneObject& from, const SceneObject& to) {
    RemoveTag(EntityOf(from));
    AddTag(EntityOf(to));
}

// Destroys at once, in the order of the types, so that what is added to the object next does not
// meet the old components.
template <typename... Types>
void RemoveComponents(const SceneObject& object) {
    (DestroyNow(object.Get<Types>()), ...);
}

}  // namespace

// --- the same object ---

// A car that was converted before lost its tag when the player left it.
void PlayerCustomInteractCarServiceBase::ConvertCarBeforeEnter(SceneObject& enteredCar, SceneObject& enteredNPC) {
    // On a second entry ConvertCar returns false, as the adapter has gone. The runtime authoring
    // then shows that this car was converted, and not that it never belonged to traffic.
    if (!ConvertCar(enteredCar, enteredNPC) && addPlayerTag && enteredCar.Get<HybridEntityRuntimeAuthoring>())
        AddTag(EntityOf(enteredCar));
}

// True only if the car was rebuilt now. A car without an adapter, or whose adapter has no entity,
// is left untouched.
bool PlayerCustomInteractCarServiceBase::ConvertCar(SceneObject& enteredCar, SceneObject&) {
    auto* adapter = enteredCar.Get<CarEntityAdapter>();
    if (!adapter || !adapter->HasEntity()) return false;
    adapter->SetPhysicsState(CullState::InViewOfCamera);  // later nobody would wake a hull that rests
    adapter->Destroyed = true;
    adapter->DestroyEntityImmediate();
    // Without an adapter it is of no use to the traffic, so it must not return to its pool either.
    RemoveComponents<CarEntityAdapter, PhysicsSwitcher, ScriptSwitcher, PoolableObjectInfo>(enteredCar);

    auto& entity = enteredCar.Add<HybridEntityRuntimeAuthoring>();
    // The first car finds the list empty, gets the three standard parts and leaves them in
    // entityParts_. Later cars take that list as it is.
    entity.hybridComponents = entityParts_;
    if (entityParts_.empty()) {
        entity.AddHybridComponent<CopyTransformFromSceneObjectHybridComponent>();
        entity.AddHybridComponent<PlayerCarHybridComponent>();
        entity.AddHybridComponent<CustomRaycastTargetHybridComponent>();
        entityParts_ = entity.hybridComponents;
    }
    enteredCar.Add<VelocityRuntimeAuthoring>().Reset();
    enteredCar.Add<BoundsRuntimeAuthoring>().Reset();
    // ReinitEntity comes after the parts and the runtime authorings, so that the new entity is
    // made with all of them present. InitCustomComponents follows, when that entity can be
    // extended.
    entity.ReinitEntity();
    InitCustomComponents(enteredCar);
    return true;
}

void PlayerCustomInteractCarServiceBase::ProcessExitCar(SceneObject& exitCar, SceneObject& exitNpc) {
    // ConvertCarBeforeEnter gives the tag back to the car when somebody enters it again.
    if (addPlayerTag) MoveTag(exitCar, exitNpc);
}

// --- another one in its place ---

SceneObject* PlayerCustomInteractSwitchCarServiceBase::ConvertCarBeforeEnter(SceneObject& enteredTrafficCar,
                                                                             SceneObject& enteredNPCObj) {
    EntityManager& entities = DefaultWorldUtils::EntityManager();
    const bool hasLink = enteredTrafficCar.Get<IHybridEntityRef>();
    const Entity trafficCar = EntityOf(enteredTrafficCar);
    // A car with an entity outside traffic needs no replacement. The tag moves, and the same
    // object is returned.
    if (hasLink && !entities.Has<TrafficTag>(trafficCar)) {
        AddPlayerTagToCar(enteredNPCObj, enteredTrafficCar);
        return &enteredTrafficCar;
    }
    if (!hasLink)
        Log::Information("PlayerInteractCarBase. Traffic vehicle '{}' doesn't have IHybridEntityRef", enteredTrafficCar.Name());
    const auto* model = entities.TryGet<CarModelComponent>(trafficCar);
    // A car without a model counts as model 0. CanEnter reckons the same way, so both ask for the
    // same car.
    const int carModel = model ? model->Value : 0;

    SceneObject* playerCar = GetPlayerCar(carModel);
    if (!playerCar) {
        Log::Information(
            "PlayerInteractCarBase. Player car is null. Attempt to enter traffic vehicle '{}', make sure that your factory "
            "contains prefab with '{}' car model",
            enteredTrafficCar.Name(), carModel);
        // So far nothing has been changed, and the traffic car stays where it is.
        return nullptr;
    }
    playerCar->SetActive(true);
    const Vec3 place = enteredTrafficCar.Position() + Up * yOffset;
    const Quat rotation = enteredTrafficCar.Rotation();
    auto* body = playerCar->GetInChildren<RigidBody>();
    // The body may sit on a child, so it is placed as well as the object itself.
    if (body) {
        body->SetPosition(place);
        body->SetRotation(rotation);
    }
    playerCar->SetPositionAndRotation(place, rotation);
    const auto* oldLooks = enteredTrafficCar.GetInChildren<MeshRenderer>();
    // The new car takes the colour of the old one, so that it passes for the same car.
    if (auto* looks = playerCar->GetInChildren<MeshRenderer>(); looks && oldLooks) looks->tint = oldLooks->tint;
    AddPlayerTagToCar(enteredNPCObj, *playerCar);

    if (hasLink) {
        const auto* velocity = entities.TryGet<VelocityComponent>(trafficCar);
        // The velocity lies in the traffic entity, so it has to be read before the entity is
        // destroyed. The object goes back to its pool last, after its place, rotation and colour
        // have been copied.
        if (copyVelocity && body && velocity) body->SetVelocity(velocity->Value);
        entities.Destroy(trafficCar);
        ObjectPoolHelper::ReturnToPool(enteredTrafficCar);
    }
    if (!body) Log::Information("PlayerInteractCarBase. Player car '{}' rigidbody not found", playerCar->Name());
    else if (const Entity car = EntityOf(*playerCar)) entities.Add(car, RigidBodyLink{.Body = body});
    return playerCar;
}

// Missing links are logged and do not stop the move: the character loses its tag even if the car
// has no entity to receive it.
void PlayerCustomInteractSwitchCarServiceBase::AddPlayerTagToCar(const SceneObject& npc, const SceneObject& car) const {
    if (!addPlayerTag) return;
    if (!car.Get<IHybridEntityRef>()) {
        Log::Information(
            "PlayerInteractCarBase. PlayerCar vehicle '{}' doesn't have IHybridEntityRef. Make sure that your player car has the "
            "Hybrid 'HybridEntityRuntimeAuthoring', 'CustomRaycastTargetHybridComponent', "
            "'CopyTransformFromSceneObjectHybridComponent' components & Runtime 'BoundsRuntimeAuthoring', "
            "'CarModelRuntimeAuthoring', 'VelocityRuntimeAuthoring' components",
            car.Name());
    }
    if (!npc.Get<IHybridEntityRef>())
        Log::Information("PlayerInteractCarBase. Player npc '{}' doesn't have IHybridEntityRef", npc.Name());
    MoveTag(npc, car);
}

void PlayerCustomInteractSwitchCarServiceBase::ExitCar(SceneObject& exitPlayerCar, SceneObject& npcObj) {
    if (addPlayerTag) MoveTag(exitPlayerCar, npcObj);
}

// Whatever is not in traffic may be entered. A traffic car needs a player's car of its model,
// since ConvertCarBeforeEnter would otherwise return null.
bool PlayerCustomInteractSwitchCarServiceBase::CanEnter(const SceneObject& car) const {
    const EntityManager& entities = DefaultWorldUtils::EntityManager();
    const Entity entity = EntityOf(car);
    const auto* model = entities.TryGet<CarModelComponent>(entity);
    return !entities.Has<TrafficTag>(entity) || HasPlayerCar(model ? model->Value : 0);
}

SceneObject* PlayerCustomInteractCarExampleService1::GetPlayerCar(int carModel) {
    // HasPlayerCar also checks that there is a spawner, so it has to be asked first.
    return HasPlayerCar(carModel) ? playerCarSpawner->Spawn(carModel, {.HasDriver = true}) : nullptr;
}

// Players have no buses, for example.
bool PlayerCustomInteractCarExampleService1::HasPlayerCar(int carModel) const {
    const EntityManager& entities = DefaultWorldUtils::EntityManager();
    const auto* models = entities.TrySingle<PlayerCarCollectionReference>();
    // Without a spawner or a collection in the world there is no car at all. The order matters, as
    // models must be checked before its list is read.
    return playerCarSpawner && models && std::ranges::count(models->Config->AvailableIds, carModel) > 0;
}

void PlayerCustomInteractCarExampleService1::Reset() {
    // A spawner that was set by hand is kept. If the stage has none, HasPlayerCar goes on
    // answering no.
    if (!playerCarSpawner) playerCarSpawner = GetStage().FindFirst<PlayerCarSpawner>();
}

void PlayerCarFactoryExample::OnCreate() {
    for (const Ref<SceneObject>& prefab : prefabs) {
        if (!prefab) continue;
        const auto* model = prefab->Get<CarModelRuntimeAuthoring>();
        if (!model) {
            Log::Information("PlayerCarFactoryExample. Prefab '{}' component 'CarModelRuntimeAuthoring' not found",
                             prefab->Name());
            continue;
        }
        // The first prefab of a model wins. If two have model 3, the second is logged and left
        // out, and Get goes on copying the first.
        const auto [entry, isNew] = prefabData_.try_emplace(model->carModel, prefab);
        if (!isNew) {
            Log::Information("PlayerCarFactoryExample. Prefab '{}' car model '{}' collision with '{}'", prefab->Name(),
                             model->carModel, entry->second->Name());
        }
    }
}

SceneObject* PlayerCarFactoryExample::Get(int carModel) const {
    const auto found = prefabData_.find(carModel);
    // Finds nothing before OnCreate has filled the table. Each call makes a new copy, and a prefab
    // whose reference has become empty counts as not found.
    if (found != prefabData_.end() && found->second) return &GetStage().Copy(*found->second);
    Log::Information("PlayerCarFactoryExample. Prefab car model '{}' not found", carModel);
    return nullptr;
}

}  // namespace city
