/*
 * Places the light posts of a road segment and keeps them in step with its settings.
 * TryToAddLights is the full rebuild: it clears everything, then places pedestrian lights, traffic
 * lights and last the arrows, which need a traffic light to hang beside. PlaceLight enters each
 * post in createdLights and its node, side and type at the same index in lightBinding, and the
 * editing methods rely on this pairing. Moving or turning a post changes both the settings and the
 * posts that stand there, so no rebuild is needed to see the effect.
 */
#include "city/road/SegmentLights.h"

#include "city/road/RoadSegmentCreator.h"
#include "city/road/TrafficLightFrame.h"
#include "city/road/TrafficLightHandler.h"
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/Stage.h"

#include <map>

namespace city {

RECORD(LightObjectData) {
    field("Enabled", &LightObjectData::Enabled);
    field("SelectedLightPrefabType", &LightObjectData::SelectedLightPrefabType);
    field("LightLocation", &LightObjectData::LightLocation);
    field("TrafficLightOffset", &LightObjectData::TrafficLightOffset);
    field("PedestrianLightOffset", &LightObjectData::PedestrianLightOffset);
    field("AngleOffsets", &LightObjectData::AngleOffsets);
    field("FlipAngleOffsets", &LightObjectData::FlipAngleOffsets);
    // Whole degrees, in the same range that ClampAngle keeps to.
    field("PedestrianAngleOffset", &LightObjectData::PedestrianAngleOffset).Range(0, 360);
}

RECORD(LightObjectBindingData) {
    field("Index", &LightObjectBindingData::Index);
    field("Side", &LightObjectBindingData::Side);
    field("LightType", &LightObjectBindingData::LightType);
}

// Makes room for an angle and a flip for each local light, since CreateTrafficLights reads both
// lists by index. The lists only grow, so the values of a second light survive a switch to one
// light and back.
void LightObjectData::Init() {
    const size_t count = LocalLightCount();
    if (AngleOffsets.size() < count) AngleOffsets.resize(count, 0);
    if (FlipAngleOffsets.size() < count) FlipAngleOffsets.resize(count, false);
}

// action(SceneObject& post, const LightObjectBindingData&)
template <typename Action>
void SegmentLights::IterateLights(int position, Action&& action) const {
    // Stops at the shorter list and skips posts that no longer exist, so an action gets a post
    // together with its own binding. Arrow lights carry the binding of their post and are visited
    // as well.
    for (size_t i = 0; i < std::min(createdLights.size(), lightBinding.size()); ++i) {
        if (createdLights[i] && lightBinding[i].Index == position) action(createdLights[i]->Owner(), lightBinding[i]);
    }
}

// Assigns the node to the handler of its road. With side -1 the index decides: nodes 0 and 2 get
// handler 0, nodes 1 and 3 get handler 1. Otherwise side 0 means handler 0 and other values mean
// handler 1.
void SegmentLights::SetLightSettings(int index, int side, TrafficNode& node) {
    TrafficLightCrossroad* crossroad = segment_.FindCrossroad();
    if (!crossroad) return;
    // Roads that face each other share a handler.
    const int handlerIndex = side == -1 ? index % 2 : side == 0 ? 0 : 1;
    if (TrafficLightHandler* handler = crossroad->GetTrafficLightHandler(handlerIndex)) {
        handler->AddNode(node);
    } else if (segment_.HasLights()) {
        // A missing handler is worth a message only when the segment is meant to have lights.
        Log::Error("RoadSegmentCreator. '{}' has no light handler {}", PathInScene(segment_), handlerIndex);
    }
}

// Old posts are cleared before the conditions are tested. A segment that no longer qualifies, for
// example because it lost an arm, therefore ends up without lights instead of with stale ones.
void SegmentLights::TryToAddLights() {
    ClearLights();
    const TrafficLightCrossroad* crossroad = segment_.FindCrossroad();
    if (!crossroad || std::ssize(segment_.Arms()) < minTrafficNodesCountForAddLight) return;
    if (segment_.isOnRoundabout && !crossroad->hasLights) return;
    // The functions below read one entry of settings per node, with its angle lists filled.
    CheckLightData();
    if (segment_.addPedestrianLights) CreatePedestrianLights();
    if (segment_.addTrafficLights) CreateTrafficLights();
    // Must come after the traffic lights, whose posts it looks up. With addTrafficLights off there
    // are no posts and hence no arrows.
    CreateArrowLights();
}

void SegmentLights::ClearLights() {
    for (const auto& light : std::exchange(createdLights, {})) {
        if (light) DestroyNow(&light->Owner());
    }
    // Also takes away what stands under the two parents without being in createdLights.
    RoadSegmentCreator::DestroyChildren(trafficLights.Get());
    RoadSegmentCreator::DestroyChildren(pedestrianLights.Get());
    // Cleared together with createdLights. If one list kept old entries, new posts would be paired
    // with the wrong bindings.
    lightBinding.clear();
    if (TrafficLightCrossroad* crossroad = segment_.FindCrossroad()) crossroad->ClearLights(/*includeCustom=*/false);
}

void SegmentLights::CheckLightData() {
    LightObjectData like;  // a further arm has the same kind of post
    if (!lightObjectDatas.empty()) {
        like.SelectedLightPrefabType = lightObjectDatas.front().SelectedLightPrefabType;
        like.LightLocation = lightObjectDatas.front().LightLocation;
    }
    // Settings of surplus nodes are dropped from the end. New entries take the post type and
    // location of the first one, while their offsets and angles start from the defaults.
    lightObjectDatas.resize(segment_.createdTrafficNodes.size(), like);
    for (LightObjectData& data : lightObjectDatas) data.Init();
}

// Fills up the list when the position lies beyond it. A position without a node still fails in
// at(), and so does a negative one, which is why GetLightSettings catches those first. The
// reference holds until the list is next resized.
LightObjectData& SegmentLights::GetLightData(int position) {
    if (position >= static_cast<int>(lightObjectDatas.size())) CheckLightData();
    return lightObjectDatas.at(position);
}

// A negative position means the common settings, whose offsets are added to those of every node.
LightObjectData& SegmentLights::GetLightSettings(int position) {
    return position < 0 ? commonLightObjectData : GetLightData(position);
}

// Works on the node selected last. With selectedLightNodeIndex at -1 the offset goes to the common
// settings, so MoveLight calls SelectLight first.
void SegmentLights::AddLightOffset(const Vec3& offset, LightType lightType) {
    LightObjectData& data = GetLightSettings(selectedLightNodeIndex);
    (lightType == LightType::Pedestrian ? data.PedestrianLightOffset : data.TrafficLightOffset) += offset;
}

void SegmentLights::AddLightRotation(const Quat& rotation, LightType lightType) {
    LightObjectData& data = GetLightSettings(selectedLightNodeIndex);
    // Posts turn about the vertical axis only, so the rest of the rotation is dropped.
    const float yaw = ToEuler(rotation).y;
    if (lightType == LightType::Pedestrian) {
        // Pedestrian lights have one angle in whole degrees: 350 and a turn of 20 make 370, which
        // ClampAngle brings back to 10. Traffic lights keep tenths of a degree.
        const float sum = static_cast<float>(data.PedestrianAngleOffset) + Round(yaw);
        data.PedestrianAngleOffset = static_cast<int>(Round(ClampAngle(sum)));
        return;
    }
    // A node whose lights were not built yet may have no angles to turn.
    data.Init();
    for (float& angle : data.AngleOffsets) angle = ClampAngle(angle + yaw);
}

// Brings the angle back by one full turn at most, which is enough for sums between -360 and 720,
// and rounds it to tenths: 370.26 becomes 10.3. Exactly 360 is left as it is.
float SegmentLights::ClampAngle(float angle) {
    if (angle > 360) angle -= 360;
    else if (angle < 0) angle += 360;
    return Round(angle * 10) / 10;
}

// Finds the binding of a post and, as a side effect, selects its node for AddLightOffset and
// AddLightRotation. The selection is left unchanged when nothing is found.
std::optional<LightObjectBindingData> SegmentLights::SelectLight(const TrafficLightObject& post) {
    const auto index = std::ranges::find(createdLights, &post, &Ref<TrafficLightObject>::Get) - createdLights.begin();
    // A post that is not in the list gives an index equal to its size, which ends here.
    if (index >= std::ssize(createdLights) || index >= std::ssize(lightBinding)) return std::nullopt;
    // MoveLight uses the node without a further test, so a binding whose node is gone must not be
    // returned.
    if (!segment_.TryToGetNode(lightBinding[index].Index)) return std::nullopt;
    selectedLightNodeIndex = lightBinding[index].Index;
    return lightBinding[index];
}

// An offset's x leads away from the road, so the posts of the two sides move like mirror images.
static Vec3 MirrorOf(const LightObjectBindingData& post) {
    // Pedestrian posts are placed with the opposite sign, side 1 on the left, so their factor is
    // reversed too. Height and the offset along the road are the same on both sides.
    return {post.LightType == LightType::Traffic ? post.Side : -post.Side, 1, 1};
}

// Pass the wanted position and leave the post where it is, since the offset is measured from its
// present place. The other posts of the same type at this node move along.
bool SegmentLights::MoveLight(const TrafficLightObject& post, const Vec3& position) {
    const std::optional<LightObjectBindingData> moved = SelectLight(post);
    if (!moved) return false;
    const Quat rotation = segment_.TryToGetNode(moved->Index)->Owner().Rotation();
    // The way in the world is turned into the frame of the node and then mirrored. A traffic post
    // on side -1 that is dragged 2 metres to the right gives an offset of -2, towards the road.
    // Mirrored again below, it moves that post 2 metres right and its counterpart on side 1 2
    // metres left.
    const Vec3 offset = Conjugate(rotation) * (position - post.Owner().Position()) * MirrorOf(*moved);
    AddLightOffset(offset, moved->LightType);
    IterateLights(moved->Index, [&](SceneObject& other, const LightObjectBindingData& binding) {
        if (binding.LightType == moved->LightType)
            other.SetPosition(other.Position() + rotation * (offset * MirrorOf(binding)));
    });
    return true;
}

// Like MoveLight, but without mirroring: the posts of this type at the node all turn the same way,
// each about its own axis.
bool SegmentLights::TurnLight(const TrafficLightObject& post, float degrees) {
    const std::optional<LightObjectBindingData> turned = SelectLight(post);
    if (!turned) return false;
    const Quat turn = AngleAxis(degrees, Up);
    AddLightRotation(turn, turned->LightType);
    IterateLights(turned->Index, [&](SceneObject& other, const LightObjectBindingData& binding) {
        if (binding.LightType == turned->LightType) other.SetRotation(other.Rotation() * turn);
    });
    return true;
}

// Carries the posts along with a node as if they were fixed to it. Call it before the node itself
// is moved, since its old position and rotation are read from the node.
void SegmentLights::FollowNode(const TrafficNode& node, const Vec3& position, const Quat& rotation) {
    const Vec3 before = node.Owner().Position();
    const Quat turn = rotation * Conjugate(node.Owner().Rotation());
    IterateLights(segment_.GetNodeIndex(node), [&](SceneObject& post, const LightObjectBindingData&) {
        // A post 4 metres to the right of the node is still 4 metres to its right afterwards, also
        // when the node has turned.
        post.SetPositionAndRotation(position + turn * (post.Position() - before), turn * post.Rotation());
    });
}

// The node at this position goes, and those after it move up.
void SegmentLights::ForgetLightsOf(int position) {
    if (position < 0) return;
    // The entries stay in both lists, so the remaining posts keep the same index as their
    // bindings.
    IterateLights(position, [](SceneObject& post, const LightObjectBindingData&) { DestroyNow(&post); });
    // When node 1 goes, bindings to node 2 become 1 and those to node 3 become 2, while node 0
    // keeps its number. The settings below have to shift in the same way.
    for (LightObjectBindingData& binding : lightBinding) binding.Index -= binding.Index > position;
    if (position < std::ssize(lightObjectDatas)) lightObjectDatas.erase(lightObjectDatas.begin() + position);
    // The old selection could now mean a different node.
    selectedLightNodeIndex = -1;
}

// Facing roads have one handler, 0 or 1, and pedestrians walk while the other one has green.
static int RoadOf(const TrafficNode& node) {
    // The remainder also holds for handlers above 1. A node without a handler goes by its own
    // index, in the same alternation as in SetLightSettings.
    const TrafficLightHandler* handler = node.trafficLightHandler.Get();
    return (handler ? handler->relatedLightIndex : node.tempCreatorLocalIndex) % 2;
}

void SegmentLights::CreatePedestrianLights() {
    const RoadSegmentCreatorConfig* config = segment_.roadSegmentCreatorConfig.Get();
    for (int i = 0; i < static_cast<int>(segment_.createdTrafficNodes.size()); ++i) {
        const TrafficNode* node = segment_.TryToGetNode(i);
        // Nodes of other types get no posts, yet i still counts them, so that bindings and
        // settings stay in line with createdTrafficNodes.
        if (!node || node->trafficNodeType != TrafficNodeType::Default) continue;
        // No lights for pedestrians where they cannot cross.
        if (!segment_.crosswalks.GetCrosswalkEnabledState(node->tempCreatorLocalIndex, /*relativePedestrianNodes=*/true))
            continue;
        const LightObjectData& data = GetLightData(i);
        const Vec3 offset = commonLightObjectData.PedestrianLightOffset + data.PedestrianLightOffset;
        const Quat rotation = node->Owner().Rotation();
        for (const int side : {1, -1}) {
            // Side 1 stands on the left and side -1 on the right, the reverse of the traffic
            // lights. A positive offset.x leads away from the road on both.
            const float across = static_cast<float>(-side) * (offset.x + node->CalculatedRouteWidth());
            // The second post is turned by half a circle, so the two face each other over the
            // crosswalk.
            const float yaw = static_cast<float>(data.PedestrianAngleOffset) + (side == -1 ? 180 : 0);
            // 1 - RoadOf picks the handler of the crossing road, so a node on road 0 gets its
            // pedestrian lights from handler 1.
            PlaceLight(config ? config->pedestrianLightPrefab.Get() : nullptr, pedestrianLights.Get(),
                       node->Owner().Position() + rotation * Vec3(across, offset.y, offset.z), rotation * AngleAxis(yaw, Up),
                       1 - RoadOf(*node), {i, side, LightType::Pedestrian});
        }
    }
}

void SegmentLights::CreateTrafficLights() {
    const RoadSegmentCreatorConfig* config = segment_.roadSegmentCreatorConfig.Get();
    for (int i = 0; i < static_cast<int>(segment_.createdTrafficNodes.size()); ++i) {
        const TrafficNode* node = segment_.TryToGetNode(i);
        if (!node || node->trafficNodeType != TrafficNodeType::Default) continue;
        const LightObjectData& data = GetLightData(i);
        // This switch affects the traffic lights alone. Pedestrian lights are placed without
        // asking it.
        if (!data.Enabled) continue;
        const auto* prefab = config ? config->lightPrefabsData.Find(data.SelectedLightPrefabType) : nullptr;
        const Vec3 offset = commonLightObjectData.TrafficLightOffset + data.TrafficLightOffset;
        const Quat rotation = node->Owner().Rotation();
        for (int light = 0; light < data.LocalLightCount(); ++light) {
            // A first light stands on the left unless the location is Right, and a second one
            // always on the right.
            const int side = data.LightLocation == LightLocation::Right || light == 1 ? 1 : -1;
            // Half a lane beside the road.
            const float across =
                static_cast<float>(side) * (node->CalculatedRouteWidth() + segment_.customLaneWidth * 0.5f + offset.x);
            // A flip adds half a turn to the angle and is stored apart from it, so it can be
            // undone without changing the angle.
            const float yaw = data.AngleOffsets[light] + (data.FlipAngleOffsets[light] ? 180 : 0);
            PlaceLight(prefab ? prefab->Get() : nullptr, trafficLights.Get(),
                       node->Owner().Position() + rotation * Vec3(across, offset.y, offset.z), rotation * AngleAxis(yaw, Up),
                       RoadOf(*node), {i, side, LightType::Traffic});
        }
    }
}

// Beside the lamps of their road, each on the side to which it points.
void SegmentLights::CreateArrowLights() {
    constexpr float Step = 0.42f;  // metres from one head to the next
    const RoadSegmentCreatorConfig* config = segment_.roadSegmentCreatorConfig.Get();
    // Counts the arrows already hung on each side of each road, so that a further one goes beside
    // the last instead of on top of it.
    std::map<std::pair<int, float>, int> hung;
    for (const CustomArrowLightSettings* arrow : segment_.trafficLightCrossroad->GetCustomArrows()) {
        const Path& path = *arrow->path;
        const int from = path.sourceTrafficNode ? segment_.GetNodeIndex(*path.sourceTrafficNode) : -1;
        const int to = path.connectedTrafficNode ? segment_.GetNodeIndex(*path.connectedTrafficNode) : -1;
        // Both ends of the path must be nodes of this segment, and the arrow needs a handler to
        // show.
        if (from < 0 || to < 0 || !arrow->currentTrafficLightHandler) continue;
        const SceneObject* post = nullptr;
        LightObjectBindingData binding;
        IterateLights(from, [&](const SceneObject& object, const LightObjectBindingData& bound) {
            // The first traffic post of the road carries its arrows. A second post gets none.
            if (post || bound.LightType != LightType::Traffic) return;
            post = &object;
            binding = bound;
        });
        if (!post) continue;  // a road without posts shows no arrows either
        // Zero stands for straight on, also in the test further down that leaves the arrow
        // pointing up.
        const float angle =
            path.pathRoadType == PathRoadType::TurnRoad ? segment_.GetSignedAngleRelativeNextTrafficNode(from, to) : 0;
        const float side = angle < 0 ? 1.0f : -1.0f;  // of the post, which looks at the driver
        // The count is raised before it is used, so the first arrow hangs 0.42 metres beside the
        // lamps and the second 0.84. Arrows that point straight on share the negative side with
        // those of positive angles.
        const float aside = side * Step * static_cast<float>(++hung[{from, side}]);
        // The arrow gets a copy of the post's binding. MoveLight, TurnLight and FollowNode thereby
        // reach it together with the post.
        const TrafficLightObject* light = PlaceLight(config ? config->arrowLightPrefab.Get() : nullptr, trafficLights.Get(),
                                                     post->Position() + post->Rotation() * Vec3(aside, 0, 0), post->Rotation(),
                                                     arrow->currentTrafficLightHandler->relatedLightIndex, binding);
        if (!light || angle == 0) continue;
        // Its lamps are arrows that point up.
        for (const TrafficLightFrame* frame : light->Owner().GetAllInChildren<TrafficLightFrame>()) {
            // A quarter turn makes the arrow point to the side on which it hangs. A frame may lack
            // one of the two lamps.
            for (const Ref<SceneObject>& lamp : {frame->redLight, frame->greenLight})
                if (lamp) lamp->SetLocalRotation(AngleAxis(-90 * side, Forward));
        }
    }
}

// Copies a template, ties its frames to a handler and records the post. Returns null and logs an
// error without a template, in which case nothing is recorded.
TrafficLightObject* SegmentLights::PlaceLight(const TrafficLightObject* prefab, SceneObject* parent, const Vec3& position,
                                              const Quat& rotation, int handlerIndex, const LightObjectBindingData& binding) {
    if (!prefab) {
        Log::Error("RoadSegmentCreator. '{}' has no template for the lights of node {}", PathInScene(segment_), binding.Index);
        return nullptr;
    }
    TrafficLightObject& light = segment_.GetStage().Copy(*prefab, parent ? parent : &segment_.Owner());
    light.Owner().SetPositionAndRotation(position, rotation);
    // Frames 0 of a template belong to the road it stands at. Those of an arrow have a handler of their own.
    if (handlerIndex < 2) light.SetIndexOffset(handlerIndex);
    else {
        // Every frame that has index 0 in the template is moved to the arrow's handler.
        for (TrafficLightFrameBase* frame : light.Owner().GetAllInChildren<TrafficLightFrameBase>())
            light.ChangeFrameIndex(*frame, 0, handlerIndex);
    }
    if (segment_.trafficLightCrossroad) segment_.trafficLightCrossroad->AddChildLight(light);
    // Both lists must grow together, since IterateLights and SelectLight match them by index.
    createdLights.push_back(light);
    lightBinding.push_back(binding);
    return &light;
}

// Arrow lights.

void SegmentLights::GiveArrow(Path& path) {
    // The light must be added to the path before the rebuild, which places arrows only for those
    // the crossroad already knows.
    path.TryToAddCustomLight();
    TryToAddLights();
}

void SegmentLights::RemoveArrow(Path& path) {
    ClearLights();  // a handler stays as long as it has lamps
    path.TryToRemoveCustomLight(/*destroyHandler=*/true);
    TryToAddLights();
}

// Takes the arrows off and returns them as node and lane indices with their timing, so they can be
// found again after the paths have been replaced. GiveArrows is the counterpart.
std::vector<SegmentLights::ArrowPlace> SegmentLights::TakeArrows() {
    std::vector<ArrowPlace> arrows;
    const TrafficLightCrossroad* crossroad = segment_.FindCrossroad();
    // Without arrows the posts are left standing.
    if (!crossroad || crossroad->customArrowLights.empty()) return arrows;
    ClearLights();
    // Loops over a copy, because removing a light from its path may change the list of the
    // crossroad.
    for (const CustomArrowLightSettings& arrow : std::vector(crossroad->customArrowLights)) {
        Path* path = arrow.path.Get();
        // An arrow without a complete path cannot be described by nodes and lanes and is passed
        // over.
        if (!path || !path->sourceTrafficNode || !path->connectedTrafficNode) continue;
        arrows.push_back({path->sourceTrafficNode->tempCreatorLocalIndex, path->SourceLaneIndex(),
                          path->connectedTrafficNode->tempCreatorLocalIndex, path->connectedLaneIndex, arrow.startTimeOffset,
                          arrow.enabledDuration});
        path->TryToRemoveCustomLight(/*destroyHandler=*/true);
    }
    return arrows;
}

// Restores the arrows and their timing but places no posts. That takes a call of TryToAddLights
// afterwards.
void SegmentLights::GiveArrows(const std::vector<ArrowPlace>& arrows) {
    for (const ArrowPlace& arrow : arrows) {
        const TrafficNode *from = segment_.FindNode(arrow.From), *to = segment_.FindNode(arrow.To);
        Path* path = from && to ? from->TryToGetPath(arrow.FromLane, arrow.ToLane, *to, /*external=*/false) : nullptr;
        if (path) path->TryToAddCustomLight();
        CustomArrowLightSettings* given = path ? segment_.trafficLightCrossroad->GetCustomLightSettings(*path) : nullptr;
        // Reached without settings when a node or the path is gone, or when the path got no light.
        // The other arrows are still restored.
        if (!given) {
            Log::Warning("{}: an arrow light is gone, since no path joins its two lanes any more", PathInScene(segment_));
            continue;
        }
        given->startTimeOffset = arrow.StartTimeOffset;
        given->enabledDuration = arrow.EnabledDuration;
    }
}

}  // namespace city
