#pragma once

#include "city/road/Path.h"
#include "city/road/RoadSegmentCreatorConfig.h"
#include "city/road/TrafficLightObject.h"
#include "city/road/TrafficNode.h"

#include <optional>
#include <vector>

namespace city {

class RoadSegmentCreator;

enum class LightLocation : int { Right, Left, RightLeft };  // seen along the node's forward axis
enum class LightType : int { Traffic = 1, Pedestrian = 2 };

// The lights of one arm.
struct LightObjectData {
    bool Enabled = true;
    LightPrefabType SelectedLightPrefabType = LightPrefabType::FourWay;
    city::LightLocation LightLocation = city::LightLocation::Right;
    Vec3 TrafficLightOffset{0, 0, 0};  // x: away from the road; z: out of the segment
    Vec3 PedestrianLightOffset{0, 0, 0};
    std::vector<float> AngleOffsets;     // degrees, one for each post
    std::vector<bool> FlipAngleOffsets;  // half a turn more
    int PedestrianAngleOffset = 90;

    int LocalLightCount() const { return LightLocation == city::LightLocation::RightLeft ? 2 : 1; }
    void Init();
};

// What a created post stands for.
struct LightObjectBindingData {
    int Index = -1;  // of the node
    int Side = 0;
    city::LightType LightType = city::LightType::Traffic;
};

// The posts at the arms of a segment: for cars, for pedestrians, and the arrows that hang on them. When each of them is
// green is the business of TrafficLightCrossroad. "Position" is a node's place in `createdTrafficNodes`.
class SegmentLights {
public:
    Ref<SceneObject> trafficLights;  // the objects below which the posts lie
    Ref<SceneObject> pedestrianLights;
    int minTrafficNodesCountForAddLight = 3;
    int selectedLightNodeIndex = -1;  // whose lights AddLightOffset and AddLightRotation change; -1: what all have in common
    LightObjectData commonLightObjectData;  // its offsets count for all nodes
    std::vector<LightObjectData> lightObjectDatas;
    std::vector<Ref<TrafficLightObject>> createdLights;
    std::vector<LightObjectBindingData> lightBinding;  // of the lights, in the same order

    explicit SegmentLights(RoadSegmentCreator& segment) : segment_(segment) {}
    SegmentLights(const SegmentLights&) = delete;

    void TryToAddLights();  // anew
    void ClearLights();
    void CheckLightData();
    LightObjectData& GetLightData(int position);
    LightObjectData& GetLightSettings(int position);               // -1: what all have in common
    void AddLightOffset(const Vec3& offset, LightType lightType);  // these two count when the lights are next made
    void AddLightRotation(const Quat& rotation, LightType lightType);
    static float ClampAngle(float angle);
    // Both change the settings of the post's node, and at once the posts that share them. False for a post of someone else.
    bool MoveLight(const TrafficLightObject& post, const Vec3& position);
    bool TurnLight(const TrafficLightObject& post, float degrees);

    // Gives the node to the handler of its road. Side -1: that of its direction.
    void SetLightSettings(int index, int side, TrafficNode& node);
    void FollowNode(const TrafficNode& node, const Vec3& position, const Quat& rotation);  // which is about to move there
    void ForgetLightsOf(int position);

    void GiveArrow(Path& path);
    void RemoveArrow(Path& path);
    // An arrow light belongs to a path, and those are made anew with most changes. The lanes that it joins find it again.
    struct ArrowPlace {
        int From, FromLane, To, ToLane;  // nodes by their local indexes
        float StartTimeOffset, EnabledDuration;
    };
    std::vector<ArrowPlace> TakeArrows();
    void GiveArrows(const std::vector<ArrowPlace>& arrows);

private:
    std::optional<LightObjectBindingData> SelectLight(const TrafficLightObject& post);
    template <typename Action>
    void IterateLights(int position, Action&& action) const;
    void CreatePedestrianLights();
    void CreateTrafficLights();
    void CreateArrowLights();
    TrafficLightObject* PlaceLight(const TrafficLightObject* prefab, SceneObject* parent, const Vec3& position,
                                   const Quat& rotation, int handlerIndex, const LightObjectBindingData& binding);

    RoadSegmentCreator& segment_;
};

}  // namespace city
