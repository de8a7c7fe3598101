// Roads with slopes lie on hills, unless their scene brings ground of its own: the layout that they would have if they were
// flat is lifted to their height.
#include "city/run/Hills.h"
#include "city/ground/CityGround.h"
#include "city/ground/FootprintGrid.h"
#include "city/ground/Region.h"
#include "city/road/RoadPicture.h"
#include "engine/base/Log.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/CollisionCategories.h"
#include "engine/physics/PhysicsAuthoring.h"
#include "engine/render/MeshRenderer.h"
#include "engine/render/Triangulate.h"
#include "engine/scene/Layers.h"
#include "engine/scene/Stage.h"

#include <glm/matrix.hpp>

#include <map>
#include <ranges>

namespace city {

namespace {

bool HasOwnGround(std::span<SceneObject* const> roots) {
    const int layer = Layers::IndexOf("Ground");
    const auto isGround = [](const PhysicsShapeAuthoring* shape) { return shape->belongsTo == CollisionCategories::Ground; };
    return std::ranges::any_of(roots, [&](const SceneObject* root) {
        return std::ranges::any_of(root->GetAllInChildren<PhysicsShapeAuthoring>(), isGround) ||
               std::ranges::any_of(root->GetAllInChildren<Collider>(),
                                   [&](const Collider* collider) { return collider->Owner().Layer() == layer; });
    });
}

// What the lanes say of the height around them: of the roads, and of the hills between them.
class RoadSurface {
public:
    explicit RoadSurface(const DrawList& roads) {
        const auto lanes = roads.Layers().find(AsphaltLayer);
        if (lanes == roads.Layers().end()) return;
        for (const DrawShape& shape : lanes->second) {
            const std::span<const Vec3> points = roads.Points(shape);
            for (size_t i = 1; shape.Kind == ShapeKind::Line && i < points.size(); ++i) {
                pieces_.emplace_back(points[i - 1], points[i]);
                grid_.Add(Footprint::Around(Edge{FromAbove(points[i - 1]), FromAbove(points[i])}, 0));
                lowest_ = std::min({lowest_, points[i - 1].y, points[i].y});
            }
        }
    }

    float Lowest() const { return lowest_; }

    // Moving least squares: a plane through the nearest points of all lanes around, where near ones count most. Roads that lie
    // far above or below `level` there are others. Where no road is near, the ground is as low as the lowest one.
    float HeightAt(Vec2 place, float level) const {
        constexpr float Reach = 90, Beside = 15, Clearance = 3;
        constexpr float OfTheCountry = 1 / (1.0f + 45 * 45) / (1.0f + 45 * 45);  // the weight of a lane so many metres away
        glm::mat3 sums(0);
        Vec3 heights(0);
        float spread = 0;  // square metres
        for (const size_t number : grid_.Near(Extent{place, place}.Grown(Reach))) {
            const auto& [from, to] = pieces_[number];
            const Vec3 nearest = NearestOn(from, to, place);
            const Vec2 away = FromAbove(nearest) - place;
            const float square = Dot(away, away), rest = 1 - square / (Reach * Reach);
            if (rest <= 0 || (square < Beside * Beside && std::abs(nearest.y - level) > Clearance)) continue;
            const Vec3 row(1, away.x, away.y);
            const float weight = rest * rest / ((1 + square) * (1 + square));  // lanes that cross leave no ridges
            sums += glm::outerProduct(row, row) * weight;
            heights += row * ((nearest.y - level) * weight);
            spread += square * weight;
        }
        sums[0][0] += OfTheCountry;
        heights.x += (lowest_ - level) * OfTheCountry;
        // Lanes on one side alone say nothing of what lies beside them, and the less the farther they are: there it is level.
        const float mean = spread / sums[0][0], stiffness = sums[0][0] * (0.01f + mean * mean / 5000);
        sums[1][1] += stiffness;
        sums[2][2] += stiffness;
        return level + (glm::inverse(sums) * heights).x;
    }

