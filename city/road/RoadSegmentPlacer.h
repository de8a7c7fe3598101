#pragma once

#include "city/road/RoadTypes.h"
#include "engine/input/Buttons.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Component.h"

#include <string>
#include <string_view>
#include <vector>

namespace city {

class RoadSegmentCreator;
class RoadSegmentCreatorConfig;

class RoadSegmentPlacerConfig : public SettingsAsset {
public:
    Ref<RoadSegmentCreator> roadSegmentCreatorPrefab;
};

// Puts road segments into a scene by hand, one at a time, and connects them.
class RoadSegmentPlacer : public Component {
public:
    Ref<RoadParent> roadNodeParent;                          // the scene's first when unset
    Ref<RoadSegmentPlacerConfig> roadCreatorConfig;          // none: the usual generator
    Ref<RoadSegmentCreatorConfig> roadSegmentCreatorConfig;  // has the hotkeys
    bool roadSnapPosition = true;
    float customSnapSize = 5;          // metres of a tile
    bool evenSizeSnapPosition = true;  // a segment covers 2 x 2 tiles, otherwise one
    std::vector<Ref<RoadSegment>> createdSegments;

    // A new generator, which has built its default crossroad. Null, after a log line, without a template.
    RoadSegmentCreator* AddRoadSegmentCreator(const Vec3& position = Zero);
    // One of the templates in the folder for roads.
    RoadSegment* AddRoadSegment(std::string_view templateName, const Vec3& position, float yaw = 0);
    void AddRoadSegment(RoadSegment* segment);
    void RemoveSegment(RoadSegment* segment);   // from the list
    void DestroySegment(RoadSegment& segment);  // with the streets and walkways that lead to it
    void AddSceneSegments();                    // lists all that lie in the scene
    void Connect();

    static std::vector<std::string> TemplateNames();  // sorted
    Key GetRotateKey() const;
    void SnapObject(SceneObject& object) const;
    void RotateSegment(RoadSegment& segment, const Vec3& angles);

private:
    SceneObject* FindParent();
};

}  // namespace city
