#include "city/core/CullConfig.h"

#include "engine/base/Log.h"
#include "engine/scene/Describe.h"

namespace city {

namespace {

constexpr float Square(float v) { return v * v; }

// Things are prepared a third beyond where they are shown.
constexpr float PreinitShare = 1.3f;

template <typename T>
void DescribeDistances(FieldList<T>& field) {
    field("ignoreY", &T::ignoreY);
    field("cullMethod", &T::cullMethod);
    field("maxDistance", &T::maxDistance).Range(0, 9999).Unit("m").Help("Maximum distance to activate entities");
    field("preinitDistance", &T::preinitDistance).Range(0, 9999).Unit("m").Help("0: a little more than the visible distance");
    field("visibleDistance", &T::visibleDistance)
        .Range(0, 9999)
        .Unit("m")
        .Help("Distance to activate visual features of entities");
    field("viewPortSquareSize", &T::viewPortSquareSize).Range(1, 2).Help("1: exactly what the camera shows");
    field("overrideBehindCamera", &T::overrideBehindCamera);
    field("behindMaxDistance", &T::behindMaxDistance)
        .Range(0, 9999)
        .Unit("m")
        .ShowIf("overrideBehindCamera")
        .Help("Behind camera, maximum distance to activate entities");
    field("behindPreinitDistance", &T::behindPreinitDistance).Range(0, 9999).Unit("m").ShowIf("overrideBehindCamera");
    field("behindVisibleDistance", &T::behindVisibleDistance)
        .Range(0, 9999)
        .Unit("m")
        .ShowIf("overrideBehindCamera")
        .Help("Behind camera, distance to activate visual features of entities");
}

}  // namespace

ASSET(CullConfig) {
    field("hasCull", &CullConfig::hasCull).Hidden();
    DescribeDistances(field);
}
COMPONENT(CullConfigAuthoring) { field("cullConfig", &CullConfigAuthoring::cullConfig); }
COMPONENT(CullPointEntityAuthoring) {}
COMPONENT(CullStateEntityAuthoring) {
    field("addCullComponents", &CullStateEntityAuthoring::addCullComponents);
    field("cullStateList", &CullStateEntityAuthoring::cullStateList);
    field("overrideCullConfig", &CullStateEntityAuthoring::overrideCullConfig).Help("Override cull config for this entity");
    DescribeDistances(field);
}

float CullDistances::PreinitDistance() const {
    return preinitDistance != 0 ? preinitDistance : std::clamp(visibleDistance * PreinitShare, 0.0f, maxDistance);
}

CullCameraSharedConfig CullDistances::Squared() const {
    CullCameraSharedConfig squared{.IgnoreY = ignoreY,
                                   .MaxDistanceSQ = Square(maxDistance),
                                   .VisibleDistanceSQ = Square(visibleDistance),
                                   .PreinitDistanceSQ = Square(PreinitDistance())};
    if (cullMethod != CullMethod::CameraView) return squared;

    squared.ViewPortOffset = viewPortSquareSize - 1;
    if (overrideBehindCamera) {
        squared.BehindMaxDistanceSQ = Square(behindMaxDistance);
        squared.BehindVisibleDistanceSQ = Square(behindVisibleDistance);
        squared.BehindPreinitDistanceSQ = Square(behindPreinitDistance);
    } else {
        squared.BehindMaxDistanceSQ = squared.MaxDistanceSQ;
        squared.BehindPreinitDistanceSQ = squared.PreinitDistanceSQ;
    }
    if (squared.BehindPreinitDistanceSQ == 0)
        squared.BehindPreinitDistanceSQ =
            std::clamp(squared.BehindVisibleDistanceSQ * PreinitShare * PreinitShare, 0.0f, squared.BehindMaxDistanceSQ);
    return squared;
}

void CullDistances::ValidateMaxDistance() { visibleDistance = std::min(visibleDistance, maxDistance); }
void CullDistances::ValidateVisibleDistance() { maxDistance = std::max(visibleDistance, maxDistance); }
void CullDistances::ValidateCameraMaxDistance() { behindVisibleDistance = std::min(behindVisibleDistance, behindMaxDistance); }
void CullDistances::ValidateCameraVisibleDistance() { behindMaxDistance = std::max(behindVisibleDistance, behindMaxDistance); }

CullSystemConfig CullConfigAuthoring::CreateConfigBlob() const {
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
    if (cullConfig) RuntimeConfigUpdater::Bake(baker);
    else Log::Error("Cull config not assigned!");
}

BAKER(CullPointEntityAuthoring) { baker.Add<CullPointTag>(baker.Self()); }

BAKER(CullStateEntityAuthoring) {
    const Entity self = baker.Self();
    if (authoring.addCullComponents) baker.Add(self, CullComponentsExtension::GetComponentSet(authoring.cullStateList));
    if (!authoring.overrideCullConfig) return;
    const CullCameraSharedConfig squared = authoring.Squared();
    if (authoring.cullMethod == CullMethod::CameraView) baker.Add(self, squared);
    else
        baker.Add(self, CullSharedConfig{.IgnoreY = squared.IgnoreY,
                                         .MaxDistanceSQ = squared.MaxDistanceSQ,
                                         .VisibleDistanceSQ = squared.VisibleDistanceSQ,
                                         .PreinitDistanceSQ = squared.PreinitDistanceSQ});
}

}  // namespace city
