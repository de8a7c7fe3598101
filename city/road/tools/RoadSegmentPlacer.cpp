/*
 * Puts road segments into the stage, from a template or from a generator, and takes them out
 * together with what hangs on them. Both ways of adding place the copy under the road parent that
 * FindParent looks up, then enter it in createdSegments. Connecting is a separate step, for when
 * the segments lie where they should. Destroying undoes the links to the rest of the network first
 * and removes the object last.
 */
#include "city/road/RoadSegmentPlacer.h"

#include "city/road/CityEditorBookmarks.h"
#include "city/road/PathHelper.h"
#include "city/road/PositionHelper.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/utility/CollectionExtension.h"
#include "engine/base/Log.h"
#include "engine/scene/AssetsIn.h"
#include "engine/scene/Describe.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/Stage.h"

namespace city {

ASSET(RoadSegmentPlacerConfig) { field("roadSegmentCreatorPrefab", &RoadSegmentPlacerConfig::roadSegmentCreatorPrefab); }

COMPONENT(RoadSegmentPlacer) {
    field("roadNodeParent", &RoadSegmentPlacer::roadNodeParent);
    field("roadCreatorConfig", &RoadSegmentPlacer::roadCreatorConfig);
    field("roadSegmentCreatorConfig", &RoadSegmentPlacer::roadSegmentCreatorConfig);
    field("roadSnapPosition", &RoadSegmentPlacer::roadSnapPosition);
    field("customSnapSize", &RoadSegmentPlacer::customSnapSize).Range(0.01, 1000).Unit("m");
    field("evenSizeSnapPosition", &RoadSegmentPlacer::evenSizeSnapPosition);
    field("createdSegments", &RoadSegmentPlacer::createdSegments);
}

RoadSegmentCreator* RoadSegmentPlacer::AddRoadSegmentCreator(const Vec3& position) {
    const RoadSegmentCreator* prefab = roadCreatorConfig ? roadCreatorConfig->roadSegmentCreatorPrefab.Get() : nullptr;
    // The usual template stands in when there is no config at all. A config whose own template is
    // empty ends in the error below instead.
    if (!roadCreatorConfig) {
        const SceneObject* usual = Assets::LoadTemplate(CityEditorBookmarks::ROAD_SEGMENT_PREFAB_PATH);
        prefab = usual ? usual->Get<RoadSegmentCreator>() : nullptr;
    }
    if (!prefab) {
        Log::Error("RoadSegmentPlacer. '{}' has no generator template", PathInScene(*this));
        return nullptr;
    }
    RoadSegmentCreator& creator = GetStage().Copy(*prefab, FindParent());
    creator.Owner().SetPositionAndRotation(position, Identity);
    creator.Create();
    AddRoadSegment(creator.Owner().Get<RoadSegment>());
    return &creator;
}

RoadSegment* RoadSegmentPlacer::AddRoadSegment(std::string_view templateName, const Vec3& position, float yaw) {
    const SceneObject* prefab = Assets::LoadTemplate(CityEditorBookmarks::ROADS_PATH + std::string(templateName));
    if (!prefab) return nullptr;
    SceneObject& object = GetStage().Copy(*prefab, FindParent());
    object.SetPositionAndRotation(position, AngleAxis(yaw, Up));
    // Rounds the position that was just set, so it has to follow it.
    if (roadSnapPosition) SnapObject(object);
    for (TrafficNode* arm : object.GetAllInChildren<TrafficNode>()) arm->goesWithStreet = false;  // they are wanted as they are
    RoadSegment* segment = object.Get<RoadSegment>();
    // Several segments may come from one template, so each copy gets ids of its own.
    if (segment) segment->RegenerateIds();
    AddRoadSegment(segment);
    return segment;
}

void RoadSegmentPlacer::AddRoadSegment(RoadSegment* segment) { CollectionExtension::TryToAdd(createdSegments, segment); }

void RoadSegmentPlacer::RemoveSegment(RoadSegment* segment) {
    // While the stage plays the list is left alone, also when DestroySegment comes through here.
    if (!GetStage().IsPlaying()) CollectionExtension::TryToRemove(createdSegments, segment);
}

void RoadSegmentPlacer::DestroySegment(RoadSegment& segment) {
    // Collected first and removed afterwards, so that the stage does not change while its paths
    // are gone through. A path that is gone by its turn is skipped.
    std::vector<Ref<Path>> streets;
    for (Path* path : GetStage().FindAll<Path>()) {
        const TrafficNode* end = path->connectedTrafficNode.Get();
        // Streets from elsewhere that end in this segment. Its own paths are left out, because
        // they go with its objects.
        if (end && end->Owner().IsBelow(segment.Owner()) && !path->Owner().IsBelow(segment.Owner())) streets.push_back(path);
    }
    for (const Ref<Path>& street : streets) {
        if (street) PathHelper::RemovePath(*street);
    }
    for (PedestrianNode* node : segment.Owner().GetAllInChildren<PedestrianNode>(/*includeInactive=*/true)) node->Disconnect();
    if (auto* roads = segment.Owner().GetInParents<RoadParent>())
        roads->RemoveCrossRoad(segment.Owner().Get<TrafficLightCrossroad>());
    RemoveSegment(&segment);
    // Has to be last: the steps above still read the segment and its children.
    DestroyNow(&segment.Owner());
}

std::vector<std::string> RoadSegmentPlacer::TemplateNames() {
    std::vector<std::string> names = TemplatePathsIn(CityEditorBookmarks::ROADS_PATH);
    // Cuts up to the last slash: "a/b/Cross" becomes "Cross". Without a slash rfind gives npos,
    // adding 1 wraps it to 0, and the name stays whole.
    for (std::string& name : names) name.erase(0, name.rfind('/') + 1);
    return names;
}

Key RoadSegmentPlacer::GetRotateKey() const {
    return roadSegmentCreatorConfig ? roadSegmentCreatorConfig->GetKey("RotateRoad", Key::T) : Key::T;
}

void RoadSegmentPlacer::AddSceneSegments() {
    const auto segments = GetStage().FindAll<RoadSegment>();
    createdSegments.assign(segments.begin(), segments.end());
}

void RoadSegmentPlacer::Connect() {
    // Called for its side effect, which is to fill roadNodeParent if it is unset.
    FindParent();
    if (roadNodeParent) roadNodeParent->ConnectSegments();
}

void RoadSegmentPlacer::SnapObject(SceneObject& object) const {
    PositionHelper::RoundObjectPositionToTile(object, evenSizeSnapPosition ? Int2(2, 2) : Int2(1, 1), customSnapSize);
}

void RoadSegmentPlacer::RotateSegment(RoadSegment& segment, const Vec3& angles) {
    // Multiplied on the right, so the angles turn about the segment's own axes, on top of the
    // rotation it has.
    segment.Owner().SetLocalRotation(segment.Owner().LocalRotation() * FromEuler(angles));
}

SceneObject* RoadSegmentPlacer::FindParent() {
    // The parent found first is kept for later calls. Without one the result is null, and copies
    // are made with no parent.
    if (!roadNodeParent) roadNodeParent = GetStage().FindFirst<RoadParent>();
    return roadNodeParent ? &roadNodeParent->Owner() : nullptr;
}

}  // namespace city
