#pragma once

#include "city/City.h"
#include "engine/render/DrawList.h"

namespace engine {
class SceneObject;
class Stage;
}  // namespace engine

namespace city {

constexpr float PavementWidth = 4;  // metres from the kerb to the houses

constexpr float TrackWidth = 3.6f;  // of the ballast
constexpr float RailGauge = 1.44f;

// The layers of the draw list, from the ground up.
enum RoadLayer {
    TrackLayer,
    PavementLayer,
    AsphaltLayer,
    RailBedLayer,
    RailLayer,
    MarkingLayer,
    CrosswalkLayer,
    PathLayer,
    WalkLayer,
    LightLayer,
};

struct RoadPictureSettings {
    float Seconds = 0;        // into the light cycles
    bool Paths = true;        // the lines that cars follow
    bool Pedestrians = true;  // where one can walk
};

class Path;
// A rail that only trams and trains may use gets ballast, and neither asphalt nor pavement.
bool IsTrack(const Path& path);

// All roads of a stage, seen from above.
void DrawRoads(const Stage& stage, DrawList& list, const RoadPictureSettings& settings = {});
// Only what lies flat (tracks, pavement, asphalt, markings, crosswalks), of the roads at and below these objects.
void DrawRoadSurfaces(std::span<SceneObject* const> roots, DrawList& list);

}  // namespace city
