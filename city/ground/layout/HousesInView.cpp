/*
 * Finds where a straight line first enters a house, for any line or for what a camera shows.
 * Places on the line are shares of its length, from 0 at `from` to 1 at `to`. FindEntry gives the
 * first entry into one house, FindHouse keeps the nearest over the blocks by the line, and
 * FindHouseInPicture adds which houses and places count.
 */
#include "city/ground/HousesInView.h"

#include "city/ground/Components.h"
#include "engine/entities/EntityManager.h"
#include "engine/entities/World.h"
#include "engine/scene/SceneObject.h"

namespace city {

// A strip 9 m wide from the player to 1.5 m behind the eye: with the eye 6 m away it is 7.5 m
// long.
Footprint GroundInView(const Vec3& eye, const Vec3& player) {
    constexpr float Elbow = 4.5f, Lens = 1.5f;  // metres
    const Edge way{FromAbove(player), FromAbove(eye)};
    return Footprint::Around(Edge{way.From, way.At(way.Length() + Lens)}, Elbow);
}

namespace {

struct Entry {
    // The 2 stands for no entry: it lies past the line's end, and a real entry is smaller.
    float Share = 2;  // of the line
    Vec3 Outward{0, 0, 0};
};

// Through a wall, or down through the roof.
Entry FindEntry(const House& house, const Vec3& from, const Vec3& way) {
    const float bottom = house.Door.Position.y - house.Base, top = house.Door.Position.y + house.Height;
    const Vec2 start = FromAbove(from), flat = FromAbove(way);
    Entry first;
    for (size_t i = 0; i < house.Outline.size(); ++i) {
        const Edge wall = EdgeOf(house.Outline, i);
        const Vec2 outward = -LeftOf(wall.Direction());
        const float inwards = -Dot(flat, outward);
        // The line runs along this wall or out through it, so it cannot enter here. This also
        // keeps zero out of the division below.
        if (inwards <= 0) continue;
        // The distance to the wall over the way made towards it: 6 m off, with 10 m of way, gives
        // 0.6. A start behind the wall gives a negative share, which is refused below.
        const float share = Dot(start - wall.From, outward) / inwards;
        const float along = Dot(start + flat * share - wall.From, wall.Direction()), height = from.y + way.y * share;
        const bool isMet = along >= 0 && along <= wall.Length() && height >= bottom && height <= top;
        if (isMet && share >= 0 && share < first.Share) first = {share, AtHeight(outward)};
    }
    // The roof counts as flat at the top of the walls, and only a falling line can enter it. A
    // start below the top gives a negative share.
    const float toRoof = way.y < 0 ? (top - from.y) / way.y : -1;
    // Outward stays zero, which tells a roof from a wall.
    if (toRoof >= 0 && toRoof < first.Share && IsInside(house.Outline, start + flat * toRoof)) first = {toRoof};
    return first;
}

}  // namespace

std::optional<HousePoint> FindHouse(const CityLayout& layout, const Vec3& from, const Vec3& to,
                                    const std::function<bool(const House&, const Vec3& place)>& counts) {
    Extent around;
    around.Include(FromAbove(from));
    around.Include(FromAbove(to));
    Entry first;
    for (const BlockLayout& block : layout.Blocks) {
        if (!block.Bounds.Touches(around)) continue;
        for (const House& house : block.Houses) {
            const Entry entry = FindEntry(house, from, to - from);
            // `counts` is asked last, and only about an entry that would be the nearest so far. A
            // house that it refuses does not hide the one behind it.
            if (entry.Share <= 1 && entry.Share < first.Share && counts(house, Lerp(from, to, entry.Share))) first = entry;
        }
    }
    if (first.Share > 1) return std::nullopt;
    return HousePoint{Lerp(from, to, first.Share), first.Outward};
}

std::optional<HousePoint> FindHouseInPicture(const SceneCamera& camera, const Vec3& from, const Vec3& to) {
    const World* world = World::FindDefault();
    const auto* city = world ? world->Entities().TrySingle<CityLayoutReference>() : nullptr;
    if (!city) return std::nullopt;
    std::optional<Footprint> free;
    const Vec3 eye = camera.Owner().Position();
    if (camera.seesPastHousesTo) free = GroundInView(eye, *camera.seesPastHousesTo);
    const std::optional<PlayerInView> player = camera.Player();
    return FindHouse(*city->Layout, from, to, [&](const House& house, const Vec3& place) {
        // A house that reaches into the free strip is dropped as a whole; the player's share is
        // judged at the place of entry alone.
        return !(free && free->Overlaps(house.Outline)) && !(player && player->ShareLeftOut(place, eye) > 0.5f);
    });
}

}  // namespace city
