#include "city/editor/roads/StreetPen.h"

#include "city/editor/roads/ArmDirection.h"
#include "city/editor/roads/DrawnRing.h"
#include "city/road/DrawnEnd.h"
#include "city/road/LaneRules.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/RoadSegmentPlacer.h"
#include "city/road/SnapUtils.h"
#include "city/road/StreetJunctions.h"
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

// A point that was meant to lie straight ahead of a node moves into the node's line.
static Vec3 IntoLine(const TrafficNode& node, const Vec3& point) {
    constexpr float Farthest = 3;  // metres by which a hand misses that line
    const Vec3 way = point - node.Owner().Position(), ahead = WayOnFrom(node), aside = Flat(way - ahead * Dot(way, ahead));
    return LiesAhead(node, point) && Length(aside) <= Farthest ? point - aside : point;
}

// Whether the line turns as far as if it should become a ring.
static bool RunsRound(std::span<const Vec3> line) {
    constexpr float Least = 45 * DegreesToRadians;
    float turned = 0;
    for (size_t i = 2; i < line.size(); ++i) {
        const Vec3 in = Normalized(line[i - 1] - line[i - 2]), out = Normalized(line[i] - line[i - 1]);
        turned += std::atan2(Cross(in, out).y, Dot(in, out));
    }
    return line.size() > 3 && std::abs(turned) > Least;
}

static std::string Numbers(const Vec3& place) {
    return fmt::format("{:.0f}, {:.0f}", Round(place.x) + 0.0f, Round(place.z) + 0.0f);  // never "-0"
}

static std::string FaultOf(const StreetWithoutRoom& street) {
    const std::string place = Numbers(street.Place);
    if (street.IsOfItself) return fmt::format("run into itself at {}, where only a second street gets a junction", place);
    if (street.Obstacle.empty()) return "lie too close to another one at " + place;
    return fmt::format("cross another one at {}, where no junction fits: {}", place, street.Obstacle);
}

static void TellOfFault(std::string fault, RoadSegmentCreator& street, std::span<const Vec3> clicked) {
    constexpr float WidestStreet = 40;  // metres, in which a short one may lie across it
    std::string advice = "lead it elsewhere, or give it up with Escape";
    if (PathHelper::LengthOf(clicked) > WidestStreet && LiesOnOtherStreets(clicked, street)) {
        fault = "only lie upon streets that are there";
        advice += " and lead those on from their red nodes";
    }
    Log::Warning("This street would {}. Take points back with Control Z and {}.", fault, advice);
}

void StreetPen::Begin() {
    *this = {};
    isDrawing_ = true;
}

void StreetPen::Continue(RoadSegmentCreator& street) {
    Begin();
    continues_ = true;
    if (!FindPlacesWithoutRoom(street).empty()) hadNoRoom_ = PathHelper::ControlPoints(*street.drawnStreet.CustomPath());
    street_ = street;
}

RoadSegmentCreator* StreetPen::Street() const { return street_.Get(); }

void StreetPen::Click(RoadTools& tools, const PointerRay& pointer, Object* target) {
    wasRefused_ = false;
    endsAt_ = nullptr;
    auto* node = dynamic_cast<TrafficNode*>(target);
    if (const std::vector<Vec3> ring = node ? RingClosedAt(*node) : std::vector<Vec3>(); !ring.empty())
        return Close(tools, ring);
    const std::optional<Vec3> ground = SnapUtils::GroundAt(pointer, points_.empty() ? 0 : points_.back().y);
    if (!ground) return;
    const bool isFree = node && !NeighbourOf(*node);
    const std::optional<Branch> branch = isFree ? std::nullopt : Branch::At(target, *ground);
    if (branch && !Tip(*ground)) {
        start_ = branch;
        return;
    }
    const bool leavesStart = start_.has_value();
    if (leavesStart && !start_->IsStreet() && branch && branch->Road() == start_->Road())
        return Log::Information("This street begins at that junction. End it somewhere else.");
    if (leavesStart && !LeaveStart(tools, *ground)) return;
    if (isFree && !IsOwnEnd(*node)) return Join(tools, *node);
    if (branch && (!street_ || branch->Road() != street_.Get())) return EndAt(tools, *branch, *Tip(*ground));
    const Vec3 point(Round(ground->x), ground->y, Round(ground->z));
    const bool isAtNewArm = leavesStart && startsAt_ && Distance(points_.back(), point) < ShortestStretch;
    if (isAtNewArm) return Add(tools, points_.back() + startsAt_->Owner().Forward() * (ShortestStretch + 1));
    Add(tools, startsAt_ && points_.size() == 1 ? IntoLine(*startsAt_, point) : point);
}

