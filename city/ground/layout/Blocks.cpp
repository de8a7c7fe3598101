#include "city/ground/layout/Blocks.h"

#include "city/ground/Region.h"
#include "city/ground/layout/Houses.h"
#include "city/ground/layout/Things.h"

namespace city {

namespace {

// Sutherland-Hodgman clipping, which is right for a line that crosses the ring twice and touches no corner. None for any other.
std::optional<Ring> OnlyPartBeyond(const Ring& ring, Vec2 onLine, Vec2 inward) {
    constexpr float Touching = 0.01f;
    const auto depthOf = [&](Vec2 point) { return Dot(point - onLine, inward); };
    Ring part;
    int crossings = 0;
    for (size_t i = 0; i < ring.size(); ++i) {
        const Edge edge = EdgeOf(ring, i);
        const float from = depthOf(edge.From), to = depthOf(edge.To);
        if (std::abs(from) < Touching) return std::nullopt;
        if (from > 0) part.push_back(edge.From);
        if ((from > 0) == (to > 0)) continue;
        const Vec2 crossing = edge.From + (edge.To - edge.From) * (from / (from - to));
        part.push_back(crossing - inward * depthOf(crossing));  // rounding must not tilt a cut along x or z
        ++crossings;
    }
    if (crossings != 2) return std::nullopt;
    return part;
}

// What lies of a ring on one side of a line: on the side that `inward` points to.
std::vector<Ring> PartsBeyond(const Ring& ring, Vec2 onLine, Vec2 inward) {
    if (std::optional<Ring> part = OnlyPartBeyond(ring, onLine, inward)) return {std::move(*part)};
    const Extent extent = ExtentOf(ring);
    const float reach = LengthOf(extent.High - extent.Low) + LengthOf(extent.Middle() - onLine);
    const Footprint side{onLine + inward * reach, inward, {reach, reach}};
    return Region::Of(ring).And(Region::Of(side.Corners())).Rings();
}

struct Lot {
    Ring Outline;
    RandomGenerator Random;
};

// Cuts a piece of land again and again until the pieces have the size of houses. Each piece draws its own numbers, so that the
// others stay as they are when one changes.
void Divide(const Ring& land, RandomGenerator random, std::vector<Lot>& lots) {
    constexpr float LongestSide = 28.5f;
    constexpr float Squarish = 0.99f;  // so that millimetres do not turn a square block
    const Footprint frame = Footprint::Around(land);
    const bool lengthwise = frame.Half.x > Squarish * frame.Half.y;
    const float length = 2 * (lengthwise ? frame.Half.x : frame.Half.y);
    if (length < LongestSide) {
        lots.push_back({land, random});
        return;
    }
    const Vec2 axis = lengthwise ? frame.Along : frame.Across();
    const Vec2 cut = frame.Center + axis * (length * (random.NextFloat(0.42f, 0.58f) - 0.5f));
    for (const Vec2 side : {-axis, axis}) {
        RandomGenerator own = RandomGenerator::FromIndex(random.NextUInt());
        for (const Ring& piece : PartsBeyond(land, cut, side)) Divide(piece, RandomGenerator::FromIndex(own.NextUInt()), lots);
    }
}

// What is left of a lot beside each side of a rectangle, the largest first.
std::vector<Ring> PartsBeside(const Ring& lot, const Footprint& free) {
    constexpr float Gap = 0.05f;
    std::vector<Ring> parts;
    for (const float sign : {-1.0f, 1.0f}) {
        for (const auto& [axis, half] : {std::pair(free.Along, free.Half.x), std::pair(free.Across(), free.Half.y)}) {
            std::ranges::move(PartsBeyond(lot, free.Center + axis * (sign * (half + Gap)), axis * sign),
                              std::back_inserter(parts));
        }
    }
    std::ranges::stable_sort(parts, std::greater(), AreaOf);
    return parts;
}

class BlockPlanner {
public:
    BlockPlanner(const Land& land, const FootprintGrid& keptFree, float central, RandomGenerator random)
        : land_(land), keptFree_(keptFree), central_(central), random_(random) {}

    PlannedBlock Plan(BlockKind kind) {
        planned_.Block.Kind = kind;
        planned_.Block.Land = land_;
        if (kind == BlockKind::Park) PlanPark();
        else if (kind == BlockKind::Lawn) PlanLawn();
        else PlanHouses();
        return std::move(planned_);
    }

private:
    void PlanLawn() {
        const Region land = Region::OfLand(land_);
        AddAreas(land, AreaKind::Lawn);
        Plant(land.Grown(-3), 10);
    }

