// The ground and what stands on it, as bodies of both kinds of physics.
#include "city/ground/CityBlock.h"
#include "city/run/CityBuilder.h"
#include "city/run/StandingBodies.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/CollisionCategories.h"
#include "engine/physics/PhysicsAuthoring.h"
#include "engine/scene/Layers.h"

namespace city {

void AddBakedShape(SceneObject& object, const PhysicsShape& shape) {
    auto& standing = object.Add<StandingShapeAuthoring>();
    standing.Shape = shape;
    standing.BelongsTo = CollisionCategories::Ground;
}

void AddCollider(SceneObject& standing, const PhysicsShape& shape) {
    if (shape.What() != PhysicsShape::Kind::None) standing.Add<StandingShapeCollider>().SetShape(shape);
}

namespace {

// Seen from the block's object. A large city has more than a million solids, and most of them nothing ever comes near.
PhysicsShape ShapeOf(const CityBlock& block, std::vector<Solid> (*solidsOf)(const BlockLayout&)) {
    return PhysicsShape::SolidsWhenNeeded(
        [layout = block.Layout, index = static_cast<size_t>(block.Index), middle = block.Owner().Position(), solidsOf] {
            std::vector<Solid> solids = solidsOf(layout->Blocks[index]);
            for (Solid& solid : solids) solid.Center -= middle;
            return solids;
        });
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
    ground.SetLayer(Layers::IndexOf("Ground"));
    const std::optional<Terrain>& hills = city.Layout()->Terrain;
    for (const PhysicsShape& shape : city.Layout()->Ground()) {
        AddBakedShape(hills ? stage.Create("Hills", &baked) : baked, shape);
        AddCollider(ground, shape);
    }
    if (hills) {
        const PhysicsShape sea = PhysicsShape::Plane({Up * hills->Sea});
        AddBakedShape(stage.Create("Sea", &baked), sea);
        AddCollider(stage.Create("Sea", &ground), sea);
        AddCollider(stage.Create("Bridges", &ground), hills->Bridges);  // walls to cameras and bullets
    }

    const PhysicsShape wall = PhysicsShape::Solids(ShoreWall::SolidsOf(*city.Layout()));
    AddBakedShape(stage.Create("Shore", &baked), wall);
    SceneObject& shore = stage.Create("Shore", &ground);
    shore.SetLayer(Layers::IndexOf("Post"));  // it is low, and hides nobody
    AddCollider(shore, wall);

    for (CityBlock* block : city.SubScene().GetAllInChildren<CityBlock>()) {
        const PhysicsShape all = ShapeOf(*block, SolidsOf);
        if (all.What() == PhysicsShape::Kind::None) continue;
        AddBakedShape(block->Owner(), all);
        SceneObject& standing = stage.Create(block->Name(), &ground);
        standing.SetPosition(block->Owner().Position());
        SceneObject& trunks = stage.Create("Posts", &standing);
        trunks.SetLayer(Layers::IndexOf("Post"));
        AddCollider(trunks, ShapeOf(*block, TrunksOf));
        AddCollider(standing, ShapeOf(*block, WallsOf));
        standing.SetTag("Houses");  // for cameras, which look past them
    }
}

}  // namespace city
