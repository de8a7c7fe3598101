// Roads with slopes lie on hills, unless their scene brings ground of its own: the layout that they would have if they were
// flat is lifted to their height.
#include "city/run/Hills.h"
#include "city/ground/CityGround.h"
#include "city/ground/Region.h"
#include "city/road/RoadPicture.h"
#include "city/run/HillTile.h"
#include "engine/base/Log.h"
#include "engine/base/Workers.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/CollisionCategories.h"
#include "engine/physics/PhysicsAuthoring.h"
#include "engine/render/Triangulate.h"
#include "engine/scene/Layers.h"
#include "engine/scene/SceneObject.h"

#include <map>
#include <numeric>

namespace city {

namespace {

// Ground of either form, anywhere below the roots, is enough. The category must be Ground alone: a
// shape that belongs to Ground and something else does not count.
bool HasOwnGround(std::span<SceneObject* const> roots) {
    const int layer = Layers::IndexOf("Ground");
    const auto isGround = [](const PhysicsShapeAuthoring* shape) { return shape->belongsTo == CollisionCategories::Ground; };
    return std::ranges::any_of(roots, [&](const SceneObject* root) {
        return std::ranges::any_of(root->GetAllInChildren<PhysicsShapeAuthoring>(), isGround) ||
               std::ranges::any_of(root->GetAllInChildren<Collider>(),
                                   [&](const Collider* collider) { return collider->Owner().Layer() == layer; });
    });
}

// As in a city without slopes.
AreaLook LookOf(const DrawShape& shape, int layer) {
    if (layer == PavementLayer) return LookOf(AreaKind::Pavement);
    if (layer == AsphaltLayer) return LookOf(AreaKind::Asphalt);
    return {shape.Tint, layer == TrackLayer ? Surface::Asphalt : Surface::Plain};
}

// One point that lies far away, by a slip of the hand or in a damaged file, would make a mesh that no memory holds.
bool IsOfARoad(const FlatTriangle& triangle) {
    // The cross product below is twice the area, hence the factor 2: sides of 1,000 and 2,000
    // metres at a right angle give 2,000,000, which is just too much. A corner that is not a
    // number makes a comparison false, so its triangle is refused as well.
    constexpr float Longest = 20'000, LargestArea = 1'000'000;
    const Vec2 one = triangle[1] - triangle[0], other = triangle[2] - triangle[0];
    return LengthOf(one) < Longest && LengthOf(other) < Longest &&
           std::abs(one.x * other.y - one.y * other.x) < 2 * LargestArea;
}

// Its tiles are laid side by side by all threads.
class Hillside {
public:
    // AddRoads, AddGround and Lay must run once each and in this order, since each builds on the
    // covers and pieces from before. Heights, shapes and meshes can be asked for only after Lay.
    explicit Hillside(DrawList roads) : roads_(std::move(roads)), surface_(roads_) {}

