#include "city/ground/CityGround.h"

#include "city/road/RoadPicture.h"
#include "engine/base/Workers.h"

#include <glm/common.hpp>

namespace city {

namespace {

constexpr float TileSize = 250;

template <typename Visit>
void EachShape(const DrawList& shapes, int layer, const Visit& visit) {
    const auto found = shapes.Layers().find(layer);
    if (found == shapes.Layers().end()) return;
    for (const DrawShape& shape : found->second) visit(shape, shapes.Points(shape));
}

// False, too, for what is not a number or too far out for outlines in millimetres.
bool LieOnThePlane(std::span<const Vec3> points, float highest) {
    constexpr float Farthest = 500'000;
    return std::ranges::all_of(points, [=](const Vec3& point) {
        return std::abs(point.y) < highest && std::abs(point.x) < Farthest && std::abs(point.z) < Farthest;
    });
}

// The squares of the map that cover an extent, row by row. They stay where they are when a city grows.
class Squares {
public:
    explicit Squares(const Extent& all)
        : low_(glm::floor(all.Low / TileSize) * TileSize), count_(glm::max(glm::ceil((all.High - low_) / TileSize), Vec2(1))) {}

    size_t Count() const { return static_cast<size_t>(count_.x * count_.y); }
    size_t IndexOf(Vec2 point) const { return IndexOf(glm::clamp(Int2((point - low_) / TileSize), Int2(0), count_ - 1)); }

    // The part of a region in each square. It is halved again and again, and only what lies on a cut is clipped.
    std::vector<Region> Cut(const Region& region) const {
        std::vector<Region> parts(Count());
        std::vector<Piece> pieces;
        pieces.push_back({Int2(0), count_, Part(region, Int2(0), count_)});
        while (!pieces.empty()) {
            std::vector<Piece> halves;
            std::vector<const Region*> whole;
            for (Piece& piece : pieces) {
                const Int2 size = piece.To - piece.From;
                if (size == Int2(1)) {
                    parts[IndexOf(piece.From)] = std::move(piece.Ground);
                } else if (!piece.Ground.IsEmpty()) {
                    const int axis = size.x > size.y ? 0 : 1;
                    Int2 middle = piece.To, next = piece.From;
                    middle[axis] = next[axis] = (piece.From[axis] + piece.To[axis]) / 2;
                    halves.push_back({piece.From, middle, {}});
                    halves.push_back({next, piece.To, {}});
                    whole.push_back(&piece.Ground);
                }
            }
            Workers::Shared().Run(static_cast<int>(halves.size()), [&](int number) {
                Piece& half = halves[static_cast<size_t>(number)];
                half.Ground = Part(*whole[static_cast<size_t>(number) / 2], half.From, half.To);
            });
            pieces = std::move(halves);
        }
        return parts;
    }

private:
    struct Piece {
        Int2 From, To;  // squares
        Region Ground;
    };

    size_t IndexOf(Int2 square) const { return static_cast<size_t>(square.x + square.y * count_.x); }

    Region Part(const Region& region, Int2 from, Int2 to) const {
        return region.Within({low_ + Vec2(from) * TileSize, low_ + Vec2(to) * TileSize});
    }

