// The ends of streets that keep their course, and only come to an arm in another way.
#include "city/editor/roads/RoadTools.h"
#include "city/editor/roads/StreetEnds.h"
#include "city/road/DrawnEnd.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "engine/base/Log.h"
#include "engine/scene/PathInScene.h"

namespace city {

namespace {

using PathHelper::CutLine;

// These lead a cut street on to an end that is seen from there along `in`. None where cars could not follow.
using LineOn = std::optional<std::vector<Vec3>>;

LineOn StraightOn(CutLine cut, const Vec3& end, const Vec3& in, float least) {
    constexpr float Aside = 0.2f, Opposite = -0.999f, Level = 0.05f;  // metres; a cosine; metres
    const Vec3 way = Flat(end - cut.Point), along = Normalized(Flat(cut.Along));
    const float ahead = Dot(way, along);
    if (Length(way - along * ahead) > Aside || Dot(along, in) > Opposite || ahead < least - Aside) return std::nullopt;
    // It may lead up or down to there. What lies before the cut keeps its height.
    if (PathHelper::DistanceTo(std::array{cut.Left.back(), end}, cut.Point) > Level && ahead > Aside)
        cut.Left.push_back(cut.Point);
    cut.Left.push_back(end);
    return cut.Left;
}

LineOn BendOn(CutLine cut, const Vec3& end, const Vec3& in) {
    constexpr float BeforeBend = 12, Lead = 2;  // metres: in the first ones, lanes already move apart
    constexpr float LeastCosine = 0.5f;         // of the way to either end
    const Vec3 start = cut.Point + cut.Along * BeforeBend, last = end + in * Lead, way = NormalizedSafe(last - start);
    if (Dot(way, cut.Along) < LeastCosine || -Dot(way, in) < LeastCosine) return std::nullopt;
    const auto first = std::ssize(cut.Left);
    cut.Left.push_back(cut.Point);
    std::ranges::copy(BendBetween(start, cut.Along, last, in), std::back_inserter(cut.Left));
    cut.Left.push_back(end);
    PathHelper::RiseEvenly(std::span(cut.Left).subspan(first));
    return cut.Left;
}

// The end of a street on its way to an arm that lies elsewhere now.
class EndLedAnew {
public:
    EndLedAnew(const TrafficNode& arm, const DrawnEnd& end)
        : end_(end),
          street_(end.Street().drawnStreet),
          before_(end.LineTo()),
          risesEvenly_(!end.MetresToPlaces() && PathHelper::RisesEvenly(before_)),
          hadReturn_(!street_.FindReturns().empty()),
          bendsBefore_(street_.FindSharpBends()),
          in_(arm.Owner().Forward()),
          place_(arm.Owner().Position() + in_ * GapBetween(arm, end.Node())) {}