    // Of the lowest road beside it. Without any, the height around is the same seen from everywhere.
    float LevelBeside(Vec2 place) const {
        constexpr float Beside = 15;
        float level = INFINITY;
        for (const size_t number : grid_.Near(Extent{place, place}.Grown(Beside))) {
            const Vec3 nearest = NearestOn(pieces_[number].first, pieces_[number].second, place);
            if (LengthOf(FromAbove(nearest) - place) < Beside) level = std::min(level, nearest.y);
        }
        return std::isfinite(level) ? level : lowest_;
    }

    static Vec3 NearestOn(const Vec3& from, const Vec3& to, Vec2 place) {
        const Edge edge{FromAbove(from), FromAbove(to)};
        return Lerp(from, to, edge.MetresTo(place) / std::max(edge.Length(), 0.001f));
    }

private:
    std::vector<std::pair<Vec3, Vec3>> pieces_;
    FootprintGrid grid_;
    float lowest_ = INFINITY;
};

// Lays flat shapes onto that surface. All of them follow the same facets, so that what lies on top of another one covers it.
class Draper {
public:
    explicit Draper(const DrawList& roads) : roads_(roads), surface_(roads) {}

    Mesh Drape(std::initializer_list<RoadLayer> layers, int decal = 0) {
        for (const RoadLayer layer : layers) {
            const auto found = roads_.Layers().find(layer);
            if (found == roads_.Layers().end()) continue;
            for (const DrawShape& shape : found->second) {
                build_.SetColor(TintOf(shape, layer), Surface::Asphalt);
                points_ = roads_.Points(shape);
                if (shape.Kind == ShapeKind::Line) {
                    for (const Ring& ring : Region::Ribbon(points_, shape.Size)) Add(ring);
                } else {
                    Ring ring;
                    std::ranges::transform(points_, std::back_inserter(ring), FromAbove);
                    Add(ring);
                }
            }
        }
        return build_.Take(decal);
    }
    // Of the ground between the roads.
    void DrapeGround(const Ring& area, const Color& tint, Surface surface) {
        points_ = {};
        build_.SetColor(tint, surface);
        Add(area);
    }
    void AddLevelFloor(const Ring& area, const Color& tint, Surface surface, float height) {
        build_.SetColor(tint, surface);
        build_.Floor(area, height);
    }
    Mesh TakeGround() { return build_.Take(); }
    float Lowest() const { return surface_.Lowest(); }

    // The ground below all that has been laid so far. Shapes overlap and end anywhere, so their own triangles would be many
    // times as many, and each costs every car that stands on it.
    Terrain TakeTerrain() {
        CollisionMesh firm;
        for (const auto& [place, facets] : facets_) {
            for (const Facet& facet : facets) {
                const auto first = static_cast<uint32_t>(firm.Vertices.size());
                firm.Vertices.insert(firm.Vertices.end(), facet.begin(), facet.end());
                firm.Triangles.insert(firm.Triangles.end(), {first, first + 2, first + 1});
            }
        }
        const float sea = std::ranges::min(firm.Vertices, {}, &Vec3::y).y;
        return {PhysicsShape::Mesh(std::move(firm)), sea, [facets = std::move(facets_), lowest = Lowest()](Vec2 place) {
                    const auto here = facets.find(PlaceOf(BaseAround(place)));
                    if (here == facets.end()) return lowest;
                    const auto on = [&](const Facet& facet) { return RaisedTo(facet, place).y; };
                    return std::ranges::min(here->second | std::views::transform(on));
                }};
    }
    bool HasLeftOut() const { return hasLeftOut_; }

private:
    using Facet = std::array<Vec3, 3>;
    using FacetBase = std::array<Vec2, 3>;
    static constexpr float Cell = 3;  // metres; each has two facets

    static std::array<FacetBase, 2> BasesIn(int x, int y) {
        const float left = static_cast<float>(x) * Cell, low = static_cast<float>(y) * Cell;
        const float right = left + Cell, high = low + Cell;
        return {{{Vec2(left, low), {right, low}, {right, high}}, {Vec2(left, low), {right, high}, {left, high}}}};
    }
    static FacetBase BaseAround(Vec2 place) {
        const Vec2 cell(std::floor(place.x / Cell), std::floor(place.y / Cell)), within = place - cell * Cell;
        return BasesIn(static_cast<int>(cell.x), static_cast<int>(cell.y))[within.x < within.y];
    }
    static std::pair<float, float> PlaceOf(const FacetBase& base) {
        const Vec2 sum = base[0] + base[1] + base[2];
        return {sum.x, sum.y};
    }
    static Vec3 RaisedTo(const Facet& facet, Vec2 place) {
        const Vec3 normal = Cross(facet[1] - facet[0], facet[2] - facet[0]);
        const Vec2 away = place - FromAbove(facet[0]);
        return AtHeight(place, facet[0].y - (normal.x * away.x + normal.z * away.y) / normal.y);
    }

