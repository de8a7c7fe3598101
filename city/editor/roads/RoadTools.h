#pragma once

#include "city/editor/roads/DraggedSeam.h"
#include "city/editor/roads/JunctionRoom.h"
#include "city/road/PointerRay.h"
#include "city/road/RoadTypes.h"
#include "engine/input/Buttons.h"
#include "engine/render/Rgb.h"
#include "engine/scene/Event.h"
#include "engine/scene/SceneObject.h"

#include <functional>
#include <span>
#include <stdexcept>

namespace city {

class PedestrianNodeCreator;
class RoadSegmentCreator;
class RoadSegmentPlacer;

// What was asked for can't be done. The view takes the whole change back, and says why.
struct ChangeRefused : std::runtime_error {
    using std::runtime_error::runtime_error;
};

inline constexpr Color WalkColor = Rgb(0xD95FC4);

// What is picked is a component, or an object as a whole.
SceneObject& ObjectOf(Object& picked);
Object* MainPartOf(Object* picked);  // for an object, the component that says most about it
Vec3 PlaceOf(Object& picked);
// The line whose control nodes belong to it: a path's own, that of a control node, or the middle of a drawn street.
Path* LineOf(Object& picked);

// A lane between two crossings, where a line can be led through, and a stop or parking places may have room.
bool IsLaneOfStreet(const Path& path);

// What the gestures of the editing view do to roads. Whatever is no part of a road simply moves, turns and goes.
class RoadTools {
public:
    // A placer and a creator of pedestrian nodes that the scene lacks lie below `shelf`, until they are first used.
    RoadTools(Scene& scene, SceneObject& shelf);
    void WorkOn(Scene& scene) {  // in place of the one before, which is gone
        scene_ = &scene;
        drag_ = {};
    }

    Stage& GetStage() const { return shelf_.GetStage(); }
    RoadSegmentPlacer& Placer();
    PedestrianNodeCreator& Footpaths();
    std::vector<SceneObject*> Unused();
    Key SelectNodeKey();
    Event<PedestrianNode&> OnNodeSelected;

    static std::vector<std::string> TemplateNames();  // what can be placed: segments of roads, then props
    SceneObject* Place(std::string_view templateName, const Vec3& position);
    RoadSegmentCreator* AddGenerator(const Vec3& position);
    RoadSegmentCreator* AddStreet(std::span<const Vec3> points, const TrafficNode* like);  // null: one lane each way
    // Before the lanes of a street through these points are made: they become like those of the road that it continues.
    static void TakeLanes(RoadSegmentCreator& street, std::span<const Vec3> points, const TrafficNode& like);
    void SpawnPedestrianNode(const PointerRay& pointer);
    SceneObject* AddControlNode(Path& path, const Vec3& near);  // null on a curve, whose number of them is fixed

    static bool CanMove(Object& picked);
    Vec3 Snapped(Object& picked, const Vec3& start, const Vec3& offset);  // where a drag takes it
    void Move(Object& picked, const Vec3& position);
    void EndMove(Object& picked);  // after the last of several moves. May throw ChangeRefused
    static float TurnStepOf(Object& picked);
    void Turn(Object& picked, float degrees);
    Object* Delete(Object& picked);  // gives what is picked next
    void AfterChange(Component& component, std::string_view field);

    // Also lays streets anew that pass a new neighbour by, or whose lanes have changed. A long one that loses lanes on its way
    // becomes a drawn street, whose lanes run side by side to its last metres.
    void Connect();
    void ConnectAndBake();
    // The ends of streets give way to lanes that merge, and to junctions that have grown over them.
    bool MakeRoomToMerge(RoadParent& roads);    // gives whether there was any to make
    void Rebuild(RoadSegmentCreator& creator);  // recalculates it, and connects it again if it was connected
    void MakeRoomForLanes(const std::vector<RoadSegmentCreator*>& junctions);  // which then are custom ones

private:
    void Use(Component& tool);
    void EnsureRoads();
    bool MakeRoomAtEnds(RoadParent& roads, bool withStops);  // of streets: either those with a stop, or the others
    // These give what is picked next, as Delete does.
    static Object* DeleteControlNode(Object& picked, Path& line, int index);
    Object* DeleteArm(TrafficNode& arm, RoadSegmentCreator& segment);
    Object* DeletePath(Path& path);
    void DeletePedestrianNode(PedestrianNode& node);
    void DeleteSegment(RoadSegment& segment);
    void DeleteStreetFrom(TrafficNode& node);  // to the next segment
    void LetGo(Object& picked);
    void MoveArm(TrafficNode& arm, RoadSegmentCreator& segment, const Vec3& position);
    bool MoveAlongStreet(TrafficNode& node, RoadSegmentCreator& segment, const Vec3& position);  // false: it moves freely
    bool DeleteStop(TrafficNode& node, RoadSegmentCreator& segment);
    void MoveSegment(RoadSegmentCreator& segment, const Vec3& offset);
    void ConnectMoved(Object& segment);
    void TurnJunction(RoadSegmentCreator& junction, float degrees);
    void AfterLaneChange(RoadSegmentCreator& street, const TrafficNode& node, std::string_view field);
    void RebuildOtherWay(const std::vector<RoadSegmentCreator*>& streets);
    void KeepNeighbours(const std::vector<RoadSegmentCreator*>& segments, const std::function<void()>& work);
    static std::vector<TrafficNode*> StreetEndsBefore(const RoadSegmentCreator& segment);
    bool LayStreetsThatJoinLanes(RoadParent& roads);
    void RemoveStreetsThatJoined(RoadParent& roads);
    void MoveControlNode(Path& path, int index, const Vec3& position);
    void MovePedestrianNode(PedestrianNode& node, const Vec3& position);
    Vec3 AlignedWithOthers(const RoadSegment& segment, const Vec3& wanted, Vec3 snapped) const;

    Scene* scene_;
    SceneObject& shelf_;
    Ref<RoadSegmentPlacer> placer_;
    Ref<PedestrianNodeCreator> footpaths_;
    struct Drag {
        std::optional<DraggedSeam> Seam;
        std::vector<std::string> LostDrafts;                // as lines for its designer
        std::optional<std::vector<Ref<TrafficNode>>> Cuts;  // in the streets of the segment that is dragged
        std::vector<StreetBefore> StreetsAround;            // that segment
    };
    Drag drag_;  // until EndMove
};

}  // namespace city
