/*
 * Gives a pedestrian a simple mesh on a second entity and shows or hides it by camera view. Baking
 * creates that entity with its mesh reference switched off, and leaves on the pedestrian the data
 * and the one tag that picks the systems for it. At run time one baked wish becomes a singleton
 * look, which the load systems copy to the second entity before they switch it on.
 * DummySkinEnabledTag links the two sides: loading asks for it off and unloading for it on, so a
 * change is made once and not every frame.
 */
#include "city/core/CullComponents.h"
#include "city/core/EntityExtension.h"
#include "city/core/Groups.h"
#include "city/crowd/Components.h"
#include "city/crowd/DummySkinAuthoring.h"
#include "engine/baking/Baker.h"
#include "engine/entities/System.h"
#include "engine/render/Mesh.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(DummySkinAuthoring) {
    field("shown", &DummySkinAuthoring::shown);
    field("unloadRenderBounds", &DummySkinAuthoring::unloadRenderBounds).Help("Off: once shown, it is drawn for good");
    field("mesh", &DummySkinAuthoring::mesh);
    field("material", &DummySkinAuthoring::material).Help("None: the colours of the mesh");
}

namespace {

Mesh PedestrianDummy() {
    // A colour holds for the pieces built after it. The lower block widens from 0.24 by 0.16 at
    // the ground to 0.34 by 0.22 at 0.9, the height where the next one starts, so no gap shows
    // between them.
    MeshBuilder build;
    build.SetColor(Rgb(0x34363A));
    build.Block(Zero, {0.24f, 0.16f}, Up * 0.9f, {0.34f, 0.22f});
    build.SetColor(Rgb(0x3F4C66));
    build.Block(Up * 0.9f, {0.4f, 0.22f}, Up * 1.46f, {0.46f, 0.22f});
    build.SetColor(Rgb(0xA57A60));
    build.Box(Up * 1.61f, {0.17f, 0.24f, 0.19f});
    return build.Take();
}
MESH("PedestrianDummy", PedestrianDummy);

// What an authoring wants all dummies to look like.
struct DummySkinWish {
    MeshReference Look;
};
// What they do look like: a single component.
struct FactoryCreatedEventTag {
    MeshReference Look;
};

template <typename... Terms>
struct LoadDummySkinSystemBase : System {
    Query<const DummySkinData, Touch<DummySkinEnabledTag>, Off<DummySkinEnabledTag>, Terms...> loadQuery_{Required};
    Singleton<FactoryCreatedEventTag> provided_;

    void OnUpdate() override {
        EntityManager& entities = Entities();
        loadQuery_.Each([&](const DummySkinData& skin, Touch<DummySkinEnabledTag> isShown) {
            // Comes before the check, so that a pedestrian whose dummy has no MeshReference drops
            // out of the query too and is not tried again each frame.
            isShown.Switch(true);
            if (!entities.Has<MeshReference>(skin.DummyEntity)) return;
            // The baked reference is empty, so the look has to be there before the switch makes it
            // visible.
            entities.Set(skin.DummyEntity, provided_->Look);
            entities.Switch<MeshReference>(skin.DummyEntity, true);
        });
    }
};

template <typename... Terms>
struct UnloadDummySkinSystemBase : System {
    Query<const DummySkinData, Touch<DummySkinEnabledTag>, On<DummySkinEnabledTag>, Terms...> unloadQuery_{Required};

    void OnUpdate() override {
        EntityManager& entities = Entities();
        unloadQuery_.Each([&](const DummySkinData& skin, Touch<DummySkinEnabledTag> isShown) {
            isShown.Switch(false);
            // The tag is off by now in either case. Without UnloadRenderBounds the mesh stays on,
            // and a later load just sets the look again.
            if (skin.UnloadRenderBounds && entities.Has<MeshReference>(skin.DummyEntity))
                entities.Switch<MeshReference>(skin.DummyEntity, false);
        });
    }
};

}  // namespace

