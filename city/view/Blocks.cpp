/*
 * Fills the land between the streets with meshes and trees, and scatters groves around the city. A
 * block becomes a park or is cut into lots; lots that touch its border get a house, and the rest
 * stays garden. Outlines pass through as rings of corners, and the code that insets them and
 * measures their area counts on counterclockwise order. One random generator runs through a whole
 * block, so an added, dropped or moved draw changes everything built after it from the same seed.
 */
#include "city/view/Blocks.h"

#include "engine/base/Random.h"

namespace city {

namespace {

constexpr float Ground = CityGround::PavementHeight;
constexpr Color LawnColor = Rgb(0x6F8F4A), PathColor = Rgb(0xC9BC9C), YardColor = Rgb(0xA8A298);

constexpr Color HouseColors[] = {Rgb(0xE9D8B4), Rgb(0xD9A679), Rgb(0xC77B5A), Rgb(0xEDE6D6), Rgb(0xB9C4C6),
                                 Rgb(0xD8C06E), Rgb(0xA86A55), Rgb(0xC9CBB2), Rgb(0xE3B9A0)};
constexpr Color OfficeColors[] = {Rgb(0x9FB0BC), Rgb(0xC3C8CB), Rgb(0x8796A3), Rgb(0xB4A999)};
constexpr Color TileColors[] = {Rgb(0xA5533C), Rgb(0x8C4A3A), Rgb(0x6E5A52), Rgb(0x59606B)};
constexpr Color BoxColors[] = {Rgb(0xB7B5AE), Rgb(0x9A9C9E), Rgb(0xC9C3B6)};
constexpr Color FlatRoofColor = Rgb(0x8D8B86);

template <typename T, size_t N>
const T& OneOf(const T (&choices)[N], RandomGenerator& random) {
    // Relies on NextInt leaving out its upper bound, as the other calls here do.
    return choices[random.NextInt(0, static_cast<int>(N))];
}

float LengthOf(Vec2 v) { return std::sqrt(Dot(v, v)); }

// Positive for a counterclockwise ring and negative for a clockwise one. Measuring from the first
// corner keeps the products small, so that a lot far from the origin does not lose its area to
// rounding.
float AreaOf(const Ring& ring) {
    float sum = 0;
    for (size_t i = 0; i < ring.size(); ++i) {
        const Vec2 a = ring[i] - ring[0], b = ring[(i + 1) % ring.size()] - ring[0];
        sum += a.x * b.y - a.y * b.x;
    }
    return sum / 2;
}

// The rectangle of least area around a ring, along one of its edges.
struct Frame {
    Vec2 Along{1, 0}, Low{0, 0}, High{0, 0};  // the last two along `Along` and to its left

    Vec2 Across() const { return {-Along.y, Along.x}; }
    Vec2 Size() const { return High - Low; }
    // Turns frame coordinates back into a point of the city. Low and High are measured from the
    // world's origin, so no offset is added.
    Vec2 At(float along, float across) const { return Along * along + Across() * across; }

