// The ground and what stands on it, as bodies of both kinds of physics.
#include "city/ground/CityBlock.h"
#include "city/run/CityBuilder.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/CollisionCategories.h"
#include "engine/physics/PhysicsAuthoring.h"
#include "engine/scene/Layers.h"

namespace city {

namespace {

PhysicsShapeAuthoring& AddStandingShape(SceneObject& object, ShapeType type) {
    auto& shape = object.Add<PhysicsShapeAuthoring>();
    shape.type = type;
    shape.belongsTo = CollisionCategories::Ground;
    return shape;
}

std::vector<Solid> SeenFrom(const Vec3& origin, std::vector<Solid> solids) {
    for (Solid& solid : solids) solid.Center -= origin;
    return solids;
}

void AddCollider(SceneObject& standing, std::vector<Solid> solids) {
    if (!solids.empty()) standing.Add<StandingSolidsCollider>().SetSolids(std::move(solids));
}

}  // namespace

// Physics culling parks none of them. It would go by a block's centre, while a car in view may touch its far corner; and a
// body that stands costs nothing in a step.
CITY_PART(GroundBodies, 0) {
    if (!city.Layout()) return;
    Stage& stage = city.Stage();
    SceneObject& baked = stage.Create("Ground", &city.SubScene());
    SceneObject& ground = stage.Create("Ground", &city.Root());
    for (SceneObject* plane : {&baked, &ground}) plane->SetPositionAndRotation(Zero, Identity);
    AddStandingShape(baked, ShapeType::Plane);
    ground.SetLayer(Layers::IndexOf("Ground"));
    ground.Add<PlaneCollider>();

    const std::vector<Solid> wall = ShoreWall::SolidsOf(*city.Layout());
    AddStandingShape(stage.Create("Shore", &baked), ShapeType::Solids).solids = wall;
    SceneObject& shore = stage.Create("Shore", &ground);
    shore.SetLayer(Layers::IndexOf("Post"));  // it is low, and hides nobody
    AddCollider(shore, wall);

    for (CityBlock* block : city.SubScene().GetAllInChildren<CityBlock>()) {
        const Vec3 middle = block->Owner().Position();
        std::vector<Solid> solids = SeenFrom(middle, SolidsOf(block->Share()));
        if (solids.empty()) continue;
        AddStandingShape(block->Owner(), ShapeType::Solids).solids = solids;
        const auto posts = std::ranges::stable_partition(solids, [](const Solid& solid) { return solid.Radius == 0; });
        SceneObject& standing = stage.Create(block->Name(), &ground);
        standing.SetPosition(middle);
        SceneObject& trunks = stage.Create("Posts", &standing);
        trunks.SetLayer(Layers::IndexOf("Post"));
        AddCollider(trunks, {posts.begin(), posts.end()});
        AddCollider(standing, {solids.begin(), posts.begin()});
    }
}

}  // namespace city