    // As in a city without slopes.
    static Color TintOf(const DrawShape& shape, RoadLayer layer) {
        if (layer == PavementLayer) return LookOf(AreaKind::Pavement).Tint;
        return layer == AsphaltLayer ? LookOf(AreaKind::Asphalt).Tint : shape.Tint;
    }

    void Add(const Ring& ring) {
        const std::vector<uint32_t> corners = Triangulate(ring);
        for (size_t i = 0; i < corners.size(); i += 3)
            AddTriangle({ring[corners[i]], ring[corners[i + 1]], ring[corners[i + 2]]});
    }

    // One point that lies far away, by a slip of the hand or in a damaged file, would make a mesh that no memory holds.
    static bool IsOfARoad(const Ring& triangle) {
        constexpr float Longest = 20'000, LargestArea = 1'000'000;
        const Vec2 one = triangle[1] - triangle[0], other = triangle[2] - triangle[0];
        return LengthOf(one) < Longest && LengthOf(other) < Longest &&
               std::abs(one.x * other.y - one.y * other.x) < 2 * LargestArea;
    }

    // Column by column, since a long one may lie aslant.
    void AddTriangle(const Ring& triangle) {
        if (!IsOfARoad(triangle)) {
            hasLeftOut_ = true;
            return;
        }
        const auto [west, east] = CellsOf(triangle, 0);
        for (int x = west; x <= east; ++x) {
            const float left = static_cast<float>(x) * Cell, right = left + Cell;
            const Ring column = CutOff(CutOff(triangle, {left, 1}, {left, 0}), {right, 0}, {right, 1});
            if (column.empty()) continue;
            const auto [south, north] = CellsOf(column, 1);
            for (int y = south; y <= north; ++y)
                for (const FacetBase& base : BasesIn(x, y)) AddOnFacet(column, base);
        }
    }

    static std::pair<int, int> CellsOf(const Ring& ring, int axis) {
        const auto [least, most] = std::ranges::minmax(ring | std::views::transform([&](Vec2 place) { return place[axis]; }));
        return {static_cast<int>(std::floor(least / Cell)), static_cast<int>(std::floor(most / Cell))};
    }

    void AddOnFacet(Ring part, const FacetBase& base) {
        for (int i = 0; i < 3 && !part.empty(); ++i) part = CutOff(part, base[i], base[(i + 1) % 3]);
        if (part.size() < 3) return;
        const Facet facet{Lifted(base[0]), Lifted(base[1]), Lifted(base[2])};
        KeepFirm(base, facet);
        for (size_t i = 2; i < part.size(); ++i)
            build_.Triangle(RaisedTo(facet, part[i]), RaisedTo(facet, part[i - 1]), RaisedTo(facet, part[0]));
    }

    // Roads may lie above each other.
    void KeepFirm(const FacetBase& base, const Facet& facet) {
        constexpr float Same = 0.5f;  // metres
        std::vector<Facet>& here = facets_[PlaceOf(base)];
        const auto isSame = [&](const Facet& other) { return std::abs(other[0].y - facet[0].y) < Same; };
        if (std::ranges::any_of(here, isSame)) return;
        constexpr float BelowBridge = 0.3f;  // metres, or wheels on the bridge would catch on the wall that it rests on
        const bool isBelowBridge = points_.empty() && !here.empty();
        Facet& kept = here.emplace_back(facet);
        if (isBelowBridge) std::ranges::for_each(kept, [](Vec3& corner) { corner.y -= BelowBridge; });
    }

