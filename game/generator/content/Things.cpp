/*
 * Writes the templates for trees, street furniture and a grove, and makes round collision bodies.
 * WriteThings gives each template a mesh of the same name and a collider with measures of its own,
 * saves it and returns the references together. RoundBody approaches a cylinder with boxes, and
 * FountainBody builds on it.
 */
#include "engine/navigation/NavMeshSurface.h"
#include "engine/physics/Colliders.h"
#include "engine/scene/Layers.h"
#include "game/generator/CityEdge.h"
#include "game/generator/StreetPost.h"
#include "game/generator/content/CityParts.h"

namespace game {

namespace {

// It reaches up into the crown, where an aeroplane meets it.
struct Trunk {
    float Radius, Height;
};
// Shared by the single trees and those in the grove, so that a change reaches both.
constexpr Trunk LindenTrunk{0.22f, 6.4f}, FirTrunk{0.2f, 7};

}  // namespace

StreetThings WriteThings(TemplateWriter& writer) {
    const auto start = [&](const char* name) -> SceneObject& {
        SceneObject& root = writer.Start(name);
        root.Add<MeshRenderer>().mesh = name;
        return root;
    };
    const auto tree = [&](const char* name, const Trunk& trunk) {
        SceneObject& root = start(name);
        root.SetLayer(Layers::IndexOf("Post"));  // too thin to hide anybody from a camera
        CapsuleCollider& body = root.Add<CapsuleCollider>();
        body.SetCenter(Up * (trunk.Height / 2));
        body.SetRadius(trunk.Radius);
        body.SetHeight(trunk.Height);
        return writer.Save(root, "Things/");
    };
    const auto thing = [&](const char* name, const Vec3& center, const Vec3& size, bool falls = false) {
        SceneObject& root = start(name);
        if (falls) root.SetLayer(Layers::IndexOf("Post")), root.Add<StreetPost>();
        BoxCollider& body = root.Add<BoxCollider>();
        body.SetCenter(center);
        body.SetSize(size);
        return writer.Save(root, "Things/");
    };
    const auto grove = [&] {
        SceneObject& root = start("Grove");
        root.SetLayer(Layers::IndexOf("Post"));
        std::vector<Solid> trunks;
        for (int i = 0; i < CityEdge::TreesInGrove; ++i) {
            const CityEdge::Tree tree = CityEdge::TreeInGrove(i);
            const Trunk& trunk = tree.IsLinden ? LindenTrunk : FirTrunk;
            // Half the scaled height serves twice, as the lift and as the half length, so the foot
            // stays at the tree's position: 7 m at a scale of 0.5 gives 1.75 m.
            const Vec3 half = Up * (trunk.Height * tree.Scale / 2);
            trunks.push_back({.Center = tree.Position + half, .Half = half, .Radius = trunk.Radius * tree.Scale});
        }
        root.Add<SolidsCollider>().SetSolids(trunks);
        root.Add<NavMeshModifier>().ignore = true;  // outside of the city
        return writer.Save(root, "Things/");
    };
    // Each box has its centre at half its height and so stands on the ground: 0.44 of 0.88 m for
    // the bench. That one lies behind its own origin, from -0.73 to -0.23 m.
    return {.Linden = tree("Linden", LindenTrunk),
            .Birch = tree("Birch", {0.14f, 7}),
            .Fir = tree("Fir", FirTrunk),
            .Grove = grove(),
            .Bench = thing("Bench", {0, 0.44f, -0.48f}, {1.56f, 0.88f, 0.5f}, /*falls=*/true),
            .LitterBin = thing("LitterBin", {0, 0.5f, 0}, {0.45f, 1, 0.45f}, /*falls=*/true),
            .Hydrant = thing("Hydrant", {0, 0.43f, 0}, {0.35f, 0.86f, 0.35f}, /*falls=*/true),
            .Stall = thing("Stall", {0, 1.1f, 0}, {3, 2.2f, 2})};
}

// Four boxes through the middle, 45 degrees apart, together fill an octagon, each giving two
// opposite sides. A radius of 4.4 m makes half a side 1.82 m long. The radius is that to the
// sides; the corners reach 4.76 m.
std::vector<Solid> RoundBody(float radius, float bottom, float top) {
    const float halfSide = radius * std::tan(Pi / 8);
    std::vector<Solid> boxes;
    for (const float turn : {0, 45, 90, 135}) {
        boxes.push_back({.Center = Up * ((bottom + top) / 2),
                         .Rotation = AngleAxis(turn, Up),
                         .Half = {radius, (top - bottom) / 2, halfSide}});
    }
    return boxes;
}

// One can climb over the wall and wade in the water.
std::vector<Solid> FountainBody() {
    constexpr float Radius = 4.15f, WallHeight = 0.55f, WallThickness = 0.4f;
    std::vector<Solid> body = RoundBody(1.3f, 1.5f, 1.85f);
    body.push_back({.Center = Up * 0.9f, .Half = {0, 0.5f, 0}, .Radius = 0.4f});
    for (float side = 0; side < 8; ++side) {
        const Quat turn = AngleAxis(45 * side, Up);
        // The middle of each wall lies at 3.95 m, so that its outer face is at 4.15 m, where the
        // eight lengths meet at the corners.
        body.push_back({.Center = turn * Vec3(0, WallHeight / 2, Radius - WallThickness / 2),
                        .Rotation = turn,
                        .Half = {Radius * std::tan(Pi / 8), WallHeight / 2, WallThickness / 2}});
    }
    return body;
}

}  // namespace game
