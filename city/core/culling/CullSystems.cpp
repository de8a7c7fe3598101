/*
 * Gives every entity it handles a cull state from its squared distance to the cull point and,
 * where asked, from whether the camera shows it. The state is mirrored in tags, which other
 * systems use as query filters. Launch reads the config and creates the calculating systems, all
 * made from one template that differs in the source of distances, the use of the camera and the
 * preinit state. The camera variants depend on the matrix that InitCameraCullingSystem writes
 * earlier in the frame. Baking sets the state that entities have before the first calculation.
 */
#include "city/core/culling/CullSystems.h"

#include "city/core/CullConfig.h"
#include "city/core/EntityPools.h"
#include "city/core/Groups.h"
#include "city/core/SystemBases.h"
#include "engine/baking/Baking.h"
#include "engine/base/Log.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Stage.h"

#include <variant>

namespace city {

bool CullUtils::InViewOfCamera(const Mat4& viewProjection, const Vec3& point, float viewPortOffset) {
    const Vec4 clip = viewProjection * Vec4(point, 1);
    // Dividing by w gives -1 to 1 across the picture, which is then moved to 0 to 1. With an
    // offset of 0.1, x and y may run from -0.1 to 1.1, but depth is not widened. If w is 0, the
    // division gives infinity or NaN and the comparisons fail, so the point counts as not seen.
    const Vec3 seen = (Vec3(clip) / clip.w + 1.0f) * 0.5f;
    const float low = -viewPortOffset, high = 1 + viewPortOffset;
    return seen.x >= low && seen.x <= high && seen.y >= low && seen.y <= high && seen.z > 0 && seen.z < 1;
}

namespace {

// The scene's distances and an entity's own are compared in the same form.
CullCameraSharedConfig DistancesOf(const CullSystemConfig& config) {
    return {.IgnoreY = config.IgnoreY,
            .MaxDistanceSQ = config.MaxDistanceSQ,
            .VisibleDistanceSQ = config.VisibleDistanceSQ,
            .PreinitDistanceSQ = config.PreinitDistanceSQ,
            .ViewPortOffset = config.ViewPortOffset,
            .BehindMaxDistanceSQ = config.BehindMaxDistanceSQ,
            .BehindVisibleDistanceSQ = config.BehindVisibleDistanceSQ,
            .BehindPreinitDistanceSQ = config.BehindPreinitDistanceSQ};
}
// Returned by reference, since this type already has the common form and needs no copy for each
// entity.
const CullCameraSharedConfig& DistancesOf(const CullCameraSharedConfig& own) { return own; }
// The view offset and the distances behind the camera keep their defaults. They are not read,
// because this config is used only by systems without a camera.
CullCameraSharedConfig DistancesOf(const CullSharedConfig& own) {
    return {.IgnoreY = own.IgnoreY,
            .MaxDistanceSQ = own.MaxDistanceSQ,
            .VisibleDistanceSQ = own.VisibleDistanceSQ,
            .PreinitDistanceSQ = own.PreinitDistanceSQ};
}

// Holds all that a state depends on apart from the entity itself, so two equal views give a
// resting entity the same state.
struct CullView {
    Vec3 CullPoint{0, 0, 0};
    // Stays zero in systems without a camera, so it cannot make two of their views differ.
    Mat4 ViewProjection{0};
    CullCameraSharedConfig Distances;  // of what has none of its own
    friend bool operator==(const CullView&, const CullView&) = default;
};

// The limits are tested from the nearest state outwards, and the first that fits wins, so they
// should grow in that order. With squared limits of 100 for visible and 400 for max, a distance of
// 15 gives 225 and so CloseToCamera. A distance of exactly 20 gives 400, which is not less than
// 400, and so Culled.
template <bool HasCamera, bool HasPreinit>
CullState StateAt(const CullView& view, const Vec3& position, const CullCameraSharedConfig& distances) {
    Vec3 way = view.CullPoint - position;
    // Height no longer counts: an entity 50 units straight above the cull point is at distance 0.
    if (distances.IgnoreY) way.y = 0;
    const float distance = LengthSquared(way);
    // Behind means anywhere outside the widened picture, also to the side. Without a camera this
    // is false at compile time and the matrix is not used.
    const bool isBehind = HasCamera && !CullUtils::InViewOfCamera(view.ViewProjection, position, distances.ViewPortOffset);
    if (distance < (isBehind ? distances.BehindVisibleDistanceSQ : distances.VisibleDistanceSQ))
        return CullState::InViewOfCamera;
    if (HasPreinit && distance < (isBehind ? distances.BehindPreinitDistanceSQ : distances.PreinitDistanceSQ))
        return CullState::PreInitInCamera;
    if (distance < (isBehind ? distances.BehindMaxDistanceSQ : distances.MaxDistanceSQ)) return CullState::CloseToCamera;
    return CullState::Culled;
}

struct NoOverride {};

// Which entities a culling system works on: those with the given distances of their own, or those without any.
template <typename Override, typename Preinit, typename... More>
struct Cullable {
    using Query = engine::Query<const LocalTransform, On<CullStateComponent>, Touch<CullStateComponent>, Touch<CulledEventTag>,
                                Touch<InPermittedRangeTag>, Touch<InViewOfCameraTag>, Preinit, const Override,
                                NotOn<PooledEventTag>, More...>;
};
// Entities with either kind of own distances are left out here, so the scene's distances cannot
// overwrite the state that those gave. There is no override term, so the loop body receives no
// extra argument.
template <typename Preinit, typename... More>
struct Cullable<NoOverride, Preinit, More...> {
    using Query = engine::Query<const LocalTransform, On<CullStateComponent>, Touch<CullStateComponent>, Touch<CulledEventTag>,
                                Touch<InPermittedRangeTag>, Touch<InViewOfCameraTag>, Preinit, Absent<CullSharedConfig>,
                                Absent<CullCameraSharedConfig>, NotOn<PooledEventTag>, More...>;
};

// An entity with a PreInitInCameraTag belongs to the variant with preinit and one without it to
// the other, so the two never write the same entity.
template <typename Override, bool HasCamera, bool HasPreinit>
struct CullingSystemBase : System {
    using Preinit = std::conditional_t<HasPreinit, Touch<PreInitInCameraTag>, Absent<PreInitInCameraTag>>;
    typename Cullable<Override, Preinit>::Query cullGroup_{Required};
    // Apart from what moved, this finds entities whose cull state or pooled tag changed. One that
    // has just come back from the pool would otherwise keep its old state for as long as the view
    // stands still.
    typename Cullable<Override, Preinit, Changed<LocalTransform, CullStateComponent, PooledEventTag>>::Query moving_;
    // OnUpdate takes the first match without looking whether there is one, and relies on Required
    // for that.
    Query<On<CullPointTag>, const LocalTransform> cullPointGroup_{Required};
    Setting<CullSystemConfigReference> culling_;
    // Without a camera an empty member stands here, so those variants do not depend on CameraData.
    std::conditional_t<HasCamera, Singleton<CameraData>, std::monostate> camera_;
    CullView last_;