    // Starts with the box along the world's axes and takes the frame of an edge only if its area
    // is smaller.
    explicit Frame(const Ring& ring) : Frame(Vec2(1, 0), ring) {
        float least = Size().x * Size().y;
        for (size_t i = 0; i < ring.size(); ++i) {
            const Vec2 edge = ring[(i + 1) % ring.size()] - ring[i];
            // Short edges, such as those of rounded corners, say little about the direction of the
            // land. Skipping them also avoids dividing by a length of 0.
            if (LengthOf(edge) < 3) continue;
            Frame frame(edge / LengthOf(edge), ring);
            const float area = frame.Size().x * frame.Size().y;
            if (area < least) {
                least = area;
                *this = frame;
            }
        }
    }

private:
    Frame(Vec2 along, const Ring& ring) : Along(along), Low(INFINITY), High(-INFINITY) {
        for (const Vec2 point : ring) {
            const Vec2 at(Dot(point, Along), Dot(point, Across()));
            Low = glm::min(Low, at);
            High = glm::max(High, at);
        }
    }
};

// Cuts a piece of land again and again until the pieces have the size of houses.
void Divide(const Region& land, float side, RandomGenerator& random, std::vector<Ring>& lots) {
    for (const Ring& ring : land.Rings()) {
        const Frame frame(ring);
        const Vec2 size = frame.Size();
        // With a side of 19 a piece is done once its longer side is under 28.5 m. One of 40 m is
        // cut between 16.8 and 23.2 m, and both parts are then done.
        if (std::max(size.x, size.y) < side * 1.5f) {
            lots.push_back(ring);
            continue;
        }
        const bool lengthwise = size.x > size.y;
        const float cut = random.NextFloat(0.42f, 0.58f);
        const float middle = lengthwise ? Lerp(frame.Low.x, frame.High.x, cut) : Lerp(frame.Low.y, frame.High.y, cut);
        const Region piece = Region::Of({&ring, 1});
        for (const bool first : {true, false}) {
            // The margin of 1 m makes the rectangle reach past the piece on the uncut sides, so
            // that only the line at the middle cuts.
            Vec2 low = frame.Low - 1.0f, high = frame.High + 1.0f;
            (first ? high : low)[lengthwise ? 0 : 1] = middle;
            const Ring half{frame.At(low.x, low.y), frame.At(high.x, low.y), frame.At(high.x, high.y), frame.At(low.x, high.y)};
            // A piece with a notch can fall into several rings here; the loop in the next call
            // treats them one by one.
            Divide(piece.And(Region::Of({&half, 1})), side, random, lots);
        }
    }
}

// Without the short edges of rounded corners, which no builder would build.
Ring Straightened(Ring ring) {
    constexpr float Shortest = 2.5f;
    // Removing a corner can make its neighbours removable, and the loop steps over the corner that
    // moves into its place. So the passes go on until one changes nothing, or four corners are
    // left.
    for (bool changed = true; changed && ring.size() > 4;) {
        changed = false;
        for (size_t i = 0; i < ring.size() && ring.size() > 4; ++i) {
            const size_t next = (i + 1) % ring.size();
            const Vec2 before = ring[(i + ring.size() - 1) % ring.size()], after = ring[(next + 1) % ring.size()];
            const Vec2 in = ring[i] - before, out = ring[next] - ring[i];
            // The sine of the angle between the two edges. Below 0.05, about 3 degrees, the corner
            // is as good as straight. The lower bound of the divisor is for edges without length.
            const float turn = std::abs(in.x * out.y - in.y * out.x) / std::max(LengthOf(in) * LengthOf(out), 1e-6f);
            if (turn < 0.05f) {
                ring.erase(ring.begin() + static_cast<std::ptrdiff_t>(i));
                changed = true;
            } else if (LengthOf(out) < Shortest && LengthOf(in) < Shortest + LengthOf(after - ring[next])) {
                // Dropping the corner tilts the edge before it, so that edge must be less than 2.5
                // m longer than the one after the short edge. With 10 m before and 20 m after, the
                // corner goes; with 20 before and 10 after, it stays.
                ring.erase(ring.begin() + static_cast<std::ptrdiff_t>(i));
                changed = true;
            }
        }
    }
    return ring;
}

Vec3 At(Vec2 point, float height) { return {point.x, height, point.y}; }

// A ring that lies `distance` further in; empty when the area is too narrow for it.
Ring Inset(const Ring& ring, float distance) {
    Ring inner;
    for (size_t i = 0; i < ring.size(); ++i) {
        const Vec2 before = ring[(i + ring.size() - 1) % ring.size()], after = ring[(i + 1) % ring.size()];
        // Neighbouring corners must differ, as both edges are divided by their lengths.
        const Vec2 in = (ring[i] - before) / LengthOf(ring[i] - before), out = (after - ring[i]) / LengthOf(after - ring[i]);
        // The sum of both edges' left normals, which point inwards on a counterclockwise ring. A
        // negative distance therefore moves the ring outwards.
        const Vec2 left(-in.y - out.y, in.x + out.x);
        // The divisor moves both edges by the full distance: it is 1 at a right angle and 2 on a
        // straight line, where the sum of the normals is twice as long. The floor of 0.2 keeps a
        // sharp corner from shooting far away.
        inner.push_back(ring[i] + left * (distance / std::max(1 + Dot(in, out), 0.2f)));
    }
    for (size_t i = 0; i < ring.size(); ++i) {  // edges that turned round have crossed each other
        const size_t next = (i + 1) % ring.size();
        // A lot 6 m wide with an inset of 3.2 would get an edge of -0.4 m, so the result is empty
        // and callers have to check for that.
        if (Dot(ring[next] - ring[i], inner[next] - inner[i]) <= 0) return {};
    }
    return inner;
}

// From one ring up to another with as many corners; seen from outside.
void AddSides(MeshBuilder& build, const Ring& low, float lowHeight, const Ring& high, float highHeight) {
    // Corners are paired by index, which works because Inset keeps their number and order. The
    // same ring twice gives upright walls, and equal heights give a flat rim.
    for (size_t i = 0; i < low.size(); ++i) {
        const size_t next = (i + 1) % low.size();
        build.Quad(At(low[i], lowHeight), At(high[i], highHeight), At(high[next], highHeight), At(low[next], lowHeight));
    }
}

void AddWalls(MeshBuilder& build, const Ring& ring, float top, int floors, WallLook look) {
    for (size_t i = 0; i < ring.size(); ++i) {
        const Vec2 from = ring[i], to = ring[(i + 1) % ring.size()];
        // Only whole windows: a wall of 10 m gets 3 columns, each stretched to 3.33 m. A wall too
        // short for one column becomes blank.
        const float columns = std::floor(LengthOf(to - from) / (look == WallLook::Bands ? 4.0f : 2.9f)),
                    rows = static_cast<float>(floors);
        const auto seen = static_cast<float>(columns > 0 ? look : WallLook::Blank);
        build.Quad({At(from, Ground), At(from, top), At(to, top), At(to, Ground)},
                   {Vec3(0, 0, seen), Vec3(0, rows, seen), Vec3(columns, rows, seen), Vec3(columns, 0, seen)});
    }
}

void AddHouse(MeshBuilder& build, const Ring& lot, float central, RandomGenerator& random) {
    // No towers up to a central of 0.55, and about every second house at 1.
    const bool tower = random.NextFloat() < (central - 0.55f) * 1.1f;
    // At a central of 1 a tower has 8 to 18 floors and another house 2 to 7; at 0 a house has 2 or
    // 3.
    const int floors =
        tower ? random.NextInt(8, 10 + static_cast<int>(central * 9)) : random.NextInt(2, 4 + static_cast<int>(central * 4));
    const float top = Ground + 0.8f + static_cast<float>(floors) * 3.2f;
    const WallLook look = central < 0.35f             ? WallLook::WithoutShops
                          : random.NextInt(0, 3) != 0 ? WallLook::Windows
                          : tower                     ? WallLook::Bands
                                                      : WallLook::NarrowWindows;
    const Color color = tower ? OneOf(OfficeColors, random) : OneOf(HouseColors, random);
    build.SetColor(color, Surface::Wall);
    AddWalls(build, lot, top, floors, look);

    // The eaves stand 0.35 m out over the walls. The ridge is a ring too, so the roof slopes up to
    // a flat top.
    const Ring eaves = Inset(lot, -0.35f), ridge = Inset(lot, 3.2f);
    // Narrow lots have no ridge and fall through to the flat roof, as do buildings above six
    // floors, which includes the towers.
    if (floors <= 6 && !ridge.empty() && !eaves.empty() && random.NextFloat() < 0.75f) {
        const float high = top + random.NextFloat(2.2f, 3.2f);
        build.SetColor(OneOf(TileColors, random));
        AddSides(build, eaves, top - 0.1f, ridge, high);
        build.Floor(ridge, high);
        build.SetColor(Rgb(0xE8E2D4));
        // Closes the overhang for someone who looks up from the street.
        build.Ceiling(eaves, top - 0.1f);
        return;
    }
    // A flat roof behind a low wall, with what belongs up there.
    constexpr float Wall = 0.9f, Thick = 0.3f;
    const Ring inside = Inset(lot, Thick);
    build.SetColor({color.R * 0.9f, color.G * 0.9f, color.B * 0.9f});
    if (!inside.empty()) {
        AddSides(build, lot, top, lot, top + Wall);
        AddSides(build, lot, top + Wall, inside, top + Wall);
        // The heights are swapped, which turns this face towards the roof.
        AddSides(build, inside, top + Wall, inside, top);
    }
    build.SetColor(FlatRoofColor);
    build.Floor(inside.empty() ? lot : inside, top);
    const Ring place = Inset(lot, 4);
    if (place.empty()) return;
    const Frame frame(place);
    const Vec2 size = frame.Size();
    for (int i = random.NextInt(1, 4); i > 0; --i) {
        const Vec2 at = frame.At(random.NextFloat(frame.Low.x, frame.High.x), random.NextFloat(frame.Low.y, frame.High.y));
        const Vec3 box(std::min(random.NextFloat(1.5f, 5), size.x), random.NextFloat(1, 2.6f),
                       std::min(random.NextFloat(1.5f, 4), size.y));
        // The box stands along the frame of the roof, not along the axes of the world.
        build.SetPlace(At(at, top), LookRotation(At(frame.Across(), 0)));
        build.SetColor(OneOf(BoxColors, random));
        build.Box({0, box.y / 2, 0}, box);
        // The builder is shared with the houses that follow, whose corners are already in city
        // coordinates.
        build.SetPlace(Zero);
    }
}

MeshInstance TreeAt(Vec2 at, RandomGenerator& random) {
    return {.Position = At(at, Ground),
            .Scale = random.NextFloat(0.7f, 1.25f),
            .Rotation = AngleAxis(random.NextFloat(0, 360), Up)};
}

constexpr MeshId TreeMeshes[] = {MeshNamed("Linden"), MeshNamed("Birch"), MeshNamed("Fir")};

bool IsInside(const Ring& ring, Vec2 at) {
    bool inside = false;
    for (size_t i = 0; i < ring.size(); ++i) {
        const Vec2 a = ring[i], b = ring[(i + 1) % ring.size()];
        // Counts the edges to the right of the point; an odd number means inside. The unequal
        // comparisons count a corner shared by two edges once, and skip level edges, which would
        // divide by 0.
        if ((a.y > at.y) != (b.y > at.y) && at.x < a.x + (b.x - a.x) * (at.y - a.y) / (b.y - a.y)) inside = !inside;
    }
    return inside;
}

void Plant(const Region& land, float spacing, RandomGenerator& random, BuiltBlock& block) {
    for (const Ring& ring : land.Rings()) {
        const Frame frame(ring);
        for (float x = frame.Low.x + spacing / 2; x < frame.High.x; x += spacing) {
            for (float y = frame.Low.y + spacing / 2; y < frame.High.y; y += spacing) {
                // A shift of up to 0.4 of the spacing hides the grid, yet keeps neighbours at
                // least 0.2 of it apart: 1.8 m for a spacing of 9.
                const Vec2 at =
                    frame.At(x + random.NextFloat(-0.4f, 0.4f) * spacing, y + random.NextFloat(-0.4f, 0.4f) * spacing);
                const MeshId kind = TreeMeshes[random.NextInt(0, 2)];
                // Made before the test, so that a place uses up the same random numbers whether or
                // not its tree is kept.
                const MeshInstance tree = TreeAt(at, random);
                if (random.NextFloat() < 0.75f && IsInside(ring, at)) block.Trees.push_back({kind, tree});
            }
        }
    }
}

// Lawns between two crossing paths.
void BuildPark(const Region& land, MeshBuilder& build, RandomGenerator& random, BuiltBlock& block) {
    Region lawns = land.Grown(-2.5f);
    for (const Ring& ring : land.Rings()) {
        const Frame frame(ring);
        const Vec2 middle = (frame.Low + frame.High) * 0.5f;
        // The first two corners and the last two are the ends of the two diagonals.
        const Vec3 corners[] = {At(frame.At(frame.Low.x, frame.Low.y), 0), At(frame.At(frame.High.x, frame.High.y), 0),
                                At(frame.At(frame.Low.x, frame.High.y), 0), At(frame.At(frame.High.x, frame.Low.y), 0)};
        std::vector<Ring> paths = Region::Ribbon({corners, 2}, 3);
        for (Ring& path : Region::Ribbon({corners + 2, 2}, 3)) paths.push_back(std::move(path));
        // A round place of 24 corners and a radius of 9 m, where the paths cross.
        Ring& square = paths.emplace_back();
        for (int i = 0; i < 24; ++i) {
            const float angle = 2 * Pi * static_cast<float>(i) / 24;
            square.push_back(frame.At(middle.x, middle.y) + Vec2(std::cos(angle), std::sin(angle)) * 9.0f);
        }
        lawns = lawns.Without(Region::Of(paths));
    }
    build.SetColor(PathColor, Surface::Asphalt);
    // What is not lawn is path, including the rim of 2.5 m along the border.
    for (const Ring& piece : land.Without(lawns).Pieces()) build.Floor(piece, Ground);
    build.SetColor(LawnColor, Surface::Grass);
    for (const Ring& piece : lawns.Pieces()) build.Floor(piece, Ground);
    Plant(lawns.Grown(-2), 9, random, block);
}

}  // namespace

BuiltBlock BuildBlock(const Region& land, float central, uint32_t seed) {
    constexpr float HouseSide = 19;
    RandomGenerator random = RandomGenerator::FromIndex(seed);
    BuiltBlock block;
    MeshBuilder build;
    if (random.NextFloat() < 0.12f) {
        BuildPark(land, build, random, block);
        block.Houses = build.Take();
        return block;
    }
    std::vector<Ring> lots;
    Divide(land, HouseSide, random, lots);
    const std::vector<Ring> inner = land.Grown(-2).Rings();
    Region gardens = land.Grown(0);
    for (const Ring& lot : lots) {
        // A lot is at the street when one of its corners lies in the outer 2 m of the block.
        const bool atStreet = std::any_of(lot.begin(), lot.end(), [&](Vec2 point) {
            return std::none_of(inner.begin(), inner.end(), [&](const Ring& ring) { return IsInside(ring, point); });
        });
        const Ring house = Straightened(lot);
        if (!atStreet || AreaOf(house) < 60) continue;
        AddHouse(build, house, central, random);
        // Takes away the whole lot and not the straightened house, so that slivers between the two
        // are paved as yard.
        gardens = gardens.Without(Region::Of({&lot, 1}));
    }
    build.SetColor(YardColor, Surface::Asphalt);
    for (const Ring& piece : land.Without(gardens).Pieces()) build.Floor(piece, Ground);
    build.SetColor(LawnColor, Surface::Grass);
    for (const Ring& piece : gardens.Pieces()) build.Floor(piece, Ground);
    Plant(gardens.Grown(-3), 10, random, block);
    block.Houses = build.Take();
    return block;
}

std::vector<Thing> PlantCountry(const Region& city, uint32_t seed) {
    RandomGenerator random = RandomGenerator::FromIndex(seed);
    const Region far = city.Grown(260), near = city.Grown(8);
    const std::vector<Ring> outer = far.Rings(), inner = near.Rings();
    const auto isIn = [](const std::vector<Ring>& rings, Vec2 at) {
        return std::any_of(rings.begin(), rings.end(), [&](const Ring& ring) { return IsInside(ring, at); });
    };
    std::vector<Thing> trees;
    Vec2 low, high;
    far.Bounds(low, high);
    // One grove for 3500 square metres of the bounding box: 1000 by 700 m gives 200. Many lose
    // trees to the test below, so fewer remain.
    const auto groves = static_cast<int>((high.x - low.x) * (high.y - low.y) / 3500);
    for (int grove = 0; grove < groves; ++grove) {
        const Vec2 middle(random.NextFloat(low.x, high.x), random.NextFloat(low.y, high.y));
        const MeshId kind = TreeMeshes[random.NextInt(0, 3)];
        for (int i = random.NextInt(1, 9); i > 0; --i) {
            const Vec2 at = middle + Vec2(random.NextFloat(-14, 14), random.NextFloat(-14, 14));
            const MeshInstance tree = TreeAt(at, random);
            // Each tree is tested, not the middle of its grove, so a grove at the edge is cut off
            // there instead of vanishing. Trees keep 8 m away from the city.
            if (isIn(outer, at) && !isIn(inner, at)) trees.push_back({kind, tree});
        }
    }
    return trees;
}

}  // namespace city
