/*
 * Fills a MeshList for a camera and checks what each of its views keeps, in which look and in
 * which order. A frame goes through Begin with the camera, an Add or InstanceDraft for each mesh
 * or piece of scenery, and Finish; Count and Read are asked after that. The crates are built by
 * small functions and registered by name, so that MeshNamed finds them. One more test bakes a
 * MeshRenderer into an entity and reads back its mesh and tint.
 */
#include "engine/render/MeshList.h"

#include "engine/baking/Baking.h"
#include "engine/base/Log.h"
#include "engine/entities/Query.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Stage.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

Mesh Crate() {
    MeshBuilder build;
    build.Box({0, 0.5f, 0}, {1, 1, 1});
    return build.Take();
}
MESH("Crate", Crate);
// The same shape as Crate, but a mesh of its own, so comparing pointers tells which look was
// listed.
Mesh FarCrate() { return Crate(); }
MESH("Crate/far", FarCrate);

TEST(MeshList, KeepsWhatIsInViewAndWhatThrowsShadowsIntoIt) {
    LogCapture log;
    MeshList list;
    const Camera camera{.Position = {0, 2, 0}};
    for (int frame = 0; frame < 2; ++frame) {  // nothing stays from the frame before
        list.Begin(camera);
        for (const Vec3& at : {Vec3(0, 0, 20), Vec3(0, 0, -5), Vec3(0, 0, -900)})
            list.Add(MeshNamed("Crate"), {.Position = at});
        // Scaled by 12, this crate is 12 m high and reaches from z -18 to -6, wholly behind the
        // eye at z 0.
        list.Add(MeshNamed("Crate"), {.Position = {0, 0, -12}, .Scale = 12});
        list.Add(MeshNamed("Nobody made this"), {.Position = {0, 0, 20}});
        list.Finish();
        EXPECT_EQ(list.Count(MeshList::Eye), 1u);
        EXPECT_EQ(list.Count(MeshList::FirstShadow), 2u) << "behind the camera, but between sun and view";
    }
    EXPECT_EQ(log.Count(LogLevel::Warning), 1) << "a missing mesh is reported once";
}

TEST(MeshList, ShowsDetailsAndWhatIsBehindPanesOnlyNearBy) {
    const Meshes::Looks looks = Meshes::LooksOf(MeshNamed("Crate"));
    MeshList list;
    for (const bool isNear : {true, false}) {
        list.Begin(Camera{.Position = {0, 2, 0}});
        InstanceDraft draft(list, MeshNamed("Crate"));
        draft.Set(StandardValue::PaneOpacity, 0);
        draft.AddAt(Placement::Of({0, 0, isNear ? 10 : 55}));
        list.Finish();
        const auto meshOf = [&](int view) { return list.Read(static_cast<MeshList::View>(view)).at(0).State->Mesh; };
        EXPECT_EQ(meshOf(MeshList::Eye), isNear ? looks.Near : looks.Far);
        EXPECT_EQ(meshOf(MeshList::FirstShadow), meshOf(MeshList::Eye));
        EXPECT_EQ(list.Count(MeshList::SeeThrough), isNear ? 1u : 0u);
        // The opacity of 0 set above holds only near by: at 55 m it reads 1, and nothing goes to
        // SeeThrough.
        EXPECT_EQ(list.Read(MeshList::Eye).at(0).Get("_PaneOpacity"), NamedValue(isNear ? 0 : 1));
    }
}

TEST(MeshList, DrawsSceneryFromNearToFarAndDecalsLast) {
    const auto crateAt = [](float z, int decal = 0) {
        MeshBuilder build;
        build.Box({0, 0, z}, Vec3(1));
        return Scenery(build.Take(decal));
    };
    // Out of order on purpose: decals 2 and 1 lie nearest yet come last, by their number, and
    // neither the crate at -900 nor the empty scenery is seen.
    const Scenery all[] = {crateAt(5, 2), crateAt(700), crateAt(20.5f), crateAt(-900), crateAt(9, 1), crateAt(20), Scenery()};
    MeshList list;
    list.Begin(Camera());
    for (const Scenery& scenery : all) list.Add(scenery);
    list.Finish();
    std::vector<float> order;
    for (const MeshList::Listed& seen : list.Read(MeshList::Eye)) order.push_back(seen.State->Mesh->Bounds.Center.z);
    EXPECT_EQ(order, (std::vector<float>{20, 20.5f, 700, 9, 5}));
    EXPECT_EQ(list.Count(MeshList::FirstShadow), 2u);
}

TEST(MeshRenderer, GivesItsEntityAMesh) {
    Stage stage(StageMode::Editing);
    auto& lamp = stage.Create("Lamp").Add<MeshRenderer>();
    lamp.mesh = "Crate";
    lamp.tint = Rgb(0xFF0000);
    EntityManager entities;
    LoadBaked(entities, Bake(stage.ActiveScene().Roots()));
    UpdateSections(entities);
    const Entity entity = entities.SingleEntity<MeshReference>();
    EXPECT_EQ(entities.Get<MeshReference>(entity).Mesh, MeshNamed("Crate"));
    EXPECT_EQ(entities.Get<MeshTint>(entity).Value, Rgb(0xFF0000));
}

}  // namespace
}  // namespace engine
