#pragma once

#include "engine/navigation/meshes/TileBuilder.h"
#include "engine/navigation/paths/Pathfinder.h"

#include <deque>
#include <map>

namespace engine {
class NavObstacle;
class Scene;
}  // namespace engine

namespace engine::navigation {

class Mover;

// The scene of the object, if that has a world of its own. Null stands for the stage's world.
const Scene* WorldOf(const SceneObject* object);

// The meshes, obstacles and agents of a peer, each in the order in which they came. They share it, since the peer may let go
// of it before it lets go of them.
struct Registry {
    static const std::shared_ptr<Registry>& Current();

    struct Place {
        TiledMesh* Mesh;
        Spot At;
    };
    std::optional<Place> Nearest(const Vec3& point, float reach, const NavFilter& filter) const;

    std::vector<TiledMesh*> Meshes;  // on or off
    std::vector<const NavObstacle*> Obstacles;
    std::vector<Mover*> Movers;
    uint64_t MeshChanges = 0;  // counts meshes that came, went or were switched: a pointer to one holds while this does
    uint64_t TileChanges = 0;
};

// The inside of a NavMesh.
class TiledMesh {
public:
    TiledMesh(NavSource source, const NavMeshSettings& settings, const Scene* world);
    ~TiledMesh();
    TiledMesh(const TiledMesh&) = delete;

    const NavAgentType AgentType;
    const Scene* const World;

    bool Cover(const SolidBounds& bounds);
    void HoleChanged(const Solid& hole);
    void Build(int mostTiles);
    int DueTiles() const { return static_cast<int>(due_.size()); }

    bool IsOn() const { return isOn_; }
    void SetOn(bool isOn);
    bool HasTileAt(const Vec3& point) const;
    const dtNavMesh& Tiles() const { return tiles_; }
    Pathfinder& Paths() { return paths_; }

private:
    struct TileRange {
        TileIndex First, Last;
        bool Contains(TileIndex tile, int margin) const {
            return tile.X >= First.X - margin && tile.X <= Last.X + margin && tile.Z >= First.Z - margin &&
                   tile.Z <= Last.Z + margin;
        }
        friend bool operator==(const TileRange&, const TileRange&) = default;
    };
    TileRange RangeOf(const SolidBounds& bounds) const;
    void Replace(TileIndex tile, BuiltTile built);

    const std::shared_ptr<Registry> registry_ = Registry::Current();
    const TileBuilder builder_;
    dtNavMesh tiles_;
    Pathfinder paths_{tiles_};
    bool isOn_ = true;
    std::optional<TileRange> covered_;
    std::map<TileIndex, bool> isDue_;  // of every tile that is built or is to be
    std::deque<TileIndex> due_;
};

}  // namespace engine::navigation
