/*
 * Plans a house for a lot and turns finished houses into solids. PlanHouse straightens the lot,
 * looks for a front wall on the pavement and gives up on lots that are too small or thin; only
 * then does it draw the look and put the door into the front. Outlines run with their inside to
 * the left of each wall, so LeftOf points indoors and its opposite outdoors. WallBase serves both
 * the check for thinness and AddBoxes, so a lot is judged by the very walls that it will get.
 */
#include "city/ground/layout/Houses.h"

#include "engine/render/Rgb.h"

namespace city {

namespace {

constexpr Color HouseColors[] = {Rgb(0xE9D8B4), Rgb(0xD9A679), Rgb(0xC77B5A), Rgb(0xEDE6D6), Rgb(0xB9C4C6),
                                 Rgb(0xD8C06E), Rgb(0xA86A55), Rgb(0xC9CBB2), Rgb(0xE3B9A0)};
constexpr Color OfficeColors[] = {Rgb(0x9FB0BC), Rgb(0xC3C8CB), Rgb(0x8796A3), Rgb(0xB4A999)};
constexpr Color TileColors[] = {Rgb(0xA5533C), Rgb(0x8C4A3A), Rgb(0x6E5A52), Rgb(0x59606B)};
constexpr Color BoxColors[] = {Rgb(0xB7B5AE), Rgb(0x9A9C9E), Rgb(0xC9C3B6)};
constexpr Color FlatRoofColor = Rgb(0x8D8B86);
constexpr float NarrowestColumn = 2.5f;  // a shorter wall has neither windows nor a door

// NextInt leaves out its upper bound, so N itself is never drawn as an index.
template <typename T, size_t N>
const T& OneOf(const T (&choices)[N], RandomGenerator& random) {
    return choices[random.NextInt(0, static_cast<int>(N))];
}

// Whether a builder would leave out a corner: it hardly turns, or it is part of a rounding or the tip of a spike. A corner that
// points inwards stays, or the wall would leave the lot.
bool IsNeedless(const Ring& ring, size_t corner) {
    constexpr float Shortest = 2.5f, LeastTurn = 0.05f, Bulge = 0.02f;
    constexpr float Spike = -0.5f;  // the cosine of the turn
    const Edge in = EdgeOf(ring, (corner + ring.size() - 1) % ring.size()), out = EdgeOf(ring, corner);
    // The sine of the turn. Above zero the corner points outwards, below zero inwards; an inward
    // one goes only if it lies within 2 cm of the line between its neighbours.
    const float turn = Dot(LeftOf(in.Direction()), out.Direction());
    if (turn < 0) return Edge{in.From, out.To}.DistanceTo(ring[corner]) <= Bulge;
    // A turn of more than 120 degrees with a wall shorter than 5 m beside it is the tip of a
    // spike.
    if (Dot(in.Direction(), out.Direction()) < Spike && std::min(in.Length(), out.Length()) < 2 * Shortest) return true;
    const float following = EdgeOf(ring, (corner + 1) % ring.size()).Length();
    // A short wall loses its first corner, unless the wall before it is much longer than the one
    // after it. With walls of 4, 2 and 2 m the corner between the first two goes, as 4 < 2.5 + 2;
    // with 10, 2 and 3 m it stays, and the long wall keeps its direction.
    return turn < LeastTurn || (out.Length() < Shortest && in.Length() < Shortest + following);
}

// Taking out a corner changes the walls beside it, and the loop steps over the corner that moves
// into its place, so passes repeat until one changes nothing. Four corners are the least that it
// leaves of a larger ring.
Ring Straightened(Ring ring) {
    for (bool changed = true; changed;) {
        changed = false;
        for (size_t i = 0; i < ring.size() && ring.size() > 4; ++i) {
            if (!IsNeedless(ring, i)) continue;
            ring.erase(ring.begin() + static_cast<std::ptrdiff_t>(i));
            changed = true;
        }
    }
    return ring;
}

// The longest wall that has the pavement before it.
std::optional<Edge> FindFront(const Ring& outline, const Land& land) {
    constexpr float Step = 0.3f;
    std::optional<Edge> front;
    for (size_t i = 0; i < outline.size(); ++i) {
        const Edge wall = EdgeOf(outline, i);
        // Walls that are too short for a window column are passed over, so the front has at least
        // one column for DoorIn to divide by.
        if (wall.Length() < (front ? front->Length() : NarrowestColumn)) continue;
        const auto opensOnPavement = [&](float share) {
            return !IsInside(land, wall.At(wall.Length() * share) - LeftOf(wall.Direction()) * Step);
        };
        // DoorIn puts the door between the middle and three quarters of the wall, so these two
        // points stand for its whole range.
        if (opensOnPavement(0.5f) && opensOnPavement(0.75f)) front = wall;
    }
    return front;
}

// In the middle column of windows, or in the one after the middle.
Door DoorIn(const Edge& wall, Facade facade) {
    const int columns = CountWindowColumns(facade, wall.Length());
    // The whole-number division picks the column: one or three columns give a share of 0.5, two
    // give 0.75 and four give 0.625.
    const float share = (static_cast<float>(columns / 2) + 0.5f) / static_cast<float>(columns);
    return {AtHeight(wall.At(wall.Length() * share)), AtHeight(-LeftOf(wall.Direction()))};
}

std::vector<RoofBox> DrawRoofBoxes(const Ring& outline, RandomGenerator& random) {
    // Centres keep 4 m from the walls. Half a box is at most 2.5 by 2 m, 3.2 m to its corner, so
    // no box hangs over the edge.
    const Ring place = Inset(outline, 4);
    if (place.empty()) return {};
    const Footprint frame = Footprint::Around(place);
    std::vector<RoofBox> boxes(static_cast<size_t>(random.NextInt(1, 4)));
    for (RoofBox& box : boxes) {
        const Vec2 at{random.NextFloat(-frame.Half.x, frame.Half.x), random.NextFloat(-frame.Half.y, frame.Half.y)};
        const Vec3 size{random.NextFloat(1.5f, 5), random.NextFloat(1, 2.6f), random.NextFloat(1.5f, 4)};
        const Vec2 half(std::min(size.x / 2, frame.Half.x), std::min(size.z / 2, frame.Half.y));
        box = {.Base = {frame.At(at.x, at.y), frame.Along, half}, .Height = size.y, .Tint = OneOf(BoxColors, random)};
    }
    // The places were drawn in the rectangle around the inset ring, which may reach beyond the
    // ring itself. A roof can therefore end up with fewer boxes than were drawn, or none.
    std::erase_if(boxes, [&](const RoofBox& box) { return !IsInside(place, box.Base.Center); });
    return boxes;
}

// Each draw moves the generator on, so a draw that is added, dropped or moved changes what follows
// it for the same seed.
HouseLook DrawLook(const Ring& outline, float central, RandomGenerator& random) {
    HouseLook look;
    // No towers up to a `central` of 0.55, then ever more: at 1 the limit is 0.495, about every
    // second house.
    const bool tower = random.NextFloat() < (central - 0.55f) * 1.1f;
    // The upper bounds are left out: at a `central` of 1 a tower has 8 to 18 floors and another
    // house 2 to 7, at 0 a house has 2 or 3.
    look.Floors =
        tower ? random.NextInt(8, 10 + static_cast<int>(central * 9)) : random.NextInt(2, 4 + static_cast<int>(central * 4));
    look.Facade = central < 0.35f             ? Facade::WithoutShops
                  : random.NextInt(0, 3) != 0 ? Facade::Windows
                  : tower                     ? Facade::Bands
                                              : Facade::NarrowWindows;
    look.Walls = tower ? OneOf(OfficeColors, random) : OneOf(HouseColors, random);

    // Both the ridge and the eaves need a ring that exists. Towers have at least 8 floors and so
    // get a flat roof.
    const bool canBePitched = look.Floors <= 6 && !Inset(outline, HouseLook::RidgeInset).empty() &&
                              !Inset(outline, -HouseLook::EavesOverhang).empty();
    if (canBePitched && random.NextFloat() < 0.75f) {
        look.RoofHeight = random.NextFloat(2.2f, 3.2f);
        look.Roof = OneOf(TileColors, random);
    } else {
        look.Roof = FlatRoofColor;
        look.RoofBoxes = DrawRoofBoxes(outline, random);
    }
    return look;
}

// The frame encloses the outline, so a corner can only fall short of the frame's corners. More
// than 5 cm on either axis rules out the rectangle.
bool IsRectangle(const Ring& outline, const Footprint& frame) {
    constexpr float Tolerance = 0.05f;
    return outline.size() == 4 && std::ranges::none_of(outline, [&](Vec2 corner) {
               const Vec2 offset = corner - frame.Center;
               return std::abs(Dot(offset, frame.Along)) < frame.Half.x - Tolerance ||
                      std::abs(Dot(offset, frame.Across())) < frame.Half.y - Tolerance;
           });
}

// The base of one wall, inside the outline. It ends early where the house is thinner than a wall: towards a sharp corner.
std::optional<Footprint> WallBase(const Ring& outline, size_t index) {
    constexpr float Thickness = 0.5f, Step = 0.1f, Tolerance = 0.03f;
    const Edge wall = EdgeOf(outline, index);
    const Vec2 inward = LeftOf(wall.Direction()) * Thickness;
    // Both ends move inwards by 10 cm until the wall's inner face lies in the house. At a corner
    // of 45 degrees that takes five steps, half a metre. The tolerance keeps the probe off the
    // neighbouring wall at a right angle, where nothing is to be cut.
    float from = 0, to = wall.Length();
    while (from < to && !IsInside(outline, wall.At(from + Tolerance) + inward)) from += Step;
    while (from < to && !IsInside(outline, wall.At(to - Tolerance) + inward)) to -= Step;
    if (from >= to) return std::nullopt;
    // The middle line lies a quarter of a metre indoors, so the outer face of the base is flush
    // with the outline.
    return Footprint::Around(Edge{wall.At(from) + inward / 2.0f, wall.At(to) + inward / 2.0f}, Thickness / 2);
}

// Too narrow as a whole, or it runs out into a needle or a stub that its walls cannot fill.
bool IsTooThin(const Ring& outline) {
    constexpr float NarrowestSide = 4, ShortestWall = 0.15f;
    constexpr float LongestTip = 1, LargestTipShare = 0.4f;  // of a wall, without a solid behind it
    for (size_t i = 0; i < outline.size(); ++i) {
        const std::optional<Footprint> base = WallBase(outline, i);
        const float length = EdgeOf(outline, i).Length(), solid = base ? 2 * base->Half.x : 0;
        // A wall of 2 m may lose 0.8 m to its corners, one of 10 m only 1 m. A corner of 20
        // degrees costs about 1.4 m and so rules out the lot.
        if (solid < ShortestWall || length - solid > std::min(LongestTip, length * LargestTipShare)) return true;
    }
    const Vec2 half = Footprint::Around(outline).Half;
    return 2 * std::min(half.x, half.y) < NarrowestSide;
}

}  // namespace

// A wall of 10 m has three columns, or two with bands. From 2.5 m on there is at least one, even
// where the division gives none.
int CountWindowColumns(Facade facade, float wallLength) {
    return wallLength < NarrowestColumn ? 0
                                        : std::max(1, static_cast<int>(wallLength / (facade == Facade::Bands ? 4.0f : 2.9f)));
}

// The generator comes by value, so the caller's own does not move on, however many numbers a house
// takes.
std::optional<House> PlanHouse(const Ring& lot, const Land& land, float central, RandomGenerator random) {
    constexpr float SmallestArea = 60, Plinth = 0.8f, FloorHeight = 3.2f;
    Ring outline = Straightened(lot);
    const std::optional<Edge> front = FindFront(outline, land);
    if (!front || AreaOf(outline) < SmallestArea || IsTooThin(outline)) return std::nullopt;

    HouseLook look = DrawLook(outline, central, random);
    // Needs the facade, so it comes before the look is moved into the house.
    const Door door = DoorIn(*front, look.Facade);
    return House{std::move(outline), Plinth + static_cast<float>(look.Floors) * FloorHeight, std::move(look), door};
}

void AddBoxes(const House& house, std::vector<HouseBox>& boxes) {
    const Ring& outline = house.Outline;
    // The box starts `Base` below the door and ends `Height` above it.
    const float height = house.Height + house.Base, bottom = house.Door.Position.y - house.Base;
    if (const Footprint frame = Footprint::Around(outline); IsRectangle(outline, frame)) {
        boxes.push_back({frame, height, bottom});
        return;
    }
    // Any other shape becomes a ring of walls with nothing between them. PlanHouse has refused
    // outlines in which a wall has no base.
    for (size_t i = 0; i < outline.size(); ++i)
        if (const std::optional<Footprint> base = WallBase(outline, i)) boxes.push_back({*base, height, bottom});
}

Solid SolidOf(const HouseBox& box) {
    const auto& [base, height, bottom] = box;
    return {.Center = AtHeight(base.Center, bottom + height / 2),
            .Rotation = LookRotation(AtHeight(base.Across())),
            .Half = {base.Half.x, height / 2, base.Half.y}};
}

}  // namespace city
