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
bool LiesOnThePlane(const Vec3& point) {
    constexpr float Tolerance = 0.05f, Farthest = 500'000;
    return std::abs(point.y) < Tolerance && std::abs(point.x) < Farthest && std::abs(point.z) < Farthest;
}

// The squares that cover an extent, row by row.
class Squares {
public:
    explicit Squares(const Extent& all)
        : low_(all.Low), count_(glm::max(glm::ceil((all.High - all.Low) / TileSize), Vec2(1))) {}

    size_t Count() const { return static_cast<size_t>(count_.x * count_.y); }
    size_t IndexOf(Vec2 point) const { return IndexOf(glm::clamp(Int2((point - low_) / TileSize), Int2(0), count_ - 1)); }

    // The part of a region in each square. It is halved again and again: so a large city costs little more than many small
    // ones.
    std::vector<Region> Cut(const Region& region) const {
        std::vector<Region> parts(Count());
        Cut(region, Int2(0), count_, parts);
        return parts;
    }

private:
    size_t IndexOf(Int2 square) const { return static_cast<size_t>(square.x + square.y * count_.x); }

    void Cut(const Region& region, Int2 from, Int2 to, std::vector<Region>& parts) const {
        Region part = region.And(Region::Rectangle(low_ + Vec2(from) * TileSize, low_ + Vec2(to) * TileSize));
        const Int2 size = to - from;
        if (size == Int2(1)) {
            parts[IndexOf(from)] = std::move(part);
        } else if (!part.IsEmpty()) {
            const int axis = size.x > size.y ? 0 : 1;
            Int2 middle = to, next = from;
            middle[axis] = next[axis] = (from[axis] + to[axis]) / 2;
            Cut(part, from, middle, parts);
            Cut(part, next, to, parts);
        }
    }

    Vec2 low_;
    Int2 count_;
};

}  // namespace

CityGround CityGround::Of(std::span<SceneObject* const> roots) {
    constexpr float NarrowestIsland = 3;
    DrawList shapes;
    DrawRoadSurfaces(roots, shapes);

    CityGround ground;
    EachShape(shapes, AsphaltLayer, [&](const DrawShape&, std::span<const Vec3> points) {
        ground.IsFlat &= std::ranges::all_of(points, LiesOnThePlane);
    });
    if (!ground.IsFlat) return ground;

    std::vector<Ring> rings;
    EachShape(shapes, AsphaltLayer, [&](const DrawShape& shape, std::span<const Vec3> points) {
        if (shape.Kind == ShapeKind::Line) std::ranges::move(Region::Ribbon(points, shape.Size), std::back_inserter(rings));
        else std::ranges::transform(points, std::back_inserter(rings.emplace_back()), FromAbove);
    });
    ground.Asphalt = Region::Of(rings).Closed(NarrowestIsland);
    ground.Streets = ground.Asphalt.Grown(PavementWidth);

    EachShape(shapes, TrackLayer, [&](const DrawShape&, std::span<const Vec3> points) {
        if (std::ranges::all_of(points, LiesOnThePlane))
            std::ranges::transform(points, std::back_inserter(ground.Tracks.emplace_back()), FromAbove);
    });
    for (const int layer : {RailBedLayer, RailLayer, MarkingLayer, CrosswalkLayer}) {
        EachShape(shapes, layer, [&](const DrawShape& shape, std::span<const Vec3> points) {
            if (!std::ranges::all_of(points, LiesOnThePlane)) return;
            for (Ring& ring : Region::Ribbon(points, shape.Size)) ground.Markings.push_back({shape.Tint, std::move(ring)});
            if (layer == CrosswalkLayer) ground.CrosswalkBars.push_back(FromAbove(points[0] + points[1]) * 0.5f);
        });
    }
    return ground;
}

std::vector<GroundTile> CityGround::Tiles() const {
    if (Streets.IsEmpty()) return {};
    const Squares squares(Streets.Bounds());
    std::vector<Region> asphalt, streets;
    Workers::Shared().Run(2, [&](int part) { (part ? streets : asphalt) = squares.Cut(part ? Streets : Asphalt); });

    std::vector<GroundTile> tiles(squares.Count());
    Workers::Shared().Run(static_cast<int>(tiles.size()), [&](int number) {
        const auto i = static_cast<size_t>(number);
        for (Ring& piece : asphalt[i].Pieces()) tiles[i].Areas.push_back({AreaKind::Asphalt, std::move(piece)});
        for (Ring& piece : streets[i].Without(asphalt[i]).Pieces())
            tiles[i].Areas.push_back({AreaKind::Pavement, std::move(piece)});
        tiles[i].Bounds = streets[i].Bounds();
    });
    for (const Marking& marking : Markings) {
        GroundTile& tile = tiles[squares.IndexOf(marking.Outline[0])];
        tile.Markings.push_back(marking);
        tile.Bounds.Include(ExtentOf(marking.Outline));
    }
    std::erase_if(tiles, [](const GroundTile& tile) { return tile.Bounds.IsEmpty(); });
    for (const Track& track : Tracks) tiles.push_back({.Bounds = ExtentOf(track).Grown(TrackWidth), .Tracks = {track}});
    return tiles;
}

}  // namespace city
