/*
 * Gives render tests a small scene to look at: Put places meshes, Pass lets time go by, and See
 * fills the list through the main camera and returns one view of it.
 */
#pragma once

#include "engine/entities/World.h"
#include "engine/render/MeshRenderer.h"
#include "engine/render/SceneCamera.h"
#include "engine/render/SceneView.h"
#include "engine/scene/Stage.h"

#include <gtest/gtest.h>

namespace engine {

// A stage, a world, and a main camera 10 m before the origin.
class Looking : public testing::Test {
protected:
    Looking() {
        World::CreateDefault();
        camera.Owner().SetTag("MainCamera");
        camera.Owner().SetPosition({0, 0, -10});
    }
    // Runs before the members go, so the stage outlives the default world.
    ~Looking() override { World::DisposeDefault(); }

    MeshRenderer& Put(const char* mesh, const Vec3& position = Zero, const char* material = "") {
        auto& renderer = stage.Create(mesh).Add<MeshRenderer>();
        renderer.mesh = mesh;
        renderer.material = material;
        renderer.Owner().SetPosition(position);
        return renderer;
    }
    std::vector<MeshList::Listed> See(MeshList::View which = MeshList::Eye) {
        // Fills the list anew, so list afterwards also tells the lamps and draw calls of this
        // look.
        view.Fill(list, {.Eyes = camera.View(), .Layers = camera.cullingMask}, DrawnScene::Of(stage));
        return list.Read(which);
    }
    void Pass(float seconds) {
        // Rounds to whole frames: 0.42 s are 21.
        for (int frame = 0; frame < std::lround(seconds * 50); ++frame) stage.Frame(0.02f);
    }
    static EntityManager& Entities() { return World::Default().Entities(); }

    // Has to stand before camera, which is created on it.
    Stage stage;
    SceneCamera& camera = stage.Create("Camera").Add<SceneCamera>();
    SceneView view;
    MeshList list;
};

}  // namespace engine