BAKER(DummySkinAuthoring) {
    using enum DummySkinAuthoring::When;
    EntityManager& entities = baker.Entities();
    const Entity pedestrian = baker.Self(), dummy = baker.Extra(Place::Moving);
    if (authoring.Owner().IsTemplate()) {  // whose entities become one group anyway
        entities.Add(dummy, Parent{pedestrian});
        entities.Set(dummy, LocalTransform());
    } else {
        EntityExtension::AssignChild(entities, pedestrian, dummy);
    }
    entities.Add<MeshReference>(dummy);
    // The component is there from the start, so showing and hiding only flip a bit.
    entities.Switch<MeshReference>(dummy, false);
    entities.Add(dummy, DummySkinWish{{.Mesh = MeshNamed(authoring.mesh), .Material = MaterialNamed(authoring.material)}});

    entities.Add(pedestrian, DummySkinData{authoring.unloadRenderBounds, dummy});
    entities.Add<DummySkinEnabledTag>(pedestrian);
    entities.Switch<DummySkinEnabledTag>(pedestrian, false);
    // One of three tags is added, and the queries of the load and unload systems choose by it.
    // DisableUnloadSkinTag also bars both unload systems.
    if (authoring.shown == Always) entities.Add<DisableUnloadSkinTag>(pedestrian);
    else if (authoring.shown == InView) entities.Add<LoadDummySkinInViewTag>(pedestrian);
    else entities.Add<LoadDummySkinIfOutOfCameraTag>(pedestrian);
}

// Takes the look of the first dummy, whenever there are some again.
struct DummySkinProviderSystem : System {
    Query<On<DummySkinWish>, IncludeTemplates> wishes_{Required};

    // Required keeps the system from running without a wish, so front() has something to return.
    // If two dummies wish for different looks, both get that of the first.
    void OnStartRunning() override {
        Entities().Add(Self(), FactoryCreatedEventTag{Entities().Get<DummySkinWish>(wishes_.Snapshot().front()).Look});
    }
    // Wishes that turn up while others exist change nothing.
    void OnUpdate() override {}
};

struct LoadAlwaysCameraDummySkinSystem : LoadDummySkinSystemBase<On<DisableUnloadSkinTag>> {};
struct LoadInCameraDummySkinSystem
    : LoadDummySkinSystemBase<On<LoadDummySkinInViewTag, InViewOfCameraTag>, NotOn<InPermittedRangeTag>> {};
struct LoadOfCameraDummySkinSystem
    : LoadDummySkinSystemBase<On<LoadDummySkinIfOutOfCameraTag, InPermittedRangeTag>, NotOn<InViewOfCameraTag>> {};
// Those with DisableUnloadSkinTag keep their dummy.
struct UnloadInCameraDummySkinSystem
    : UnloadDummySkinSystemBase<On<LoadDummySkinIfOutOfCameraTag, InViewOfCameraTag>, Absent<DisableUnloadSkinTag>> {};
struct UnloadOutOfCameraDummySkinSystem
    : UnloadDummySkinSystemBase<On<LoadDummySkinInViewTag>, NotOn<InViewOfCameraTag>, Absent<DisableUnloadSkinTag>> {};

SYSTEM(DummySkinProviderSystem).In<InitGroup>().WithWorld();
// These five need no order among themselves. For the same tag, loading and unloading ask for
// opposite states of InViewOfCameraTag, so neither can undo the other in one pass.
SYSTEM(LoadAlwaysCameraDummySkinSystem).In<LateInitGroup>().WithWorld();
SYSTEM(LoadInCameraDummySkinSystem).In<LateInitGroup>().WithWorld();
SYSTEM(LoadOfCameraDummySkinSystem).In<LateInitGroup>().WithWorld();
SYSTEM(UnloadInCameraDummySkinSystem).In<LateInitGroup>().WithWorld();
SYSTEM(UnloadOutOfCameraDummySkinSystem).In<LateInitGroup>().WithWorld();

}  // namespace city
