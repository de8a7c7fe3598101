#include "city/player/start/StartPlace.h"

#include "city/ground/FootprintGrid.h"
#include "city/road/Path.h"
#include "city/road/PedestrianNode.h"
#include "city/road/RoadParent.h"
#include "city/run/CityBuilder.h"

namespace city {

namespace {

constexpr float Room = 2;           // metres to each side
constexpr float BodyRadius = 0.5f;  // of the widest character

// What a start must keep away from.
struct Surroundings {
    FootprintGrid Kerbs, Solids;

    explicit Surroundings(const CityLayout& layout) {
        for (const Ring& kerb : layout.Kerbs)
            for (size_t i = 0; i < kerb.size(); ++i) Kerbs.Add(Footprint::Around(EdgeOf(kerb, i), 0));
        for (const BlockLayout& block : layout.Blocks)
            for (const Solid& solid : SolidsOf(block)) Solids.Add(FootprintOf(solid).Grown(BodyRadius));
        for (const Thing& lamp : layout.Lamps) Solids.Add({.Center = FromAbove(lamp.Position), .Half = Vec2(BodyRadius)});
    }
    bool LeaveRoomAt(const Footprint& place) const { return !Kerbs.Overlaps(place) && !Solids.Overlaps(place); }
};

}  // namespace

std::optional<Vec3> FindRoomyPavement(const CityLayout& layout, const Vec3& near) {
    constexpr float Between = 2, FromKerb = Room + 0.1f;
    const Surroundings surroundings(layout);
    const Vec2 middle = FromAbove(near);
    std::optional<Vec2> best;
    for (const Ring& kerb : layout.Kerbs) {
        for (size_t i = 0; i < kerb.size(); ++i) {
            const Edge edge = EdgeOf(kerb, i);
            for (float metres = Between / 2; metres < edge.Length(); metres += Between) {
                const Vec2 place = edge.At(metres) - LeftOf(edge.Direction()) * FromKerb;
                if (best && LengthOf(place - middle) >= LengthOf(*best - middle)) continue;
                if (surroundings.LeaveRoomAt({place, edge.Direction(), {Room, Room}})) best = place;
            }
        }
    }
    return best ? std::optional(AtHeight(*best, layout.HeightAt(*best))) : std::nullopt;
}

namespace {

Vec3 FindPlace(CityBuilder& city) {
    constexpr Vec2 Size = 2.0f * Vec2(Room, Room - 0.2f);
    const CitySights& sights = city.Sights();
    const std::optional<Vec3> roomy =
        city.Layout() ? FindRoomyPavement(*city.Layout(), sights.Crossing + sights.Street) : std::nullopt;
    // This also keeps benches and bins away.
    const Vec3 near = roomy ? Flat(*roomy) : sights.Crossing;
    if (const std::optional<Spot> spot = city.TakeSpot({.Size = Size, .Near = near, .Within = roomy ? Room : INFINITY}))
        return spot->Position;
    if (roomy) return *roomy;
    const auto* node = city.Find<PedestrianNode>();
    return node ? node->Owner().Position() : near;
}

}  // namespace

std::optional<RigidTransform> FindDoorstep(const CityBuilder& city, const Vec3& near) {
    if (!city.Layout()) return std::nullopt;
    constexpr float TurnedAway = 1000;  // metres that a door on the far side of a house counts for
    constexpr Vec2 Step{1.5f, Room};    // between the wall and the kerb
    const Surroundings surroundings(*city.Layout());
    std::optional<RigidTransform> best;
    float least = INFINITY;
    for (const BlockLayout& block : city.Layout()->Blocks) {
        for (const House& house : block.Houses) {
            const Vec3 &outward = house.Door.Outward, step = house.Door.Position + outward * DoorstepFromWall;
            const float distance = Distance(step, near) + (Dot(outward, Forward) < -0.5f ? 0 : TurnedAway);
            if (distance >= least || !surroundings.LeaveRoomAt({FromAbove(step), FromAbove(outward), Step})) continue;
            least = distance;
            best = {step, LookRotation(outward)};
        }
    }
    return best;
}

RigidTransform FindStartPlace(CityBuilder& city) {
    const Vec3 place = FindPlace(city), ahead = Flat(city.Sights().Crossing - place);
    return {place, ahead == Zero ? Identity : LookRotation(ahead)};
}

std::optional<RigidTransform> FindStartInLane(const CityBuilder& city, const Vec3& near) {
    // Nearer to a crossing it would stand in the queue before its light, and drivers have no room to get round it.
    constexpr float FromEnds = 32, AtLeast = 12;  // metres; in a short street
    std::optional<RigidTransform> best;
    for (const Path* path : city.Roads().Owner().GetAllInChildren<Path>()) {
        if (path->rail || path->pathCurveType != PathCurveType::StraightLine) continue;
        if (path->EnterOfCrossroad()) continue;  // a car that is left there holds up all streets
        const std::vector<Vec3> points = path->WaypointPositions();
        float before = 0, after = path->GetPathLength();  // metres of it; a drawn street bends, and climbs hills
        const float fromEnds = std::clamp(after * 0.49f, AtLeast, FromEnds);
        for (size_t i = 1; i < points.size(); ++i) {
            const Vec3 start = points[i - 1], way = points[i] - start;
            const float length = Length(way), first = std::max(fromEnds - before, 0.0f),
                        last = std::min(after - fromEnds, length);
            before += length;
            after -= length;
            if (length == 0 || first > last) continue;
            const Vec3 direction = way / length,
                       place = start + direction * std::clamp(Dot(near - start, direction), first, last);
            if (!best || Distance(place, near) < Distance(best->Position, near)) best = {place, LookRotation(direction)};
        }
    }
    return best;
}

}  // namespace city