bool StreetPen::IsOwnEnd(const TrafficNode& node) const {
    return street_ && node.Owner().IsBelow(street_->Owner()) && !NeighbourOf(node);
}

std::vector<Vec3> StreetPen::RingClosedAt(const TrafficNode& node) const {
    const bool isOwn = IsOwnEnd(node);
    const bool isLastPoint = isOwn && !points_.empty() && Distance(node.Owner().Position(), points_.back()) < ShortestStretch;
    if (isLastPoint) return {};
    if (isOwn && !startsAt_ && IsLoose(*street_)) return PathHelper::ControlPoints(*street_->drawnStreet.CustomPath());
    const bool isStart = startsAt_ && (startsAt_ == &node || (isOwn && street_->GetNodeIndex(node) == 0));
    return isStart && points_.size() > 2 ? points_ : std::vector<Vec3>();  // across the end from which it began
}

// A street that begins on a road leaves it towards the second click. False where the road takes none.
bool StreetPen::LeaveStart(RoadTools& tools, const Vec3& towards) {
    const Branch start = *std::exchange(start_, std::nullopt);
    if (start.HasStreetBeside(towards)) {
        Add(tools, start.Road()->Owner().Position());
        return true;
    }
    TrafficNode* arm = start.IsStreet() ? start.OpenEndTowards(towards) : start.ArmTowards(towards, newArms_);
    startsOnStreet_ = start.IsStreet() && !arm;
    if (startsOnStreet_) Add(tools, start.PlaceFrom(towards));
    else if (arm) Join(tools, *arm);
    return startsOnStreet_ || arm;
}

void StreetPen::EndAt(RoadTools& tools, const Branch& branch, const Vec3& tip) {
    if (TrafficNode* end = branch.OpenEndTowards(tip)) {
        Join(tools, *end);
    } else if (branch.IsStreet()) {
        Add(tools, branch.PlaceFrom(tip));
        if (!RunsRound(points_)) End(tools);
        else Log::Information("Go on to lead your street across this one, or press Return to end it here.");
    } else if (branch.HasStreetBeside(tip)) {  // which is lengthened, if it lies under the line
        Add(tools, branch.Road()->Owner().Position());
        End(tools);
    } else if (TrafficNode* arm = branch.ArmTowards(tip, newArms_)) {
        Join(tools, *arm);
    }
}

void StreetPen::Join(RoadTools& tools, TrafficNode& node) {
    if (&node == startsAt_) return Log::Information("This street begins at that node. End it somewhere else.");
    const Vec3 place = node.Owner().Position();
    if (points_.empty() && !continues_) {
        startsAt_ = node;
        points_ = {place};
        if (!lanes_.AreSet) lanes_ = {node.laneCount, node.isOneWay};
        return;
    }
    if (points_.size() == 1 && startsAt_) {
        const float metres = Distance(points_[0], place);
        if (metres < DrawnStreet::WidestGap && LeadOnTo(tools, node)) return;
        if (metres < ShortestStretch)
            return Log::Information("These two lie too near for a street between them. Drag one farther away first.");
    }
    endsAt_ = node;
    const bool isFixed = points_.size() == 1 && (startsAt_ || startsOnStreet_);
    if (!continues_ && !isFixed) points_.back() = IntoLine(node, points_.back());
    Add(tools, place);
    End(tools);
}

