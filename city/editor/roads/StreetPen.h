#pragma once

#include "city/editor/roads/StreetEnds.h"
#include "city/editor/roads/StreetParts.h"
#include "city/road/PointerRay.h"

namespace engine {
class DrawList;
}

namespace city {

// Draws a street click by click. A click on the free node of a segment lets the street begin or end before that node, one on
// another street or on a junction makes such a node there first, and one on the node where it began closes it to a ring.
class StreetPen {
public:
    void Begin();
    void Continue(RoadSegmentCreator& street);  // at its open end, or at the one that is nearer to the first click
    void Click(RoadTools& tools, const PointerRay& pointer, Object* target);
    // Goes on, after a line in the log, while the street would cross another one where no junction fits.
    void End(RoadTools& tools);
    bool WasRefused() const { return wasRefused_; }          // to end or to close, and not changed since
    void ForgetRefusal() { wasRefused_ = false; }            // its fields have changed
    bool HasBeenRefused() const { return hasBeenRefused_; }  // it may have been changed since

    // The lanes of a street that has no stretch yet. Unless the designer sets them, they are like those of the road that the
    // street continues.
    struct FirstLanes {
        int Count = 1;
        bool IsOneWay = false, AreSet = false;
    };
    FirstLanes& Lanes() { return lanes_; }

    bool CanTakeBack() const { return HasStreet() && (continues_ ? !before_.empty() : points_.size() > 2); }
    void TakeBack();  // the last point

    bool HasBegun() const { return isDrawing_ && (start_ || !points_.empty()); }
    // A junction has got an arm for a first stretch whose other end was refused.
    bool HasArmWithoutStretch() const { return !continues_ && points_.size() < 2 && !newArms_.empty(); }

    bool IsDrawing() const { return isDrawing_; }
    bool HasStreet() const { return isDrawing_ && street_; }
    RoadSegmentCreator* Street() const;  // null until it has two points
    void Draw(DrawList& list, const PointerRay& pointer) const;

private:
    bool IsOwnEnd(const TrafficNode& node) const;
    std::vector<Vec3> RingClosedAt(const TrafficNode& node) const;  // that a click on the node makes; empty: none
    bool LeaveStart(RoadTools& tools, const Vec3& towards);
    void EndAt(RoadTools& tools, const Branch& branch, const Vec3& tip);
    void EndWhole(RoadTools& tools, std::span<const Vec3> clicked);
    void LeadOnAnew(RoadTools& tools);
    void EndInParts(RoadTools& tools, std::vector<StreetPart> parts);  // which lead from junction to junction
    void TakeUp(const StreetPart& part, const StreetPen& whole);
    std::string FindFault(RoadSegmentCreator& street) const;  // that leaves it no room; empty: there is none
    std::vector<MovedEnd> MeetOthersAtCorners();
    std::vector<MovedEnd> LeadFromOthers(std::vector<Vec3> line);
    bool HasChosenLanes() const;  // somebody, for this street
    void TakeLanesOfOpenEnd();
    void WidenNewArms(RoadTools& tools) const;
    void JoinEnds(RoadTools& tools);
    void Finish(RoadTools& tools);
    void Join(RoadTools& tools, TrafficNode& node);
    bool LeadOnTo(RoadTools& tools, TrafficNode& node);
    void Close(RoadTools& tools, const std::vector<Vec3>& ring);
    void Add(RoadTools& tools, const Vec3& point);
    void BeginStreet(RoadTools& tools);
    int EndToContinue(const Vec3& next) const;
    std::optional<Vec3> Tip(const Vec3& next) const;  // where the next stretch begins; none before the first click

    bool isDrawing_ = false, continues_ = false;
    FirstLanes lanes_;             // that it began with
    std::vector<Vec3> hadNoRoom_;  // the line that is continued, if it had no room before
    bool wasRefused_ = false, hasBeenRefused_ = false;
    std::vector<Vec3> points_;
    std::vector<std::vector<Vec3>> before_;  // the line that is continued, before each point
    std::optional<int> end_;                 // of that line
    Ref<RoadSegmentCreator> street_;
    Ref<TrafficNode> startsAt_, endsAt_;  // of other roads
    std::vector<NewArm> newArms_;         // of junctions that were there
    std::optional<Branch> start_;         // until a second click says in which way
    bool startsOnStreet_ = false;         // which gets a junction there
};

}  // namespace city