    // Pavements run on below the asphalt, which covers them like paint. False: there is a road without an end.
    bool AddRoads() {
        // Runs parallel to covers_, which is empty at the start, so that shapes[number] is the
        // source of covers_[number]. Cut needs its kind and size, which a cover does not keep.
        std::vector<const DrawShape*> shapes;
        const auto add = [&](Coat coat, std::initializer_list<RoadLayer> layers, bool areStreets,
                             SeenAt seen = SeenAt::AllPlaces) {
            for (const RoadLayer layer : layers) {
                const auto found = roads_.Layers().find(layer);
                if (found == roads_.Layers().end()) continue;
                for (const DrawShape& shape : found->second) {
                    const auto [tint, surface] = LookOf(shape, layer);
                    covers_.push_back({roads_.Points(shape), tint, surface, coat, areStreets, seen});
                    shapes.push_back(&shape);
                }
            }
        };
        // The footpaths beside a railway lie in the grass, but its bridges carry them.
        add(Coat::Pavements, {TrackLayer}, /*areStreets=*/true, SeenAt::OnBridges);
        const size_t firstPavement = covers_.size();
        // Only tracks are in covers_ yet, so the loop reaches no other layer. They get the tint of
        // a pavement but keep the surface that LookOf gave them.
        for (Cover& beside : covers_) beside.Tint = LookOf(AreaKind::Pavement).Tint;
        add(Coat::Pavements, {PavementLayer}, /*areStreets=*/true, SeenAt::OnAndBelowBridges);
        // What is left to be seen of a wider strip below the asphalt is the kerb.
        const size_t firstKerb = covers_.size();
        // The asphalt goes in twice: first as streets that are widened and tinted as kerbs, then
        // at its own width. The wider strip already stands for the street, so the second one is
        // not marked as a street.
        add(Coat::Asphalt, {AsphaltLayer}, /*areStreets=*/true);
        const size_t firstAsphalt = covers_.size();
        for (size_t i = firstKerb; i < firstAsphalt; ++i) covers_[i].Tint = Kerbstone::Tint, covers_[i].Is = Surface::Plain;
        add(Coat::Asphalt, {AsphaltLayer}, /*areStreets=*/false);
        firstPaint_ = covers_.size();
        add(Coat::Asphalt, {RailBedLayer, RailLayer, MarkingLayer, CrosswalkLayer, TrackLayer}, /*areStreets=*/false);
        Cut(0, [&](size_t number) {
            const std::span<const Vec3> points = covers_[number].Points;
            const bool isKerb = number >= firstKerb && number < firstAsphalt;
            const float rim = isKerb ? Kerbstone::Width : number < firstPavement ? PavementWidth : 0;
            if (shapes[number]->Kind == ShapeKind::Line) return Region::Ribbon(points, shapes[number]->Size + 2 * rim);
            Ring ring;
            std::ranges::transform(points, std::back_inserter(ring), FromAbove);
            return rim > 0 ? Region::Of(ring).Grown(rim).Pieces() : std::vector<Ring>{std::move(ring)};
        });
        // The refused pieces are gone either way, and erase_if keeps the order of the others,
        // which the search in AddGround relies on. False only tells the caller that there were
        // some.
        return std::erase_if(pieces_, [](const FlatPiece& piece) { return !IsOfARoad(piece.Corners); }) == 0;
    }

    // Down to the sea around it. It runs on below the roads, of which some may be bridges. Streets have the outlines that they
    // have in a flat city, where narrow gaps in the asphalt are filled.
    void AddGround(const CityLayout& layout) {
        const size_t first = covers_.size(), roadPieces = pieces_.size();
        struct Outline {
            const Ring* Around;
            float Strip;  // metres along its left side; below 0 along its right one, and 0 is the whole area
        };
        std::vector<Outline> outlines;
        const auto add = [&](const AreaLook& look, Coat coat, bool isStreet, const Outline& outline) {
            covers_.push_back({{}, look.Tint, look.Is, coat, isStreet});
            outlines.push_back(outline);
        };
        for (const GroundTile& tile : layout.Tiles) {
            for (const GroundArea& area : tile.Areas) {
                const Outline all{&area.Outline, 0};
                if (area.Kind == AreaKind::Water) {
                    // Water gets no cover and so no piece in a tile. Its outlines wait for
                    // MakeMeshes, which draws them as a level floor.
                    water_.push_back(area.Outline);
                } else if (area.Kind == AreaKind::Asphalt) {
                    // The pavement below the asphalt keeps the Ground coat without a hole where a
                    // street runs.
                    add(LookOf(AreaKind::Pavement), Coat::Ground, /*isStreet=*/true, all);
                    add(LookOf(area.Kind), Coat::Asphalt, /*isStreet=*/true, all);
                } else {
                    add(LookOf(area.Kind), Coat::Ground, area.Kind == AreaKind::Pavement, all);
                }
            }
        }
        for (const Ring& kerb : layout.Kerbs) {
            // The minus sign puts the stone on the right of the outline, while the gutter lies on
            // its left. Both come after the areas, so that their pieces follow those of the
            // asphalt in the same coat.
            add({Kerbstone::Tint, Surface::Plain}, Coat::Asphalt, /*isStreet=*/true, {&kerb, -Kerbstone::Width});
            add({Kerbstone::GutterTint, Surface::Asphalt}, Coat::Asphalt, /*isStreet=*/true, {&kerb, Kerbstone::GutterWidth});
        }
        Cut(first, [&](size_t number) {
            const auto [around, strip] = outlines[number - first];
            return strip == 0 ? std::vector<Ring>{*around} : StripAlong(*around, strip);
        });
        // What is painted on the streets covers them.
        const auto paint = std::ranges::lower_bound(pieces_.begin(), pieces_.begin() + static_cast<ptrdiff_t>(roadPieces),
                                                    firstPaint_, {}, &FlatPiece::Of);
        // Moves the ground in front of the paint. With road covers 0 to 3, paint from 2 on, and
        // ground covers 4 and 5, the order 0 1 2 3 4 5 becomes 0 1 4 5 2 3. From here on the
        // pieces are no longer sorted by cover, so a second search like this one would go wrong.
        std::rotate(paint, pieces_.begin() + static_cast<ptrdiff_t>(roadPieces), pieces_.end());
    }

