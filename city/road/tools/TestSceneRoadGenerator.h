#pragma once

#include "city/road/RoadSegmentCreator.h"

namespace city {

enum class SegmentType : int { Crossroad, CrossRoadT, TurnRoad, StraightRoad };

// What a generated city is made of, for one kind of segment.
struct RoadGeneratorPrefab {
    Ref<RoadSegmentCreator> Prefab;
    Ref<SceneObject> RoadViewPrefab;  // what the road looks like
    float AngleOffset = 0;            // degrees, for templates that lie differently
};

class RoadGeneratorPrefabContainer : public SettingsAsset {
public:
    float straightRoadOffset = 4.07872f;  // metres that the picture of a street is shorter than the street
    std::string lightParentName = "Lights";
    Dictionary<SegmentType, RoadGeneratorPrefab> generatorPrefabDictionary;
};

// Lays out a city on a grid, connects it and bakes it. Not playing, or in a test.
class TestSceneRoadGenerator : public Component {
public:
    Ref<RoadParent> roadParent;
    Ref<SceneObject> lightParent;
    bool pedestrianSupported = false;
    float createOffset = 10;   // metres between neighbouring segments
    int squareCount = 5;       // segments from left to right
    int rowCount = 0;          // segments from front to back; 0: as many
    float missingStreets = 0;  // the share of the inner streets that is left out: makes straights and more T-junctions
    int seed = 1;              // for those
    bool addGraphicsRoad = true;
    Ref<RoadGeneratorPrefabContainer> roadGeneratorPrefabContainer;
    // With these, the border and every so many streets are avenues; the streets between them are made of other
    // templates, and the places where both meet of templates whose z axis is the avenue.
    int avenueEvery = 0;
    Ref<RoadGeneratorPrefabContainer> sideStreetPrefabContainer;
    Ref<RoadGeneratorPrefabContainer> avenueAndSideStreetPrefabContainer;
    std::vector<Ref<RoadSegmentCreator>> createdSegments;
    std::vector<Ref<SceneObject>> additionalObjects;

    void UpdateExistSegments();  // takes over what lies in the scene
    void Create();
    void LaySegments();  // the first step of Create: nothing is connected or baked
    void Clear();
    RoadSegmentCreator* CreateSegment(int x, int y);
    void AddStraightRoads();  // what the streets between the segments look like

private:
    struct Cell {
        SegmentType Type;
        int QuarterTurns;
        const RoadGeneratorPrefabContainer* Templates;
    };

    int RowCount() const { return rowCount > 0 ? rowCount : squareCount; }
    bool IsAvenue(int line, int lineCount) const;
    bool HasStreet(int x, int y, int direction) const;
    Cell FindCell(int x, int y) const;
    void AddGraphics(const RoadGeneratorPrefab* prefab, const Vec3& position, const Quat& rotation, float length);
};

}  // namespace city
