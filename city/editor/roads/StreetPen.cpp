#include "city/editor/roads/StreetPen.h"

#include "city/editor/roads/StreetEnds.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/RoadSegmentPlacer.h"
#include "city/road/SnapUtils.h"
#include "city/road/StreetJunctions.h"
#include "city/utility/VectorExtensions.h"
#include "engine/base/Log.h"
#include "engine/render/DrawList.h"
#include "engine/ui/Theme.h"

#include <ranges>

namespace city {

static constexpr float ShortestStretch = 3;  // metres

static bool IsLoose(const RoadSegmentCreator& street) {
    return std::ranges::none_of(std::array{0, 1},
                                [&](int end) { return street.TryToGetNode(end)->GetAnyPath(/*external=*/true); });
}

// Of a node, if the point lies nearly ahead of it.
static Vec3 IntoLine(const TrafficNode& node, const Vec3& point) {
    const Vec3 way = point - node.Owner().Position(), ahead = node.Owner().Forward();
    return LiesAhead(node, point) ? point - Flat(way - ahead * Dot(way, ahead)) : point;
}

void StreetPen::Begin() {
    *this = {};
    isDrawing_ = true;
}

void StreetPen::Continue(RoadSegmentCreator& street) {
    Begin();
    continues_ = true;
    hadNoRoom_ = FindPlaceWithoutRoom(street).has_value();
    street_ = street;
}

RoadSegmentCreator* StreetPen::Street() const { return street_.Get(); }

void StreetPen::Click(RoadTools& tools, const PointerRay& pointer, Object* target) {
    wasRefused_ = false;
    const auto* node = dynamic_cast<const TrafficNode*>(target);
    const bool isFree = node && !NeighbourOf(*node);
    const bool isOwn = isFree && street_ && node->Owner().IsBelow(street_->Owner());
    const bool isStart = node && (node == joined_ || (isOwn && joined_ && street_->GetNodeIndex(*node) == 0));
    const bool isLastPoint = isOwn && !points_.empty() && Distance(node->Owner().Position(), points_.back()) < ShortestStretch;
    if (isOwn && !isLastPoint && !joined_ && IsLoose(*street_))
        return Close(tools, PathHelper::ControlPoints(*street_->drawnStreet.CustomPath()));
    if (isStart && !isLastPoint && points_.size() > corners_ + 1) {  // across the end of the street from which it began
        std::vector<Vec3> ring(points_.begin() + static_cast<std::ptrdiff_t>(corners_), points_.end());
        ring.push_back(joined_->Owner().Position());
        return Close(tools, ring);
    }
    const std::optional<Vec3> ground = SnapUtils::GroundAt(pointer, points_.empty() ? 0 : points_.back().y);
    if (!ground) return;
    const std::optional<Branch> branch = isFree ? std::nullopt : Branch::At(target, *ground);
    if (branch && !Tip(*ground)) {
        start_ = branch;
        return;
    }
    if (const std::optional<Branch> start = std::exchange(start_, std::nullopt)) {
        startsOnStreet_ = start->IsStreet();
        const TrafficNode* arm = startsOnStreet_ ? nullptr : start->ArmTowards(*ground);
        if (startsOnStreet_) Add(tools, start->PlaceFrom(*ground));
        else if (arm) Join(tools, *arm);
        else return;
    }
    if (isFree && !isOwn) return Join(tools, *node);
    if (branch && (!street_ || branch->Road() != street_.Get())) {
        if (branch->IsStreet()) {
            Add(tools, branch->PlaceFrom(*Tip(*ground)));
            End(tools);
        } else if (const TrafficNode* arm = branch->ArmTowards(*Tip(*ground))) Join(tools, *arm);
        return;
    }
    const Vec3 point(Round(ground->x), ground->y, Round(ground->z));
    Add(tools, leaves_ ? IntoLine(*leaves_, point) : point);
}

void StreetPen::Join(RoadTools& tools, const TrafficNode& node) {
    if (&node == joined_) return Log::Information("This street begins at that node. End it somewhere else.");
    const bool begins = points_.empty() && !continues_ && !leaves_;
    const Ref<const TrafficNode> before = std::exchange(joined_, node);
    if (begins) {
        leaves_ = node;
        return;
    }
    const std::vector<Vec3> end = LeadAway(node, *Tip(node.Owner().Position()));
    const bool isFixed = startsOnStreet_ && points_.size() == 1;
    if (!leaves_ && !continues_ && !isFixed) points_.back() = IntoLine(node, points_.back());
    for (const Vec3& point : end | std::views::reverse) Add(tools, point);
    End(tools);
    if (isDrawing_) joined_ = before;
}

// Only then one can tell whether the ring has room: it may be the last stretch that crosses another street.
void StreetPen::Close(RoadTools& tools, const std::vector<Vec3>& ring) {
    DrawnStreet& street = street_->drawnStreet;
    const std::vector<Vec3> drawn = PathHelper::ControlPoints(*street.CustomPath());
    const auto setLine = [&](const std::vector<Vec3>& line) {
        for (const int end : {0, 1}) street_->TryToGetNode(end)->LeaveNeighbour();
        street.SetCustomPath(line);
    };
    setLine(ring);
    if (!street.CloseCustomPath()) return setLine(drawn);
    RoadSegmentCreator& rest = *NeighbourOf(*street_->TryToGetNode(1))->Owner().GetInParents<RoadSegmentCreator>();
    wasRefused_ = !HasRoom(*street_) || !HasRoom(rest);
    if (wasRefused_) {
        tools.Placer().DestroySegment(*rest.Owner().Get<RoadSegment>());
        return setLine(drawn);
    }
    joined_ = nullptr;
    Finish(tools);
    // Not before: ends inside the ring that face each other would get a street across it.
    tools.Connect();
}

std::optional<Vec3> StreetPen::Tip(const Vec3& next) const {
    const Path* line = continues_ && street_ ? street_->drawnStreet.CustomPath() : nullptr;
    if (line) return VectorExtensions::FindClosestTarget(next, line->StartPosition(), line->EndPosition());
    if (start_) return start_->Point();
    if (leaves_) return leaves_->Owner().Position();
    return points_.empty() ? std::nullopt : std::optional(points_.back());
}

void StreetPen::Add(RoadTools& tools, const Vec3& point) {
    if (leaves_) {
        points_ = LeadAway(*leaves_, point);
        corners_ = points_.size();
        leaves_ = nullptr;
    }
    if (!points_.empty() && Distance(points_.back(), point) < ShortestStretch) return;
    points_.push_back(point);
    if (continues_) {
        if (!street_) return;
        before_.push_back(PathHelper::ControlPoints(*street_->drawnStreet.CustomPath()));
        return street_->drawnStreet.ContinuePath(point);
    }
    if (points_.size() < 2) return;
    if (!street_) {
        street_ = tools.AddStreet(points_, joined_ ? joined_->laneCount : 1);
        return;
    }
    street_->drawnStreet.SetCustomPath(points_);
}

void StreetPen::TakeBack() {
    wasRefused_ = false;
    points_.pop_back();
    street_->drawnStreet.SetCustomPath(continues_ ? before_.back() : points_);
    if (continues_) before_.pop_back();
}

bool StreetPen::HasRoom(RoadSegmentCreator& street) const {
    const std::optional<StreetWithoutRoom> found = hadNoRoom_ ? std::nullopt : FindPlaceWithoutRoom(street);
    if (!found) return true;
    const std::string fault =
        found->Obstacle ? fmt::format("would cross another one at {:.0f}, {:.0f}, where no junction fits: {}", found->Place.x,
                                      found->Place.z, found->Obstacle)
                        : fmt::format("would lie too close to another one at {:.0f}, {:.0f}", found->Place.x, found->Place.z);
    Log::Warning("This street {}. Take points back with Control Z and lead it elsewhere, or give it up with Escape.", fault);
    return false;
}

void StreetPen::End(RoadTools& tools) {
    if (!street_) return Finish(tools);
    const std::vector<Vec3> corners = PathHelper::ControlPoints(*street_->drawnStreet.CustomPath());
    street_->drawnStreet.RoundCustomPath();
    if (HasRoom(*street_)) return Finish(tools);
    wasRefused_ = true;
    street_->drawnStreet.SetCustomPath(corners);
}

void StreetPen::Finish(RoadTools& tools) {
    isDrawing_ = false;
    if (joined_) tools.Connect();
    if (!street_) return;
    if (const std::optional<Bridge> bridge = FindBridge(*street_)) {
        Log::Information("This street and another one cross at {:.0f}, {:.0f} as a bridge: they lie {:.1f} m above each other.",
                         bridge->Place.x, bridge->Place.z, bridge->Height);
    }
    if (LayJunctionsAlong(*street_, tools.Placer()) > 0) tools.Connect();
}

void StreetPen::Draw(DrawList& list, const PointerRay& pointer) const {
    const std::optional<Vec3> cursor = SnapUtils::GroundAt(pointer);
    const std::optional<Vec3> tip = isDrawing_ && cursor ? Tip(*cursor) : std::nullopt;
    if (tip) list.Arrow(*tip, *cursor, ui::Theme::Current().accent, 0.5f);
}

}  // namespace city