    void Lay() {
        std::map<std::pair<int, int>, std::vector<uint32_t>> pieces;
        // A piece can go to several tiles. The numbers arrive in rising order, so that a tile
        // keeps the order of pieces_, with the paint last.
        for (uint32_t number = 0; number < pieces_.size(); ++number)
            HillTile::EachAround(pieces_[number].Corners, [&](int x, int y) { pieces[{x, y}].push_back(number); });
        for (auto& [at, numbers] : pieces) {
            numbers.shrink_to_fit();
            indexes_.emplace(at, tiles_.size());
            tiles_.emplace_back(at.first, at.second, std::move(numbers));
        }
        // All tiles must stand in tiles_ before the threads start, as adding one could move the
        // others. A thread writes only to the tile of its number; the covers, pieces and lanes are
        // shared and no longer change.
        EachTile([&](size_t number) { tiles_[number].Lay(covers_, pieces_, surface_); });
    }

    float HeightAt(Vec2 place) const {
        const auto found = indexes_.find(HillTile::IndexAt(place));
        const std::optional<float> height = found == indexes_.end() ? std::nullopt : tiles_[found->second].HeightAt(place);
        // A place without a tile and one where its tile has no ground both end here, at the height
        // of the lowest lane.
        return height.value_or(surface_.Lowest());
    }

    float HeightUnder(const Vec3& feet) const {
        const auto found = indexes_.find(HillTile::IndexAt(FromAbove(feet)));
        const std::optional<float> height = found == indexes_.end() ? std::nullopt : tiles_[found->second].HeightUnder(feet);
        return height.value_or(surface_.Lowest());
    }

    bool HasBridge(Vec2 place) const {
        const auto found = indexes_.find(HillTile::IndexAt(place));
        return found != indexes_.end() && tiles_[found->second].HasBridge(place);
    }

    float Lowest() const {
        float lowest = INFINITY;
        // This searches the vertices of the finished ground, not the lanes, so it needs Lay.
        // Without a vertex, lowest stays infinite and the result is 0.
        for (const PhysicsShape& shape : Firm())
            for (const Vec3& vertex : shape.Mesh()->Vertices) lowest = std::min(lowest, vertex.y);
        return std::isfinite(lowest) ? lowest : 0;
    }
    std::vector<PhysicsShape> Firm() const {
        std::vector<PhysicsShape> firm;
        for (const HillTile& tile : tiles_)
            if (tile.Firm().What() != PhysicsShape::Kind::None) firm.push_back(tile.Firm());
        return firm;
    }

    PhysicsShape Bridges() const {
        CollisionMesh all;
        for (const HillTile& tile : tiles_)
            for (const Facet& triangle : tile.BridgesFromBelow()) std::ranges::copy(triangle, std::back_inserter(all.Vertices));
        if (all.Vertices.empty()) return {};
        all.Triangles.resize(all.Vertices.size());
        // Facets share no vertices here, so the indexes simply count up: two facets give six
        // vertices and 0 1 2 3 4 5.
        std::iota(all.Triangles.begin(), all.Triangles.end(), 0);
        return PhysicsShape::Mesh(std::move(all));
    }

    std::vector<Mesh> MakeMeshes() const {
        std::vector<TileLook> looks(tiles_.size());
        // This runs when the layout asks for meshes, so covers_ and pieces_ have to stay as Lay
        // saw them. A thread fills only the slot of its own tile.
        EachTile([&](size_t number) { looks[number] = tiles_[number].MakeLook(covers_, pieces_, surface_); });
        std::vector<Mesh> meshes;
        for (TileLook& look : looks) {
            for (Mesh& mesh : look)
                if (!mesh.Triangles.empty()) meshes.push_back(std::move(mesh));
        }
        MeshBuilder sea;
        const auto [tint, surface] = LookOf(AreaKind::Water);
        sea.SetColor(tint, surface);
        for (const Ring& area : water_) sea.Floor(area, surface_.Lowest());
        meshes.push_back(sea.Take());
        return meshes;
    }

private:
    static std::vector<Ring> StripAlong(const Ring& ring, float width) {
        const Ring other = Shifted(ring, width);
        std::vector<Ring> strip;
        for (size_t i = 0; i < ring.size(); ++i) {
            // The right edge comes first, so that the corners turn the same way for either sign.
            // With left as +y and neighbours aside, the edge from (0, 0) to (10, 0) gives (0, 0),
            // (10, 0), (10, 1), (0, 1) for a width of 1, and (0, -1), (10, -1), (10, 0), (0, 0)
            // for -1.
            const Edge right = EdgeOf(width > 0 ? ring : other, i), left = EdgeOf(width > 0 ? other : ring, i);
            strip.push_back({right.From, right.To, left.To, left.From});
        }
        return strip;
    }

