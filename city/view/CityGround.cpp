/*
 * Turns the drawn roads of a stage into flat regions, and these into lamps and meshes.
 * CityGround::Of comes first: it unites the asphalt, lays kerb and pavement around it, and takes
 * the enclosed land as blocks and the surroundings as country. StreetLamps and GroundMeshes then
 * only read that result, in either order. The meshes are built in a grid of squares, with one
 * builder for the ground and one for the markings of each square.
 */
#include "city/view/CityGround.h"

#include "city/road/RoadPicture.h"
#include "engine/scene/Stage.h"

#include <algorithm>

namespace city {

namespace {

constexpr Color AsphaltColor = Rgb(0x5F646B);
constexpr Color KerbColor = Rgb(0xB9B4A8);
constexpr Color PavementColor = Rgb(0xA8A298);
constexpr Color CountryColor = Rgb(0x6E8B4E);
constexpr float PavementWidth = 3, KerbWidth = 0.25f, CountryWidth = 3000;
constexpr float TileSize = 250;

template <typename Visit>
void EachShape(const DrawList& shapes, int layer, const Visit& visit) {
    const auto found = shapes.Layers().find(layer);
    if (found == shapes.Layers().end()) return;
    for (const DrawShape& shape : found->second) visit(shape, shapes.Points(shape));
}

Vec3 OnGround(Vec2 at, float height) { return {at.x, height, at.y}; }

struct Tiles {
    Vec2 Low, High;
    Int2 Count;

