/*
 * Turns a choice of skins into a handful of flags, and derives from them both the systems of the
 * world and the components of a pedestrian. The two must come from the same choice, or a
 * pedestrian carries tags that no system serves. Apart from that, Build makes the two factories
 * from a recipe, first the crowd skins and then a rig for each of them, so that one index means
 * the same person in both. CreateSkinSystems needs these factories, and hands them to the rig
 * loaders and to the provider of the crowd skins.
 */
#include "city/crowd/PedestrianSkins.h"

#include "city/core/CopyTransform.h"
#include "city/core/SwitchedOff.h"
#include "city/core/SystemTable.h"
#include "city/crowd/baking/CrowdBaker.h"
#include "city/crowd/graph/AnimatorGraph.h"
#include "city/crowd/rigs/HybridSkinSystems.h"
#include "engine/animation/Animator.h"
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"

namespace city {

// These systems are merely named in the table below, for which a declaration will do. The three
// rig loaders and CrowdSkinProviderSystem are missing here because their members or bases are
// used, which takes the full type from a header.
struct AnimatorCustomUnloadSkinListenerSystem;
struct AnimatorCustomWaitForSkinSystem;
struct CrowdAnimatorTransitionSystem;
struct CrowdTransitionProviderSystem;
struct GPUAnimatorCustomStateSystem;
struct GPUAnimatorSystem;
struct InitGPUSkinSystem;
struct LegacyAnimatorCustomExitStateSystem;
struct LegacyAnimatorCustomStateSystem;
struct LegacyAnimatorSystem;
struct LoadGPUSkinSystem;
struct LoadInitialHybridGPUSkinSystem;
struct LoadInitialHybridGPUSkinSystem2;
struct LoadInitialHybridGPUSkinSystem3;
struct LoadPermamentGPUSkinSystem;
struct UnloadGPUSkinSystem;
struct UnloadHybridGPUSkinSystem;
struct UnloadHybridSkinSystem;
struct UnloadOnRequestHybridGPUSkinSystem;
struct UpdateGPUSkinSystem;
struct UpdatePermamentGPUSkinSystem;

COMPONENT(PedestrianSkins) {
    field("crowd", &PedestrianSkins::crowd);
    field.Parts<&PedestrianSkins::Build>();
}

namespace {

// What follows from a choice.
struct Skins {
    // A choice of both kinds sets Rig, Crowd and Stay whatever its SkinType, even NoSkin. With one
    // kind, NoSkin clears Rig and Crowd, and with them CustomStates. The default choice, PureGPU
    // with RigShowAlways, gives Crowd, Stay and CustomStates, and leaves the other three off.
    explicit Skins(const SkinChoice& choice)
        : Both(choice.RigType == NpcRigType::HybridAndGPU || choice.RigType == NpcRigType::HybridOnRequestAndGPU),
          OnRequest(choice.RigType == NpcRigType::HybridOnRequestAndGPU),
          Rig(Both || (choice.RigType == NpcRigType::HybridLegacy && choice.SkinType != NpcSkinType::NoSkin)),
          Crowd(Both || (choice.RigType == NpcRigType::PureGPU && choice.SkinType != NpcSkinType::NoSkin)),
          Stay(Both || choice.SkinType == NpcSkinType::RigShowAlways),
          CustomStates((Rig || Crowd) && !choice.ForceCleanSimulation) {}

