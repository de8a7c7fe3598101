#pragma once

#include "city/graph/PathGraph.h"
#include "city/traffic/Components.h"

#include <optional>
#include <vector>

// Cars drive round one that keeps to no path and leaves no lane free in their direction: out onto the oncoming lane, past it,
// and back.
namespace city {

// The street ahead of a car, up to the next crossing. It may be laid in pieces. Places in it are told in metres from the start
// of the car's path, and in metres towards the oncoming lane.
class StreetAhead {
public:
    struct Piece {
        int Path;
        float Start;
    };
    struct Spot {
        int Path = -1;
        Vec3 Position, Ahead, Aside;
        float LaneWidth = 0;  // 0: no oncoming lane lies beside
    };
    struct Place {
        float Along, Aside;
    };

    // A path that leads over a crossing begins a street, too, if that has only one lane. `way`: over the next crossing.
    StreetAhead(const PathGraph& graph, int path, int way = -1);
    // Where a car drives that comes from its path onto the next one, with or without an oncoming lane.
    static StreetAhead OfRoute(const PathGraph& graph, int path, int next);

    bool HasOncomingLane() const { return !pieces_.empty(); }
    float Begin() const { return begin_; }  // behind the crossing
    float End() const { return end_; }
    float Last() const;                      // also of the way over the crossing
    bool GoesOn() const { return goesOn_; }  // over the crossing
    std::span<const Piece> Pieces() const { return std::span(pieces_).first(pieces_.size() - goesOn_); }
    Spot At(float along) const;
    int OncomingLaneAt(float along) const;  // or the nearest one
    Place Find(const Vec3& point) const;

private:
    explicit StreetAhead(const PathGraph& graph) : graph_(graph) {}
    void Append(int piece);

    const PathGraph& graph_;
    std::vector<Piece> pieces_;
    float begin_ = 0, end_ = 0;
    bool goesOn_ = false;
};

// The piece of the street from whose start there are so many metres to a place along the path, or else its first one. Whoever
// stands near the start of a piece has come from those before, and may have to back up onto them.
int FindStreetBefore(const PathGraph& graph, int path, float along, float metres);
constexpr float RoomBehindCars = 20;

// What a car covers of a street.
struct StretchTaken {
    struct Opposite {
        float From, To, Right;
    };
    float From, To;
    float Right, Left;                       // towards the oncoming lane, as far as it reaches to the sides
    float Bend = 0;                          // of the street there, towards the oncoming lane: radians a metre
    float LaneWidth = 0;                     // 0: no oncoming lane lies beside
    std::optional<Opposite> Before, Behind;  // the next ones that stand in the oncoming lane
    float Next = INFINITY;                   // where a car has to turn out again, for one that stands farther on
};
StretchTaken FindStretchOf(const StreetAhead& street, const Vec3& position, const Quat& rotation, const Vec3& size);

// How far a car may go before it is too near to get round the other one.
float FindLastPlaceToTurnOut(const Vec3& size, const StretchTaken& taken);
// That a car needs on a straight street, to come so far aside.
float FindMetresToTurnOut(const Vec3& size, float aside);
constexpr float CastMargin = 0.4f;     // metres that casts are wider than the car, on each side
constexpr float TurnOutTolerance = 1;  // metres: it may have stopped there while somebody sat in the other one

// That its way keeps from all others, on each side of the car.
constexpr float RoomBesideWay = 0.25f;

// Where a car stands that comes up to the other one without going round it, at the latest.
float FindLastPlaceToStop(const Vec3& size, const StretchTaken& taken);

bool IsInOncomingLane(const StreetAhead& street, const Vec3& size, const StretchTaken& taken);

// The stretch of this lane in which those on the other side get round a car that stands in theirs.
struct StretchNeeded {
    float From, To;
    bool HasQueue = false;  // somebody waits for it
};
StretchNeeded FindStretchNeeded(const Vec3& sizeOfOthers, const StretchTaken& taken);

struct WayRound {
    // Instead of one of the points: the car has not left its lane yet, or it is back.
    static constexpr int FollowsLane = 0, Arrived = TrafficWayRoundComponent::Legs;

    decltype(TrafficWayRoundComponent::Points) Points;
    int First = 0;  // of the points, that it drives to; it may still follow its lane
    // Where it sets out, turns into the oncoming lane, is clear of that, and is back in its own.
    float Begin = 0, Out = 0, Clear = 0, End = 0;
    bool KeepsLane = false;  // the other one leaves enough room in that
    bool Squeezes = false;   // it may lead between that one and those who stand in the oncoming lane
};
// For the car; what it gets round is still to be told.
TrafficWayRoundComponent FollowWay(const StreetAhead& street, const WayRound& way);
inline std::span<const Vec3> PointsToDriveTo(const WayRound& way) {
    return std::span(way.Points).first(TrafficWayRoundComponent::Legs).subspan(way.First);
}
// Just before a crossing, the car comes back in that. None: it is too near to turn out, or the oncoming lane is too narrow.
std::optional<WayRound> FindWayRound(const StreetAhead& street, const Vec3& car, const Vec3& size, const StretchTaken& taken);
// So far aside of its lane, whatever is there: towards the oncoming lane, or below 0 away from that. The car may have begun to
// turn out, or be beside the other one.
WayRound FindWayAside(const StreetAhead& street, const Vec3& car, const Vec3& size, const StretchTaken& taken, float aside);

}  // namespace city