    // A change of the cull point, the matrix or the scene's distances leads to a pass over the
    // whole group, because any entity may then have crossed a limit. The comparison is exact, so
    // even a tiny camera movement counts.
    void OnUpdate() override {
        CullView view{.CullPoint = Entities().Get<LocalTransform>(cullPointGroup_.Snapshot().front()).Position,
                      .Distances = DistancesOf(*culling_)};
        if constexpr (HasCamera) view.ViewProjection = camera_->ViewProjectionMatrix;
        // While the view stands still, only what moves by itself can come near or go.
        if (view == std::exchange(last_, view)) Update(moving_, view);
        else Update(cullGroup_, view);
    }

    static void Update(auto& things, const CullView& view) {
        // Few entities change in a frame; only those are written.
        const auto update = [](CullState now, Touch<CullStateComponent> state, Touch<CulledEventTag> culled,
                               Touch<InPermittedRangeTag> permitted, Touch<InViewOfCameraTag> inView) {
            state.Edit().State = now;
            // At most one of these three is on. In the PreInitInCamera state all three are off,
            // and the caller switches that state's own tag.
            culled.Switch(now == CullState::Culled);
            permitted.Switch(now == CullState::CloseToCamera);
            inView.Switch(now == CullState::InViewOfCamera);
        };
        if constexpr (HasPreinit) {
            things.Parallel([&](const LocalTransform& at, Touch<CullStateComponent> state, Touch<CulledEventTag> culled,
                                Touch<InPermittedRangeTag> permitted, Touch<InViewOfCameraTag> inView,
                                Touch<PreInitInCameraTag> preinit, const auto&... own) {
                const CullState now = StateAt<HasCamera, true>(view, at.Position, Pick(view.Distances, own...));
                // Leaving before Edit and the switches keeps an unchanged entity from being
                // written at all.
                if (now == state->State) return;
                update(now, state, culled, permitted, inView);
                preinit.Switch(now == CullState::PreInitInCamera);
            });
        } else {
            things.Parallel([&](const LocalTransform& at, Touch<CullStateComponent> state, Touch<CulledEventTag> culled,
                                Touch<InPermittedRangeTag> permitted, Touch<InViewOfCameraTag> inView, const auto&... own) {
                const CullState now = StateAt<HasCamera, false>(view, at.Position, Pick(view.Distances, own...));
                if (now != state->State) update(now, state, culled, permitted, inView);
            });
        }
    }

