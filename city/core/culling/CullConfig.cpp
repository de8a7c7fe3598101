/*
 * Holds the distances at which things are culled, prepared and shown, for a whole scene or for one
 * entity that overrides them. Both describe their fields through DescribeDistances, whose change
 * handlers keep the visible distance within the maximum. Squared then turns metres into the
 * squares that are baked, filling in a preinit distance that was left at 0.
 */
#include "city/core/CullConfig.h"

#include "engine/base/Log.h"
#include "engine/scene/Describe.h"

namespace city {

namespace {

constexpr float Square(float v) { return v * v; }

// Things are prepared a third beyond where they are shown.
constexpr float PreinitShare = 1.3f;

// `applies`: the distances count at all. `hasPreinit`: so does the band of what is soon to be seen.
template <typename T>
void DescribeDistances(FieldList<T>& field, bool (*applies)(const T&), bool (*hasPreinit)(const T&)) {
    // The conditions hold copies of the function pointers, so they do not depend on this call's
    // parameters.
    const auto cameraMethod = [=](const T& owner) { return applies(owner) && owner.cullMethod == CullMethod::CameraView; };
    const auto cameraBehindDistances = [=](const T& owner) { return cameraMethod(owner) && owner.overrideBehindCamera; };
    const auto distance = [&](std::string_view name, float CullDistances::*member) {
        return field(name, member).Range(0, 9999).Unit("m");
    };

    field("cullMethod", &T::cullMethod).ShowIf(applies);
    distance("maxDistance", &T::maxDistance)
        .ShowIf(applies)
        .template OnChange<&T::ValidateMaxDistance>()
        .Help("Maximum distance to activate entities");
    distance("preinitDistance", &T::preinitDistance)
        .ShowIf(hasPreinit)
        .template OnChange<&T::ValidateMaxDistance>()
        .Help("0: a little more than the visible distance");
    distance("visibleDistance", &T::visibleDistance)
        .ShowIf(applies)
        .template OnChange<&T::ValidateVisibleDistance>()
        .Help("Distance to activate visual features of entities");
    field("viewPortSquareSize", &T::viewPortSquareSize)
        .Range(1, 2)
        .ShowIf(cameraMethod)
        .Help("1: exactly what the camera shows");
    field("overrideBehindCamera", &T::overrideBehindCamera).ShowIf(cameraMethod);
    distance("behindMaxDistance", &T::behindMaxDistance)
        .ShowIf(cameraBehindDistances)
        .template OnChange<&T::ValidateCameraMaxDistance>()
        .Help("Behind camera, maximum distance to activate entities");
    distance("behindPreinitDistance", &T::behindPreinitDistance)
        .ShowIf([=](const T& owner) { return cameraBehindDistances(owner) && hasPreinit(owner); })
        .template OnChange<&T::ValidateMaxDistance>();
    distance("behindVisibleDistance", &T::behindVisibleDistance)
        .ShowIf(cameraBehindDistances)
        .template OnChange<&T::ValidateCameraVisibleDistance>()
        .Help("Behind camera, distance to activate visual features of entities");
}

bool HasCull(const CullConfig& config) { return config.hasCull; }
bool Overrides(const CullStateEntityAuthoring& entity) { return entity.overrideCullConfig; }
// Only the PreInit list gives an entity the PreInitInCameraTag, so with another list the preinit
// distances are not offered.
bool OverridesPreinit(const CullStateEntityAuthoring& entity) {
    return Overrides(entity) && entity.cullStateList == CullStateList::PreInit;
}

}  // namespace

ASSET(CullConfig) {
    field("hasCull", &CullConfig::hasCull).Hidden();
    field("ignoreY", &CullConfig::ignoreY);
    // One condition serves for both: a config has no state list, so its preinit distances show
    // whenever culling is on. The hidden hasCull decides that.
    DescribeDistances(field, HasCull, HasCull);
}
COMPONENT(CullConfigAuthoring) { field("cullConfig", &CullConfigAuthoring::cullConfig); }
COMPONENT(CullPointEntityAuthoring) {}
COMPONENT(CullStateEntityAuthoring) {
    field("addCullComponents", &CullStateEntityAuthoring::addCullComponents);
    field("cullStateList", &CullStateEntityAuthoring::cullStateList).ShowIf("addCullComponents");
    field("overrideCullConfig", &CullStateEntityAuthoring::overrideCullConfig).Help("Override cull config for this entity");
    field("ignoreY", &CullStateEntityAuthoring::ignoreY).ShowIf(Overrides);
    DescribeDistances(field, Overrides, OverridesPreinit);
}

// A distance that was set is taken as it is; only the derived one is capped. With 100 m visible it
// is 130 m, or 120 m when maxDistance is 120.
float CullDistances::PreinitDistance() const {
    return preinitDistance != 0 ? preinitDistance : std::clamp(visibleDistance * PreinitShare, 0.0f, maxDistance);
}

CullCameraSharedConfig CullDistances::Squared() const {
    CullCameraSharedConfig squared{.IgnoreY = ignoreY,
                                   .MaxDistanceSQ = Square(maxDistance),
                                   .VisibleDistanceSQ = Square(visibleDistance),
                                   .PreinitDistanceSQ = Square(PreinitDistance())};
    // The other methods do not look at the camera, so the viewport and behind-camera values keep
    // their defaults.
    if (cullMethod != CullMethod::CameraView) return squared;

    // The size is a factor and the offset is what it adds: 1 gives 0, and 1.2 gives 0.2.
    squared.ViewPortOffset = viewPortSquareSize - 1;
    if (overrideBehindCamera) {
        squared.BehindMaxDistanceSQ = Square(behindMaxDistance);
        squared.BehindVisibleDistanceSQ = Square(behindVisibleDistance);
        squared.BehindPreinitDistanceSQ = Square(behindPreinitDistance);
    } else {
        squared.BehindMaxDistanceSQ = squared.MaxDistanceSQ;
        squared.BehindPreinitDistanceSQ = squared.PreinitDistanceSQ;
    }
    // The same rule as in PreinitDistance, but on squares, hence the share twice. 10 m visible
    // gives 100 * 1.69 = 169, which is 13 m squared; with a behind maximum of 12 m it is capped at
    // 144.
    if (squared.BehindPreinitDistanceSQ == 0) {
        squared.BehindPreinitDistanceSQ =
            std::clamp(squared.BehindVisibleDistanceSQ * PreinitShare * PreinitShare, 0.0f, squared.BehindMaxDistanceSQ);
    }
    return squared;
}

// In these four the value that was just edited wins and the other one follows. With 80 m visible,
// lowering the maximum to 50 pulls the visible distance down to 50; with a maximum of 50, raising
// the visible distance to 80 pushes the maximum up to 80.
void CullDistances::ValidateMaxDistance() { visibleDistance = std::min(visibleDistance, maxDistance); }
void CullDistances::ValidateVisibleDistance() { maxDistance = std::max(visibleDistance, maxDistance); }
void CullDistances::ValidateCameraMaxDistance() { behindVisibleDistance = std::min(behindVisibleDistance, behindMaxDistance); }
void CullDistances::ValidateCameraVisibleDistance() { behindMaxDistance = std::max(behindVisibleDistance, behindMaxDistance); }

CullSystemConfig CullConfigAuthoring::CreateConfigBlob() const {
    // Only HasCull is set here, so a reader has to look at it before it uses a distance.
    if (!cullConfig) return {.HasCull = false};
    const CullCameraSharedConfig squared = cullConfig->Squared();
    return {.HasCull = cullConfig->hasCull,
            .IgnoreY = cullConfig->ignoreY,
            .CullMethod = cullConfig->cullMethod,
            .MaxDistance = cullConfig->maxDistance,
            .VisibleDistance = cullConfig->visibleDistance,
            .PreinitDistance = cullConfig->PreinitDistance(),
            .MaxDistanceSQ = squared.MaxDistanceSQ,
            .VisibleDistanceSQ = squared.VisibleDistanceSQ,
            .PreinitDistanceSQ = squared.PreinitDistanceSQ,
            .ViewPortOffset = squared.ViewPortOffset,
            .BehindMaxDistanceSQ = squared.BehindMaxDistanceSQ,
            .BehindVisibleDistanceSQ = squared.BehindVisibleDistanceSQ,
            .BehindPreinitDistanceSQ = squared.BehindPreinitDistanceSQ};
}

void CullConfigAuthoring::Bake(Baker& baker) {
    // Without an asset nothing is baked apart from the line in the log.
    if (cullConfig) RuntimeConfigUpdater::Bake(baker);
    else Log::Error("Cull config not assigned!");
}

BAKER(CullPointEntityAuthoring) { baker.Add<CullPointTag>(baker.Self()); }

BAKER(CullStateEntityAuthoring) {
    const Entity self = baker.Self();
    // Independent of the override below: an entity can get distances of its own without getting
    // the tags here.
    if (authoring.addCullComponents) baker.Add(self, CullComponentsExtension::GetComponentSet(authoring.cullStateList));
    if (!authoring.overrideCullConfig) return;
    const CullCameraSharedConfig squared = authoring.Squared();
    // An entity gets one of the two types and not both, so the type itself tells whether the
    // camera counts. The plain one leaves out the viewport and behind-camera values, which Squared
    // did not fill in for it.
    if (authoring.cullMethod == CullMethod::CameraView) baker.Add(self, squared);
    else {
        baker.Add(self, CullSharedConfig{.IgnoreY = squared.IgnoreY,
                                         .MaxDistanceSQ = squared.MaxDistanceSQ,
                                         .VisibleDistanceSQ = squared.VisibleDistanceSQ,
                                         .PreinitDistanceSQ = squared.PreinitDistanceSQ});
    }
}

}  // namespace city
