#pragma once

#include "city/npc/NpcAuthoring.h"
#include "city/npc/NpcEntityFactories.h"
#include "city/pedestrians/ConfigAuthorings.h"
#include "engine/baking/Baking.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"
#include "engine/frame/FrameLoop.h"
#include "engine/navigation/NavMeshSurface.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/PhysicsAuthoring.h"
#include "engine/scene/Injection.h"

namespace city {

struct PoolHybridEntitySystem;
struct NavAgentNavigationSystem;
struct UpdateNavAgentTargetSystem;
struct NavAgentCleanStateSystem1;
struct NavAgentCleanStateSystem2;
struct NpcAnimatorGroundSystem;
struct NpcAnimatorMovementSystem;
struct NpcControllerSystem;
struct NpcCustomTargetHandlerSystem;
struct NpcFreezeVerticalRotationSystem;
struct NpcGroundStateSystem;
struct NpcInputSystem;
struct NpcRaycastGroundSystem;
struct EnemyNpcSpacingSystem;
struct EnemyNpcTargetSystem;

template <typename... Systems>
void AddSystems() {
    (World::Default().CreateSystem<Systems>(), ...);
}
inline void AddCharacterSystems() {
    AddSystems<PoolHybridEntitySystem, NavAgentNavigationSystem, UpdateNavAgentTargetSystem, NavAgentCleanStateSystem1,
               NavAgentCleanStateSystem2, NpcAnimatorGroundSystem, NpcAnimatorMovementSystem, NpcControllerSystem,
               NpcCustomTargetHandlerSystem, NpcFreezeVerticalRotationSystem, NpcGroundStateSystem, NpcInputSystem,
               NpcRaycastGroundSystem, EnemyNpcTargetSystem, EnemyNpcSpacingSystem>();
}

// Endless ground with characters and walls, in a default world of its own. `Open` comes after the walls.
class TestPavement {
public:
    TestPavement() {
        stage_.GetServices().Bind<NpcEntityFactory>(stage_.Create("Bodies").Add<NpcEntityFactory>());
        characters_ = stage_.Copy(*Assets::LoadTemplate("City/Characters/Characters"));
        SceneObject& ground = stage_.Create("Ground", &Surface.Owner());
        ground.Add<PlaneCollider>();
        ground.Add<PhysicsShapeAuthoring>().type = ShapeType::Plane;
        SceneObject& settings = stage_.Create("Settings");
        settings.Add<NpcGroundConfigAuthoring>();
        settings.Add<NavAgentConfigAuthoring>();
        AddCharacterSystems();
    }
    ~TestPavement() { World::DisposeDefault(); }
    TestPavement(const TestPavement&) = delete;

    void Wall(const Vec3& center, const Vec3& size) {
        SceneObject& wall = stage_.Create("Wall", &Surface.Owner());
        wall.SetPosition(center);
        wall.Add<BoxCollider>().SetSize(size);
        wall.Add<PhysicsShapeAuthoring>().size = size;
    }
    void Open() {
        Surface.planeMargin = 60;
        Surface.Build();
        LoadBaked(Entities, Bake(stage_.ActiveScene().Roots()));
        UpdateSections(Entities);
    }

    template <typename TFactory>
    NpcBehaviourEntity& Add(std::string_view npcId, const Vec3& position) {
        auto& character = *characters_->Get<TFactory>()->Get(npcId, position, Identity)->template Get<NpcBehaviourEntity>();
        character.Initialize(position, -1);
        return character;
    }
    NpcBehaviourEntity& AddPlayer(const Vec3& position) { return Add<PlayerNpcFactory>("Gangster", position); }
    NpcBehaviourEntity& AddOfficer(const Vec3& position) { return Add<PoliceNpcFactory>("PoliceMan", position); }

    void Run(float seconds) {
        RunUntil(seconds, [] { return false; });
    }
    // Gives whether it came true in time. It is asked after each frame.
    bool RunUntil(float seconds, const std::function<bool()>& condition) {
        for (int frame = 0; static_cast<float>(frame) < seconds * 50; ++frame) {
            loop_.Frame(0.02f);
            if (condition()) return true;
        }
        return false;
    }

    Vec3 Position(NpcBehaviourEntity& character) const {
        return Entities.Get<LocalTransform>(character.RelatedEntity()).Position;
    }
    void Walk(NpcBehaviourEntity& character, const Vec2& way) {
        Entities.Edit<InputComponent>(character.RelatedEntity()).MovingInput = way;
    }

private:
    engine::Stage stage_;
    World& world_ = World::CreateDefault();
    FrameLoop loop_{stage_};
    Ref<SceneObject> characters_;

public:
    EntityManager& Entities = world_.Entities();
    NavMeshSurface& Surface = stage_.Create("Pavement").Add<NavMeshSurface>();
};

}  // namespace city
