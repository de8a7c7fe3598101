/*
 * Puts objects and entities on a stage, looks at them through a camera and checks what gets listed
 * for drawing. Put makes an object with a mesh and perhaps a material, See returns what one view
 * of the MeshList holds, and list then answers questions about calls and counts. After Destroy a
 * Frame has to pass before the effect is checked. Materials are shared by name, while OwnMaterial
 * and OwnMesh give one renderer its copy. Global values, screen size and asset root are shared by
 * all, so whoever changes them here puts them back.
 */
#include "Looking.h"
#include "engine/baking/Baking.h"
#include "engine/baking/SubScene.h"
#include "engine/base/Log.h"
#include "engine/base/Screen.h"
#include "engine/entities/Transforms.h"

#include <unistd.h>

#include <filesystem>
#include <fstream>

namespace engine {
namespace {

using SceneObjects = Looking;
using Materials = Looking;
using MeshCopies = Looking;
using Cameras = Looking;

// Each entity carries its own value, which the line below ties to the shader value _Lean.
struct Lean {
    Vec2 Value{0, 0};
};
INSTANCE_VALUE(Lean, "_Lean");
SHADER_PIECE(Leaning, {.Values = {{"_Height"}, {"_Lean", 2}, {"_TestTime"}}, .Text = "position.xz += _Lean * position.y;"});
MATERIAL("Leaning", {.Shader = "Leaning"});
// Here _Lean has three numbers although the component holds two, so the third has to be filled in.
SHADER_PIECE(Tilting, {.Values = {{"_Lean", 3}}});
MATERIAL("Tilting", {.Shader = "Tilting"});

// Expects a _BaseColor to be there, since the result of Get is dereferenced at once.
Color ColorOf(const MeshList::Listed& seen) { return seen.Get("_BaseColor")->AsColor(); }

TEST_F(SceneObjects, AreDrawnWhileTheyAreOn) {
    MeshRenderer& box = Put("Box");
    // A template has the same mesh but must not be drawn, otherwise the counts below would be one
    // too high.
    stage.CreateTemplate("Unseen").Add<MeshRenderer>().mesh = "Box";
    const auto expectSeen = [&](bool seen, const char* why) {
        EXPECT_EQ(See().size(), seen ? 1u : 0u) << why;
        EXPECT_EQ(box.IsVisible(), seen) << why;
    };
    expectSeen(true, "at first");
    box.SetEnabled(false);
    expectSeen(false, "switched off");
    // Each obstacle is taken away before the next one comes, so that just one reason can hide the
    // box.
    box.SetEnabled(true);
    box.Owner().SetActive(false);
    expectSeen(false, "inactive");
    box.Owner().SetActive(true);
    box.Owner().SetLayer(5);
    camera.cullingMask = ~(1u << 5);
    expectSeen(false, "on a layer that the camera leaves out");
    camera.cullingMask = ~0u;
    box.Owner().SetPosition({0, 0, -20});
    expectSeen(false, "behind the camera");
    box.Owner().SetPosition({0, NAN, 0});
    EXPECT_TRUE(See().empty());
}

TEST_F(SceneObjects, AreStretchedAndMirroredWithTheirParents) {
    SceneObject& parent = stage.Create("Parent");
    parent.SetLocalScale({-2, 3, 1});
    MeshRenderer& box = Put("Box", {1, 0, 0});
    box.Owner().SetParent(&parent, /*keepWorldPlace=*/false);
    // x 1 times the parent's scale of -2 gives -2; the size stays positive although the box is
    // mirrored.
    EXPECT_EQ(box.Bounds().Center, Vec3(-2, 0, 0));
    EXPECT_EQ(box.Bounds().Size, Vec3(2, 3, 1));

    // A turn under an uneven scale skews the box, which a plain position, rotation and scale
    // cannot express, hence the comparison of a whole point.
    box.Owner().SetLocalRotation(FromEuler({0, 45, 0}));
    const MeshList::Listed seen = See().at(0);
    EXPECT_TRUE(seen.State->IsMirrored);
    EXPECT_LT(Distance(seen.Drawn->Place.ToWorld({1, 2, 3}), box.Owner().ToWorld({1, 2, 3})), 1e-5f);
}

TEST_F(SceneObjects, AreDrawnOnceWhenTheyAreBaked) {
    MeshRenderer& stays = Put("Box");
    MeshRenderer& leaves = Put("Sphere", {3, 0, 0}, "Ghost");
    leaves.Owner().SetParent(&stage.Create("Entities").Add<SubScene>().Owner());
    leaves.Owner().SetLocalScale({-1, 2, 3});
    leaves.Owner().SetLayer(3);
    leaves.values["_Steering"] = 0.5f;
    leaves.OwnMaterial();
    leaves.OwnMesh();
    LoadBaked(Entities(), Bake(stage.ActiveScene().Roots()));
    UpdateSections(Entities());
    // With the object gone, what is seen of it below can only come from its entity, which has to
    // keep place, layer, value, material and mesh.
    DestroyNow(&leaves.Owner());
    stage.Frame();

    EXPECT_EQ(See().size(), 1u);
    const MeshList::Listed entity = See(MeshList::SeeThrough).at(0);
    // x is 3 - 1 = 2, y is 1 * 2 and z is 1 * 3.
    EXPECT_LT(Distance(entity.Drawn->Place.ToWorld({1, 1, 1}), {2, 2, 3}), 1e-5f);
    EXPECT_NEAR(entity.Get("_Steering")->AsNumber(), 0.5f, 1e-3f);
    // Only layer 0 is left in the mask, while the baked object was on layer 3.
    camera.cullingMask = 1;
    EXPECT_TRUE(See(MeshList::SeeThrough).empty());
    DestroyNow(&stays.Owner());
    EXPECT_TRUE(See().empty()) << "its entity does not take its place";
}

TEST_F(SceneObjects, AMeshIsDrawnForOneFrame) {
    stage.Frame();
    DrawThisFrame({.Mesh = MeshNamed("Capsule"), .Material = MaterialNamed("Ghost")});
    EXPECT_EQ(See(MeshList::SeeThrough).size(), 1u);
    EXPECT_EQ(See(MeshList::SeeThrough).size(), 1u) << "for every camera";
    stage.Frame();
    EXPECT_TRUE(See(MeshList::SeeThrough).empty());
}

TEST_F(Materials, AThousandCopiesAndAThousandValuesShareTwoCalls) {
    constexpr int Count = 1000;
    const auto placeOf = [](int i) { return Vec3(0, 0, i * 0.5f); };
    // Even 999 * 16411 = 16394589 stays below 0xFFFFFF, so all thousand colours differ.
    const auto colorOf = [](int i) { return Rgb(static_cast<uint32_t>(i) * 16411); };
    Material::Find("Leaning").Set("_Height", 7);
    GlobalValues() = {{"_TestTime", 3}, {"_Height", -1}};
    for (int i = 0; i < Count; ++i) {
        // Both names set the same value, which ColorOf reads back as _BaseColor.
        Put("Box", placeOf(i)).OwnMaterial().Set(i % 2 ? "_Color" : "Color_Main", colorOf(i));
        const Entity entity = Entities().Create(LocalToWorld{.Position = placeOf(i)}, Lean{{i, -i}},
                                                MeshReference{.Mesh = MeshNamed("Box"), .Material = MaterialNamed("Leaning")});
        // A copy that is switched off may not show up: the count stays at two per round.
        Entities().Switch<MeshReference>(Entities().Copy(entity), false);
    }
    const std::vector<MeshList::Listed> all = See();
    // Cleared before the first ASSERT, which leaves the function when it fails. What was listed
    // keeps the values that it was read with.
    GlobalValues().Clear();
    EXPECT_EQ(list.Calls(MeshList::Eye).size(), 2u);
    ASSERT_EQ(all.size(), 2u * Count);
    for (const MeshList::Listed& seen : all) {
        // Each step is half a metre, so z 1.5 belongs to i 3. This finds the expected values
        // whatever the order of the list.
        const auto i = static_cast<int>(seen.Drawn->Place.Position.z * 2);
        // No shader means one of the boxes with a material of its own; the entities all use
        // Leaning.
        if (!seen.State->Shader) {
            ASSERT_EQ(ColorOf(seen), colorOf(i));
            continue;
        }
        ASSERT_EQ(seen.Get("_Lean"), NamedValue(Vec2(i, -i)));
        ASSERT_EQ(seen.Get("_Height"), NamedValue(7)) << "the material's value counts before the one for all";
        ASSERT_EQ(seen.Get("_TestTime"), NamedValue(3));
    }
}

TEST_F(Materials, NeighboursWithDifferentPiecesKeepTheirValuesInEveryView) {
    constexpr int Count = 600;
    // The instance's own value has to win over this one of its material.
    Material::Find("Tilting").Set("_Lean", Vec3(9));
    for (int i = 0; i < Count; ++i) {
        const Vec3 place(i % 7 * 25 - 75, i * 0.01f, i % 11 * 20 - 60);  // in and out of the view and of the shadows
        // The value is the x and y of the place, so each listed instance shows by itself whether
        // it got its own and not its neighbour's.
        Entities().Create(LocalToWorld{.Position = place}, Lean{Vec2(place)},
                          MeshReference{.Mesh = MeshNamed("Box"), .Material = MaterialNamed(i % 3 ? "Leaning" : "Tilting")});
    }
    // Depends on the order of the enum: it takes the views from Eye up to the one before
    // SeeThrough.
    for (int which = MeshList::Eye; which < MeshList::SeeThrough; ++which) {
        const auto all = See(static_cast<MeshList::View>(which));
        EXPECT_GT(all.size(), 50u);
        for (const MeshList::Listed& seen : all)
            ASSERT_EQ(seen.Get("_Lean")->Numbers, Vec4(Vec2(seen.Drawn->Place.Position), 0, 0));
    }
}

TEST_F(Materials, ChangeForAllWhoShareThemOrForOne) {
    MeshRenderer &one = Put("Box", {0, 0, 2}, "Ghost"), &other = Put("Box", {0, 0, 1}, "Ghost"),
                 &third = Put("Box", Zero, "Ghost");
    other.OwnMaterial().Set("_BaseColor", Rgb(0x00FF00));
    third.values["_BaseColor"] = Rgb(0x0000FF);
    // Set last, and still it reaches only the first box: the second has a copy, and the third a
    // value that goes before its material.
    one.SharedMaterial().Set("_BaseColor", Rgb(0xFF0000));
    // See-through things come farthest first, hence z 2, 1 and 0.
    const auto seen = See(MeshList::SeeThrough);
    EXPECT_EQ(ColorOf(seen.at(0)), Rgb(0xFF0000));
    EXPECT_EQ(ColorOf(seen.at(1)), Rgb(0x00FF00));
    EXPECT_EQ(ColorOf(seen.at(2)), Rgb(0x0000FF));
    EXPECT_EQ(list.Count(MeshList::FirstShadow), 0u);
}

TEST_F(Materials, ACopyGoesWithItsLastOwner) {
    MeshRenderer& box = Put("Box");
    const Ref<Material> own = box.OwnMaterial();
    const MaterialId id = own->Id();
    EXPECT_EQ(&Material::Find(id), own.Get());
    // The copied object uses the same material, which therefore outlives the box.
    MeshRenderer& twin = stage.Copy(box);
    Destroy(&box.Owner());
    stage.Frame();
    EXPECT_EQ(&twin.SharedMaterial(), own.Get());
    // Asking for a material of its own gives the twin a new one; the old one loses its last owner,
    // and the reference turns empty.
    EXPECT_NE(twin.OwnMaterial().Id(), id);
    EXPECT_FALSE(own);

    const LogCapture log;
    EXPECT_EQ(Material::Find(id).Id(), MaterialId::None) << "who still has the id is drawn plain";
}

TEST_F(Materials, WhatIsMissingIsNamedOnce) {
    const LogCapture log;
    Put("Boxx");
    Put("Box", Zero, "Ghots");
    See();
    // The box with the unknown material is drawn all the same, the unknown mesh is not.
    EXPECT_EQ(See().size(), 1u);
    EXPECT_EQ(log.Lines().size(), 2u);
    EXPECT_TRUE(log.Contains("Boxx") && log.Contains("Ghots"));
}

TEST_F(Materials, AreSavedAndAWrongLineIsNamed) {
    const auto folder = std::filesystem::temp_directory_path() / fmt::format("materials-{}", getpid());
    std::filesystem::create_directories(folder);
    Assets::SetRoot(folder);
    Material& made = Assets::Create<Material>("Made");
    const NamedValues values = made.values = {{"_Color", Rgb(0xFF0000, 0.5f)}, {"_Lean", Vec2(1, -2)}, {"_Height", 3}};
    Assets::Save(made, "Made");
    // Five numbers are too many for a value. The line becomes the sixth of the file, which the log
    // has to name.
    std::ofstream(folder / "Made.asset", std::ios::app) << "    - _Height = 1 2 3 4 5\n";
    // Otherwise Load could hand back the material that is still in memory and not read the file.
    Assets::Clear();

    const LogCapture log;
    const Material& loaded = *Assets::Load<Material>("Made");
    EXPECT_EQ(loaded.Get("_BaseColor"), *values.Find("_Color"));
    EXPECT_EQ(loaded.Get("_Lean"), *values.Find("_Lean"));
    EXPECT_TRUE(log.Contains("Made.asset:6")) << log.Lines().at(0).Text;
    Assets::SetRoot("content");
    std::filesystem::remove_all(folder);
}

TEST_F(Materials, SwitchesMeanSeeThrough) {
    for (const auto& [name, value] : {std::pair("_Mode", 2), {"_DstBlend", 10}, {"_ALPHABLEND_ON", 1}}) {
        // A fresh copy for each switch, so that none set before has a say.
        const auto material = Material::Find("").Copy();
        material->Set(name, 0);
        EXPECT_EQ(material->Blending(), Blend::Opaque) << name;
        material->Set(name, value);
        EXPECT_EQ(material->Blending(), Blend::SeeThrough) << name;
    }
}

TEST_F(Materials, AGhostNearTheRimOfAWidePaneStaysOnItsSide) {
    Put("Square", Zero, "Ghost").Owner().SetLocalScale({12, 3, 1});
    Put("Sphere", {4, 0, 1}, "Ghost");
    Put("Box", {-4, 0, -1}, "Ghost");
    // From x 6, z -9 the middle of the pane is 10.8 m away, but the box at x -4, z -1 is 12.8 m
    // away although it stands on the near side. Sorting by distance would draw it before the pane,
    // so the side of the pane has to decide.
    for (const float x : {-6.0f, 0.0f, 6.0f}) {
        for (const float z : {-9.0f, 9.0f}) {
            camera.Owner().SetPositionAndRotation({x, 0, z}, LookRotation({-x, 0, -z}));
            const auto seen = See(MeshList::SeeThrough);
            ASSERT_EQ(seen.size(), 3u);
            EXPECT_LT(seen[0].Drawn->Place.Position.z * z, 0) << x << ", " << z;
            EXPECT_GT(seen[2].Drawn->Place.Position.z * z, 0) << x << ", " << z;
        }
    }
}

TEST_F(MeshCopies, ShareTheirShapeUntilOneIsDented) {
    MeshRenderer &dented = Put("Square"), &whole = Put("Square");
    const MeshId mesh = dented.OwnMesh();
    whole.OwnMesh();
    See();
    // Two copies, yet one call, as long as neither has been changed.
    EXPECT_EQ(list.Calls(MeshList::Eye).size(), 1u);

    std::vector<Vec3> positions;
    for (const MeshVertex& vertex : Meshes::Find(mesh)->Shape.Vertices)
        positions.emplace_back(vertex.Position.x * 4, 0, vertex.Position.y);  // wider, and laid flat
    // New positions bring new bounds and normals: the square is now 4 wide and faces up. There
    // must be one position for each vertex, else it throws.
    Meshes::MoveVertices(mesh, positions);
    EXPECT_EQ(dented.Bounds().Size.x, 4);
    EXPECT_EQ(whole.Bounds().Size.x, 1);
    EXPECT_EQ(Meshes::Find(mesh)->Shape.Vertices[0].Normal, PackNormal(Up));
    EXPECT_THROW(Meshes::MoveVertices(mesh, std::span(positions).first(3)), std::invalid_argument);

    Destroy(&dented.Owner());
    stage.Frame();
    EXPECT_FALSE(Meshes::Has(mesh));
}

TEST(SimpleMeshes, FaceOutwards) {
    for (const char* name : {"Box", "Sphere", "Capsule", "Cylinder", "Square"}) {
        const Mesh& mesh = Meshes::Find(MeshNamed(name))->Shape;
        for (size_t i = 0; i < mesh.Triangles.size(); i += 3) {
            const MeshVertex& corner = mesh.Vertices[mesh.Triangles[i]];
            const auto edge = [&](size_t to) { return mesh.Vertices[mesh.Triangles[i + to]].Position - corner.Position; };
            const Vec3 normal(corner.Normal[0], corner.Normal[1], corner.Normal[2]);
            // The order of the corners must agree with the normal, and the normal must point away
            // from the origin. The small tolerance lets the square pass, whose plane goes through
            // the origin.
            ASSERT_GT(Dot(Cross(edge(1), edge(2)), normal), -1e-4f) << name;
            ASSERT_GT(Dot(corner.Position, normal), -1e-4f) << name;
        }
    }
}

TEST_F(Cameras, ARayThroughAPixelMeetsWhatIsSeenThere) {
    const Int2 before = Screen::Size();
    Screen::SetSize({800, 600});
    camera.Owner().SetRotation(FromEuler({20, 30, 0}));
    for (const bool orthographic : {false, true}) {
        camera.orthographic = orthographic;
        const Vec3 point(3, -2, 1), pixel = camera.ToScreen(point);
        const ViewRay ray = camera.RayThroughScreen(Vec2(pixel));
        // Going as far along the ray as the point is from its origin must end at the point. That
        // holds for both projections, wherever the ray starts.
        EXPECT_LT(Distance(ray.Origin + ray.Direction * Distance(ray.Origin, point), point), 1e-4f);
        const Vec4 clip = camera.View().ViewProjection() * Vec4(point, 1);
        // Turns -1 to 1 into 0 to 800: (x + 1) * 400. The height of 600 is halved in the same way.
        EXPECT_NEAR((clip.x / clip.w + 1) * 400, pixel.x, 0.01f);
        EXPECT_NEAR((clip.y / clip.w + 1) * 300, pixel.y, 0.01f);
    }
    Screen::SetSize(before);
}

}  // namespace
}  // namespace engine