    explicit Tiles(const Region& all) {
        all.Bounds(Low, High);
        // At least one square each way, and rounded up so that the grid covers all of the region:
        // 600 by 200 m gives 3 by 1.
        Count = Int2(glm::max(glm::ceil((High - Low) / TileSize), Vec2(1)));
    }
    int IndexOf(Vec2 at) const {
        // A point on the far edge would fall just outside the grid, so it is clamped: with two
        // columns, 500 m from Low gives 2 and becomes 1.
        const Int2 tile = glm::clamp(Int2((at - Low) / TileSize), Int2(0), Count - 1);
        return tile.x + tile.y * Count.x;
    }
    // Calls visit(index, part) for the part of a region in each square. It is halved again and again: so a large city costs
    // little more than many small ones.
    template <typename Visit>
    void Cut(const Region& region, const Visit& visit) const {
        Cut(region, Int2(0), Count, visit);
    }

private:
    // Halves the longer side until one square is left, clipping the region at each step, and stops
    // early where nothing is left. So visit gets no empty parts. Five columns split into 0 to 2
    // and 2 to 5. The index has to be worked out as in IndexOf, since both choose from the same
    // builders.
    template <typename Visit>
    void Cut(const Region& region, Int2 from, Int2 to, const Visit& visit) const {
        if (region.IsEmpty()) return;
        const Int2 size = to - from;
        if (size == Int2(1)) return visit(static_cast<size_t>(from.x + from.y * Count.x), region);
        const int axis = size.x > size.y ? 0 : 1;
        Int2 middle = to, next = from;
        middle[axis] = next[axis] = (from[axis] + to[axis]) / 2;
        const auto part = [&](Int2 low, Int2 high) {
            Cut(region.And(Region::Rectangle(Low + Vec2(low) * TileSize, Low + Vec2(high) * TileSize)), low, high, visit);
        };
        part(from, middle);
        part(next, to);
    }
};

void AddMarkings(const DrawList& shapes, const Tiles& tiles, std::vector<MeshBuilder>& builds) {
    for (const int layer : {MarkingLayer, CrosswalkLayer}) {
        EachShape(shapes, layer, [&](const DrawShape& shape, std::span<const Vec3> points) {
            for (const auto& ring : Region::Ribbon(points, shape.Size)) {
                // A marking is not cut: all of it goes to the square of its first corner, even if
                // it reaches into the next.
                MeshBuilder& build = builds[tiles.IndexOf(ring[0])];
                build.SetColor(shape.Tint);
                // Raised by 4 mm, because surfaces in the same plane as the road would flicker.
                build.Floor(ring, points[0].y + 0.004f);
            }
        });
    }
}

}  // namespace

CityGround CityGround::Of(const engine::Stage& stage) {
    CityGround ground;
    DrawRoads(stage, ground.Roads, {.Paths = false, .Pedestrians = false});
    std::vector<Ring> rings;
    EachShape(ground.Roads, AsphaltLayer, [&](const DrawShape& shape, std::span<const Vec3> points) {
        if (shape.Kind == ShapeKind::Line) {
            for (auto& ring : Region::Ribbon(points, shape.Size)) rings.push_back(std::move(ring));
        } else if (shape.Kind == ShapeKind::Polygon) {
            Ring& ring = rings.emplace_back();
            for (const Vec3& point : points) ring.emplace_back(point.x, point.z);
        }
    });

    ground.Asphalt = Region::Of(rings).Closed(3);
    // Both are still full areas that include the road. Taking the inner one away leaves the kerb
    // from 0 to 0.25 m and the pavement from 0.25 to 3 m off the asphalt.
    const Region kerb = ground.Asphalt.Grown(KerbWidth), pavement = kerb.Grown(PavementWidth - KerbWidth);
    ground.Kerb = kerb.Without(ground.Asphalt);
    ground.Pavement = pavement.Without(kerb);
    // Uses the full area, not ground.Pavement, in which the road itself would be a hole, too.
    // Where two roads are less than 6 m apart, their pavements meet and leave no block.
    for (const Ring& block : pavement.Holes().Rings()) ground.Blocks.push_back(Region::Of({&block, 1}));
    Vec2 low, high;
    pavement.Bounds(low, high);
    if (!pavement.IsEmpty())
        ground.Country = Region::Rectangle(low - CountryWidth, high + CountryWidth).Without(pavement.Filled());
    return ground;
}

std::vector<Thing> StreetLamps(const CityGround& ground) {
    constexpr float FromKerb = 0.5f, Spacing = 34, FromCrossing = 7;  // metres
    std::vector<Vec3> crosswalks;
    EachShape(ground.Roads, CrosswalkLayer,
              [&](const DrawShape&, std::span<const Vec3> points) { crosswalks.push_back((points[0] + points[1]) * 0.5f); });
    // Sorted by x, so that the test below finds the first candidate by binary search and looks
    // only at those within 7 m in x before it measures the real distance.
    std::ranges::sort(crosswalks, {}, &Vec3::x);
    const auto isOnCrosswalk = [&](const Vec3& at) {
        for (auto near = std::ranges::lower_bound(crosswalks, at.x - FromCrossing, {}, &Vec3::x);
             near != crosswalks.end() && near->x < at.x + FromCrossing; ++near) {
            if (DistanceSquared(*near, Flat(at)) < FromCrossing * FromCrossing) return true;
        }
        return false;
    };
    std::vector<Thing> lamps;
    for (const Ring& ring : ground.Asphalt.Grown(FromKerb).Rings()) {
        // Carried from edge to edge, so that the spacing runs around corners. With edges of 20 and
        // 30 m, a lamp stands at 17 m; then 31 m are left, which the second edge does not reach,
        // and the next lamp stands 1 m into the third. An edge without length never enters the
        // inner loop, so nothing is divided by zero.
        float next = Spacing / 2;  // metres ahead
        for (size_t i = 0; i < ring.size(); ++i) {
            const Vec3 from = OnGround(ring[i], CityGround::PavementHeight);
            const Vec3 way = OnGround(ring[(i + 1) % ring.size()], CityGround::PavementHeight) - from;
            const float length = Length(way);
            for (; next < length; next += Spacing) {
                // A quarter turn to the left of the way, where the road lies. A lamp on a
                // crosswalk is left out, not moved, and the spacing counts on.
                const Vec3 at = from + way * (next / length), toRoad(-way.z, 0, way.x);
                if (!isOnCrosswalk(at))
                    lamps.push_back({MeshNamed("StreetLamp"), {.Position = at, .Rotation = LookRotation(toRoad)}});
            }
            next -= length;
        }
    }
    return lamps;
}

std::vector<Mesh> GroundMeshes(const CityGround& ground) {
    std::vector<Mesh> meshes;
    if (ground.Asphalt.IsEmpty()) return meshes;
    // The pavement reaches farthest out, so its bounds hold the kerb and the asphalt as well.
    const Tiles tiles(ground.Pavement);
    const auto count = static_cast<size_t>(tiles.Count.x * tiles.Count.y);
    std::vector<MeshBuilder> builds(count), markings(count);

    const std::tuple<const Region*, Color, Surface, float> layers[] = {
        {&ground.Asphalt, AsphaltColor, Surface::Asphalt, 0.0f},
        {&ground.Kerb, KerbColor, Surface::Plain, CityGround::PavementHeight},
        {&ground.Pavement, PavementColor, Surface::Asphalt, CityGround::PavementHeight},
    };
    for (const auto& [region, color, surface, height] : layers) {
        tiles.Cut(*region, [&](size_t tile, const Region& part) {
            builds[tile].SetColor(color, surface);
            for (const Ring& piece : part.Pieces()) builds[tile].Floor(piece, height);
        });
    }
    // The kerb's side; the road lies to the left.
    for (const Ring& ring : ground.Asphalt.Rings()) {
        for (size_t i = 0; i < ring.size(); ++i) {
            const Vec2 from = ring[i], to = ring[(i + 1) % ring.size()];
            MeshBuilder& build = builds[tiles.IndexOf(from)];
            // Set again for each edge, as the builder still has the color of whatever was added to
            // it last.
            build.SetColor(KerbColor);
            build.Quad(OnGround(to, 0), OnGround(to, CityGround::PavementHeight), OnGround(from, CityGround::PavementHeight),
                       OnGround(from, 0));
        }
    }
    AddMarkings(ground.Roads, tiles, markings);

    for (MeshBuilder& build : builds) meshes.push_back(build.Take());
    for (MeshBuilder& build : markings) meshes.push_back(build.Take(1));
    MeshBuilder country;
    country.SetColor(CountryColor, Surface::Grass);
    for (const Ring& piece : ground.Country.Pieces()) country.Floor(piece, CityGround::PavementHeight);
    meshes.push_back(country.Take());
    // Squares without ground or markings are dropped, so a mesh's place in the result says nothing
    // about its square.
    std::erase_if(meshes, [](const Mesh& mesh) { return mesh.Triangles.empty(); });
    return meshes;
}

}  // namespace city
