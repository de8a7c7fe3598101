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

TEST(MeshList, KeepsWhatIsInViewAndWhatThrowsShadowsIntoIt) {
    LogCapture log;
    MeshList list;
    const Camera camera{.Position = {0, 2, 0}};
    for (int frame = 0; frame < 2; ++frame) {  // nothing stays from the frame before
        list.Begin(camera);
        for (const Vec3& at : {Vec3(0, 0, 20), Vec3(0, 0, -5), Vec3(0, 0, -900)})
            list.Add(MeshNamed("Crate"), {.Position = at});
        list.Add(MeshNamed("Nobody made this"), {.Position = {0, 0, 20}});
        list.Finish();
        EXPECT_EQ(list.Count(MeshList::Eye), 1u);
        EXPECT_EQ(list.Count(MeshList::FirstShadow), 2u) << "just behind the camera, but maybe between sun and view";
    }
    EXPECT_EQ(log.Count(LogLevel::Warning), 1) << "a missing mesh is reported once";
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