    bool Lead() {
        const std::optional<float> toPlaces = end_.MetresToPlaces();
        bool leadsOn = false;
        const bool keepsPlaces =
            street_.ChangeBesidePlaces([&] { leadsOn = toPlaces ? LeadFromPlaces(*toPlaces) : LeadFromMiddle(); });
        return leadsOn && keepsPlaces;
    }

private:
    // The fewer metres are laid anew, the more of its course is left. One that was dragged back is straight again.
    bool LeadFromMiddle() {
        const float farthest = std::min(RoomToMiddle(), Around);
        const auto leadOn = [&](const auto& lineFrom) {
            constexpr float Least = 25, Step = 7;  // metres
            for (float metres = Least; metres < farthest; metres += Step)
                if (TryToLay(lineFrom(CutAt(metres)))) return true;
            return false;
        };
        return leadOn([&](const CutLine& cut) { return StraightOn(cut, place_, in_, /*least=*/0); }) ||
               leadOn([&](const CutLine& cut) { return GentleBendOn(cut); }) ||
               leadOn([&](const CutLine& cut) { return BendOn(cut, place_, in_); }) || LeadRoundCorners();
    }
    // An S would come back on itself where the street lies far aside. Then it turns to the line of the arm, and again there.
    bool LeadRoundCorners() {
        constexpr float Widest = 30, Narrowest = 12, Step = 2;  // metres of street on either side of its corners
        for (float leg = Widest; leg >= Narrowest; leg -= Step)
            if (TryToLay(CornersOn(leg))) return true;
        return false;
    }
    LineOn CornersOn(float leg) const {
        const Vec3 out = Normalized(end_.LastStretch()), corner = place_ + in_ * leg;
        const float toCorner = std::max(Dot(before_.back() - corner, out), 0.0f);
        if (toCorner + leg > RoomToMiddle()) return std::nullopt;
        CutLine cut = CutAt(toCorner + leg);
        const std::vector<Vec3> bends = street_.Rounded(std::array{cut.Point, before_.back() - out * toCorner, corner, place_});
        std::ranges::copy(bends, std::back_inserter(cut.Left));
        return HasCorner(cut.Left) ? std::nullopt : LineOn(cut.Left);
    }
    float RoomToMiddle() const {
        constexpr float LeastLeft = 12;  // metres of a dead end that keep their course; it needs no second bend
        const float length = PathHelper::LengthOf(before_);
        return HasOpenEnd(end_.Street()) ? std::max(length - LeastLeft, length / 2) : length / 2;
    }
    LineOn GentleBendOn(const CutLine& cut) const {
        LineOn line = BendOn(cut, place_, in_);
        return line && !HasCorner(*line) ? line : std::nullopt;
    }
    bool LeadFromPlaces(float toPlaces) {
        constexpr float BesidePlaces = DrawnStreet::RoomBesidePlaces - DrawnStreet::Gap;  // metres
        // Before a bend, the outermost of several lanes moves far aside, and cars turn into the places from it.
        const float room = toPlaces - BesidePlaces, toBend = toPlaces - (end_.Node().laneCount > 1 ? BesidePlaces : 1);
        return TryToLay(StraightOn(CutAt(room), place_, in_, std::min(room, 0.0f))) ||
               TryToLay(BendOn(CutAt(std::min(toBend, Around)), place_, in_)) || TryToLay(BendOn(CutAt(toBend), place_, in_));
    }

    CutLine CutAt(float metres) const { return PathHelper::CutBefore(before_, metres, /*leastStretch=*/0.5f); }

    // Gives whether cars can follow the street there.
    bool TryToLay(LineOn line) {
        constexpr float SamePlace = 4;  // metres
        if (!line) return false;
        if (risesEvenly_) PathHelper::RiseEvenly(*line);
        end_.SetLineTo(*line);
        const auto isNew = [&](const Vec3& bend) {
            return std::ranges::none_of(bendsBefore_, [&](const Vec3& old) { return Distance(bend, old) < SamePlace; });
        };
        return (hadReturn_ || street_.FindReturns().empty()) && std::ranges::none_of(street_.FindSharpBends(), isNew);
    }