    // Lawns between two crossing paths, with a round place in the middle.
    void PlanPark() {
        constexpr float Border = 2.5f, PathWidth = 3, PlaceRadius = 9;
        constexpr int PlaceCorners = 24;
        const Footprint frame = Footprint::Around(land_.front());
        const Ring corners = frame.Corners();
        std::vector<Ring> paths{Footprint::Around(Edge{corners[0], corners[2]}, PathWidth / 2).Corners(),
                                Footprint::Around(Edge{corners[1], corners[3]}, PathWidth / 2).Corners(),
                                {}};
        for (int i = 0; i < PlaceCorners; ++i) {
            const float angle = 2 * Pi * static_cast<float>(i) / PlaceCorners;
            paths.back().push_back(frame.Center + Vec2(std::cos(angle), std::sin(angle)) * PlaceRadius);
        }
        const Region land = Region::OfLand(land_), lawns = land.Grown(-Border).Without(Region::Of(paths));
        planned_.Block.ParkLawns = lawns.Rings();
        AddAreas(land.Without(lawns), AreaKind::ParkPath);
        AddAreas(lawns, AreaKind::Lawn);
        Plant(lawns.Grown(-2), 9);
    }

    void PlanHouses() {
        const Region land = Region::OfLand(land_);
        std::vector<Lot> lots;
        std::vector<Ring> built;
        for (const Ring& piece : land.Pieces()) Divide(piece, RandomGenerator::FromIndex(random_.NextUInt()), lots);
        for (Lot& lot : lots) {
            std::optional<House> house = PlanHouse(lot.Outline, land_, central_, lot.Random);
            if (!house) continue;
            if (FindKeptFree(house->Outline)) house = PlanSmallerHouse(lot.Outline, lot.Random);
            if (house) planned_.Block.Houses.push_back(std::move(*house));
            built.push_back(std::move(lot.Outline));
        }
        const Region gardens = land.Without(Region::Of(built));
        AddAreas(land.Without(gardens), AreaKind::Yard);
        AddAreas(gardens, AreaKind::Lawn);
        Plant(gardens.Grown(-3), 10);
    }

    std::optional<Footprint> FindKeptFree(const Ring& ring) const {
        for (const Footprint& free : keptFree_.Touching(ExtentOf(ring))) {
            if (free.Overlaps(ring)) return free;
        }
        return std::nullopt;
    }

    // On a large part of the lot that is not kept free.
    std::optional<House> PlanSmallerHouse(const Ring& lot, RandomGenerator random) const {
        std::optional<House> house = PlanHouse(lot, land_, central_, random);
        const std::optional<Footprint> free = house ? FindKeptFree(lot) : std::nullopt;
        if (!free) return house;
        for (const Ring& part : PartsBeside(lot, *free)) {
            if (free->Overlaps(part)) continue;  // it is too thin or too far away to be cut
            if ((house = PlanSmallerHouse(part, random))) return house;
        }
        return std::nullopt;
    }

    void AddAreas(const Region& region, AreaKind kind) {
        for (Ring& piece : region.Pieces()) planned_.Areas.push_back({kind, std::move(piece)});
    }

    // Trees on a jittered grid, with a quarter left out.
    void Plant(const Region& region, float spacing) {
        const std::vector<Ring> rings = region.Rings();
        for (const Ring& ring : rings) {
            if (AreaOf(ring) <= 0) continue;  // a hole
            const Footprint frame = Footprint::Around(ring);
            for (float x = spacing / 2 - frame.Half.x; x < frame.Half.x; x += spacing) {
                for (float y = spacing / 2 - frame.Half.y; y < frame.Half.y; y += spacing) {
                    const Vec2 jitter{random_.NextFloat(-0.4f, 0.4f), random_.NextFloat(-0.4f, 0.4f)};
                    const Vec2 at = frame.At(x + jitter.x * spacing, y + jitter.y * spacing);
                    const ThingKind kind = random_.NextInt(0, 2) == 0 ? ThingKind::Linden : ThingKind::Birch;
                    const Thing tree = TreeAt(at, kind, random_);
                    if (random_.NextFloat() < 0.75f && IsInside(ring, at) && IsInside(rings, at) && HasRoom(tree, keptFree_))
                        planned_.Block.Things.push_back(tree);
                }
            }
        }
    }

    const Land& land_;
    const FootprintGrid& keptFree_;
    float central_;
    RandomGenerator random_;
    PlannedBlock planned_;
};

}  // namespace

PlannedBlock PlanBlock(const Land& land, BlockKind kind, const FootprintGrid& keptFree, float central, RandomGenerator random) {
    return BlockPlanner(land, keptFree, central, random).Plan(kind);
}

}  // namespace city