    // The pack of own distances is empty or holds one component, and its size chooses the overload
    // at compile time.
    static const CullCameraSharedConfig& Pick(const CullCameraSharedConfig& scene) { return scene; }
    // The return type follows DistancesOf: a reference for camera distances, a new value for the
    // plain ones. That value lives until the end of the full expression, which covers the call of
    // StateAt.
    static decltype(auto) Pick(const CullCameraSharedConfig&, const Override& own) { return DistancesOf(own); }
};

}  // namespace

// The arguments are the source of distances, the camera and preinit. Own plain distances go
// without a camera and own camera distances with one, whatever the scene's method is.
struct CalcCullingSystem : CullingSystemBase<NoOverride, false, false> {};
struct CalcCullingPreinitSystem : CullingSystemBase<NoOverride, false, true> {};
struct CalcCameraCullingSystem : CullingSystemBase<NoOverride, true, false> {};
struct CalcCameraCullingPreinitSystem : CullingSystemBase<NoOverride, true, true> {};
struct CalcCustomCullingSystem : CullingSystemBase<CullSharedConfig, false, false> {};
struct CalcCustomCullingPreinitSystem : CullingSystemBase<CullSharedConfig, false, true> {};
struct CalcCameraCustomCullingSystem : CullingSystemBase<CullCameraSharedConfig, true, false> {};
struct CalcCameraCustomCullingPreinitSystem : CullingSystemBase<CullCameraSharedConfig, true, true> {};

SYSTEM(CalcCullingSystem).In<CullSimulationGroup>();
SYSTEM(CalcCullingPreinitSystem).In<CullSimulationGroup>();
SYSTEM(CalcCameraCullingSystem).In<CullSimulationGroup>();
SYSTEM(CalcCameraCullingPreinitSystem).In<CullSimulationGroup>();
SYSTEM(CalcCustomCullingSystem).In<CullSimulationGroup>();
SYSTEM(CalcCustomCullingPreinitSystem).In<CullSimulationGroup>();
SYSTEM(CalcCameraCustomCullingSystem).In<CullSimulationGroup>();
SYSTEM(CalcCameraCustomCullingPreinitSystem).In<CullSimulationGroup>();

// Writes down what the main camera shows, before anything is culled by it.
struct InitCameraCullingSystem : System {
    Query<Present<CullCameraSharedConfig>> overrides_;
    Setting<CullSystemConfigReference> culling_;
    Ref<SceneCamera> mainCamera_;
    bool saidMissing_ = false;