    Vec2 low_;
    Int2 count_;
};

}  // namespace

namespace {

// The ground that each shape of a layer covers, in pieces that overlap. None for those that rise.
std::vector<std::vector<Ring>> PiecesOf(const DrawList& shapes, int layer, float highest) {
    std::vector<const DrawShape*> all;
    EachShape(shapes, layer, [&](const DrawShape& shape, std::span<const Vec3>) { all.push_back(&shape); });
    std::vector<std::vector<Ring>> pieces(all.size());
    Workers::Shared().Run(static_cast<int>(all.size()), [&](int number) {
        const auto i = static_cast<size_t>(number);
        const std::span<const Vec3> points = shapes.Points(*all[i]);
        if (!LieOnThePlane(points, highest)) return;
        if (all[i]->Kind == ShapeKind::Line) pieces[i] = Region::Ribbon(points, all[i]->Size);
        else std::ranges::transform(points, std::back_inserter(pieces[i].emplace_back()), FromAbove);
    });
    return pieces;
}

Region Covered(const DrawList& shapes, int layer, float highest) {
    std::vector<Ring> rings;
    for (std::vector<Ring>& pieces : PiecesOf(shapes, layer, highest)) std::ranges::move(pieces, std::back_inserter(rings));
    return Region::Of(rings);
}

void AddTracks(const DrawList& shapes, float highest, std::vector<Track>& tracks) {
    EachShape(shapes, TrackLayer, [&](const DrawShape&, std::span<const Vec3> points) {
        if (LieOnThePlane(points, highest)) tracks.emplace_back(points.begin(), points.end());
    });
}

void AddMarkings(const DrawList& shapes, float highest, CityGround& ground) {
    for (const int layer : {RailBedLayer, RailLayer, MarkingLayer, CrosswalkLayer}) {
        auto pieces = PiecesOf(shapes, layer, highest);
        auto next = pieces.begin();
        EachShape(shapes, layer, [&](const DrawShape& shape, std::span<const Vec3> points) {
            std::vector<Ring>& rings = *next++;
            if (rings.empty()) return;
            for (Ring& ring : rings) ground.Markings.push_back({shape.Tint, std::move(ring)});
            if (layer == CrosswalkLayer) ground.CrosswalkBars.push_back(FromAbove(points[0] + points[1]) * 0.5f);
        });
    }
}

// Narrow strips that join two blocks, where two streets pass each other. A strip widens towards the blocks, and ends where they
// have their usual corners, if they are wide enough for that.
std::vector<Ring> FindNecks(const Land& land) {
    constexpr float Widest = 8, Overlap = 0.05f;
    constexpr float CornerRadii[] = {12, 8, Widest / 2};
    const auto countPieces = [](const Region& region) {
        return std::ranges::count_if(region.Rings(), [](const Ring& ring) { return AreaOf(ring) > 0; });
    };
    const Region whole = Region::OfLand(land);
    const auto blocks = countPieces(whole.Grown(-Widest / 2));
    if (blocks < 2) return {};
    std::vector<Ring> necks;
    for (const float radius : CornerRadii) {
        const Region cores = whole.Grown(-radius);
        if (countPieces(cores) != blocks) continue;
        for (const Ring& strip : whole.Without(cores.Grown(radius + Overlap)).Pieces()) {
            const Region neck = Region::Of(strip).Grown(2 * Overlap);
            if (countPieces(whole.Without(neck)) > 1) std::ranges::move(neck.Rings(), std::back_inserter(necks));
        }
        break;
    }
    return necks;
}

// Blocks are planned apart, so that one stays as it is when another one is drawn at its corner.
Region PaveNecks(Region streets) {
    const std::vector<Land> lands = streets.Holes();
    std::vector<std::vector<Ring>> necks(lands.size());
    Workers::Shared().Run(static_cast<int>(lands.size()), [&](int number) {
        const auto i = static_cast<size_t>(number);
        necks[i] = FindNecks(lands[i]);
    });
    std::vector<Ring> all;
    for (std::vector<Ring>& some : necks) std::ranges::move(some, std::back_inserter(all));
    return all.empty() ? std::move(streets) : streets.With(Region::Of(all));
}

}  // namespace

AreaLook LookOf(AreaKind kind) {
    switch (kind) {
        case AreaKind::Asphalt:
            return {Rgb(0x5F646B), Surface::Asphalt};
        case AreaKind::Pavement:
        case AreaKind::Yard:
            return {Rgb(0xA8A298), Surface::Asphalt};
        case AreaKind::ParkPath:
            return {Rgb(0xC9BC9C), Surface::Asphalt};
        case AreaKind::Lawn:
            return {Rgb(0x6F8F4A), Surface::Grass};
        case AreaKind::Water:
            return {Rgb(0x3E7C94), Surface::Water};
        case AreaKind::Country:
            break;
    }
    return {Rgb(0x6E8B4E), Surface::Grass};
}

CityGround CityGround::Of(std::span<SceneObject* const> roots, Slopes slopes) {
    constexpr float NarrowestIsland = 3, Tolerance = 0.05f;
    const float highest = slopes == Slopes::LeaveOut ? Tolerance : INFINITY;
    DrawList shapes;
    DrawRoadSurfaces(roots, shapes);

    CityGround ground;
    for (const RoadLayer layer : {AsphaltLayer, TrackLayer}) {
        EachShape(shapes, layer,
                  [&](const DrawShape&, std::span<const Vec3> points) { ground.IsFlat &= LieOnThePlane(points, highest); });
    }
    if (!ground.IsFlat) return ground;

    AddTracks(shapes, highest, ground.Tracks);
    AddMarkings(shapes, highest, ground);
    ground.Asphalt = Covered(shapes, AsphaltLayer, highest).Closed(NarrowestIsland);
    ground.Streets = PaveNecks(ground.Asphalt.Grown(PavementWidth));
    return ground;
}

std::vector<GroundTile> CityGround::Tiles() const {
    if (Streets.IsEmpty()) return {};
    const Squares squares(Streets.Bounds());
    const std::vector<Region> asphalt = squares.Cut(Asphalt), streets = squares.Cut(Streets);

    std::vector<GroundTile> tiles(squares.Count());
    Workers::Shared().Run(static_cast<int>(tiles.size()), [&](int number) {
        const auto i = static_cast<size_t>(number);
        for (Ring& piece : asphalt[i].Pieces()) tiles[i].Areas.push_back({AreaKind::Asphalt, std::move(piece)});
        for (Ring& piece : streets[i].Without(asphalt[i]).Pieces())
            tiles[i].Areas.push_back({AreaKind::Pavement, std::move(piece)});
        tiles[i].Bounds = streets[i].Bounds();
    });
    for (const auto& [tint, outline] : Markings) {
        GroundTile& tile = tiles[squares.IndexOf(outline[0])];
        tile.Markings.push_back({tint, static_cast<uint32_t>(outline.size())});
        std::ranges::copy(outline, std::back_inserter(tile.MarkingCorners));
        tile.Bounds.Include(ExtentOf(outline));
    }
    for (GroundTile& tile : tiles) {
        tile.Markings.shrink_to_fit();
        tile.MarkingCorners.shrink_to_fit();
    }
    std::erase_if(tiles, [](const GroundTile& tile) { return tile.Bounds.IsEmpty(); });
    for (const Track& track : Tracks) {
        Extent bounds;
        for (const Vec3& point : track) bounds.Include(FromAbove(point));
        tiles.push_back({.Bounds = bounds.Grown(TrackWidth), .Tracks = {track}});
    }
    return tiles;
}

}  // namespace city
