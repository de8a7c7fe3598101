/*
 * Turns the lines of asphalt and tracks into pieces, notes which lanes cross with enough height
 * between them, and works out from both how high a place lies. The constructor fills the pieces,
 * their grid and the lowest height before it looks for bridges, which needs all three. An Around
 * then copies the pieces near some places, and its questions about roads and ground both go
 * through one weighted fit, with different lanes left out. It points back to its RoadSurface,
 * which must outlive it.
 */
#include "city/run/RoadSurface.h"

#include "city/road/RoadPicture.h"
#include "city/utility/VectorExtensions.h"
#include "engine/base/Workers.h"

#include <glm/matrix.hpp>

namespace city {

namespace {

// The weight in HeightBetween fades to 0 at this distance, so a lane that comes into reach makes
// no step. Around has to gather pieces at least this far.
constexpr float Reach = 90;  // metres

// A road is level across. Where a lane lies alone, those far away would tilt it.
Vec3 AcrossOf(const Vec3& from, const Vec3& to) {
    constexpr float HalfWidth = 6;  // metres, with a pavement
    // The fit gets this row with a height of 0, which holds the slope across the lane down. A lane
    // along +x gives (0, 0, 6), which weighs on the slope along z alone.
    const Vec3 along = NormalizedSafe(Flat(to - from)) * HalfWidth;
    return {0, -along.z, along.x};
}

}  // namespace

RoadSurface::RoadSurface(const DrawList& roads) {
    uint32_t lane = 0;
    for (const RoadLayer layer : {AsphaltLayer, TrackLayer}) {
        const auto lanes = roads.Layers().find(layer);
        if (lanes == roads.Layers().end()) continue;
        for (const DrawShape& shape : lanes->second) {
            const std::span<const Vec3> points = roads.Points(shape);
            for (size_t i = 1; shape.Kind == ShapeKind::Line && i < points.size(); ++i) {
                pieces_.push_back({points[i - 1], points[i], lane, AcrossOf(points[i - 1], points[i])});
                // Added in step with pieces_, since the numbers that the grid returns are used as
                // indexes into it.
                grid_.Add(Footprint::Around(Edge{FromAbove(points[i - 1]), FromAbove(points[i])}, 0));
                lowest_ = std::min({lowest_, points[i - 1].y, points[i].y});
            }
            ++lane;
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
                // Both may slope, so the heights are compared where they cross. A piece that
                // climbs from 0 to 6 passes the test above against a lane at 1, but if they meet
                // halfway, 3 - 1 = 2 is less than Clearance and makes no bridge.
                const auto low =
                    VectorExtensions::FindSegmentCrossing(piece.From, piece.To, below.From, below.To, /*flat=*/false);
                if (low && piece.NearestTo(FromAbove(*low)).y - low->y >= Clearance)
                    parts[static_cast<size_t>(part)].emplace_back(piece.Lane, below.Lane);
            }
        }
    });
    // Only here, on one thread, is the map written. Lanes that cross more than once are listed as
    // often, which the searches for a lane don't mind.
    for (const auto& part : parts) {
        for (const auto& [above, below] : part) {
            bridges_[above].push_back({below, /*IsAbove=*/false});
            bridges_[below].push_back({above, /*IsAbove=*/true});
        }
    }
}

std::vector<RoadSurface::Piece> RoadSurface::PiecesNear(const Extent& extent) const {
    std::vector<Piece> near;
    for (const size_t number : grid_.Near(extent)) near.push_back(pieces_[number]);
    return near;
}

RoadSurface::Around::Around(const RoadSurface& roads, const Extent& places)
    : roads_(&roads), near_(roads.PiecesNear(places.Grown(Reach))) {
    constexpr float Beside = 40;  // metres
    if (roads.bridges_.empty()) return;
    bridged_ = roads.PiecesNear(places.Grown(Beside));
    std::erase_if(bridged_, [&](const Piece& piece) { return !roads.bridges_.contains(piece.Lane); });
}

