/*
 * Places trees in the country and lamps along the streets, and gives each its trunk or post as a
 * capsule. PlantCountry scatters groves square by square over the land outside the city;
 * PlaceStreetLamps walks along the kerbs at a fixed spacing. HasRoom tests a thing against areas
 * to be kept free, but neither of the two calls it, so that is up to their caller.
 */
#include "city/ground/layout/Things.h"

#include "engine/base/Cells.h"

namespace city {

namespace {

struct Post {
    float Radius, Height;
};

// Metres at a scale of 1. TrunkOf multiplies both by the thing's own scale.
Post PostOf(ThingKind kind) {
    switch (kind) {
        case ThingKind::Linden:
            return {0.22f, 3};
        case ThingKind::Birch:
            return {0.14f, 4};
        case ThingKind::Fir:
            return {0.2f, 4};
        case ThingKind::StreetLamp:
            break;
    }
    return {0.08f, 6.6f};
}

// The corners at which a kerb bends sharply. There a bus reaches over it: its nose on the outside, its flank on the inside.
std::vector<Vec2> SharpBends(const Ring& kerb) {
    constexpr float WidestRadius = 30, LongestEdge = 5;
    std::vector<Vec2> corners;
    for (size_t i = 0; i < kerb.size(); ++i) {
        const Edge in = EdgeOf(kerb, i), out = EdgeOf(kerb, (i + 1) % kerb.size());
        const float turn = std::abs(Dot(LeftOf(in.Direction()), out.Direction()));
        // Edge length over turn is roughly the radius of the bend. Edges of 4 m with a turn of 0.2
        // make 20 m, which is sharp. The cap of 5 m makes a turn above a sixth, about 10 degrees,
        // sharp however long the edges are.
        if (turn * WidestRadius > std::min((in.Length() + out.Length()) / 2, LongestEdge)) corners.push_back(in.To);
    }
    return corners;
}

}  // namespace

Thing TreeAt(Vec2 place, ThingKind kind, RandomGenerator& random) {
    const float scale = random.NextFloat(0.7f, 1.25f);
    return {.Kind = kind, .Position = AtHeight(place), .Rotation = AngleAxis(random.NextFloat(0, 360), Up), .Scale = scale};
}

bool HasRoom(const Thing& thing, const FootprintGrid& keptFree) {
    constexpr float Crown = 2.4f;
    // A tree needs room for its crown, up to 3 m each way at a scale of 1.25, a lamp only for its
    // post.
    const float reach = thing.Kind == ThingKind::StreetLamp ? PostOf(thing.Kind).Radius : Crown * thing.Scale;
    return !keptFree.Overlaps({.Center = FromAbove(thing.Position), .Half = {reach, reach}});
}

// The capsule's lower cap lies below the ground: the post has its full width down to the plane.
Solid TrunkOf(const Thing& thing) {
    const Post post = PostOf(thing.Kind);
    // The upper cap is part of the height: a linden of scale 1 has a half of 1.39 m, and 2.78 m
    // plus the radius of 0.22 m make its 3 m.
    const float radius = post.Radius * thing.Scale, half = (post.Height * thing.Scale - radius) / 2;
    return {.Center = thing.Position + Up * half, .Half = {0, half, 0}, .Radius = radius};
}

std::vector<Thing> PlantCountry(const Region& city, const Region& land) {
    constexpr float FromCity = 8, FromShore = 5, GroveRadius = 14;
    constexpr float SquareSize = 200;
    constexpr int GrovesInASquare = 27;
    constexpr ThingKind Kinds[] = {ThingKind::Linden, ThingKind::Birch, ThingKind::Fir};
    const Region belt = land.Grown(-FromShore).Without(city.Grown(FromCity));
    const std::vector<Ring> rings = belt.Rings();
    const Int3 first = CellOf(AtHeight(belt.Bounds().Low), SquareSize), last = CellOf(AtHeight(belt.Bounds().High), SquareSize);

    std::vector<Thing> trees;
    const auto plantGrove = [&](Vec2 middle, RandomGenerator& random) {
        const ThingKind kind = Kinds[random.NextInt(0, 3)];
        // One to eight trees, all of the grove's one kind.
        for (int i = random.NextInt(1, 9); i > 0; --i) {
            const Vec2 offset{random.NextFloat(-GroveRadius, GroveRadius), random.NextFloat(-GroveRadius, GroveRadius)};
            // Drawn before the test for the belt, so that a tree left out uses up the same
            // numbers. Otherwise a changed shore would move the trees after it in the square.
            const Thing tree = TreeAt(middle + offset, kind, random);
            if (IsInside(rings, middle + offset)) trees.push_back(tree);
        }
    };
    for (int x = first.x; x <= last.x; ++x) {
        for (int z = first.z; z <= last.z; ++z) {
            // By its place: trees stay where they are when the land grows.
            RandomGenerator random = RandomGenerator::FromIndex(static_cast<uint32_t>(CellKey({x, 0, z})));
            for (int grove = 0; grove < GrovesInASquare; ++grove) {
                const Vec2 inSquare{random.NextFloat(), random.NextFloat()};
                plantGrove((Vec2(x, z) + inSquare) * SquareSize, random);
            }
        }
    }
    return trees;
}

std::vector<Thing> PlaceStreetLamps(const CityGround& ground) {
    constexpr float FromKerb = 0.5f, Spacing = 34, FromCrosswalk = 7, FromBend = 5;
    std::vector<Vec2> bars = ground.CrosswalkBars;
    // Sorted by x, so that the two searches below leave only bars within 7 m in x to be measured.
    std::ranges::sort(bars, {}, &Vec2::x);
    const auto isAtCrosswalk = [&](Vec2 at) {
        const auto first = std::ranges::lower_bound(bars, at.x - FromCrosswalk, {}, &Vec2::x);
        const auto last = std::ranges::upper_bound(bars, at.x + FromCrosswalk, {}, &Vec2::x);
        return std::any_of(first, last, [&](Vec2 bar) { return LengthOf(bar - at) < FromCrosswalk; });
    };

    std::vector<Thing> lamps;
    for (const Ring& ring : ground.Asphalt.Grown(FromKerb).Rings()) {
        const std::vector<Vec2> bends = SharpBends(ring);
        const auto isFree = [&](Vec2 at) {
            return !isAtCrosswalk(at) && std::ranges::none_of(bends, [&](Vec2 bend) { return LengthOf(bend - at) < FromBend; });
        };
        // Counts on across corners: after the first 17 m, an edge of 10 m leaves 7 m for the next
        // one. Starting anew on each edge would leave finely divided curves without lamps.
        float next = Spacing / 2;  // metres ahead
        for (size_t i = 0; i < ring.size(); ++i) {
            const Edge edge = EdgeOf(ring, i);
            const Quat toRoad = LookRotation(AtHeight(LeftOf(edge.Direction())));
            for (; next < edge.Length(); next += Spacing) {
                // A lamp that is not free is left out and not shifted, so the others keep their
                // places.
                if (isFree(edge.At(next))) lamps.push_back({ThingKind::StreetLamp, AtHeight(edge.At(next)), toRoad});
            }
            next -= edge.Length();
        }
    }
    return lamps;
}

}  // namespace city
