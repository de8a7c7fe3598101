#include "city/run/RoadSurface.h"

#include "city/road/RoadPicture.h"
#include "city/utility/VectorExtensions.h"
#include "engine/base/Workers.h"

#include <glm/matrix.hpp>

namespace city {

namespace {

constexpr float Reach = 90, Beside = 15;  // metres

}  // namespace

Vec3 RoadSurface::Piece::NearestTo(Vec2 place) const {
    const Vec2 from = FromAbove(From), along = FromAbove(To) - from;
    const float square = Dot(along, along);
    return square > 0 ? Lerp(From, To, std::clamp(Dot(place - from, along) / square, 0.0f, 1.0f)) : From;
}

RoadSurface::RoadSurface(const DrawList& roads) {
    auto lanes = roads.Layers().find(AsphaltLayer);
    if (lanes == roads.Layers().end()) lanes = roads.Layers().find(TrackLayer);
    if (lanes == roads.Layers().end()) return;
    for (uint32_t lane = 0; lane < lanes->second.size(); ++lane) {
        const DrawShape& shape = lanes->second[lane];
        const std::span<const Vec3> points = roads.Points(shape);
        for (size_t i = 1; shape.Kind == ShapeKind::Line && i < points.size(); ++i) {
            pieces_.push_back({points[i - 1], points[i], lane});
            grid_.Add(Footprint::Around(Edge{FromAbove(points[i - 1]), FromAbove(points[i])}, 0));
            lowest_ = std::min({lowest_, points[i - 1].y, points[i].y});
        }
    }
    FindBridges();
}

void RoadSurface::FindBridges() {
    constexpr size_t Grain = 256;
    std::vector<std::vector<std::pair<uint32_t, uint32_t>>> parts((pieces_.size() + Grain - 1) / Grain);
    Workers::Shared().Run(static_cast<int>(parts.size()), [&](int part) {
        const size_t first = static_cast<size_t>(part) * Grain;
        for (const Piece& piece : std::span(pieces_).subspan(first, std::min(Grain, pieces_.size() - first))) {
            const float top = std::max(piece.From.y, piece.To.y);
            if (top - lowest_ < Clearance) continue;
            Extent around;
            for (const Vec3& end : {piece.From, piece.To}) around.Include(FromAbove(end));
            for (const size_t number : grid_.Near(around)) {
                const Piece& below = pieces_[number];
                if (top - std::min(below.From.y, below.To.y) < Clearance) continue;
                const auto low =
                    VectorExtensions::FindSegmentCrossing(piece.From, piece.To, below.From, below.To, /*flat=*/false);
                if (low && piece.NearestTo(FromAbove(*low)).y - low->y >= Clearance)
                    parts[static_cast<size_t>(part)].emplace_back(piece.Lane, below.Lane);
            }
        }
    });
    for (const auto& part : parts) {
        for (const auto& [above, below] : part) {
            bridges_[above].push_back(below);
            bridges_[below].push_back(above);
        }
    }
}

std::vector<RoadSurface::Piece> RoadSurface::PiecesNear(const Extent& extent) const {
    std::vector<Piece> near;
    for (const size_t number : grid_.Near(extent)) near.push_back(pieces_[number]);
    return near;
}

RoadSurface::Around::Around(const RoadSurface& roads, const Extent& places)
    : roads_(&roads), near_(roads.PiecesNear(places.Grown(Reach))), beside_(roads.PiecesNear(places.Grown(Beside))) {}

float RoadSurface::Around::HeightAt(Vec2 place, float level) const { return HeightAt(place, level, {}); }

float RoadSurface::Around::HeightOnRoad(Vec2 place, float level) const {
    constexpr float HalfRoad = 12, Same = 1;  // metres
    if (roads_->bridges_.empty()) return HeightAt(place, level);
    std::vector<uint32_t> own, crossed;
    for (const Piece& piece : beside_) {
        const Vec3 nearest = piece.NearestTo(place);
        if (std::abs(nearest.y - level) < Same && LengthOf(FromAbove(nearest) - place) < HalfRoad) own.push_back(piece.Lane);
    }
    for (const uint32_t lane : own) {
        if (const auto found = roads_->bridges_.find(lane); found != roads_->bridges_.end())
            std::ranges::copy(found->second, std::back_inserter(crossed));
    }
    std::erase_if(crossed, [&](uint32_t lane) { return std::ranges::find(own, lane) != own.end(); });
    return HeightAt(place, level, crossed);
}

float RoadSurface::Around::HeightAt(Vec2 place, float level, std::span<const uint32_t> leftOut) const {
    constexpr float OfTheCountry = 1 / (1.0f + 45 * 45) / (1.0f + 45 * 45);  // the weight of a lane so many metres away
    glm::mat3 sums(0);
    Vec3 heights(0);
    float spread = 0;  // square metres
    for (const Piece& piece : near_) {
        const Vec3 nearest = piece.NearestTo(place);
        const Vec2 away = FromAbove(nearest) - place;
        const float square = Dot(away, away), rest = 1 - square / (Reach * Reach);
        if (rest <= 0 || (square < Beside * Beside && std::abs(nearest.y - level) > Clearance)) continue;
        if (std::ranges::find(leftOut, piece.Lane) != leftOut.end()) continue;
        const Vec3 row(1, away.x, away.y);
        const float weight = rest * rest / ((1 + square) * (1 + square));  // lanes that cross leave no ridges
        sums += glm::outerProduct(row, row) * weight;
        heights += row * ((nearest.y - level) * weight);
        spread += square * weight;
    }
    sums[0][0] += OfTheCountry;
    heights.x += (roads_->Lowest() - level) * OfTheCountry;
    // Lanes on one side alone say nothing of what lies beside them, and the less the farther they are: there it is level.
    const float mean = spread / sums[0][0], stiffness = sums[0][0] * (0.01f + mean * mean / 5000);
    sums[1][1] += stiffness;
    sums[2][2] += stiffness;
    return level + (glm::inverse(sums) * heights).x;
}

float RoadSurface::Around::LevelBeside(Vec2 place) const {
    constexpr float Steepest = 0.3f;  // of a road. What lies lower than that is another one, not the same further down
    std::vector<Vec3> points;
    for (const Piece& piece : beside_) {
        const Vec3 point = piece.NearestTo(place);
        if (LengthOf(FromAbove(point) - place) < Beside) points.push_back(point);
    }
    if (points.empty()) return roads_->Lowest();
    const Vec3 nearest =
        *std::ranges::min_element(points, {}, [&](const Vec3& point) { return LengthOf(FromAbove(point) - place); });
    float level = nearest.y;
    for (const Vec3& point : points) {
        if (nearest.y - point.y > Steepest * LengthOf(FromAbove(point - nearest))) level = std::min(level, point.y);
    }
    return level;
}

}  // namespace city
