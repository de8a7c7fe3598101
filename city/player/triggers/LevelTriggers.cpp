#include "city/player/triggers/LevelTriggers.h"

#include "city/core/DefaultWorldUtils.h"
#include "city/core/EntityPools.h"
#include "city/core/Groups.h"
#include "city/core/Health.h"
#include "city/player/GameplayScreen.h"
#include "city/player/PlayerSession.h"
#include "city/player/ScreenControls.h"
#include "city/player/triggers/PlayerEnterTriggerSystem.h"
#include "city/start/SceneService.h"
#include "engine/baking/Baker.h"
#include "engine/physics/CollisionCategories.h"
#include "engine/physics/PhysicsAuthoring.h"
#include "engine/scene/Describe.h"
#include "engine/scene/EditAction.h"

namespace city {

struct CrossHairScaleSystem;

// --- what designers place ---

static void DescribeTrigger(auto& field) {
    using T = TriggerAuthoringBase;
    field("triggerType", &T::triggerType).Help("What happens: another scene is loaded, or the thing is taken");
    field("triggerInteract", &T::triggerInteract).Help("At once, or when the player presses a button");
    field("availablebyDefault", &T::availablebyDefault).Help("Off: it is closed");
    field("hasScene", &T::hasScene);
    field("sceneName", &T::sceneName).Help("Where it leads, as in content/Scenes.asset");
    field("buttonText", &T::buttonText).Help("What the button there says. None: Enter");
}
COMPONENT(TriggerAuthoring) { DescribeTrigger(field); }
COMPONENT(TriggerRuntimeAuthoring) { DescribeTrigger(field); }
COMPONENT(HouseDoor) {
    field("doorPrefab", &HouseDoor::doorPrefab).Help("Like @City/OnFoot/Door.template");
    field("sceneName", &HouseDoor::sceneName).Help("Where it leads, as in content/Scenes.asset");
    field("hint", &HouseDoor::hint).Help("What the opening hint says of it");
}
COMPONENT(ItemAuthoring) {
    field("itemType", &ItemAuthoring::itemType);
    field("triggerType", &ItemAuthoring::triggerType);
    field("interactType", &ItemAuthoring::interactType);
}
EDIT_ACTION(TriggerAuthoring, "Add a shape", &TriggerAuthoring::AddPhysicsShape);

void TriggerAuthoring::AddPhysicsShape() {
    auto* shape = Owner().Get<PhysicsShapeAuthoring>();
    if (!shape) {
        shape = &Owner().Add<PhysicsShapeAuthoring>();
        shape->size = Vec3(DefaultTriggerSize);
    }
    shape->response = CollisionResponse::Trigger;
    shape->belongsTo = CollisionCategories::LevelTriggers;
    shape->collidesWith = CollisionCategories::Triggers | CollisionCategories::Players | 1u << 3;
}

BAKER(TriggerAuthoring) {
    const Entity self = baker.Self();
    baker.Add(self, authoring.Trigger());
    if (authoring.hasScene && !authoring.sceneName.empty())
        baker.Add(self, LoadSceneDataComponent{authoring.sceneName, authoring.buttonText});
}

BAKER(ItemAuthoring) {
    const Entity self = baker.Self();
    baker.Add(self, ItemComponent{.ItemType = authoring.itemType, .Name = authoring.Name()});
    baker.Add<ItemTakenTag>(self);
    baker.Entities().Switch<ItemTakenTag>(self, false);
    baker.Add(self, LevelTriggerComponent{authoring.interactType, authoring.triggerType, /*IsClosed=*/false,
                                          /*AvailableByDefault=*/true});
    PoolEntityUtils::AddPoolComponents(baker.Entities(), self);
}

ComponentSet TriggerRuntimeAuthoring::GetComponentSet() const {
    return ComponentSet::Of<LevelTriggerComponent, LoadSceneDataComponent>();
}

void TriggerRuntimeAuthoring::Initialize(EntityManager& entities, SceneObject&, Entity entity) {
    entities.Set(entity, Trigger());
    entities.Set(entity, LoadSceneDataComponent{sceneName, buttonText});
}

// --- what happens there ---

namespace {

// A door's place is in the middle of the pavement, where a player who comes back appears. Its collider reaches to the door.
Vec3 PlaceOfButton(const EntityManager& entities, Entity trigger, const LocalToWorld& place) {
    const auto* collider = entities.TryGet<BodyCollider>(trigger);
    if (!collider) return place.Position;
    const Vec3 middle = place.Position + place.Rotation * collider->Shape.Box().Center;
    return {middle.x, place.Position.y, middle.z};
}

}  // namespace

void PlayerEntityTriggerProccesor::ProcessTrigger(Entity trigger) {
    if (std::exchange(lastTriggerEntity_, trigger) == trigger) return;
    EntityManager& entities = DefaultWorldUtils::EntityManager();
    const auto* level = entities.TryGet<LevelTriggerComponent>(trigger);
    const auto* place = entities.TryGet<LocalToWorld>(trigger);
    if (!level || !place) return;
    playerSession_.SetSpawnPlace({place->Position, place->Rotation});
    if (presenter_) presenter_->SwitchWorldButtonState(false);  // the button of a trigger around this one
    if (!level->IsAvailable()) return;
    if (level->InteractType == TriggerInteractType::Auto) return TriggerIsBlocked ? void() : Fire(trigger);
    if (!presenter_) return;
    const auto* way = entities.TryGet<LoadSceneDataComponent>(trigger);
    const std::string text = level->TriggerType == TriggerType::Item ? "Take" : way ? way->ButtonText : "";
    presenter_->SetWorldButton(
        PlaceOfButton(entities, trigger, *place), [this, trigger] { Fire(trigger); }, text);
}

void PlayerEntityTriggerProccesor::ProcessExitTrigger(Entity trigger) {
    if (trigger != lastTriggerEntity_) return;
    lastTriggerEntity_ = {};
    TriggerIsBlocked = false;
    if (presenter_) presenter_->SwitchWorldButtonState(false);
}

void PlayerEntityTriggerProccesor::Fire(Entity trigger) {
    EntityManager& entities = DefaultWorldUtils::EntityManager();
    const auto* level = entities.TryGet<LevelTriggerComponent>(trigger);
    if (!level) return;
    if (level->TriggerType == TriggerType::Item && entities.Has<ItemTakenTag>(trigger)) {
        entities.Switch<ItemTakenTag>(trigger, true);
        if (screen_) screen_->Tell(fmt::format("{} taken.", entities.Get<ItemComponent>(trigger).Name), "work");
    }
    if (level->TriggerType != TriggerType::LoadScene) return;
    if (const auto* way = entities.TryGet<LoadSceneDataComponent>(trigger)) Leave(*way);
}

void PlayerEntityTriggerProccesor::Leave(const LoadSceneDataComponent& way) {
    playerSession_.SaveLastCarData();
    playerSession_.CurrentSessionData().CurrentState = SessionState::Free;
    sceneService_.LoadScene(way.SceneName);
}

// --- the systems ---

SYSTEM(PlayerEnterTriggerSystem).In<PhysicsTriggerGroup>();

void PlayerEnterTriggerSystem::Initialize(IPlayerEntityTriggerProccesor& processor) {
    processor_ = &processor;
    Enabled = true;
}

void PlayerEnterTriggerSystem::OnUpdate() {
    using Phase = StatefulTriggerEvent::Phase;
    // A player who gets into a car there, or dies, is never reported to have left.
    if (visited_ && !IsOnFoot(visitor_)) Report({.Other = visited_, .State = Phase::Exit});
    // What happens at a trigger may change entities, and with them the list.
    std::vector<StatefulTriggerEvent> events;
    players_.Each([&](Entity player, std::span<const StatefulTriggerEvent> met) {
        events.insert(events.end(), met.begin(), met.end());
        if (!met.empty()) visitor_ = player;
    });
    objects_.Each([&](Entity player, const LocalToWorld& at) {
        const Entity now = FindTriggerAt(at.Position);
        if (now == visited_) return;
        if (visited_) events.push_back({.Other = visited_, .State = Phase::Exit});
        if (now) events.push_back({.Other = now, .State = Phase::Enter});
        visitor_ = player;
    });
    for (const StatefulTriggerEvent& event : events) Report(event);
    walkers_.Each([&](const InputComponent& input) {
        if (input.MovingInput != Vec2(0)) processor_->TriggerIsBlocked = false;
    });
}

bool PlayerEnterTriggerSystem::IsOnFoot(Entity player) const {
    return Entities().Exists(player) && !IsDead(Entities(), player);
}

// A thing that was taken is gone by the time the player has left it.
void PlayerEnterTriggerSystem::Report(const StatefulTriggerEvent& event) {
    if (event.State == StatefulTriggerEvent::Phase::Exit) {
        if (visited_ == event.Other) visited_ = {};
        processor_->ProcessExitTrigger(event.Other);
    } else if (event.State == StatefulTriggerEvent::Phase::Enter && Entities().Has<LevelTriggerComponent>(event.Other)) {
        visited_ = event.Other;
        processor_->ProcessTrigger(event.Other);
    }
}

Entity PlayerEnterTriggerSystem::FindTriggerAt(const Vec3& feet) {
    constexpr float BodyRadius = 0.3f;
    const Vec3 chest = feet + Up;
    Entity found;
    triggers_.Each([&](Entity trigger, const LevelTriggerComponent&, const BodyCollider& collider, const LocalToWorld& at) {
        if (Distance(collider.Shape.NearestPoint({at.Position, at.Rotation}, chest), chest) < BodyRadius) found = trigger;
    });
    return found;
}

struct ItemDestroySystem : System {
    Query<Touch<PooledEventTag>, Off<PooledEventTag>, On<ItemComponent, ItemTakenTag>> taken_{Required};

    void OnUpdate() override {
        taken_.Each([](Touch<PooledEventTag> pooled) { pooled.Switch(true); });
    }
};
SYSTEM(ItemDestroySystem).In<StructuralSystemGroup>().After<CrossHairScaleSystem>();

}  // namespace city
