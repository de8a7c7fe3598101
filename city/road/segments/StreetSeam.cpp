/*
 * Finds the seam where one drawn street runs into another, and moves or removes it. At joins the
 * lines of both streets into one, and places are then counted in metres along it, at the middle of
 * the gap. MoveTo and MoveOn try places through PlanAt and give the first plan without an obstacle
 * to CutAnew, which lays both streets again. Close makes the first street take over the one behind
 * it. Parked rows are lifted off before the streets change and put back afterwards.
 */
#include "city/road/StreetSeam.h"

#include "city/road/DrawnEnd.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/StreetJunctions.h"
#include "city/road/parking/ParkedRows.h"
#include "city/road/segments/StreetCourses.h"

namespace city {

static constexpr float Step = 1;  // metre, in which a new place for a seam is sought

std::optional<StreetSeam> StreetSeam::At(TrafficNode& end) {
    constexpr float WidestGap = 20;  // metres, where lanes merge
    const std::optional<DrawnEnd> street = DrawnEnd::Of(&end), next = DrawnEnd::Of(NeighbourOf(end));
    if (!street || !next || &street->Street() == &next->Street()) return std::nullopt;
    StreetSeam seam;
    seam.end_ = end;
    seam.start_ = end.Owner().Position();
    seam.next_ = next->Node();
    seam.street_ = street->Street();
    seam.nextStreet_ = next->Street();
    seam.line_ = street->LineTo();
    const std::vector<Vec3> behind = next->LineFrom();
    // Measured before the second line is appended, because back() would then be its far end. Ends
    // 27 m apart give a gap of 20 m.
    seam.gap_ = std::clamp(Distance(seam.line_.back(), behind.front()), DrawnStreet::Gap, WidestGap);
    std::ranges::copy(behind, std::back_inserter(seam.line_));
    JoinStretches(seam.line_);
    return seam;
}

// An empty text means straight enough. A gap of 5 m gives a reach of 2.5 + 4 = 6.5 m, so 13 m are
// examined, and a stretch that only partly lies in them counts too. The cosine allows a turn of
// about 3 degrees.
std::string StreetSeam::FindBend(const std::vector<Vec3>& line, const Vec3& place, float gap) {
    constexpr float Lead = 4, LeastCosine = 0.9985f;  // metres that a cut lays anew on either side of the gap
    const float metres = PathHelper::MetresAlong(line, place), reach = gap / 2 + Lead;
    const int stretch = PathHelper::NearestStretch(line, place);
    // On the map: a slope may change.
    const auto headingOf = [&](size_t next) { return Normalized(Flat(line[next] - line[next - 1])); };
    const Vec3 along = headingOf(stretch + 1);
    float from = 0, to = 0;
    for (size_t i = 1; i < line.size(); ++i, from = to) {
        to += Distance(line[i - 1], line[i]);
        const bool isNear = to > metres - reach && from < metres + reach;
        if (isNear && Dot(headingOf(i), along) < LeastCosine)
            return fmt::format("The street bends there. {:.0f} m of it have to be straight.", 2 * reach);
    }
    return {};
}

// The allowance grows with the distance: a position 40 m from the old end may lie just under 10 m
// beside the line.
bool StreetSeam::LeadsTo(const Vec3& position) const {
    return PathHelper::DistanceTo(line_, position) < Distance(start_, position) / 4;
}

std::vector<Vec3> StreetSeam::WithOwnPlaces(std::vector<Vec3> places) const {
    for (const RoadSegmentCreator* street : {street_.Get(), nextStreet_.Get()})
        std::ranges::copy(PlacesOf(*street), std::back_inserter(places));
    return places;
}

float StreetSeam::MetresNow() const { return PathHelper::MetresAlong(line_, end_->Owner().Position()) + gap_ / 2; }

DrawnStreet::Cut StreetSeam::PlanAt(float metres, std::span<const Vec3> places) const {
    const Vec3 place = PathHelper::PointAlong(line_, metres);
    const std::string bend = FindBend(line_, place, gap_);
    return bend.empty() ? DrawnStreet::PlanCut(line_, places, place, gap_) : DrawnStreet::Cut{.Obstacle = bend};
}

void StreetSeam::CutAnew(DrawnStreet::Cut cut) {
    ParkedRows rows;
    for (RoadSegmentCreator* street : {street_.Get(), nextStreet_.Get()}) rows.TakeFrom(*street);
    DrawnEnd(*street_, *end_).SetLineTo(std::move(cut.Before));
    DrawnEnd(*nextStreet_, *next_).Far().SetLineTo(std::move(cut.Behind));
    if (auto* roads = street_->Owner().GetInParents<RoadParent>()) roads->Join(*end_, *next_);
    rows.PutBeside(std::array{street_.Get(), nextStreet_.Get()});
}

// Walks back from the wanted place towards the present one until a cut fits. From 50 to 53.5 it
// tries 53.5, 52.5, 51.5 and 50.5, then gives up and leaves the streets as they are. obstacle_
// keeps what stood at the wanted place, even when a nearer one was found.
void StreetSeam::MoveTo(const Vec3& position) {
    const std::vector<Vec3> places = WithOwnPlaces({});
    const float now = MetresNow();
    float metres = PathHelper::MetresAlong(line_, position) + gap_ / 2;
    DrawnStreet::Cut cut = PlanAt(metres, places);
    obstacle_ = cut.Obstacle;
    while (!cut.Obstacle.empty()) {
        if (std::abs(metres - now) <= Step) return;
        metres += metres < now ? Step : -Step;
        cut = PlanAt(metres, places);
    }
    CutAnew(std::move(cut));
}

void StreetSeam::MoveOn(float least, std::vector<Vec3> places) {
    constexpr float Leg = 10;  // metres, by which the next bend is still known for one
    places = WithOwnPlaces(std::move(places));
    const float now = MetresNow(), length = PathHelper::LengthOf(line_);
    // The first round wants 10 m more of straight line on either side. Only if it finds no place
    // along the whole rest of the line does the second accept the bare gap.
    for (const float straight : {gap_ + 2 * Leg, gap_}) {
        for (float metres = now + least; metres < length; metres += Step) {
            if (!FindBend(line_, PathHelper::PointAlong(line_, metres), straight).empty()) continue;
            DrawnStreet::Cut cut = PlanAt(metres, places);
            if (cut.Obstacle.empty()) return CutAnew(std::move(cut));
        }
    }
}

void StreetSeam::Close(RoadSegmentPlacer& placer) {
    ParkedRows rows;
    for (RoadSegmentCreator* street : {street_.Get(), nextStreet_.Get()}) rows.TakeFrom(*street);
    TakeStreetBehind(*street_, *nextStreet_, placer);
    std::vector<RoadSegmentCreator*> left{street_.Get()};
    // The street behind may be gone after the merge, so its reference is asked again before rows
    // are put beside it.
    if (nextStreet_) left.push_back(nextStreet_.Get());
    rows.PutBeside(left);
}

}  // namespace city