// Between two ends that lie so near, there is no room for a street. The street that ends at one of them leads on to the other.
bool StreetPen::LeadOnTo(RoadTools& tools, TrafficNode& node) {
    for (const auto& [from, to] : {std::pair(startsAt_.Get(), &node), {&node, startsAt_.Get()}}) {
        const std::optional<DrawnEnd> end = DrawnEnd::WithoutPlaces(from);
        if (!end || to->Owner().IsBelow(end->Street().Owner())) continue;  // no segment is its own neighbour
        const std::vector<Vec3> before = end->LineTo();
        if (!LeadEndAnew(*to, *end)) {
            end->SetLineTo(before);
            continue;
        }
        auto* roads = from->Owner().GetInParents<RoadParent>();
        TakeDirection(*to, from);
        roads->Join(*to, *from);
        WidenNewArms(tools);
        tools.MakeRoomToMerge(*roads);
        tools.Connect();
        *this = {};
        return true;
    }
    return false;
}

// The street is closed before anybody asks whether it has room: it may be the last stretch that crosses another one.
void StreetPen::Close(RoadTools& tools, const std::vector<Vec3>& ring) {
    DrawnStreet& street = street_->drawnStreet;
    const std::vector<Vec3> drawn = PathHelper::ControlPoints(*street.CustomPath());
    const auto setLine = [&](const std::vector<Vec3>& line) {
        for (const int end : {0, 1}) street_->TryToGetNode(end)->LeaveNeighbour();
        street.SetCustomPath(line);
    };
    setLine(ring);
    RoadSegmentCreator* rest = street.CloseCustomPath();
    if (!rest) return setLine(drawn);
    std::string fault = FindFault(*street_);
    if (fault.empty()) fault = FindFault(*rest);
    if (!fault.empty()) {
        wasRefused_ = hasBeenRefused_ = true;
        TellOfFault(std::move(fault), *street_, ring);
        tools.Placer().DestroySegment(*rest->Owner().Get<RoadSegment>());
        return setLine(drawn);
    }
    startsAt_ = nullptr;
    Finish(tools);
}

int StreetPen::EndToContinue(const Vec3& next) const { return end_ ? *end_ : street_->drawnStreet.EndToContinue(next); }

std::optional<Vec3> StreetPen::Tip(const Vec3& next) const {
    const Path* line = continues_ && street_ ? street_->drawnStreet.CustomPath() : nullptr;
    if (line) return EndToContinue(next) == 0 ? line->StartPosition() : line->EndPosition();
    if (start_) return start_->Point();
    return points_.empty() ? std::nullopt : std::optional(points_.back());
}

void StreetPen::Add(RoadTools& tools, const Vec3& point) {
    if (!points_.empty() && Distance(points_.back(), point) < ShortestStretch) return;
    points_.push_back(point);
    if (continues_) {
        if (!street_) return;
        before_.push_back(PathHelper::ControlPoints(*street_->drawnStreet.CustomPath()));
        end_ = EndToContinue(point);
        return street_->drawnStreet.ContinuePath(point, *end_);
    }
    if (points_.size() < 2) return;
    if (street_) street_->drawnStreet.SetCustomPath(points_);
    else BeginStreet(tools);
}

void StreetPen::BeginStreet(RoadTools& tools) {
    street_ = tools.AddStreet(points_, startsAt_ ? startsAt_.Get() : endsAt_.Get());
    if (!street_) return;
    if (!lanes_.AreSet) {
        lanes_ = {street_->laneCount, street_->drawnStreet.oneWay};
        return;
    }
    street_->laneCount = lanes_.Count;
    street_->drawnStreet.oneWay = lanes_.IsOneWay;
    tools.AfterChange(*street_, "oneWay");
}

void StreetPen::TakeBack() {
    wasRefused_ = false;
    if (endsAt_ && !newArms_.empty() && newArms_.back().Node == endsAt_) {
        RemoveArmsWithoutStreet(std::span(newArms_).last(1));
        newArms_.pop_back();
    }
    endsAt_ = nullptr;
    points_.pop_back();
    street_->drawnStreet.SetCustomPath(continues_ ? before_.back() : points_);
    if (continues_) before_.pop_back();
    if (before_.empty()) end_.reset();
}

