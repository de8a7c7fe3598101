#pragma once

#include "city/road/RoadParent.h"
#include "city/road/splines/RSBindings.h"
#include "city/road/splines/StreetPlan.h"

namespace city {

// Turns the layout of an outside road tool into segments: a drawn street for each spline, a crossroad where three or four of
// them meet, and a copy of a template for each custom piece. A derived class brings the tool's objects into the scene.
class RSGeneratorBase : public Component {
public:
    static constexpr float MinRecalcNodeDistance = 0.01f;  // points that lie nearer are one

    struct ErrorMessage {
        Ref<SceneObject> Source;
        std::string Message;
    };

    Ref<RoadParent> roadParent;  // the scene's first when unset, or a new one
    Ref<RSGeneratorConfig> config;
    Ref<SceneObject> sourceRoadParent;  // the tool's objects lie below it; below this one when unset
    std::vector<Ref<RSPrefabBinding>> customPrefabs;
    float minRoadLength = 12;
    float segmentOffset = 5;    // metres between two segments
    bool autoLaneCount = true;  // a road that names no count has as many lanes as fit; otherwise two
    float laneWidth = 4;
    float laneThreshold = 1;  // metres that may be missing to one more lane
    float minLaneWidth = 0.01f;
    bool autoRecalculateRoads = true;  // a layout is converted as soon as it has been read
    std::vector<std::string> ignoreRoadNames;

    // What the last conversion found.
    std::vector<Ref<RSSceneBinding>> generatedSegments;
    std::vector<Ref<RSSceneBinding>> lockedSegments;
    std::vector<Ref<RSSceneBinding>> duplicateHashSegments;  // their sources lie in one cell, and are told apart by name
    std::vector<ErrorMessage> failedSegments;
    std::vector<Ref<SceneObject>> notFoundObjects;  // pieces without a template, and locked segments without a source
    std::vector<Ref<SceneObject>> ignoredObjects;
    std::vector<Ref<TrafficNode>> deadEndNodes;  // cars vanish there

    virtual bool ReadLayout() = 0;  // false after an error in the log
    // Makes all segments anew that are not locked, or only this one. Then it connects and bakes them.
    void Generate(const RSSceneBinding* only = nullptr);

protected:
    SceneObject& SourceRoot() const { return sourceRoadParent ? *sourceRoadParent : Owner(); }

private:
    class Conversion;
};

}  // namespace city
