#pragma once

#include "city/road/Path.h"
#include "city/road/PedestrianNode.h"
#include "city/road/TrafficNode.h"

#include <functional>
#include <optional>
#include <span>
#include <string>

namespace city {

class RoadSegmentCreator;
struct StreetBend;

// A street that follows a line between two nodes. Its custom path is that line, the middle of the road, and each lane has a
// control node for each of that path's. Segments of other kinds have no custom path, and nothing happens to them here.
class DrawnStreet {
public:
    bool oneWay = false;
    bool generateSpawnNodes = false;
    bool addAlongLine = false;  // a footpath on either side
    float lineNodeOffset = 0;   // moves the footpaths away from the road
    float nodeSpacing = 10;
    int straightRoadSelectedNodeIndex = 0;  // the ends that snap to a surface: 0 both, 1 the first, 2 the second
    bool joinsLanes = false;  // was laid between two roads that differ in their lanes, and follows them until it is changed
    bool customRoadSegmentCreated = false;  // the segment's first temporary path is the line

    explicit DrawnStreet(RoadSegmentCreator& segment) : segment_(segment) {}
    DrawnStreet(const DrawnStreet&) = delete;

    Path* CustomPath() const;  // null when this is no drawn street
    // The control points of the middle. Parking places make a custom segment of the street; then they are found from its lanes,
    // and there are none where those no longer run side by side.
    std::vector<Vec3> Line() const;
    void TakeUpAgain();  // once those places are gone
    // Makes this a drawn street through two or more points. Its ends look along the first and the last stretch.
    void SetCustomPath(std::span<const Vec3> points);
    void GenerateCustomTempPath();                                // a straight line, for two new nodes
    int EndToContinue(const Vec3& position) const;                // the open end; if both are open, or none, the nearer one
    void ContinuePath(const Vec3& position, int end);             // from that end, which leaves its neighbour
    void RoundCustomPath();                                       // corners become bends that vehicles can follow
    void RoundCustomPathAnew();                                   // also its old bends, which may have more room since
    std::vector<Vec3> Rounded(std::span<const Vec3> line) const;  // another line, in the same way
    float LeastRadius() const;                                    // of a bend, in metres
    float HalfWidth() const;                                      // metres from its middle in which no car may pass beside it
    float RadiusForLongVehicles() const;       // of a bend, in metres. Where it is less, they do not get round
    std::vector<Vec3> FindSharpBends() const;  // where long vehicles do not get round
    std::vector<Vec3> FindReturns() const;     // where the line comes back to a part of itself. Bends and bridges are none
    void WarnOfTraps() const;                  // sharp bends, a line that runs into itself, and people on its lanes
    // Makes two streets of it, with a gap around the point, which the next connection closes. Gives the second one, or null,
    // after a line in the log, too near an end or in a bend.
    static constexpr float Gap = 5;
    // Metres up to which the open ends of two streets that face each other are joined. Farther apart, both stay dead ends.
    static constexpr float WidestGap = 24;
    // Metres that a junction or a stop keeps from a parking place, so that cars can turn into it and out again.
    static constexpr float RoomBesidePlaces = 18;
    // Of the sharpest turn right behind an end. Whoever waits there behind a sharper one stands in the way of others.
    static constexpr float LeastCosineBehindEnd = 0.95f;
    struct Cut {
        std::vector<Vec3> Before, Behind;
        std::string Obstacle;  // why there is no room for it
    };
    static Cut PlanCut(std::span<const Vec3> line, std::span<const Vec3> places, const Vec3& point, float gap);
    RoadSegmentCreator* CutCustomPath(const Vec3& point, float gap = Gap);
    // Its parking places are taken up for the work, and laid again beside what it makes of the street. False when some have no
    // room there.
    bool ChangeBesidePlaces(const std::function<void()>& work);
    // Lanes lie apart in a bend, and close up on the whole way to the next control point. Those of a street with parking places
    // do so soon behind it, or they would come nearer to the places once the street is cut or joined.
    void CloseLanesUp();
    // Joins its ends to a ring with round corners. A second street takes a part of it, since no segment is its own neighbour.
    // Gives that one, or null, after a line in the log, when there is no room.
    RoadSegmentCreator* CloseCustomPath();
    void StripNodes();
    int StripNodes(float maxStripAngle, float minStripDistance);  // gives how many went
    void SnapToSurfaceCustomPath(const SceneObject* customSnapObject = nullptr);
    void RecalculateCustomPath(bool recreatePath, bool attachExternalPaths);  // after any change; lanes and footpaths are new
    void SetOffsetLanes(int localIndex);  // after that control node moved; lanes and footpaths follow
    void RecalculateCustomPaths();        // the same for all of them
    void CreateOffsetPaths();
    void ClearOffsetPaths();
    void CreateOffsetPedestrianNodes();
    Vec3 GetLaneOffset(int laneIndex, int side, const Vec3& cross) const;

    // Becomes a street through the first points, and gives another one like it through the others. What the far end was, such
    // as a stop, goes there, and so does its neighbour.
    RoadSegmentCreator& SplitInto(std::span<const Vec3> points, std::span<const Vec3> pointsOfOther);

private:
    void AlignCustomPath(bool recreatePath);
    template <typename Action>
    void IterateOffsetLanes(Action&& action);
    void CreateLanes(int position);
    std::vector<StreetBend> Bends() const;          // one for each control node
    std::optional<float> MetresToFootpath() const;  // from its middle. None without footpaths
    void WarnOfPeopleOnLanes() const;
    std::optional<Vec3> FindCornerBehindEnd() const;  // next to another segment, where tails reach into the lanes beside
    std::vector<Vec3> LineOfLanes() const;
    float WayFromMiddle(float toLeft, const StreetBend& bend) const;
    Vec3 PlaceBeside(int localIndex, float toLeft, const StreetBend& bend) const;
    void SetPathNodeOffset(int position, int laneIndex, Path& lane, int localIndex, const StreetBend& bend) const;
    void FollowControlNodes(int first, int last);
    std::vector<Vec3> FootpathPlaces(int side) const;
    PedestrianNode* CreateOffsetNode(const Vec3& place, PedestrianNode& previous);

    RoadSegmentCreator& segment_;
};

}  // namespace city