std::vector<uint32_t> RoadSurface::Around::LanesCrossedAt(Vec2 place, float level) const {
    constexpr float HalfRoad = 12, Same = 1;  // metres
    std::vector<uint32_t> own, crossed;
    for (const Piece& piece : bridged_) {
        const Vec3 nearest = piece.NearestTo(place);
        if (std::abs(nearest.y - level) < Same && LengthOf(FromAbove(nearest) - place) < HalfRoad) own.push_back(piece.Lane);
    }
    for (const uint32_t lane : own)
        std::ranges::transform(roads_->bridges_.at(lane), std::back_inserter(crossed), &Crossed::Lane);
    // Where lanes that cross each other are both at this level, both are the place's own and must
    // stay in the fit.
    std::erase_if(crossed, [&](uint32_t lane) { return std::ranges::find(own, lane) != own.end(); });
    return crossed;
}

float RoadSurface::Around::HeightOnRoad(Vec2 place, float level) const {
    constexpr float Apart = 15;  // metres
    const std::vector<uint32_t> crossed = LanesCrossedAt(place, level);
    return HeightBetween(place, level, [&](const Piece& piece, const Vec3& nearest) {
        // At level 10, a lane at height 4 is left out when 8 metres away, but counts at 20 metres
        // unless it is crossed here.
        if (std::abs(nearest.y - level) > Clearance && LengthOf(FromAbove(nearest) - place) < Apart) return false;
        return std::ranges::find(crossed, piece.Lane) == crossed.end();
    });
}

// Fits height = level + a + b * x + c * y with the place as the origin, so that a alone is the
// answer. `sums` and `heights` are the two sides of the normal equations.
template <typename Counts>
float RoadSurface::Around::HeightBetween(Vec2 place, float level, const Counts& counts) const {
    constexpr float OfTheCountry = 1 / (1.0f + 45 * 45) / (1.0f + 45 * 45);  // the weight of a lane so many metres away
    glm::mat3 sums(0);
    Vec3 heights(0);
    float spread = 0;  // square metres
    for (const Piece& piece : near_) {
        const Vec3 nearest = piece.NearestTo(place);
        const Vec2 away = FromAbove(nearest) - place;
        const float square = Dot(away, away), rest = 1 - square / (Reach * Reach);
        if (rest <= 0 || !counts(piece, nearest)) continue;
        const Vec3 row(1, away.x, away.y);
        const float weight = rest * rest / ((1 + square) * (1 + square));  // lanes that cross leave no ridges
        sums += glm::outerProduct(row, row) * weight;
        sums += glm::outerProduct(piece.Across, piece.Across) * weight;
        heights += row * ((nearest.y - level) * weight);
        spread += square * weight;
    }
    // Without a lane that counts, this is all there is, and the result is the lowest height. It
    // also keeps the matrix invertible, as the stiffness is a share of it.
    sums[0][0] += OfTheCountry;
    heights.x += (roads_->Lowest() - level) * OfTheCountry;
    // Lanes on one side alone say nothing of what lies beside them, and the less the farther they are: there it is level.
    const float mean = spread / sums[0][0], stiffness = sums[0][0] * (0.01f + mean * mean / 5000);
    // The mean is a squared distance: lanes 10 metres away give about 100 and a stiffness of 2
    // times their weight, lanes 20 metres away about 30 times.
    sums[1][1] += stiffness;
    sums[2][2] += stiffness;
    return level + (glm::inverse(sums) * heights).x;
}

float RoadSurface::Around::HeightOfGround(Vec2 place) const {
    constexpr float HalfRoad = 8;  // metres from a lane to where the bank begins
    constexpr float Slope = 0.7f;  // metres up for each metre along
    float height = HeightBetween(place, roads_->Lowest(), [](const Piece&, const Vec3&) { return true; });
    for (const Piece& piece : bridged_) {
        const Vec3 low = piece.NearestTo(place);
        // A lane at height 2 that is 18 metres away allows 2 + 0.7 * (18 - 8) = 9. The bank can
        // only lower the ground, and the lowest one wins.
        const float highest = low.y + Slope * std::max(LengthOf(FromAbove(low) - place) - HalfRoad, 0.0f);
        if (highest >= height) continue;
        const std::vector<Crossed>& crossed = roads_->bridges_.at(piece.Lane);
        // Being crossed somewhere is not enough: the upper lane must also be near and more than
        // Clearance higher as seen from this place.
        const auto isAbove = [&](const Piece& other) {
            return other.NearestTo(place).y - low.y > Clearance &&
                   std::ranges::find(crossed, Crossed{other.Lane, /*IsAbove=*/true}) != crossed.end();
        };
        if (std::ranges::any_of(bridged_, isAbove)) height = highest;
    }
    return height;
}

}  // namespace city
