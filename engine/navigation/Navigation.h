#pragma once

#include "engine/base/Maths.h"

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

// Questions about the navigation meshes of the current peer. They answer within the call. Main thread only.
namespace engine {

class EntityManager;
class SceneObject;
struct Entity;

// Whom a mesh is made for.
enum class NavAgentType : int32_t { Humanoid, Car };

// What a piece of ground is. Where two lie at the same height, the later one counts.
enum class NavArea : int32_t { Walkable, Road, Pedestrians, NotWalkable };
inline constexpr size_t NavAreaCount = 3;  // that can be walked on

constexpr uint32_t MaskOf(NavArea area) { return 1u << static_cast<int>(area); }
inline constexpr uint32_t AllNavAreas = (1u << NavAreaCount) - 1;

struct NavFilter {
    NavAgentType AgentType = NavAgentType::Humanoid;
    uint32_t Areas = AllNavAreas;
    std::array<float, NavAreaCount> Costs{1, 1, 1};  // of a metre, by NavArea; none is less than 1
    const SceneObject* WorldOf = nullptr;            // asks the world that this object is in, instead of the stage's
};

enum class NavPathStatus : uint8_t {
    Invalid,   // there is no mesh near the start, or none near the destination
    Partial,   // it ends as near to the destination as one can get
    Complete,  // it ends at the point of the mesh that is nearest to the destination
};

struct NavPath {
    NavPathStatus Status = NavPathStatus::Invalid;
    std::vector<Vec3> Corners;  // in order, without the start
};

namespace Navigation {

inline constexpr float StartReach = 4;         // metres that a start may lie off the mesh ...
inline constexpr float DestinationReach = 25;  // ... and a destination

std::optional<Vec3> NearestPoint(const Vec3& point, float reach, const NavFilter& filter = {});
// On the mesh that is nearest to the start. No path leads from one mesh to another.
NavPath Plan(const Vec3& from, const Vec3& to, const NavFilter& filter = {});

// The same for an entity, into the records of Components.h, which it must have. False when the plan failed.
// Entities also walk where there is no mesh, so it fails unless both ends lie over tiles: it would lead them to the rim.
bool PlanFor(EntityManager& entities, Entity entity, const Vec3& from, const Vec3& to, const NavFilter& filter = {});
void AddPlanComponents(EntityManager& entities, Entity entity);

}  // namespace Navigation

}  // namespace engine