    // What lies to the left of the line: one step of Sutherland and Hodgman's clipping.
    static Ring CutOff(const Ring& ring, Vec2 from, Vec2 to) {
        const auto leftOf = [&](Vec2 place) {
            return (to.x - from.x) * (place.y - from.y) - (to.y - from.y) * (place.x - from.x);
        };
        Ring left;
        for (size_t i = 0; i < ring.size(); ++i) {
            const Vec2 here = ring[i], next = ring[(i + 1) % ring.size()];
            const float side = leftOf(here), nextSide = leftOf(next);
            if (side >= 0) left.push_back(here);
            if ((side > 0 && nextSide < 0) || (side < 0 && nextSide > 0))
                left.push_back(here + (next - here) * (side / (side - nextSide)));
        }
        return left;
    }

    Vec3 Lifted(Vec2 corner) {
        constexpr float Same = 1.5f;  // metres
        const float level = LevelAt(corner);
        std::vector<std::pair<float, float>>& here = heights_[{corner.x, corner.y}];
        const auto known = std::ranges::find_if(here, [&](const auto& one) { return std::abs(one.first - level) < Same; });
        if (known != here.end()) return AtHeight(corner, known->second);
        return AtHeight(corner, here.emplace_back(level, surface_.HeightAt(corner, level)).second);
    }

    // Of the shape that is being laid.
    float LevelAt(Vec2 place) const {
        if (points_.empty()) return surface_.LevelBeside(place);
        Vec3 nearest = points_.front();
        for (size_t i = 1; i < points_.size(); ++i) {
            const Vec3 other = RoadSurface::NearestOn(points_[i - 1], points_[i], place);
            if (LengthOf(FromAbove(other) - place) < LengthOf(FromAbove(nearest) - place)) nearest = other;
        }
        return nearest.y;
    }

    const DrawList& roads_;
    RoadSurface surface_;
    MeshBuilder build_;
    std::span<const Vec3> points_;  // of the shape that is being laid; none: the ground
    std::map<std::pair<float, float>, std::vector<std::pair<float, float>>> heights_;  // of corners, by level
    std::map<std::pair<float, float>, std::vector<Facet>> facets_;                     // by PlaceOf their base
    bool hasLeftOut_ = false;
};

// Down to the sea around them. They run on below the roads, of which some may be bridges.
void DrapeHills(const CityLayout& layout, Draper& draper) {
    for (const GroundTile& tile : layout.Tiles) {
        for (const GroundArea& area : tile.Areas) {
            const auto [tint, surface] = LookOf(area.Kind == AreaKind::Asphalt ? AreaKind::Pavement : area.Kind);
            if (area.Kind == AreaKind::Water) draper.AddLevelFloor(area.Outline, tint, surface, draper.Lowest());
            else draper.DrapeGround(area.Outline, tint, surface);
        }
    }
}

}  // namespace

std::optional<Hills> Hills::Of(std::span<SceneObject* const> roots) {
    DrawList roads;
    DrawRoadSurfaces(roots, roads);
    if (roads.IsEmpty() || HasOwnGround(roots)) return std::nullopt;
    // Pavements run on below the asphalt, which covers them like paint.
    Hills hills;
    Draper draper(roads);
    hills.Pavements = draper.Drape({TrackLayer, PavementLayer});
    hills.Asphalt = draper.Drape({AsphaltLayer, RailBedLayer, RailLayer, MarkingLayer, CrosswalkLayer}, /*decal=*/1);
    if (draper.HasLeftOut()) Log::Error("A piece of road has no end and gets no ground. Look for a node far outside the city.");
    std::optional<CityLayout> layout = draper.HasLeftOut() ? std::nullopt : CityLayout::Of(roots, Slopes::Flatten);
    if (!layout) layout = CityLayout{.Sights = CitySights::Of(roots)};
    DrapeHills(*layout, draper);
    hills.Ground = draper.TakeGround();
    layout->LiftOnto(draper.TakeTerrain());
    hills.Layout = std::move(*layout);
    return hills;
}

void Hills::ShowBelow(SceneObject& parent) {
    for (const auto& [name, mesh] :
         {std::pair("Hills", &Ground), {"Sloped pavements", &Pavements}, {"Sloped asphalt", &Asphalt}}) {
        Meshes::Add(MeshNamed(name), std::move(*mesh));
        parent.GetStage().Create(name, &parent).Add<MeshRenderer>().mesh = name;
    }
}

}  // namespace city
