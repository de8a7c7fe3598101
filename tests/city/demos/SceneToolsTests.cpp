#include "city/demos/tools/SceneTools.h"
#include "engine/base/Log.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/Joint.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Stage.h"

#include <gtest/gtest.h>

namespace city {
namespace {

TEST(SceneTools, TellTheSizeOfAMesh) {
    Stage stage;
    SceneObject &crate = stage.Create("Crate"), &box = stage.Create("Box", &crate);
    auto& tool = crate.Add<MeshRendererInfoDebug>();
    const LogCapture log;
    tool.ShowInfo();
    EXPECT_EQ(log.Lines().back().Text, "MeshRenderer not found");
    box.Add<MeshRenderer>().mesh = "Box";
    box.SetLocalScale({2, 1, 3});
    tool.ShowInfo();
    EXPECT_TRUE(log.Contains("size = (2.00, 1.00, 3.00)"));
}

TEST(SceneTools, MakeAPlainFigureOfARagdoll) {
    Stage stage;
    SceneObject &figure = stage.Create("Figure"), &arm = stage.Create("Arm", &figure);
    for (SceneObject* part : {&figure, &arm}) {
        part->Add<BoxCollider>();
        part->Add<RigidBody>();
    }
    arm.Add<Joint>().Connect(figure.Get<RigidBody>());
    figure.Add<RemoveRagdollHelper>().Remove();
    stage.Frame();
    EXPECT_FALSE(arm.Get<Joint>() || arm.Get<Collider>() || arm.Get<RigidBody>() || figure.Get<RemoveRagdollHelper>());
    EXPECT_TRUE(figure.Get<Collider>() && figure.Get<RigidBody>());
}

TEST(SceneTools, FindObjectsByAPartOfTheirName) {
    Stage stage;
    SceneObject &shelf = stage.Create("Lamp shelf"), &lamp = stage.Create("Lamp 1"), &bulb = stage.Create("Lamp bulb", &lamp);
    auto& tool = shelf.Add<SortHelper>();
    const LogCapture log;
    EXPECT_TRUE(tool.Launch().empty());
    tool.matchText = "Lamp";
    EXPECT_EQ(tool.Launch(), std::vector{&lamp});
    tool.parentShouldBeNull = tool.worldSearch = false;
    EXPECT_TRUE(tool.Launch().empty());
    tool.searchInParent = lamp;
    EXPECT_EQ(tool.Launch(), (std::vector{&lamp, &bulb}));
}

}  // namespace
}  // namespace city
