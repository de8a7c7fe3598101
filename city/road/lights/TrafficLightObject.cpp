/*
 * Keeps the frames of one post grouped by light index and signs them up with the light service.
 * Handlers read the groups through GetLightFrames, and the other methods regroup them. A frame
 * listens under connectedId plus its index, so AssignCrossRoad or RebindCrossroad has to set
 * connectedId before RegisterFrames runs. RemoveFrames undoes exactly what was registered.
 */
#include "city/road/TrafficLightObject.h"

#include "city/road/TrafficLightCrossroad.h"
#include "city/road/lights/TrafficLightFrameBase.h"
#include "city/utility/CollectionExtension.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

RECORD(TrafficLightFrameData) { field("TrafficLightFrames", &TrafficLightFrameData::TrafficLightFrames); }
COMPONENT(TrafficLightObject) {
    field("trafficLightCrossroad", &TrafficLightObject::trafficLightCrossroad);
    field("connectedId", &TrafficLightObject::connectedId).Hidden();
    field("trafficLightFrameData", &TrafficLightObject::trafficLightFrameData);
    field("autoRegister", &TrafficLightObject::autoRegister).Help("Outside the SubScene it follows its handlers by their ids");
}

const std::vector<Ref<TrafficLightFrameBase>>* TrafficLightObject::GetLightFrames(int index) const {
    const TrafficLightFrameData* data = trafficLightFrameData.Find(index);
    return data ? &data->TrafficLightFrames : nullptr;
}

std::vector<int> TrafficLightObject::GetLightIndexes() const {
    std::vector<int> indexes;
    for (const auto& [index, data] : trafficLightFrameData) indexes.push_back(index);
    return indexes;
}

// Returns -1 for a frame that is listed nowhere, which SetIndexOffset relies on.
int TrafficLightObject::GetCurrentIndexFrame(const TrafficLightFrameBase& frame) const {
    for (const auto& [index, data] : trafficLightFrameData) {
        const auto& frames = data.TrafficLightFrames;
        if (std::ranges::find(frames, &frame, &Ref<TrafficLightFrameBase>::Get) != frames.end()) return index;
    }
    return -1;
}

bool TrafficLightObject::ChangeFrameIndex(TrafficLightFrameBase& frame, int oldIndex, int newIndex) {
    TrafficLightFrameData* old = trafficLightFrameData.Find(oldIndex);
    if (!old || !CollectionExtension::TryToRemove(old->TrafficLightFrames, frame)) return false;
    // An emptied group is dropped, so GetLightIndexes does not name an index without frames. The
    // pointer old must not be used after this.
    if (old->TrafficLightFrames.empty()) trafficLightFrameData.Remove(oldIndex);
    CollectionExtension::TryToAdd(trafficLightFrameData[newIndex].TrafficLightFrames, frame);
    return true;
}

void TrafficLightObject::SetIndexOffset(int indexOffset) {
    struct Place {
        TrafficLightFrameBase* Frame;
        int Index;
    };
    // The indexes are gathered before the map is cleared, because GetCurrentIndexFrame reads them
    // from it.
    std::vector<Place> places;
    // At least two indexes, so that an offset of 1 moves a post with index 0 alone to index 1.
    int count = 2;
    for (TrafficLightFrameBase* frame : Owner().GetAllInChildren<TrafficLightFrameBase>()) {
        const int listed = GetCurrentIndexFrame(*frame);
        places.push_back({frame, listed != -1 ? listed : frame->initialLightIndex});
        count = std::max(count, places.back().Index + 1);
    }
    trafficLightFrameData.Clear();
    for (const Place& place : places) {
        // The remainder keeps the sign in C++. With count 2, index 0 and offset -1 it is -1, and
        // adding count gives 1.
        const int index = (place.Index + indexOffset) % count;
        trafficLightFrameData[index < 0 ? index + count : index].TrafficLightFrames.push_back(place.Frame);
    }
}

void TrafficLightObject::SetupInitialIndexes() {
    for (const auto& [index, data] : trafficLightFrameData) {
        for (const Ref<TrafficLightFrameBase>& frame : data.TrafficLightFrames) {
            if (frame) frame->initialLightIndex = index;
        }
    }
}

void TrafficLightObject::AssignCrossRoad(TrafficLightCrossroad* crossroad, bool reparent) {
    trafficLightCrossroad = crossroad;
    if (!crossroad) {
        // Cleared here because RebindCrossroad keeps the old id when there is no crossroad.
        // RegisterFrames takes 0 as not connected.
        connectedId = 0;
        return;
    }
    RebindCrossroad();
    if (reparent && crossroad->trafficLightParent) Owner().SetParent(crossroad->trafficLightParent.Get());
}

// Without a crossroad to ask, the stored id stays in force. The result tells whether the id has
// changed.
bool TrafficLightObject::RebindCrossroad() {
    const int id = trafficLightCrossroad ? trafficLightCrossroad->UniqueId() : connectedId;
    return std::exchange(connectedId, id) != id;
}

SceneObject* TrafficLightObject::RelatedObject() const {
    return trafficLightCrossroad ? &trafficLightCrossroad->Owner() : nullptr;
}

void TrafficLightObject::OnEnable() {
    if (autoRegister) RegisterFrames();
}

void TrafficLightObject::RegisterFrames() {
    // A service that is already set means that the frames are registered, so a second call does
    // nothing until RemoveFrames has run.
    auto* service = service_ || connectedId == 0 ? nullptr : GetStage().FindFirst<ITrafficLightService>();
    if (!service) return;
    service_ = dynamic_cast<Component*>(service);
    registered_.clear();
    for (const auto& [index, data] : trafficLightFrameData) {
        for (const Ref<TrafficLightFrameBase>& frame : data.TrafficLightFrames) {
            if (!frame) continue;
            // The id is stored with the frame, since connectedId or the groups may change before
            // RemoveFrames. With connectedId 100 and index 1 it is 101.
            registered_.emplace_back(frame, connectedId + index);
            service->AddListener(*frame, connectedId + index);
        }
    }
}

void TrafficLightObject::RemoveFrames() {
    // Both members are emptied as they are read, so a repeated call finds nothing to remove.
    auto* service = dynamic_cast<ITrafficLightService*>(std::exchange(service_, {}).Get());
    for (const auto& [frame, id] : std::exchange(registered_, {}))
        if (service && frame) service->RemoveListener(*frame, id);
}

}  // namespace city