bool StreetPen::HasChosenLanes() const {
    return lanes_.AreSet || (street_ && (street_->laneCount != lanes_.Count || street_->drawnStreet.oneWay != lanes_.IsOneWay));
}

std::string StreetPen::FindFault(RoadSegmentCreator& street) const {
    constexpr float Beside = 20;  // metres
    const std::vector<StreetWithoutRoom> places = FindPlacesWithoutRoom(street);
    const auto found = std::ranges::find_if(places, [&](const StreetWithoutRoom& one) {
        return hadNoRoom_.empty() || PathHelper::DistanceTo(hadNoRoom_, one.Place) > Beside;
    });
    return found != places.end() ? FaultOf(*found) : std::string();
}

void StreetPen::End(RoadTools& tools) {
    wasRefused_ = false;
    const bool hasDrawn = street_ && !(continues_ && before_.empty());
    if (!hasDrawn) return static_cast<void>(isDrawing_ = false);
    std::vector<Vec3> line = points_;
    if (continues_ && end_) line.insert(line.begin(), *end_ == 0 ? before_.front().front() : before_.front().back());
    std::vector<StreetPart> parts;
    if (line.size() > 1) parts = FindPartsBetweenJunctions(*street_, line, {startsAt_.Get(), endsAt_.Get()});
    if (!parts.empty()) {
        if (continues_) LeadOnAnew(tools);
        EndInParts(tools, std::move(parts));
    } else {
        EndWhole(tools, line);
    }
    if (!isDrawing_) WidenNewArms(tools);
}

// They get the lanes of their streets, unless the next junction lies too near. They begin narrow: else streets that only just
// fit between two junctions would be refused.
void StreetPen::WidenNewArms(RoadTools& tools) const {
    for (const auto& [arm, others] : newArms_) {
        const TrafficNode* end = arm ? NeighbourOf(*arm) : nullptr;
        if (!end || end->laneCount <= arm->laneCount) continue;
        const int before = std::exchange(arm->laneCount, end->laneCount);
        if (arm->Owner().GetInParents<RoadSegmentCreator>()->FindRoadInTheWay() == nullptr)
            tools.AfterChange(*arm, "laneCount");
        else arm->laneCount = before;
    }
}

// As if the street that is continued had stayed as it was, and another one had been drawn from its end.
void StreetPen::LeadOnAnew(RoadTools& tools) {
    street_->drawnStreet.SetCustomPath(before_.front());
    startsAt_ = street_->TryToGetNode(*end_);
    points_.insert(points_.begin(), startsAt_->Owner().Position());
    continues_ = false;
    before_.clear();
    BeginStreet(tools);
}

// As if it had been clicked alone, after the parts before it.
void StreetPen::TakeUp(const StreetPart& part, const StreetPen& whole) {
    isDrawing_ = true;
    startsAt_ = part.Start ? part.Start : whole.startsAt_;
    endsAt_ = part.End ? part.End : whole.endsAt_;
    startsOnStreet_ = whole.startsOnStreet_ && !part.Start;
    points_ = part.Line;
}

