#pragma once

#include "city/core/RuntimeEntityAuthoring.h"
#include "city/npc/Weapon.h"

#include <string>

// Doors, and things to take. Each is an entity with a trigger for its collider, and the player's body walks into it.
namespace city {

class PlayerInteractTriggerPresenter;
class PlayerSession;
class UIManagerCity;
struct ISceneService;

enum class TriggerType : int32_t { None, LoadScene, Item };
enum class TriggerInteractType : int32_t {
    Auto,    // acts when the player enters it
    Manual,  // shows a button
};

struct LevelTriggerComponent {
    TriggerInteractType InteractType = TriggerInteractType::Auto;
    city::TriggerType TriggerType = TriggerType::None;
    bool IsClosed = false;
    bool AvailableByDefault = false;  // counts before IsClosed

    bool IsAvailable() const { return AvailableByDefault || !IsClosed; }
};
struct LoadSceneDataComponent {
    std::string SceneName;
    std::string ButtonText;
};
struct ItemComponent {
    int ItemId = 0;
    city::ItemType ItemType = ItemType::Default;
    std::string Name;
};
struct ItemTakenTag : Switchable {};

// --- what designers place ---

class TriggerAuthoringBase : public Component {
public:
    TriggerType triggerType = TriggerType::None;
    TriggerInteractType triggerInteract = TriggerInteractType::Manual;
    bool availablebyDefault = false;
    bool hasScene = false;
    std::string sceneName;
    std::string buttonText;  // none: "Enter"

    LevelTriggerComponent Trigger() const { return {triggerInteract, triggerType, !availablebyDefault, availablebyDefault}; }
};

class TriggerAuthoring : public TriggerAuthoringBase {
public:
    static constexpr float DefaultTriggerSize = 2.5f;  // metres

    void AddPhysicsShape();  // that a player can walk into
};

// For an entity that a scene object makes while the game runs.
class TriggerRuntimeAuthoring : public TriggerAuthoringBase,
                                public IRuntimeEntityComponentSetProvider,
                                public IRuntimeInitEntity {
public:
    ComponentSet GetComponentSet() const override;
    void Initialize(EntityManager& entities, SceneObject& root, Entity entity) override;
};

// In the scene of a city: puts a door to another scene into the house nearest to where the player starts.
class HouseDoor : public Component {  // disabled where no house has room for it
public:
    Ref<TriggerAuthoring> doorPrefab;
    std::string sceneName;
    std::string hint;
};

class ItemAuthoring : public Component {
public:
    ItemType itemType = ItemType::Default;
    TriggerType triggerType = TriggerType::Item;
    TriggerInteractType interactType = TriggerInteractType::Manual;
};

// --- what happens there ---

struct IPlayerEntityTriggerProccesor {
    virtual ~IPlayerEntityTriggerProccesor() = default;
    virtual void ProcessTrigger(Entity trigger) = 0;  // the player has come in
    virtual void ProcessExitTrigger(Entity trigger) = 0;

    // The player has just appeared, maybe in an open way: that one does not lead on. It holds until he takes a step.
    bool TriggerIsBlocked = false;
};

// Minds one trigger at a time, the last that the player came into.
class PlayerEntityTriggerProccesor final : public IPlayerEntityTriggerProccesor {
public:
    PlayerEntityTriggerProccesor(PlayerInteractTriggerPresenter* presenter, PlayerSession& playerSession,
                                 ISceneService& sceneService, const UIManagerCity* screen = nullptr)
        : presenter_(presenter), playerSession_(playerSession), sceneService_(sceneService), screen_(screen) {}
    void ProcessTrigger(Entity trigger) override;
    void ProcessExitTrigger(Entity trigger) override;

private:
    void Fire(Entity trigger);
    void Leave(const LoadSceneDataComponent& way);

    PlayerInteractTriggerPresenter* presenter_;
    PlayerSession& playerSession_;
    ISceneService& sceneService_;
    const UIManagerCity* screen_;
    Entity lastTriggerEntity_;
};

}  // namespace city
