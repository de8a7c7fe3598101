#pragma once

#include "city/road/IRelatedObjectProvider.h"
#include "city/road/RoadTypes.h"
#include "engine/base/Dictionary.h"
#include "engine/scene/Component.h"

#include <vector>

namespace city {

struct TrafficLightFrameData {
    std::vector<Ref<TrafficLightFrameBase>> TrafficLightFrames;
};

// A post with lamps. Its frames may follow different handlers: those under light index i follow handler i.
class TrafficLightObject : public Component, public IRelatedObjectProvider {
public:
    Ref<TrafficLightCrossroad> trafficLightCrossroad;
    int connectedId = 0;  // the crossroad's id; 0 when bound to none
    Dictionary<int, TrafficLightFrameData> trafficLightFrameData;
    bool autoRegister = true;  // while it is a scene object, its frames follow their handlers

    bool HasLightIndex(int index) const { return trafficLightFrameData.Contains(index); }
    const std::vector<Ref<TrafficLightFrameBase>>* GetLightFrames(int index) const;  // null when there are none
    std::vector<int> GetLightIndexes() const;
    int GetCurrentIndexFrame(const TrafficLightFrameBase& frame) const;  // -1 when it is not listed
    bool FrameHasIndex(const TrafficLightFrameBase& frame, int index) const { return GetCurrentIndexFrame(frame) == index; }
    bool ChangeFrameIndex(TrafficLightFrameBase& frame, int oldIndex, int newIndex);
    // Lists every frame of the post anew, each that many indexes further, the last ones back to the first.
    void SetIndexOffset(int indexOffset);
    void AssignInitialChilds() { SetIndexOffset(0); }
    void SetupInitialIndexes();

    void AssignCrossRoad(TrafficLightCrossroad* crossroad, bool reparent);
    bool RebindCrossroad();
    SceneObject* RelatedObject() const override;  // the crossroad's

    // With the service of the loaded scenes, if there is one. A second call changes nothing.
    void RegisterFrames();
    void RemoveFrames();

    void OnEnable() override;
    void OnDisable() override { RemoveFrames(); }

private:
    Ref<Component> service_;
    std::vector<std::pair<Ref<TrafficLightFrameBase>, int>> registered_;  // each with the id of its handler
};

}  // namespace city
