/*
 * Brings characters into the scene: a scene object from a keyed factory and, for the hybrid
 * factories, a body copied from a baked template. A hybrid factory picks the object by its id,
 * places it, has NpcEntityFactory make the body for its kind, binds the two and arms the
 * character. Construct has to run before the first Spawn, as it hands over the factory of bodies
 * and the makings of weapons. PlayerHybridSceneNpcFactory only fetches and places an object and
 * makes no body.
 */
#include "city/npc/NpcEntityFactories.h"

#include "city/core/CitySettingsInitializer.h"
#include "city/core/EntityPools.h"
#include "city/core/Health.h"
#include "city/pedestrians/Components.h"
#include "city/utility/EnumMembers.h"
#include "engine/base/Log.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(NpcEntityFactory) {
    field("navMesh", &NpcEntityFactory::navMesh).Help("Is switched on with the first character that needs a path");
}

template <typename T>
static void DescribeHybridFactory(FieldList<T>& field) {
    // The word template is needed since the type of field depends on T; without it the compiler
    // would read the angle bracket as a comparison.
    field.template Base<KeyedFactory>();
    field("autoPopulate", &T::autoPopulate);
    field("prefabData", &T::prefabData).Label("Characters").Help("By their id");
    field.template Inject<&T::Construct>();
}
COMPONENT(PlayerNpcFactory) { DescribeHybridFactory(field); }
COMPONENT(PlayerMobNpcFactory) { DescribeHybridFactory(field); }
COMPONENT(PoliceNpcFactory) { DescribeHybridFactory(field); }
COMPONENT(PlayerHybridSceneNpcFactory) {
    using T = PlayerHybridSceneNpcFactory;
    field.Base<KeyedFactory>();
    field("autoGeneratePool", &T::autoGeneratePool);
    field("prefabData", &T::prefabData).Label("Characters").Help("By their id");
}

namespace {

// Gives an empty entity if no record has this kind. If several have it, the last one visited wins.
Entity FindTemplate(EntityManager& entities, NpcEntityShapeType shapeType) {
    Entity found;
    Query<const NpcPrefabComponent>(entities).Each([&](const NpcPrefabComponent& kind) {
        if (kind.ShapeType == shapeType) found = kind.PrefabEntity;
    });
    return found;
}

void SetFaction(EntityManager& entities, Entity body, SceneObject& character, FactionType faction) {
    // The faction is kept twice, on the body and in the weapon holder, and both have to agree.
    // Change it through this function only.
    entities.Set(body, FactionTypeComponent{faction});
    if (auto* holder = character.Get<NpcWeaponHolder>()) holder->SetFactionType(faction);
}

void SetUp(EntityManager& entities, Entity body, SceneObject& character, NpcEntityShapeType shapeType) {
    constexpr int PlayerHealth = 999;
    switch (shapeType) {
        case NpcEntityShapeType::Player:
            entities.Set(body, HealthComponent(PlayerHealth));
            SetFaction(entities, body, character, FactionType::Player);
            // Its input steers it, and no target or path.
            entities.Remove<NpcTargetComponent>(body);
            entities.Remove<NpcNavAgentComponent>(body);
            // NpcControllerSystem takes a body without this component for a player's: it may push
            // through characters and run before a car, and does not walk round props by itself.
            entities.Remove<HeadwayComponent>(body);
            entities.Remove<NavAgentSteeringComponent>(body);
            // Without it, SetCustomTarget ignores the body and Spawn does not switch on the
            // navMesh for it.
            entities.Remove<NavAgentComponent>(body);
            break;
        case NpcEntityShapeType::Mob:
            // The band fights for the player's faction, but keeps its baked health and all that it
            // needs to find its way.
            SetFaction(entities, body, character, FactionType::Player);
            break;
        case NpcEntityShapeType::Police:
            if (const auto* health = character.Get<HealthBase>()) entities.Set(body, HealthComponent(health->CurrentHealth()));
            SetFaction(entities, body, character, FactionType::City);
            break;
    }
}

}  // namespace

Entity NpcEntityFactory::Spawn(NpcEntityShapeType shapeType, SceneObject& character, const Vec3& spawnPosition,
                               const Quat& spawnRotation) const {
    World* world = World::FindDefault();
    const Entity pattern = world ? FindTemplate(world->Entities(), shapeType) : Entity();
    // The character stays in the scene without a body. The caller gets an empty entity and has to
    // cope with it.
    if (!pattern) {
        Log::Error("{}: {} gets no body. Put an NpcEntityPrefabAuthoring for the kind {} into the scene's SubScene", Name(),
                   character.Name(), EnumExtension::GetName(shapeType));
        return {};
    }
    CitySettingsCoreInitializer::KeepPhysicsOn();
    EntityManager& entities = world->Entities();
    const Entity body = entities.Copy(pattern);
    entities.Set(body, LocalTransform{spawnPosition, spawnRotation});
    // Must come before the test for NavAgentComponent below. The player loses that component here,
    // and would otherwise switch on the navMesh without needing a path.
    SetUp(entities, body, character, shapeType);
    // Through this link the body reaches its object. LeaveEntity empties it when the object lets
    // go.
    entities.Add(body, SceneObjectLink{.Object = character});
    entities.Add(body, AnimatorLink{.Animator = character.Get<Animator>()});
    if (navMesh && entities.Has<NavAgentComponent>(body)) navMesh->SetEnabled(true);
    return body;
}

// The factory of bodies comes as a reference and is required; the other three are pointers and may
// be null.
void NpcHybridEntityFactoryBase::Construct(NpcEntityFactory& npcEntityFactory, WeaponFactory* weaponFactory,
                                           IBulletFactory* bulletFactory, ISoundPlayer* soundPlayer) {
    npcEntityFactory_ = npcEntityFactory;
    armoury_ = {weaponFactory, bulletFactory, soundPlayer};
}

std::string NpcHybridEntityFactoryBase::NextId() {
    const std::vector<std::string> ids = prefabData.Keys();
    // Takes the ids in turn: with three of them, a counter of 3 gives index 0 and a counter of 4
    // gives index 1. The empty list is tested first, as a remainder by zero is undefined.
    return ids.empty() ? "" : ids[static_cast<size_t>(comers_++) % ids.size()];
}

// Initialize is not called here but left to the caller. Until then, health that was set before the
// body was bound keeps waiting.
SceneObject* NpcHybridEntityFactoryBase::Spawn(std::string_view npcId, const Vec3& position, const Quat& rotation) {
    NpcBehaviourEntity* npc = Get(npcId.empty() ? NextId() : std::string(npcId));
    if (!npc) {
        ReportUnknownNpc(*this, npcId);
        return nullptr;
    }
    npc->Owner().SetPositionAndRotation(position, rotation);
    npc->Bind(npcEntityFactory_->Spawn(npc->npcType, npc->Owner(), position, rotation));
    // Comes after Bind: if arming selects a weapon, the handler of OnSelectWeapon writes the
    // slowing factor to the body, and without one it would be lost.
    armoury_.Arm(*npc);
    return &npc->Owner();
}

SceneObject* PlayerHybridSceneNpcFactory::Get(std::string_view npcId, const Vec3& spawnPosition, const Quat& spawnRotation) {
    // This is the lookup by id alone, not a call of this method itself.
    SceneObject* character = Get(std::string(npcId));
    if (character) character->SetPositionAndRotation(spawnPosition, spawnRotation);
    else ReportUnknownNpc(*this, npcId);
    return character;
}

}  // namespace city