    void OnUpdate() override {
        // Own camera distances need the matrix even where the scene itself culls by distance
        // alone.
        if (culling_->CullMethod != CullMethod::CameraView && overrides_.IsEmpty()) return;
        // Looked up again on each update until it is found, as the camera may appear after the
        // world has started.
        if (!mainCamera_)
            if (const Stage* stage = Stage::FindCurrent()) mainCamera_ = SceneCamera::Main(*stage);
        if (!mainCamera_) {
            if (!std::exchange(saidMissing_, true)) {
                Log::Error(
                    "InitCameraCullingSystem. Main camera not found. Make sure that your main camera has the 'MainCamera' tag.");
            }
            // CameraData is left as it is, so a matrix written earlier stays in use while there is
            // no camera.
            return;
        }
        Entities().Add(Self(), CameraData{.ViewProjectionMatrix = mainCamera_->View().ViewProjection()});
    }
};
SYSTEM(InitCameraCullingSystem).In<MainThreadInitGroup>().First();

// Several cull points are broken content. The first one counts, and the log says so once.
struct CullPointCheckSystem : System {
    Query<On<CullPointTag>> cullPoints_;
    bool hasSeveral_ = false;

    void OnUpdate() override {
        // The exchange stores the new answer and returns the old one, so only the change to
        // several is logged. Counts of 1, 2, 2, 1, 2 give a message at the second and at the
        // fifth.
        const bool hadSeveral = std::exchange(hasSeveral_, cullPoints_.Count() > 1);
        if (hasSeveral_ && !hadSeveral)
            Log::Error("There is more than one cull point; the first one counts. Keep only one CullPointEntityAuthoring");
    }
};
SYSTEM(CullPointCheckSystem).In<CullSimulationGroup>();

void CullInitializerSystem::Launch(World& world) {
    world.CreateSystem<CullPointCheckSystem>();
    const CullSystemConfigReference* config = world.Entities().TrySingle<CullSystemConfigReference>();
    // Without a config, or with culling off, only the check above exists and no state is
    // calculated.
    if (!config || !config->Config->HasCull) return;
    // The choice is made at launch. A later change of CullMethod does not by itself create the
    // other pair.
    if (config->Config->CullMethod == CullMethod::CameraView) {
        world.CreateSystem<CalcCameraCullingSystem>();
        world.CreateSystem<CalcCameraCullingPreinitSystem>();
    } else {
        world.CreateSystem<CalcCullingSystem>();
        world.CreateSystem<CalcCullingPreinitSystem>();
    }
    // Entities with distances of their own may load later. Until then these cost nothing.
    world.CreateSystem<CalcCustomCullingSystem>();
    world.CreateSystem<CalcCustomCullingPreinitSystem>();
    world.CreateSystem<CalcCameraCustomCullingSystem>();
    world.CreateSystem<CalcCameraCustomCullingPreinitSystem>();
    world.CreateSystem<InitCameraCullingSystem>();
}

// Sets the first state of what bakers made cullable. Runs after every baking system that does so: a template left with all
// tags on would have its copies culled, and taken back, one frame after they appear.
struct CullStateBakingSystem : System {
    Query<On<CullStateBakingTag>, Touch<CullStateComponent>, Touch<InPermittedRangeTag>, Touch<InViewOfCameraTag>,
          Touch<CulledEventTag>, IncludeTemplates>
        cullable_{Required};

    void OnUpdate() override {
        const CullSystemConfigReference* config = Entities().TrySingle<CullSystemConfigReference>();
        // A missing config counts as culling being on.
        const bool hasCull = !config || config->Config->HasCull;
        cullable_.Each([&](Entity entity, Touch<CullStateComponent> state, Touch<InPermittedRangeTag> permitted,
                           Touch<InViewOfCameraTag> inView, Touch<CulledEventTag> culled) {
            // The first calculation switches the tags of those that stay uninitialized.
            if (hasCull && !Entities().Has<PoolableTag>(entity)) return;
            // Without culling nothing will calculate a state later, so everything is baked as in
            // view and stays so. With culling only poolable entities get here, and they start
            // close to the camera, neither culled nor in view.
            state.Edit().State = hasCull ? CullState::CloseToCamera : CullState::InViewOfCamera;
            permitted.Switch(hasCull);
            inView.Switch(!hasCull);
            culled.Switch(false);
            // Asked for each entity because the tag is optional; as a query term it would shut out
            // those without it.
            if (Entities().Has<PreInitInCameraTag>(entity)) Entities().Switch<PreInitInCameraTag>(entity, false);
        });
    }
};
SYSTEM(CullStateBakingSystem).In<PostBakingGroup>().Last().WithWorld();

}  // namespace city
