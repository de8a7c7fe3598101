#include "city/editor/roads/StreetPen.h"

#include "city/road/RoadSegmentCreator.h"
#include "city/utility/VectorExtensions.h"
#include "engine/base/Log.h"
#include "engine/render/DrawList.h"
#include "engine/ui/Theme.h"

namespace city {

static constexpr float ShortestStretch = 3;  // metres

static bool IsLoose(const RoadSegmentCreator& street) {
    return std::ranges::none_of(std::array{0, 1},
                                [&](int end) { return street.TryToGetNode(end)->GetAnyPath(/*external=*/true); });
}

void StreetPen::Begin() {
    *this = {};
    isDrawing_ = true;
}

void StreetPen::Continue(RoadSegmentCreator& street) {
    Begin();
    continues_ = true;
    street_ = street;
}

RoadSegmentCreator* StreetPen::Street() const { return street_.Get(); }

void StreetPen::Click(RoadTools& tools, const PointerRay& pointer, const TrafficNode* node) {
    constexpr float Gap = 20;   // metres before the node, in which lanes fan out and merge
    constexpr float Lead = 25;  // metres that the street runs straight on from there, so that buses get round the first bend
    const bool isFree = node && !RoadTools::NeighbourOf(*node);
    const bool isOwn = isFree && street_ && node->Owner().IsBelow(street_->Owner());
    const bool isLastPoint = isOwn && !points_.empty() && Distance(node->Owner().Position(), points_.back()) < ShortestStretch;
    if (isOwn && !isLastPoint && !joined_ && IsLoose(*street_)) {
        if (!street_->drawnStreet.CloseCustomPath()) return;
        tools.Connect();
        return End(tools);
    }
    if (!isFree || isOwn) {
        if (const auto point = pointer.AtHeight(points_.empty() ? 0 : points_.back().y))
            Add(tools, {Round(point->x), point->y, Round(point->z)});
        return;
    }
    if (node == joined_) return Log::Information("This street begins at that node. End it somewhere else.");
    const auto before = [&](float distance) { return node->Owner().Position() + node->Owner().Forward() * distance; };
    const bool begins = points_.empty() && !continues_;
    joined_ = node;
    Add(tools, before(begins ? Gap : Gap + Lead));
    Add(tools, before(begins ? Gap + Lead : Gap));
    if (!begins) End(tools);
}

void StreetPen::Add(RoadTools& tools, const Vec3& point) {
    if (!points_.empty() && Distance(points_.back(), point) < ShortestStretch) return;
    points_.push_back(point);
    if (continues_) return street_ ? street_->drawnStreet.ContinuePath(point) : void();
    if (points_.size() < 2) return;
    if (!street_) {
        street_ = tools.AddStreet(points_, joined_ ? joined_->laneCount : 1);
        return;
    }
    street_->drawnStreet.SetCustomPath(points_);
}

void StreetPen::End(RoadTools& tools) {
    isDrawing_ = false;
    if (street_) {
        street_->drawnStreet.RoundCustomPath();
        street_->drawnStreet.WarnOfTraps();
    }
    if (joined_) tools.Connect();
}

void StreetPen::Draw(DrawList& list, const PointerRay& pointer) const {
    const std::optional<Vec3> cursor = pointer.AtHeight(0);
    const Path* line = continues_ && street_ ? street_->drawnStreet.CustomPath() : nullptr;
    if (!isDrawing_ || !cursor || (!line && points_.empty())) return;
    const Vec3 from =
        line ? VectorExtensions::FindClosestTarget(*cursor, line->StartPosition(), line->EndPosition()) : points_.back();
    list.Arrow(from, *cursor, ui::Theme::Current().accent, 0.5f);
}

}  // namespace city