    template <typename Work>
    void EachTile(const Work& work) const {
        Workers::Shared().Run(static_cast<int>(tiles_.size()), [&](int number) { work(static_cast<size_t>(number)); });
    }

    // Into triangles, in the order of the covers.
    template <typename OutlinesOf>
    void Cut(size_t first, const OutlinesOf& outlinesOf) {
        constexpr size_t Grain = 64;
        // Rounds up, so that the last part takes what is left: 130 covers make 3 parts of 64, 64
        // and 2.
        std::vector<std::vector<FlatPiece>> parts((covers_.size() - first + Grain - 1) / Grain);
        Workers::Shared().Run(static_cast<int>(parts.size()), [&](int part) {
            std::vector<FlatPiece>& pieces = parts[static_cast<size_t>(part)];
            const size_t begin = first + static_cast<size_t>(part) * Grain;
            for (size_t number = begin; number < std::min(begin + Grain, covers_.size()); ++number) {
                for (const Ring& ring : outlinesOf(number)) {
                    const std::vector<uint32_t> corners = Triangulate(ring);
                    for (size_t i = 0; i < corners.size(); i += 3) {
                        pieces.push_back(
                            {{ring[corners[i]], ring[corners[i + 1]], ring[corners[i + 2]]}, static_cast<uint32_t>(number)});
                    }
                }
            }
        });
        // Threads finish in no fixed order, but joining by part keeps the new pieces sorted by
        // cover, as the search for the paint needs.
        for (const std::vector<FlatPiece>& part : parts) pieces_.insert(pieces_.end(), part.begin(), part.end());
    }

    // Must stay above surface_, which the constructor builds from it. The points of road covers
    // are spans into this list, so it may not change while they are in use.
    DrawList roads_;
    RoadSurface surface_;
    std::vector<Cover> covers_;
    size_t firstPaint_ = 0;  // the number of its cover
    std::vector<FlatPiece> pieces_;
    std::vector<Ring> water_;
    std::vector<HillTile> tiles_;
    std::map<std::pair<int, int>, size_t> indexes_;
};

}  // namespace

std::optional<CityLayout> LayOnHills(std::span<SceneObject* const> roots, Furnished furnished, BlockPlans* last) {
    DrawList roads;
    DrawRoadSurfaces(roots, roads);
    if (roads.IsEmpty() || HasOwnGround(roots)) return std::nullopt;
    // Shared, since the functions handed to LiftOnto hold the hills beyond the end of this call.
    const auto hills = std::make_shared<Hillside>(std::move(roads));
    std::optional<CityLayout> layout;
    // The flat layout is asked for only if every road triangle was kept. Otherwise, or if none
    // comes back, the remaining roads still get hills, with nothing but the sights in the layout.
    if (hills->AddRoads()) layout = CityLayout::Of(roots, Slopes::Flatten, furnished, last);
    else Log::Error("A piece of road has no end and gets no ground. Look for a node far outside the city.");
    if (!layout) layout = CityLayout{.Sights = CitySights::Of(roots)};
    hills->AddGround(*layout);
    hills->Lay();
    layout->LiftOnto({.Firm = hills->Firm(),
                      .Bridges = hills->Bridges(),
                      .Sea = hills->Lowest(),
                      .HeightAt = [hills](Vec2 place) { return hills->HeightAt(place); },
                      .HeightUnder = [hills](const Vec3& feet) { return hills->HeightUnder(feet); },
                      .HasBridge = [hills](Vec2 place) { return hills->HasBridge(place); },
                      .MakeMeshes = [hills] { return hills->MakeMeshes(); }});
    return layout;
}

}  // namespace city