// The street ends at each junction on its way, and a new street like it begins behind.
void StreetPen::EndInParts(RoadTools& tools, std::vector<StreetPart> parts) {
    const StreetPen whole = *this;
    TakenArms arms = TakeArms(parts);
    if (!arms.Fault.empty()) {
        wasRefused_ = hasBeenRefused_ = true;
        return TellOfFault(std::move(arms.Fault), *street_, points_);
    }
    for (const Ref<TrafficNode>& node : {startsAt_, endsAt_})
        if (node) node->hasLostStreet = true;  // an arm that faces it gets its part, and not another street before that
    // The junctions have grown for their new arms, so there is less room beside them.
    tools.MakeRoomToMerge(*street_->Owner().GetInParents<RoadParent>());
    for (size_t i = 0; i < parts.size() && !wasRefused_; ++i) {
        TakeUp(parts[i], whole);
        Ref<RoadSegmentCreator> next;
        if (i + 1 < parts.size()) {
            next = street_->drawnStreet.SplitInto(points_, parts[i + 1].Line);
            next->Owner().SetActive(false);  // what is connected before its turn must not find its ends
        } else {
            street_->drawnStreet.SetCustomPath(points_);
        }
        EndWhole(tools, parts[i].Line);
        if (wasRefused_) {  // the rest of the line can be led elsewhere from here
            if (next) tools.Placer().DestroySegment(*next->Owner().Get<RoadSegment>());
            std::erase_if(arms.New, [&](const NewArm& arm) { return arm.Node == startsAt_; });
            endsAt_ = whole.endsAt_;
            points_.resize(1);
            points_.insert(points_.end(), whole.points_.begin() + static_cast<std::ptrdiff_t>(parts[i].Next),
                           whole.points_.end());
            street_->drawnStreet.SetCustomPath(points_);
        } else if (next) {
            next->Owner().SetActive(true);
            street_ = next;
        }
    }
    RemoveArmsWithoutStreet(arms.New);
    std::ranges::copy(arms.New, std::back_inserter(newArms_));
}

// Unless the designer has chosen lanes, a street gets those of the street that it lengthens.
void StreetPen::TakeLanesOfOpenEnd() {
    if (continues_ || HasChosenLanes()) return;
    for (const Ref<TrafficNode>& node : {startsAt_, endsAt_}) {
        if (!DrawnEnd::Of(node.Get())) continue;
        RoadTools::TakeLanes(*street_, points_, *node);
        return street_->Recalculate();
    }
}

// A street that is drawn on from the end of another one has the same rules.
static void TakeRules(const DrawnEnd& end, const TrafficNode& joined) {
    const std::optional<DrawnEnd> before = DrawnEnd::Of(&joined);
    if (!before) return;
    end.Street().straightRoadPathSpeedLimit = before->Street().straightRoadPathSpeedLimit;
    end.Street().straightRoadPriority = before->Street().straightRoadPriority;
    const LaneRules rules = LaneRules(before->Far().Node(), joined).ForLanes(end.Street().laneCount);
    rules.GiveTo({&end.Node(), &end.Far().Node()});
}

void StreetPen::EndWhole(RoadTools& tools, std::span<const Vec3> clicked) {
    const std::vector<Vec3> corners = PathHelper::ControlPoints(*street_->drawnStreet.CustomPath());
    const auto joined = std::pair(startsAt_, endsAt_);
    const std::tuple<int, float, float, bool, bool> lanes = street_->LaneSettings();
    const std::tuple<float, int, bool, float> limits = street_->LimitsAndFootpaths();
    const LaneRules rules(*street_->TryToGetNode(0), *street_->TryToGetNode(1));
    std::vector<MovedEnd> moved = MeetOthersAtCorners();
    TakeLanesOfOpenEnd();
    std::ranges::copy(LeadFromOthers(PathHelper::ControlPoints(*street_->drawnStreet.CustomPath())), std::back_inserter(moved));
    std::vector<LogLine> saidOfBends;  // which a refused street does not get
    {
        const LogCapture capture;
        street_->drawnStreet.RoundCustomPath();
        saidOfBends = capture.Lines();
    }
    // Before anybody asks for room: only streets for the same vehicles go on into each other, such as the tracks of a railway.
    if (const TrafficNode* joined = startsAt_ ? startsAt_.Get() : endsAt_.Get(); joined && !continues_)
        TakeRules(DrawnEnd::BothOf(*street_)[startsAt_ ? 0 : 1], *joined);
    std::string fault = FindFault(*street_);
    if (fault.empty()) {
        for (const LogLine& line : saidOfBends) Log::Write(line.Level, line.Text);
        return Finish(tools);
    }
    wasRefused_ = hasBeenRefused_ = true;
    std::tie(startsAt_, endsAt_) = joined;
    street_->LaneSettings() = lanes;
    street_->LimitsAndFootpaths() = limits;
    street_->Recalculate();
    street_->drawnStreet.SetCustomPath(corners);
    rules.GiveTo({street_->TryToGetNode(0), street_->TryToGetNode(1)});
    for (const auto& [node, before, rotation] : moved | std::views::reverse)
        node->Owner().GetInParents<RoadSegmentCreator>()->MoveTrafficNode(*node, before, rotation);
    TellOfFault(std::move(fault), *street_, clicked);
}