    // Members are initialised in the order of their declaration. Both must stay ahead of Rig,
    // Crowd and Stay, and CustomStates must follow Rig and Crowd, since their initialisers read
    // them.
    bool Both, OnRequest, Rig, Crowd;
    bool Stay;  // out of view
    bool CustomStates;
};

// A scene that is loaded again finds its systems there, which is not worth a log line.
template <typename TSystem>
constexpr SystemRow<Skins> When(bool (*condition)(const Skins& skins)) {
    return SystemRow<Skins>::When<TSystem>(condition, /*ignoreDuplicate=*/true);
}

// A row whose condition holds for the flags adds its system. In the default choice ten do: the two
// permanent crowd skin systems, the six that ask for Crowd alone or with CustomStates, and the two
// that ask for CustomStates alone. Since Both implies Stay, a row with !Stay is off for those who
// have both kinds; LoadHybridSkinSystem therefore names Both as well.
constexpr SystemRow<Skins> skinSystems[] = {
    When<UnloadHybridSkinSystem>([](auto& on) { return on.Rig && !on.Stay; }),
    When<LoadPermamentGPUSkinSystem>([](auto& on) { return on.Crowd && on.Stay && !on.Both; }),
    When<UpdatePermamentGPUSkinSystem>([](auto& on) { return on.Crowd && on.Stay; }),
    When<UnloadGPUSkinSystem>([](auto& on) { return on.Crowd && !on.Stay; }),
    When<LoadGPUSkinSystem>([](auto& on) { return on.Crowd && !on.Stay; }),
    When<UpdateGPUSkinSystem>([](auto& on) { return on.Crowd && !on.Stay; }),
    When<LoadInitialHybridGPUSkinSystem>([](auto& on) { return on.Both; }),
    When<LoadInitialHybridGPUSkinSystem2>([](auto& on) { return on.Both && !on.OnRequest; }),
    When<LoadInitialHybridGPUSkinSystem3>([](auto& on) { return on.OnRequest; }),
    When<UnloadOnRequestHybridGPUSkinSystem>([](auto& on) { return on.OnRequest; }),

    When<LegacyAnimatorSystem>([](auto& on) { return on.Rig; }),
    When<LegacyAnimatorCustomStateSystem>([](auto& on) { return on.Rig; }),
    When<LegacyAnimatorCustomExitStateSystem>([](auto& on) { return on.Rig; }),
    When<LoadAlwaysHybridSkinSystem>([](auto& on) { return on.Rig && on.Stay && !on.Both; }),
    When<LoadHybridSkinSystem>([](auto& on) { return on.Rig && (!on.Stay || on.Both); }),

    When<GPUAnimatorCustomStateSystem>([](auto& on) { return on.Crowd && on.CustomStates; }),
    When<CrowdTransitionProviderSystem>([](auto& on) { return on.Crowd && on.CustomStates; }),
    When<CrowdAnimatorTransitionSystem>([](auto& on) { return on.Crowd && on.CustomStates; }),
    When<GPUAnimatorSystem>([](auto& on) { return on.Crowd; }),
    When<CrowdSkinProviderSystem>([](auto& on) { return on.Crowd; }),
    When<InitGPUSkinSystem>([](auto& on) { return on.Crowd; }),
    When<LoadHybridGPUSkinSystem>([](auto& on) { return on.Both; }),
    When<UnloadHybridGPUSkinSystem>([](auto& on) { return on.Both; }),

    When<AnimatorCustomWaitForSkinSystem>([](auto& on) { return on.CustomStates; }),
    When<AnimatorCustomUnloadSkinListenerSystem>([](auto& on) { return on.CustomStates; }),
};

template <typename... Loaders>
void InitializeLoaders(World& world, PedestrianSkinFactory& rigs) {
    // A loader whose row was off is not found and comes out as null. HybridLegacy with
    // RigShowAlways, for one, creates LoadAlwaysHybridSkinSystem but neither of the others.
    for (RigLoaderBase* loader : {static_cast<RigLoaderBase*>(world.FindSystem<Loaders>())...}) {
        if (loader) loader->Initialize(rigs);
    }
}

void AddHybridSkinComponents(EntityManager& entities, Entity pedestrian, bool hasPhysics) {
    entities.Add<HybridLegacySkinTag>(pedestrian);
    AddSwitchedOff<CopyTransformToSceneObject>(entities, pedestrian);
    if (hasPhysics) entities.Add(pedestrian, ComponentSet::Of<CopyTransformFromSceneObject, HybridPhysicsObjectTag>());
}

void AddGPUSkinComponents(EntityManager& entities, Entity pedestrian) {
    entities.Add(pedestrian, ComponentSet::Of<GPUSkinTag, SkinUpdateComponent, SkinAnimatorData, AnimationTransitionData>());
    AddSwitchedOff<UpdateSkinTag, HasAnimTransitionTag, MeshReference>(entities, pedestrian);
    // The shader components are added through a buffer, which is played here so that the template
    // is complete on return.
    CommandBuffer commands(entities);
    ShaderUtils::AddShaderComponents(commands, pedestrian, /*includeTransition=*/true);
    commands.Play();
}

// The same people as the crowd skins, who also share their ragdolls.
PedestrianSkinFactoryData& MakeRigs(const PedestrianCrowdSkinFactory& crowdSkins, const CrowdRecipe& crowd) {
    auto& rigs = Assets::Create<PedestrianSkinFactoryData>(crowd.Name());
    const std::vector<PedestrianRagdoll*> ragdolls = crowdSkins.GetPrefabs();
    // Rigs are added in the order of the crowd skins, and the ragdolls are read by the same index.
    // Each skin must have an atlas at this point, for the person is taken from there.
    for (int skin = 0; skin < crowdSkins.SkinCount(); ++skin) {
        PersonRecipe& person = *crowdSkins.GetContainerOf(skin)->Person;
        SceneObject& rig = CrowdBaker::MakeFigure(person, person.Name());
        Ref(rig.Get<Animator>())->controller = crowd.rigController;
        rig.Add<PedestrianEntityRef>();
        rigs.ragdollPrefabDataDictionary.Add(person.Name(), {.Skin = rig, .Ragdoll = ragdolls[skin]});
    }
    return rigs;
}

}  // namespace

void PedestrianSkins::Build() {
    // The crowd skin factory on the object is the sign that all this was done. Without the check,
    // loading and a call by hand would add everything twice.
    if (!crowd || CrowdSkins()) return;
    auto& crowdSkins = Owner().Add<PedestrianCrowdSkinFactory>();
    crowdSkins.crowd = crowd;
    // The recipe is set only after the factory has been added, so the skins have to be asked for
    // here. MakeRigs goes through them next.
    crowdSkins.CreateFactory();
    PedestrianSkinFactoryData& rigs = MakeRigs(crowdSkins, *crowd);
    Owner().Add<PedestrianSkinFactory>().pedestrianSkinFactoryData = rigs;
    for (const auto& [name, entry] : rigs.ragdollPrefabDataDictionary) templates_.push_back(entry.Skin);

    auto& tables = Owner().Add<PedestrianAnimationStateAuthoring>();
    tables.animationCollectionContainer = crowd->animations;
    tables.pedestrianAnimatorDataPreset = crowd->states;
    Owner().Add<CrowdGPUAnimatorAuthoring>().animatorContainer = crowd->graph;
}

void PedestrianSkins::OnDestroy() {
    // Only the rigs: the ragdolls they share are templates of the crowd skin factory, which
    // destroys them itself.
    for (const Ref<SceneObject>& rig : templates_) Destroy(rig.Get());
}

PedestrianSkins& AddPedestrianSkins(SceneObject& object) {
    auto& skins = object.Add<PedestrianSkins>();
    skins.crowd = Assets::Load<CrowdRecipe>("People/Crowd/PassersBy");
    skins.Build();
    return skins;
}

void CreateSkinSystems(const SkinChoice& choice, PedestrianSkinFactory* rigs, CrowdSkinFactory* crowdSkins) {
    const Skins skins(choice);
    // Checked before anything is created, so that a missing factory leaves no half set of systems
    // behind.
    if ((skins.Rig && !rigs) || (skins.Crowd && !crowdSkins)) {
        Log::Error("Pedestrians are not shown, since the scene lacks their skins. Give it a PedestrianSkins with a crowd");
        return;
    }
    CreateSystems(skinSystems, skins);
    World& world = World::Default();
    if (skins.Rig) InitializeLoaders<LoadHybridSkinSystem, LoadAlwaysHybridSkinSystem, LoadHybridGPUSkinSystem>(world, *rigs);
    if (!skins.Crowd) return;
    // This does nothing if the skins exist already. They must be there before CreateBlobEntity,
    // which makes its records from the factory.
    crowdSkins->CreateFactory();
    // It can be dereferenced because its row depends on Crowd alone, which holds here.
    CrowdSkinProviderSystem& provider = *world.FindSystem<CrowdSkinProviderSystem>();
    provider.Initialize(*crowdSkins);
    provider.CreateBlobEntity();
}

void AddSkinComponents(EntityManager& entities, Entity pedestrian, const SkinChoice& choice) {
    const Skins skins(choice);
    entities.Add<AnimationStateComponent>(pedestrian);
    AddSwitchedOff<HasSkinTag, MovementStateChangedEventTag>(entities, pedestrian);
    if (skins.Stay) entities.Add<DisableUnloadSkinTag>(pedestrian);
    if (skins.Rig) AddHybridSkinComponents(entities, pedestrian, choice.HasPhysics);
    if (skins.Crowd) AddGPUSkinComponents(entities, pedestrian);
    if (skins.Both) {
        // The two calls above added these tags switched on. Whoever has both kinds of skin must
        // start with neither in use, so this has to come after them.
        AddSwitchedOff<GPUSkinTag, HybridLegacySkinTag>(entities, pedestrian);
        entities.Add(pedestrian, ComponentSet::Of<HybridGPUSkinTag, HybridGPUSkinData>());
    }
    if (skins.OnRequest) entities.Add<PreventHybridSkinTagTag>(pedestrian);
    // Added for any choice, even one without custom states, so that code may ask whether a tag is
    // on without knowing the choice.
    AddSwitchedOff<CustomAnimatorStateTag, HasCustomAnimationTag, UpdateCustomAnimationTag, WaitForCustomAnimationTag,
                   ExitCustomAnimationTag>(entities, pedestrian);
}

}  // namespace city
