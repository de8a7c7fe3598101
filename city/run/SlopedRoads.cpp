// Roads with slopes get no layout. They are laid alone, seen and firm, unless their scene brings ground of its own.
#include "city/ground/FootprintGrid.h"
#include "city/ground/Region.h"
#include "city/road/RoadPicture.h"
#include "city/run/CityBuilder.h"
#include "engine/base/Log.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/CollisionCategories.h"
#include "engine/physics/PhysicsAuthoring.h"
#include "engine/render/MeshRenderer.h"
#include "engine/render/Triangulate.h"
#include "engine/scene/Layers.h"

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

// What the lanes say of the height around them.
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
            }
        }
    }

    // Moving least squares: a plane through the nearest points of all lanes around, where near ones count most. Roads far above
    // or below `level` are others.
    float HeightAt(Vec2 place, float level) const {
        constexpr float Reach = 10, Clearance = 3;
        glm::mat3 sums(0);
        Vec3 heights(0);
        for (const size_t number : grid_.Near(Extent{place, place}.Grown(Reach))) {
            const auto& [from, to] = pieces_[number];
            const Vec3 nearest = NearestOn(from, to, place);
            if (std::abs(nearest.y - level) > Clearance) continue;
            const Vec2 away = FromAbove(nearest) - place;
            const Vec3 row(1, away.x, away.y);
            const float weight = 1 / (1 + Dot(away, away));  // lanes that cross at different heights leave no ridges
            sums += glm::outerProduct(row, row) * weight;
            heights += row * ((nearest.y - level) * weight);
        }
        if (sums[0][0] == 0) return level;
        constexpr float Stiffness = 0.01f;  // one lane alone says nothing of what lies beside it: there the plane is level
        sums[1][1] += Stiffness;
        sums[2][2] += Stiffness;
        return level + (glm::inverse(sums) * heights).x;
    }

    static Vec3 NearestOn(const Vec3& from, const Vec3& to, Vec2 place) {
        const Edge edge{FromAbove(from), FromAbove(to)};
        return Lerp(from, to, edge.MetresTo(place) / std::max(edge.Length(), 0.001f));
    }

private:
    std::vector<std::pair<Vec3, Vec3>> pieces_;
    FootprintGrid grid_;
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
                build_.SetColor(shape.Tint, Surface::Asphalt);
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
    // The ground below all that has been laid so far. Shapes overlap and end anywhere, so their own triangles would be many
    // times as many, and each costs every car that stands on it.
    CollisionMesh FirmGround() const {
        CollisionMesh firm;
        for (const auto& [place, facets] : facets_) {
            for (const Facet& facet : facets) {
                const auto first = static_cast<uint32_t>(firm.Vertices.size());
                firm.Vertices.insert(firm.Vertices.end(), facet.begin(), facet.end());
                firm.Triangles.insert(firm.Triangles.end(), {first, first + 2, first + 1});
            }
        }
        return firm;
    }
    bool HasLeftOut() const { return hasLeftOut_; }

private:
    using Facet = std::array<Vec3, 3>;
    static constexpr float Cell = 3;  // metres; each has two facets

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
            for (int y = south; y <= north; ++y) {
                const float low = static_cast<float>(y) * Cell, high = low + Cell;
                AddOnFacet(column, {Vec2(left, low), {right, low}, {right, high}});
                AddOnFacet(column, {Vec2(left, low), {right, high}, {left, high}});
            }
        }
    }

    static std::pair<int, int> CellsOf(const Ring& ring, int axis) {
        const auto [least, most] = std::ranges::minmax(ring | std::views::transform([&](Vec2 place) { return place[axis]; }));
        return {static_cast<int>(std::floor(least / Cell)), static_cast<int>(std::floor(most / Cell))};
    }

    void AddOnFacet(Ring part, const std::array<Vec2, 3>& facet) {
        for (int i = 0; i < 3 && !part.empty(); ++i) part = CutOff(part, facet[i], facet[(i + 1) % 3]);
        if (part.size() < 3) return;
        const Facet lifted{Lifted(facet[0]), Lifted(facet[1]), Lifted(facet[2])};
        KeepFirm(lifted);
        const Vec3& corner = lifted[0];
        const Vec3 normal = Cross(lifted[1] - corner, lifted[2] - corner);
        const auto lift = [&](Vec2 place) {
            const Vec2 away = place - facet[0];
            return AtHeight(place, corner.y - (normal.x * away.x + normal.z * away.y) / normal.y);
        };
        for (size_t i = 2; i < part.size(); ++i) build_.Triangle(lift(part[i]), lift(part[i - 1]), lift(part[0]));
    }

    // Roads may lie above each other.
    void KeepFirm(const Facet& facet) {
        constexpr float Same = 0.5f;  // metres
        const Vec3 sum = facet[0] + facet[1] + facet[2];
        std::vector<Facet>& here = facets_[{sum.x, sum.z}];
        const auto isSame = [&](const Facet& other) { return std::abs(other[0].y - facet[0].y) < Same; };
        if (std::ranges::none_of(here, isSame)) here.push_back(facet);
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

    Vec3 Lifted(Vec2 place) const {
        Vec3 nearest = points_.front();
        for (size_t i = 1; i < points_.size(); ++i) {
            const Vec3 other = RoadSurface::NearestOn(points_[i - 1], points_[i], place);
            if (LengthOf(FromAbove(other) - place) < LengthOf(FromAbove(nearest) - place)) nearest = other;
        }
        return AtHeight(place, surface_.HeightAt(place, nearest.y));
    }

    const DrawList& roads_;
    RoadSurface surface_;
    MeshBuilder build_;
    std::span<const Vec3> points_;                                  // of the shape that is being laid
    std::map<std::pair<float, float>, std::vector<Facet>> facets_;  // by where they lie
    bool hasLeftOut_ = false;
};

void Show(SceneObject& parent, const std::string& name, Mesh mesh) {
    Meshes::Add(MeshNamed(name), std::move(mesh));
    parent.GetStage().Create(name, &parent).Add<MeshRenderer>().mesh = name;
}

}  // namespace

CITY_PART(SlopedRoads, 0) {
    const std::span<SceneObject* const> roots = city.Root().GetScene()->Roots();
    if (city.Layout() || HasOwnGround(roots)) return;
    DrawList roads;
    DrawRoadSurfaces(roots, roads);
    if (roads.IsEmpty()) return;
    // Pavements run on below the asphalt, which covers them like paint.
    Draper draper(roads);
    Mesh floor = draper.Drape({TrackLayer, PavementLayer});
    if (draper.HasLeftOut()) Log::Error("A piece of road has no end and gets no ground. Look for a node far outside the city.");

    SceneObject& baked = city.Stage().Create("Sloped roads", &city.SubScene());
    SceneObject& ground = city.Stage().Create("Sloped roads", &city.Root());
    for (SceneObject* object : {&baked, &ground}) object->SetPositionAndRotation(Zero, Identity);
    auto& shape = baked.Add<PhysicsShapeAuthoring>();
    shape.type = ShapeType::Mesh;
    shape.mesh = draper.FirmGround();
    shape.belongsTo = CollisionCategories::Ground;
    ground.SetLayer(Layers::IndexOf("Ground"));
    ground.Add<MeshCollider>().SetMesh(shape.mesh);
    Show(ground, "Sloped pavements", std::move(floor));
    Show(ground, "Sloped asphalt",
         draper.Drape({AsphaltLayer, RailBedLayer, RailLayer, MarkingLayer, CrosswalkLayer}, /*decal=*/1));
}

}  // namespace city