std::vector<MovedEnd> StreetPen::MeetOthersAtCorners() {
    std::vector<MovedEnd> moved;
    for (Ref<TrafficNode>* joined : {&startsAt_, &endsAt_}) {
        if (*joined || continues_) continue;
        const DrawnEnd end = DrawnEnd::BothOf(*street_)[joined == &endsAt_ ? 1 : 0];
        std::vector<Vec3> line = end.LineFrom();
        const std::optional<MovedEnd> met = MeetAtCorner(line, *street_);
        if (!met) continue;
        end.Far().SetLineTo(line);
        *joined = met->Node;
        moved.push_back(*met);
    }
    return moved;
}

std::vector<MovedEnd> StreetPen::LeadFromOthers(std::vector<Vec3> line) {
    std::vector<MovedEnd> moved;
    for (const Ref<TrafficNode>& node : {startsAt_, endsAt_}) {
        if (!node) continue;
        const Vec3 place = node->Owner().Position();
        const bool isLast = Distance(line.back(), place) < Distance(line.front(), place);
        if (isLast) std::ranges::reverse(line);
        if (!startsAt_ || !endsAt_) EndAhead(line, *node, street_->drawnStreet);
        moved.push_back(LeadOn(line, *node, *street_->TryToGetNode(0)));
        if (isLast) std::ranges::reverse(line);
    }
    if (!moved.empty()) street_->drawnStreet.SetCustomPath(line);
    return moved;
}

static void TellOfBridge(const RoadSegmentCreator& street) {
    if (const std::optional<Bridge> bridge = FindBridge(street)) {
        Log::Information("This street and another one cross at {:.0f}, {:.0f} as a bridge: they lie {:.1f} m above each other.",
                         bridge->Place.x, bridge->Place.z, bridge->Height);
    }
}

// Nobody gave a street of two clicks a shape, and the ends that it joins may lie aside of each other.
void StreetPen::JoinEnds(RoadTools& tools) {
    auto* roads = street_->Owner().GetInParents<RoadParent>();
    const std::array joined{startsAt_.Get(), endsAt_.Get()};
    for (const int end : {0, 1}) {
        TrafficNode& own = *street_->TryToGetNode(end);
        TakeDirection(*joined[end], &own);
        roads->Join(own, *joined[end]);
    }
    const bool isDirect = points_.size() == 2;
    if (isDirect && !LeadStreetAnew(*joined[0], tools.Placer())) LeadStreetAnew(*joined[1], tools.Placer());
}

void StreetPen::Finish(RoadTools& tools) {
    isDrawing_ = false;
    const bool joinsTwo = startsAt_ && endsAt_;
    if (joinsTwo) JoinEnds(tools);
    if (street_ && joinsTwo && TurnAgainstClock(*street_)) tools.AfterChange(*street_, "shouldRevertDirection");
    // Where a junction was removed, a street across joins its halves over the gap. Connected before it has its new junction, it
    // would be parted by an end that lies in that gap. Before a ring has its junctions, ends inside it that face each other
    // would get a street across it.
    if (street_) {
        TellOfBridge(*street_);
        // A junction that got an arm for it has grown over the ends of its streets. Cut like that, they would not join it
        // again.
        tools.MakeRoomToMerge(*street_->Owner().GetInParents<RoadParent>());
        LayJunctionsAlong(*street_, tools.Placer());
    }
    tools.Connect();
}

void StreetPen::Draw(DrawList& list, const PointerRay& pointer) const {
    const std::optional<Vec3> cursor = SnapUtils::GroundAt(pointer);
    const std::optional<Vec3> tip = isDrawing_ && cursor ? Tip(*cursor) : std::nullopt;
    if (tip) list.Arrow(*tip, *cursor, ui::Theme::Current().accent, 0.5f);
}

}  // namespace city