    static constexpr float Around = 60;  // metres, farther than which a street is not laid anew if it can be helped
    DrawnEnd end_;
    DrawnStreet& street_;
    std::vector<Vec3> before_;
    bool risesEvenly_;
    bool hadReturn_;
    std::vector<Vec3> bendsBefore_;
    Vec3 in_, place_;
};

}  // namespace

bool LeadEndAnew(const TrafficNode& arm, const DrawnEnd& end) { return EndLedAnew(arm, end).Lead(); }

void RoundBends(RoadSegmentCreator& street) {
    constexpr float Shortest = 5, InLine = 0.97f;  // metres of a stretch that says more than a direction; a cosine
    for (const DrawnEnd& end : DrawnEnd::BothOf(street)) {
        const TrafficNode* next = NeighbourOf(end.Node());
        std::vector<Vec3> line = end.LineFrom();
        if (line.size() > 2 && Distance(line[0], line[1]) < Shortest) line.erase(line.begin() + 1);
        const Vec3 in = -end.Node().Owner().Forward();
        if (!next || !AreInLine(*next, end.Node()) || Dot(Normalized(Flat(line[1] - line[0])), in) > InLine) continue;
        std::vector<Vec3> lead = LeadAway(*next, line[1], Distance(next->Owner().Position(), line[0]));
        lead.front() = line[0];
        line.erase(line.begin());
        line.insert(line.begin(), lead.begin(), lead.end());
        end.Far().SetLineTo(std::move(line));
    }
    street.drawnStreet.RoundCustomPathAnew();
}

static void LeadFromPlaces(TrafficNode& arm, const DrawnEnd& end, RoadParent& roads) {
    const std::string name = PathInScene(end.Street());
    const float toArm = Distance(arm.Owner().Position(), arm.Owner().GetInParents<RoadSegment>()->Owner().Position());
    const LogCapture silence;  // of places that find no room
    if (!LeadEndAnew(arm, end)) {
        throw ChangeRefused(fmt::format(
            "{} can't lead there from its parking places, so nothing was moved. The middle of a junction keeps {:.0f} m from them, "
            "and more where the street has to bend. Drag it less far, or remove them first.",
            name, std::ceil(toArm + DrawnStreet::RoomBesidePlaces)));
    }
    roads.Join(arm, end.Node());
}

void LeadParkedStreetsAnew(const RoadSegmentCreator& junction) {
    constexpr float Same = 0.1f;  // metres
    auto* roads = junction.Owner().GetInParents<RoadParent>();
    for (TrafficNode* arm : junction.Arms()) {
        const std::optional<DrawnEnd> street = roads ? DrawnEnd::Of(NeighbourOf(*arm)) : std::nullopt;
        if (!street || !street->MetresToPlaces()) continue;
        const TrafficNode& end = street->Node();
        const Vec3 way = end.Owner().Position() - arm->Owner().Position();
        const bool isThere =
            AreInLine(*arm, end) && std::abs(Length(Flat(way)) - GapBetween(*arm, end)) < Same && std::abs(way.y) < Same;
        if (!isThere) LeadFromPlaces(*arm, *street, *roads);
    }
}

// A street that was dragged along itself ends where its junction begins all the same. So does a short one that was dragged
// aside, had no room for its bends, and was cut back. Gives whether its length has changed.
static bool FitBefore(const TrafficNode& arm, const DrawnEnd& end) {
    constexpr float Longest = 40;  // metres
    const SceneObject& place = end.Node().Owner();
    const float lack = Dot(arm.Owner().Position() - place.Position(), place.Forward()) - DrawnStreet::Gap;
    if (GapBetween(arm, end.Node()) != DrawnStreet::Gap || std::abs(lack) < 1 || lack > Longest) return false;
    if (lack < 0) {
        if (end.Shorten(-lack)) return true;
        throw ChangeRefused(fmt::format("{} has no room there before its junction, so nothing was moved. Drag it less far.",
                                        PathInScene(end.Street())));
    }
    std::vector<Vec3> line = end.LineTo();
    line.back() += place.Forward() * lack;
    end.SetLineTo(std::move(line));
    return true;
}

// Where it has no room to bend, the end stays as it is.
static void BendTo(TrafficNode& arm, const DrawnEnd& end, RoadParent& roads) {
    const std::vector<Vec3> before = end.LineTo();
    if (!LeadEndAnew(arm, end)) end.SetLineTo(before);
    roads.Join(arm, end.Node());
}

void LeadMovedStreetBack(RoadSegmentCreator& street) {
    auto* roads = street.Owner().GetInParents<RoadParent>();
    if (!roads || street.drawnStreet.Line().empty()) return;
    for (const DrawnEnd& end : DrawnEnd::BothOf(street)) {
        TrafficNode* arm = NeighbourOf(end.Node());
        if (arm && !street.HasParkingPlaces() && FitBefore(*arm, end)) roads->Join(*arm, end.Node());
        if (!arm || AreInLine(*arm, end.Node())) continue;
        if (street.HasParkingPlaces()) {
            LeadFromPlaces(*arm, end, *roads);
            continue;
        }
        BendTo(*arm, end, *roads);
    }
}

std::vector<Ref<TrafficNode>> OpenEndsOfStreets(const RoadParent& roads) {
    std::vector<Ref<TrafficNode>> open;
    for (TrafficNode* node : roads.Owner().GetAllInChildren<TrafficNode>())
        if (!NeighbourOf(*node) && DrawnEnd::Of(node)) open.emplace_back(node);
    return open;
}

}  // namespace city
