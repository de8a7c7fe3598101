#pragma once

#include "city/ground/CityLayout.h"
#include "engine/render/SceneCamera.h"

// Houses between an eye and what it looks at.
namespace city {

// The ground that has to be free so that the eye sees the player and the street around him. Houses that stand there sink, see
// LayoutView.
Footprint GroundInView(const Vec3& eye, const Vec3& player);

struct HousePoint {
    Vec3 Place{0, 0, 0};
    Vec3 Outward{0, 0, 0};  // of the wall; zero on a roof
};
// Where the line first meets the outside of a house that counts. Roofs count as flat.
std::optional<HousePoint> FindHouse(const CityLayout& layout, const Vec3& from, const Vec3& to,
                                    const std::function<bool(const House&, const Vec3& place)>& counts);
// The wall or roof that one sees on the way. The picture leaves out whole houses that hide the player, and cuts holes into
// other walls.
std::optional<HousePoint> FindHouseInPicture(const SceneCamera& camera, const Vec3& from, const Vec3& to);

}  // namespace city
