/*
 * Keeps a navigation mesh as square tiles, built some at a time around the area that is wanted.
 * Cover drops the tiles far outside the bounds and queues the new ones, HoleChanged queues built
 * ones again, and Build takes tiles from the front of the queue, has workers build them and swaps
 * them in through Replace. A tile's flag in isDue_ is true while it waits in due_, so it is not
 * queued twice. Meshes enlist in a registry per peer, which finds the nearest point among them.
 */
#include "engine/navigation/meshes/TiledMesh.h"

#include "engine/base/Log.h"
#include "engine/base/Peer.h"
#include "engine/base/Workers.h"
#include "engine/navigation/NavObstacle.h"
#include "engine/physics/ScenePhysics.h"
#include "engine/scene/SceneObject.h"

#include <glm/common.hpp>

namespace engine {

using navigation::TiledMesh;

std::optional<SolidBounds> NavSource::Bounds() const {
    std::optional<SolidBounds> all;
    for (const Shape& shape : Shapes) {
        const SolidBounds one = shape.Form.BoundsAt(shape.Place);
        // An endless shape would swallow the union, so it adds nothing. With no finite shape the
        // result is empty.
        if (shape.Form.What() == PhysicsShape::Kind::Plane || !one.IsFinite()) continue;
        all = all ? SolidBounds{glm::min(all->Min, one.Min), glm::max(all->Max, one.Max)} : one;
    }
    return all;
}

NavMesh::NavMesh(NavSource source, const NavMeshSettings& settings, const SceneObject* worldOf)
    : mesh_(std::make_unique<TiledMesh>(std::move(source), settings, navigation::WorldOf(worldOf))) {}
// Defined where TiledMesh is complete, as deleting one needs its full type.
NavMesh::~NavMesh() = default;

bool NavMesh::Cover(const SolidBounds& bounds) { return mesh_->Cover(bounds); }
void NavMesh::Build(int mostTiles) { mesh_->Build(mostTiles); }
int NavMesh::DueTiles() const { return mesh_->DueTiles(); }
void NavMesh::SetOn(bool isOn) { mesh_->SetOn(isOn); }

namespace navigation {

const Scene* WorldOf(const SceneObject* object) {
    Scene* scene = object ? object->GetScene() : nullptr;
    return scene && ScenePhysics::HasOwnWorld(*scene) ? scene : nullptr;
}

const std::shared_ptr<Registry>& Registry::Current() {
    static PerPeer<std::shared_ptr<Registry>> registry;
    if (!*registry) *registry = std::make_shared<Registry>();
    return *registry;
}

std::optional<Registry::Place> Registry::Nearest(const Vec3& point, float reach, const NavFilter& filter) const {
    const Scene* world = WorldOf(filter.WorldOf);
    const dtQueryFilter areas = DetourFilter(filter);
    std::optional<Place> nearest;
    for (TiledMesh* mesh : Meshes) {
        if (!mesh->IsOn() || mesh->World != world || mesh->AgentType != filter.AgentType) continue;
        if (const std::optional<Spot> spot = mesh->Paths().Nearest(point, reach, areas)) {
            nearest = {mesh, *spot};
            // Narrows the search for the meshes that follow: after a hit 2 m away, the next one
            // needs a spot within 2 m to win. A tie goes to the later mesh.
            reach = Distance(spot->Position, point);
        }
    }
    return nearest;
}

TiledMesh::TiledMesh(NavSource source, const NavMeshSettings& settings, const Scene* world)
    : AgentType(settings.AgentType), World(world), builder_(std::move(source), settings) {
    const dtNavMeshParams layout{{0, 0, 0}, builder_.TileSize(), builder_.TileSize(), NavMesh::MostTiles, MostPolygonsInTile};
    // Thrown before the mesh enlists, since the destructor would not run to strike it off.
    if (dtStatusFailed(tiles_.init(&layout))) throw std::bad_alloc();
    registry_->Meshes.push_back(this);
    ++registry_->MeshChanges;
}

TiledMesh::~TiledMesh() {
    std::erase(registry_->Meshes, this);
    ++registry_->MeshChanges;
}

void TiledMesh::SetOn(bool isOn) { registry_->MeshChanges += std::exchange(isOn_, isOn) != isOn; }

TiledMesh::TileRange TiledMesh::RangeOf(const SolidBounds& bounds) const {
    const auto index = [&](float metres) {
        // Rounding down puts -0.5 m into tile -1, where a cast alone would give 0. The clamp keeps
        // the cast within the range of int.
        return static_cast<int>(std::clamp(std::floor(metres / builder_.TileSize()), -1e6f, 1e6f));
    };
    return {{index(bounds.Min.x), index(bounds.Min.z)}, {index(bounds.Max.x), index(bounds.Max.z)}};
}

bool TiledMesh::HasTileAt(const Vec3& point) const {
    const SolidBounds at{point, point};
    return at.IsFinite() && tiles_.getTileAt(RangeOf(at).First.X, RangeOf(at).First.Z, 0);
}

bool TiledMesh::Cover(const SolidBounds& bounds) {
    constexpr int Kept = 1;  // rows of tiles around the bounds, so that going to and fro builds nothing
    if (!bounds.IsFinite()) return false;
    const TileRange range = RangeOf(bounds);
    if (range == covered_) return true;
    const auto [first, last] = range;
    // Refused before anything changes, so the old cover stays. With the margin, 10 by 10 tiles
    // count as 12 * 12 = 144; 64 bits hold the product for the widest clamped range.
    if (int64_t{last.X - first.X + 1 + 2 * Kept} * (last.Z - first.Z + 1 + 2 * Kept) > NavMesh::MostTiles) return false;
    covered_ = range;

    std::erase_if(due_, [&](TileIndex tile) { return !range.Contains(tile, Kept); });
    // Uses the same margin as the queue, or the two would disagree. The empty tile takes the built
    // one out of the mesh.
    std::erase_if(isDue_, [&](const auto& known) {
        if (range.Contains(known.first, Kept)) return false;
        Replace(known.first, {});
        return true;
    });
    const auto waiting = std::ssize(due_);
    for (int x = first.X; x <= last.X; ++x) {
        for (int z = first.Z; z <= last.Z; ++z)
            if (isDue_.try_emplace({x, z}, true).second) due_.push_back({x, z});
    }
    // Columns 2 to 5 have their middle at 3.5. Only the new tiles are sorted by distance from it;
    // those that already waited stay ahead of them.
    const Vec3 middle = Vec3(first.X + last.X, 0, first.Z + last.Z) / 2.0f;
    std::ranges::stable_sort(due_.begin() + waiting, due_.end(), {},
                             [&](TileIndex tile) { return DistanceSquared(Vec3(tile.X, 0, tile.Z), middle); });
    return true;
}

void TiledMesh::HoleChanged(const Solid& hole) {
    const TileRange range = RangeOf(builder_.ReachOf(hole));
    // Key order between the two corners can pass tiles outside the rectangle, hence the second
    // test. Unknown tiles are skipped, as Build reads the holes afresh when their turn comes.
    for (auto known = isDue_.lower_bound(range.First); known != isDue_.end() && known->first <= range.Last; ++known)
        if (range.Contains(known->first, 0) && !std::exchange(known->second, true)) due_.push_back(known->first);
}

void TiledMesh::Build(int mostTiles) {
    const int count = std::min(mostTiles, DueTiles());
    if (count <= 0) return;
    std::vector<Solid> holes;
    for (const NavObstacle* obstacle : registry_->Obstacles)
        if (obstacle->Hole() && obstacle->World() == World) holes.push_back(*obstacle->Hole());

    std::vector<BuiltTile> built(count);
    // Each call writes its own element and reads the holes copied above. The loop below matches
    // results to the queue by order, so due_ must not change in between.
    Workers::Shared().Run(count, [&](int i) { built[i] = builder_.Build(due_[i], holes); });
    for (BuiltTile& tile : built) {
        isDue_[due_.front()] = false;
        Replace(due_.front(), std::move(tile));
        due_.pop_front();
    }
}

void TiledMesh::Replace(TileIndex tile, BuiltTile built) {
    ++registry_->TileChanges;
    // Detour refuses a tile where another lies, so the old one goes first.
    if (const dtTileRef old = tiles_.getTileRefAt(tile.X, tile.Z, 0)) tiles_.removeTile(old, nullptr, nullptr);
    if (built.Data && dtStatusSucceed(tiles_.addTile(built.Data.get(), built.Size, DT_TILE_FREE_DATA, 0, nullptr)))
        built.Data.release();  // the mesh frees it
    // Data that is still held here was refused by the mesh.
    if (built.Failed || built.Data) {
        Log::Error(
            "The navigation mesh has a gap at x {:.0f}, z {:.0f}: the ground is too intricate. Give it a smaller tileSize.",
            (tile.X + 0.5f) * builder_.TileSize(), (tile.Z + 0.5f) * builder_.TileSize());
    }
}

}  // namespace navigation

}  // namespace engine
