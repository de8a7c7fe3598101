/*
 * Checks helpers that work on scene objects: making child paths, finding types and objects,
 * copying components and drawing debug shapes. The first two tests build objects on a stage of
 * their own, and the copied collider is judged by rays that hit or miss it. The last one reads the
 * drawn lines back from a viewer, whose list keeps growing, so its later indices count on the
 * earlier calls.
 */
#include "city/utility/DebugShapes.h"
#include "city/utility/ObjectUtils.h"
#include "city/utility/TransformExtensions.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"
#include "engine/render/DebugDraw.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace city {
namespace {

TEST(TransformExtensions, MakesPathsOnce) {
    Stage stage(StageMode::Editing);
    SceneObject& root = stage.Create("root");
    EXPECT_EQ(TransformExtensions::GetChild(root, "a/b", false), nullptr);
    // Surrounding spaces and slashes are dropped, and missing children are made unless the last
    // argument forbids it.
    SceneObject* made = TransformExtensions::GetChild(root, " /a/b/ ");
    ASSERT_NE(made, nullptr);
    EXPECT_EQ(root.FindChild("a/b"), made);
    EXPECT_EQ(TransformExtensions::GetChild(root, "a/b", false), made);
    for (const char* path : {"", " ", "/"}) EXPECT_EQ(TransformExtensions::GetChild(root, path), &root);
    EXPECT_TRUE(TransformExtensions::IsChild(&root, made));
    EXPECT_FALSE(TransformExtensions::IsChild(&root, &root));
    TransformExtensions::ClearChilds(&root);
    EXPECT_EQ(root.ChildCount(), 0);
}

TEST(ObjectUtils, FindAndCopyByType) {
    Stage stage(StageMode::Editing);
    auto& box = stage.Create("box").Add<BoxCollider>();
    box.SetSize({2, 2, 2});
    EXPECT_EQ(TypeHelper::ByName("engine::BoxCollider"), &box.Type());
    // Part of a name is enough to find a type.
    EXPECT_EQ(TypeHelper::ByName("oxColl"), &box.Type());
    EXPECT_EQ(TypeHelper::ByName("nothing like it"), nullptr);
    const TypeInfo* colliders = TypeHelper::ByName("Collider");
    ASSERT_NE(colliders, nullptr);
    // Asking for the base type finds the derived collider.
    EXPECT_EQ(ObjectUtils::FindObjectOfType(*colliders), &box);

    SceneObject& other = stage.Create("other");
    other.SetPosition({0, 0, 5});
    // The box will reach from z = 4 to z = 6 around the other object, so this ray of 2.5 from z =
    // 2 can hit it only after the copy.
    EXPECT_FALSE(CastRay({0, 0, 2}, Forward, 2.5f));
    Component& copy = ComponentUtil::CopyComponent(box, other);
    EXPECT_TRUE(CastRay({0, 0, 2}, Forward, 2.5f));
    box.SetSize({6, 6, 6});
    // A second copy updates the component that is already there. Its size of 6 brings the far face
    // to z = 8, which is 4 from the ray's start; the old face at z = 6 would be out of reach.
    EXPECT_EQ(&ComponentUtil::CopyComponent(box, other), &copy);
    EXPECT_TRUE(CastRay({0, 0, 12}, -Forward, 4.5f));
}

TEST(DebugShapes, ShowArrowsAndSweptBoxes) {
    DebugDraw::Viewer viewer;
    DebugLine::DrawSlimArrow(Zero, Identity, {});
    ASSERT_EQ(viewer.Lines().size(), 3u);
    EXPECT_EQ(viewer.Lines()[0].To, Vec3(0, 0, 3));
    const Vec3 barb = AngleAxis(40, Up) * Vec3(0, 0, -0.8f);
    EXPECT_LT(Distance(viewer.Lines()[1].To, Vec3(0, 0, 3) + barb), 1e-5f);

    const BoxCastExtension::Box box({1, 1, 1}, {1, 2, 3});
    // The second argument holds half sizes: corner 0 is the centre plus (-1, 2, -3), and corner 6
    // lies opposite.
    EXPECT_EQ(box.Corners()[0], Vec3(0, 3, -2));
    EXPECT_EQ(box.Corners()[6], Vec3(2, -1, 4));
    BoxCastExtension::DrawBoxCastBox(Zero, {1, 2, 3}, Identity, {0, 0, 10}, 2, {});
    // The arrow's 3 lines remain; the sweep adds 8 lines between corners and 12 edges for each of
    // the two boxes.
    EXPECT_EQ(viewer.Lines().size(), 3u + 8 + 12 + 12);
    // Only the direction of (0, 0, 10) matters; the distance of 2 sets the length.
    EXPECT_EQ(viewer.Lines()[3].To - viewer.Lines()[3].From, Vec3(0, 0, 2));
}

}  // namespace
}  // namespace city
