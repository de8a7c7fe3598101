/*
 * Follows a box through its world and tells the navigation meshes there which hole it cuts. The
 * component scales its settings each late frame and calls Follow, which updates the velocity,
 * decides whether the box has really moved, and hands the resulting hole to SetHole. The obstacle
 * is listed in the registry from its constructor to its destructor.
 */
#include "engine/navigation/NavObstacle.h"

#include "engine/navigation/meshes/TiledMesh.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

#include <glm/common.hpp>

namespace engine {

COMPONENT(NavMeshObstacle) { DescribeObstacle(field); }

namespace {

// How far the corner that went farthest has gone.
float Displacement(const Solid& from, const Solid& to) {
    float most = 0;
    // The bits of i pick the signs: 5 is 0b101 and gives the corner (1, -1, 1).
    for (int i = 0; i < 8; ++i) {
        const Vec3 corner(i & 1 ? 1 : -1, i & 2 ? 1 : -1, i & 4 ? 1 : -1);
        most = std::max(most, DistanceSquared(from.Center + from.Rotation * (from.Half * corner),
                                              to.Center + to.Rotation * (to.Half * corner)));
    }
    return std::sqrt(most);
}

}  // namespace

NavObstacle::NavObstacle(const SceneObject* worldOf)
    : registry_(navigation::Registry::Current()), world_(navigation::WorldOf(worldOf)) {
    registry_->Obstacles.push_back(this);
}

NavObstacle::~NavObstacle() {
    // Without this the meshes would not be told that the hole is gone.
    SetHole({});
    std::erase(registry_->Obstacles, this);
}

void NavObstacle::Follow(const NavObstacleSettings& settings, const RigidTransform& place, float seconds) {
    const Solid box{place.ToWorld(settings.Center), place.Rotation, glm::abs(settings.Size) / 2.0f};
    // A box with NaN or infinity changes nothing; the last good place and hole stay.
    if (!box.GetBounds().IsFinite()) return;
    velocity_ = box_ && seconds > 0 ? (box.Center - box_->Center) / seconds : Zero;
    box_ = box;

    secondsAtRest_ += seconds;
    // Measured from rest_, not from the last frame, so slow drift adds up: at 0.03 m a frame and a
    // threshold of 0.1, the fourth frame has gone 0.12 and starts a new rest.
    if (!rest_ || Displacement(*rest_, box) > settings.MoveThreshold) rest_ = box, secondsAtRest_ = 0;
    const bool carves = settings.Carve && (!settings.CarveOnlyStationary || secondsAtRest_ >= settings.TimeToStationary);
    // The hole sits at rest_ rather than at the box, so small movements cause no rebuild.
    SetHole(carves ? rest_ : std::nullopt);
}

void NavObstacle::SetHole(const std::optional<Solid>& hole) {
    if (hole == hole_) return;
    // The old hole is reported as well as the new one, since the ground under it has to come back.
    for (navigation::TiledMesh* mesh : registry_->Meshes) {
        for (const std::optional<Solid>& changed : {hole_, hole})
            if (changed && mesh->World == world_) mesh->HoleChanged(*changed);
    }
    hole_ = hole;
}

void NavMeshObstacle::OnLateFrame() {
    const SceneObject& object = Owner();
    // An obstacle keeps the world it was made for. In a new world emplace destroys it first, which
    // takes its hole out of the old one.
    if (!obstacle_ || obstacle_->World() != navigation::WorldOf(&object)) obstacle_.emplace(&object);
    NavObstacleSettings scaled = *this;
    scaled.Center *= object.Scale();
    scaled.Size *= object.Scale();
    obstacle_->Follow(scaled, {object.Position(), object.Rotation()}, GetStage().Time.Now().Delta);
}

}  // namespace engine
