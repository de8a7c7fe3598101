/*
 * Gives a navigation mesh its source from the city's layout and keeps the covered area around the
 * cull point. AddTo creates the component while the city is built. From then on OnLateFrame calls
 * BeginBuild, which waits for the layout's entity, hands over the shapes and painted areas once,
 * and moves the area along in later frames.
 */
#include "city/run/CityNavMesh.h"

#include "city/core/CullComponents.h"
#include "city/core/CullConfig.h"
#include "city/ground/Components.h"
#include "city/run/CityBuilder.h"
#include "engine/base/Log.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(CityNavMesh) {
    field.Base<NavMeshSurface>();
    field("reach", &CityNavMesh::reach).Range(10, 2000).Unit("m").Help("From the cull point");
}

namespace {

NavSource SourceOf(const RecordRef<CityLayout>& city) {
    const CityLayout& layout = *city;
    NavSource source;
    for (const PhysicsShape& ground : layout.Ground()) source.Shapes.push_back({ground});
    const auto paint = [&](const Ring& outline, NavArea area) {
        // On terrain the ground lies at varying heights, so the patches apply at any height.
        if (layout.Terrain) source.Patches.push_back({outline, area, -INFINITY, INFINITY});
        else source.Patches.push_back({outline, area});
    };
    for (const BlockLayout& block : layout.Blocks) {
        // The solids are made when they are asked for. The block lies inside the layout's record,
        // so the function holds the reference to that record as well.
        const PhysicsShape shape = PhysicsShape::SolidsWhenNeeded([city, &block] { return SolidsOf(block); });
        if (shape.What() != PhysicsShape::Kind::None) source.Shapes.push_back({shape, {}, NavArea::NotWalkable});
        // Of a house that is no rectangle, only the walls are solid.
        for (const House& house : block.Houses) paint(house.Outline, NavArea::NotWalkable);
    }
    source.Shapes.push_back({PhysicsShape::Solids(ShoreWall::SolidsOf(layout)), {}, NavArea::NotWalkable});
    for (const GroundTile& tile : layout.Tiles) {
        for (const GroundArea& area : tile.Areas) {
            if (area.Kind == AreaKind::Asphalt) paint(area.Outline, NavArea::Road);
            if (area.Kind == AreaKind::Pavement || area.Kind == AreaKind::ParkPath) paint(area.Outline, NavArea::Pedestrians);
            if (area.Kind == AreaKind::Water) paint(area.Outline, NavArea::NotWalkable);  // the plane goes on below it
        }
    }
    return source;
}

}  // namespace

void CityNavMesh::AddTo(CityBuilder& city, const NavMeshSettings& settings) {
    constexpr float BeyondView = 20, MostTilesToEachSide = 28;
    // Inactive surfaces count too: one that is switched off in the scene still keeps this mesh
    // from being added.
    for (const NavMeshSurface* surface : city.Stage().FindAll<NavMeshSurface>(/*includeInactive=*/true))
        if (surface->AgentType == settings.AgentType && surface->Owner().GetScene() == city.Root().GetScene()) return;
    if (!city.Layout()) {
        return Log::Warning("{}: no paths can be planned without a layout. Put a NavMeshSurface above the scene's colliders.",
                            city.Name());
    }
    auto& mesh = city.Stage().Create("Navigation mesh", &city.Root()).Add<CityNavMesh>();
    static_cast<NavMeshSettings&>(mesh) = settings;
    // The second term bounds the number of tiles. With a view of 100 m and tiles of 4 m, 120 m is
    // cut to 4 * 28 = 112 m.
    mesh.reach = std::min(city.Culling().visibleDistance + BeyondView, settings.TileSize * MostTilesToEachSide);
}

// The layout and the cull point are entities, which come some frames after the scene.
void CityNavMesh::BeginBuild() {
    World* world = World::FindDefault();
    const auto* city = world ? world->Entities().TrySingle<CityLayoutReference>() : nullptr;
    // Not there yet: nothing is set, and the next late frame tries again.
    if (!city) return;
    if (!HasSource()) SetSource(SourceOf(city->Layout));
    Query<const LocalTransform, On<CullPointTag>> cullPoint(world->Entities());
    cullPoint.Each([&](const LocalTransform& at) { Cover({at.Position - reach, at.Position + reach}); });
}

void CityNavMesh::OnLateFrame() {
    // Once there is a source this runs in each late frame, which is how the mesh follows the cull
    // point. The area is set before the base class does its own work for the frame.
    if (buildOnStart || HasSource()) BeginBuild();
    NavMeshSurface::OnLateFrame();
}

}  // namespace city
