/*
 * Fills a MeshList for one viewpoint, between its Begin and Finish. Houses come first, then what
 * the drawers add, then entities, then the meshes queued by DrawThisFrame, which are forgotten
 * when the next frame begins. Makers of drawers are registered once, and each SceneView makes
 * drawers of its own from them.
 */
#include "engine/render/SceneView.h"

#include "engine/base/FramePoints.h"
#include "engine/entities/World.h"
#include "engine/render/Effects.h"
#include "engine/render/lists/DrawnComponents.h"
#include "engine/render/lists/DrawnEntities.h"
#include "engine/render/meshes/Libraries.h"

namespace engine {

namespace {

std::vector<std::unique_ptr<SceneDrawer> (*)()>& DrawerMakers() {
    // Made at the first call, so an Entry can register itself however early it is constructed.
    static std::vector<std::unique_ptr<SceneDrawer> (*)()> makers;
    return makers;
}

PerStage<std::vector<MeshForAFrame>> meshesOfThisFrame;

void ForgetMeshesOfLastFrame() { meshesOfThisFrame->clear(); }
AT_FRAME_POINT(Begin, -100, ForgetMeshesOfLastFrame);

}  // namespace

void DrawThisFrame(const MeshForAFrame& mesh) { meshesOfThisFrame->push_back(mesh); }

SceneDrawer::Entry::Entry(std::unique_ptr<SceneDrawer> (*make)()) { DrawerMakers().push_back(make); }

DrawnScene DrawnScene::Of(const Stage& stage) {
    World* world = World::FindDefault();
    if (!world) return {stage};
    return {stage, &world->Entities(), world->Time().Elapsed};
}

static std::vector<Vec3> PlacesOfFires() {
    std::vector<Vec3> fires;
    for (const Component* component : *TypeInfo::Of<ParticleEffect>().Living) {
        const auto& effect = static_cast<const ParticleEffect&>(*component);
        if (effect.IsFire() && IsShown(effect)) fires.push_back(effect.Owner().Position());
    }
    return fires;
}

void SceneView::Fill(MeshList& list, const Viewpoint& viewpoint, const DrawnScene& scene) {
    const World* world = World::FindDefault();
    const std::pair<uint32_t, uint32_t> current(scene.Objects.Id(), world ? world->Number() : 0);
    // Drawers are kept from one filling to the next, with whatever they remember, until the stage
    // or the world is another. The exchange stands first so that madeFor_ is renewed in either
    // case.
    if (std::exchange(madeFor_, current) != current || drawers_.empty()) {
        drawers_.clear();
        for (const auto make : DrawerMakers()) drawers_.push_back(make());
    }
    Viewpoint from = viewpoint;
    // The search goes through all living effects, so it is spared when nothing is opened.
    if (from.OpensFor) from.Fires = PlacesOfFires();
    list.Begin(from);
    if (!viewpoint.Eyes.OrthographicSize)
        for (const auto& drawer : drawers_) drawer->AddHousesTo(list, scene);
    // Runs even when no houses were added, and before AddTo, so that drawers find the houses
    // complete.
    list.Houses().Finish();
    for (const auto& drawer : drawers_) drawer->AddTo(list, scene);
    if (scene.Entities) AddEntities(list, *scene.Entities, drawers_);
    for (const MeshForAFrame& mesh : *meshesOfThisFrame) {
        if (list.Shows(mesh.Layer)) InstanceDraft(list, mesh.Mesh, mesh.Material).AddAt(mesh.Place);
    }
    list.Finish();
}

}  // namespace engine
