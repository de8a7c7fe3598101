/*
 * Builds the network of points that walkers follow on a block. Join asks At for the point at each
 * place and links neighbours, and At makes a point only where there is none yet, so lines that
 * name the same place are connected. AddAroundBlock draws one side and turns it to the others.
 */
#include "game/generator/content/PathPoints.h"

#include "game/generator/StreetMeasures.h"
#include "game/generator/WaypointLogger.h"

namespace game {

namespace {

// What is drawn for the north side, so that it belongs to another one.
Vec2 TurnedTo(Side side, Vec2 point) {
    // Each step is a quarter turn clockwise: (3, 10) becomes (10, -3), then (-3, -10).
    for (int i = 0; i < static_cast<int>(side); ++i) point = {point.y, -point.x};
    return point;
}

}  // namespace

WaypointLogger& PathPoints::At(Vec2 place) {
    const Vec3 position(place.x, 0, place.y);
    for (SceneObject* child : holder_.Children()) {
        if (Distance(child->LocalPosition(), position) < 0.1f) return *Ref(child->Get<WaypointLogger>());
    }
    auto& point = writer_.Child(holder_, "PathPoint", position).Add<WaypointLogger>();
    // This compares exactly, unlike the search above, so kerbs and lines have to use the same
    // constants.
    point.IsRoadCrossPoint = std::ranges::find(kerbs_, place) != kerbs_.end();
    if (point.IsRoadCrossPoint) point.trafficLightSearchRadius = 8;  // beside the river there is no street, and no light
    return point;
}

void PathPoints::Join(std::initializer_list<Vec2> line) {
    for (const Vec2* to = line.begin() + 1; to < line.end(); ++to) At(to[-1]).LinkToWaypoint(At(*to));
}

void PathPoints::AddAroundBlock(const std::function<bool(Side)>& hasStreet) {
    constexpr float Beside = StreetMeasures::PointDistance - Pavement;  // a street's middle
    // All kerbs are registered before the first Join, which may already make points of the next
    // side.
    for (const Side side : AllSides) {
        const auto at = [&](float x, float z) { return TurnedTo(side, {x, z}); };
        for (const float x : {-Crossing, Crossing}) AddKerb(at(x, Pavement));
        if (!hasStreet(side)) continue;
        for (const float x : {-Beside, Beside}) AddKerb(at(x, Crossing));
    }
    for (const Side side : AllSides) {
        const auto at = [&](float x, float z) { return TurnedTo(side, {x, z}); };
        Join({at(Crossing, Pavement), at(Pavement, Pavement), at(Pavement, Crossing)});
        if (!hasStreet(side)) {
            Join({at(-Crossing, Pavement), at(0, Pavement), at(Crossing, Pavement)});
            continue;
        }
        for (const float x : {-1.0f, 1.0f})
            Join({at(x * Crossing, Pavement), at(x * Beside, Pavement), at(x * Beside, Crossing)});
        // On, past the middle of the block, to the next street clockwise.
        int turns = 1;
        while (!hasStreet(Turned(side, turns))) ++turns;
        const Vec2 from = at(Beside, Crossing), to = TurnedTo(Turned(side, turns), {-Beside, Crossing});
        // The way bends at the corner for the next side, runs straight through for the opposite
        // one, and takes the far corner for the third.
        Join({from, at(Beside, turns == 1 ? Beside : turns == 2 ? 0 : -Beside), to});
    }
}

}  // namespace game
