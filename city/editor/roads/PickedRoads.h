#pragma once

#include "city/editor/roads/RoadTools.h"

#include <optional>

// What a picked object or component is to the tools for roads.
namespace city {

class ParkingLineBuilder;

template <typename T>
T* PartOf(Object& picked) {
    return ObjectOf(picked).Get<T>();
}

struct ControlNode {
    Path* Line = nullptr;
    int Index = 0;
};

RoadSegmentCreator* CreatorOf(Object& picked);
// Only while it has a draft does the builder stand for something else than its segment.
ParkingLineBuilder* DraftOf(Object& picked);
std::optional<ControlNode> ControlNodeOf(Object& picked);
bool IsConnected(const SceneObject& segment);
// The short segment with a stop that lies in a straight street between two others.
bool IsPieceWithStop(const RoadSegmentCreator& segment);
// The neighbour, or the one beyond a street that only joins lanes, and is laid anew once its ends are connected.
TrafficNode* NextSegmentFrom(const TrafficNode& arm);

}  // namespace city
