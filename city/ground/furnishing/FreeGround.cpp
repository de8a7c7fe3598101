/*
 * Turns a city layout into border lines along which spots may lie and into three grids of
 * footprints that take ground away. Obstacles block both spots and ways, reserved ground blocks
 * spots only, and spots already given block later spots and, if asked, ways. Add fills the borders
 * and the first two grids. Take then walks along the borders of one kind to the nearest place that
 * is free in all three grids, and records it. IsClear and RoomAtEnd test straight ways against the
 * same grids without changing them.
 */
#include "city/ground/furnishing/FreeGround.h"

#include "city/road/RoadPicture.h"
#include "engine/base/Workers.h"

namespace city {

namespace {

// Metres between a spot and its edge. At the kerb it leaves room for the kerbstone.
float GapOf(SpotKind kind) { return kind == SpotKind::AtKerb ? 0.3f : 0.1f; }

// The spot lies left of its border: one that is 1 m deep at the kerb has its middle 0.3 + 0.5 =
// 0.8 m from the line. Take turns it to look across `Along`, so the sign chosen here makes it face
// away from a wall, but towards a kerb or the edge of a lawn.
Footprint SpotBeside(const Edge& edge, float metres, const SpotRequest& request) {
    const Vec2 along = edge.Direction();
    const Vec2 center = edge.At(metres) + LeftOf(along) * (GapOf(request.Where) + request.Size.y / 2);
    return {center, request.Where == SpotKind::AtWall ? along : -along, request.Size * 0.5f};
}

template <typename Visit>
void EachEdge(const Ring& ring, const Visit& visit) {
    for (size_t i = 0; i < ring.size(); ++i) visit(EdgeOf(ring, i));
}

Edge Reversed(const Edge& edge) { return {edge.To, edge.From}; }

}  // namespace

// Every border of pavements and lawns blocks spots. So a spot that begins on its ground lies wholly on it.
void FreeGround::Add(const CityLayout& layout) {
    // Each fills a grid of its own.
    constexpr void (FreeGround::*Parts[])(const CityLayout&) = {&FreeGround::AddKerbs, &FreeGround::AddWalls,
                                                                &FreeGround::AddLawns, &FreeGround::AddObstacles,
                                                                &FreeGround::ReserveBorders};
    // The parts run without a lock, so a new part must not write to a grid or to borders that
    // another one fills.
    Workers::Shared().Run(std::size(Parts), [&](int part) {
        const auto add = Parts[part];
        (this->*add)(layout);
    });
}

// Spots lie to the left of a border and the pavement to the right of a kerb's way, hence the
// reversal.
void FreeGround::AddKerbs(const CityLayout& layout) {
    for (const Ring& kerb : layout.Kerbs)
        EachEdge(kerb, [&](const Edge& edge) { BordersOf(SpotKind::AtKerb).Add(Reversed(edge)); });
}

void FreeGround::AddWalls(const CityLayout& layout) {
    for (const BlockLayout& block : layout.Blocks) {
        for (const House& house : block.Houses) {
            EachEdge(house.Outline, [&](const Edge& wall) {
                // A point 0.1 m outside the middle of the wall decides for the whole wall. If it
                // is still on the block's land, no pavement runs there and the wall gets no spots.
                const Vec2 before = wall.At(wall.Length() / 2) - LeftOf(wall.Direction()) * GapOf(SpotKind::AtWall);
                if (!IsInside(block.Land, before)) BordersOf(SpotKind::AtWall).Add(Reversed(wall));
            });
        }
    }
}

// Not reversed, because a lawn already lies to the left of its outline.
void FreeGround::AddLawns(const CityLayout& layout) {
    for (const BlockLayout& block : layout.Blocks) {
        for (const Ring& lawn : block.ParkLawns)
            EachEdge(lawn, [&](const Edge& edge) { BordersOf(SpotKind::InPark).Add(edge); });
    }
}

void FreeGround::AddObstacles(const CityLayout& layout) {
    // Kerbs are obstacles and not just reserved, so a way from a spot cannot cross the road
    // either.
    for (const Ring& kerb : layout.Kerbs) EachEdge(kerb, [&](const Edge& edge) { AddObstacle(Footprint::Around(edge, 0)); });
    for (const BlockLayout& block : layout.Blocks)
        for (const Solid& solid : SolidsOf(block)) AddObstacle(FootprintOf(solid));
    for (const Thing& lamp : layout.Lamps) AddObstacle({.Center = FromAbove(lamp.Position), .Half = Vec2(0.1f)});
}

// What is added here keeps spots off, but ways may cross it: people walk over the edge of a lawn
// or past a door.
void FreeGround::ReserveBorders(const CityLayout& layout) {
    constexpr float DoorHalfWidth = 1.2f, BeforeDoor = PavementWidth / 2;
    const auto reserve = [&](const Ring& ring) {
        EachEdge(ring, [&](const Edge& edge) { Reserve(Footprint::Around(edge, 0)); });
    };
    for (const GroundTile& tile : layout.Tiles) {
        for (const GroundArea& area : tile.Areas) {
            if (area.Kind == AreaKind::Country) reserve(area.Outline);
        }
        for (const Track& track : tile.Tracks)
            for (const Footprint& piece : KeptFreeFor(track)) Reserve(piece);
    }
    for (const BlockLayout& block : layout.Blocks) {
        std::ranges::for_each(block.Land, reserve);
        std::ranges::for_each(block.ParkLawns, reserve);
        for (const House& house : block.Houses) {
            const Door& door = house.Door;
            Reserve(Footprint::Around(Edge{FromAbove(door.Position), FromAbove(door.Position + door.Outward * BeforeDoor)},
                                      DoorHalfWidth));
        }
    }
}

std::optional<Spot> FreeGround::Take(const SpotRequest& request) {
    constexpr float Clearance = 0.05f;
    const Lines& borders = BordersOf(request.Where);
    const bool isTooDeep = request.Where != SpotKind::InPark && request.Size.y + GapOf(request.Where) > PavementWidth;
    // Written as a negation so that a size that is not a number is refused too. The check for
    // empty borders must come before AnyPoint, which needs a line.
    if (borders.IsEmpty() || isTooDeep || !(request.Size.x > 0 && request.Size.y > 0)) return std::nullopt;

    const auto areaOf = [&](const PlaceAtLine& place) { return SpotBeside(borders[place.Line], place.Metres, request); };
    const auto isFree = [&](const PlaceAtLine& place) {
        // A spot at a wall ends with the wall; others may follow a bend.
        const float toEnd = std::min(place.Metres, borders[place.Line].Length() - place.Metres);
        // A spot 2 m wide needs 1 m of wall on both sides of its middle, so a shorter wall than 2
        // m takes none.
        if (request.Where == SpotKind::AtWall && toEnd < request.Size.x / 2) return false;
        // The clearance has to stay below the gap to the border, which blocks spots itself. At a
        // wall 0.1 - 0.05 = 0.05 m remain; with none left, every spot would collide with its own
        // border.
        const Footprint area = areaOf(place).Grown(Clearance);
        return !spots_.Overlaps(area) && !reserved_.Overlaps(area) && !obstacles_.Overlaps(area);
    };
    // Without a wished place the search starts at a random point of the borders. Each such call
    // advances the generator, so the order of calls decides the results.
    const auto place = request.Near ? borders.FindNearest(FromAbove(*request.Near), request.Within, isFree)
                                    : borders.FindNearest(borders.AnyPoint(random_), INFINITY, isFree);
    if (!place) return std::nullopt;

    const Footprint area = areaOf(*place);
    // The spot stays taken even if the caller rejects it. Furnisher::TakeSpot relies on this when
    // it asks again, or it would get the same spot for the same `Near`.
    spots_.Add(area);
    return Spot{AtHeight(area.Center), LookRotation(AtHeight(area.Across())), request.Size};
}

bool FreeGround::IsClear(const Edge& way, Avoiding avoiding) const {
    // The way may begin at a wall, so its first step does not count.
    if (avoiding == Avoiding::Nothing || way.Length() <= WayHalfWidth) return true;
    const Footprint strip = Footprint::Around(Edge{way.At(WayHalfWidth), way.To}, WayHalfWidth);
    if (obstacles_.Overlaps(strip)) return false;
    // Touching compares bounds only, so the turned rectangles are compared again. A spot is
    // ignored if the way begins in it or within 0.3 m of it.
    return avoiding == Avoiding::Obstacles || std::ranges::none_of(spots_.Touching(strip.Bounds()), [&](const Footprint& spot) {
               return spot.Overlaps(strip) && !spot.Grown(WayHalfWidth).Contains(way.From);
           });
}

// Tries the four corners of a square around the end and shrinks it until a way to each is clear.
// From 0.6 it tries 0.6, 0.35 and 0.1, and then gives 0. Spots are not looked at, only obstacles.
float FreeGround::RoomAtEnd(const Edge& way, float widest) const {
    constexpr float Step = 0.25f;
    static constexpr Vec2 Corners[] = {{1, 1}, {-1, 1}, {1, -1}, {-1, -1}};
    const auto isClear = [&](float room) {
        const auto isClearTo = [&](Vec2 end) { return IsClear({way.From, end}, Avoiding::Obstacles); };
        return std::ranges::all_of(Corners, [&](Vec2 corner) { return isClearTo(way.To + corner * room); });
    };
    while (widest > 0 && !isClear(widest)) widest -= Step;
    return std::max(widest, 0.0f);
}

}  // namespace city
