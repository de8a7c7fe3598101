/*
 * Places the light posts of a segment's crossroad and keeps them adjustable afterwards.
 * TryToAddLights removes the old posts, brings the settings to one entry per node, and then builds
 * pedestrian lights, traffic lights and arrows; the arrows come last because they hang beside
 * traffic posts that must already stand. New posts go through PlaceLight, which records the post
 * and its node in two parallel lists. With these, MoveLight and TurnLight find the settings behind
 * a post and change them together with the standing posts.
 */
#include "city/road/RoadSegmentCreator.h"

#include "city/road/TrafficLightFrame.h"
#include "city/road/TrafficLightHandler.h"
#include "engine/base/Log.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/Stage.h"

#include <map>

namespace city {

// Grows the lists and does not shrink them, so the angles of a second light survive a change to
// one light and back. CreateTrafficLights indexes both lists up to LocalLightCount without a
// check, so this has to run before it.
void LightObjectData::Init() {
    const size_t count = LocalLightCount();
    if (AngleOffsets.size() < count) AngleOffsets.resize(count, 0);
    if (FlipAngleOffsets.size() < count) FlipAngleOffsets.resize(count, false);
}

// Side -1 pairs the arms by index: 0 and 2 get handler 0, 1 and 3 get handler 1. Side 0 forces
// handler 0, and other values force handler 1. A missing handler is reported only if the segment
// has lights.
void RoadSegmentCreator::SetLightSettings(int index, int side, TrafficNode& node) {
    TrafficLightCrossroad* crossroad = FindCrossroad();
    if (!crossroad) return;
    // Roads that face each other share a handler.
    const int handlerIndex = side == -1 ? index % 2 : side == 0 ? 0 : 1;
    if (TrafficLightHandler* handler = crossroad->GetTrafficLightHandler(handlerIndex)) {
        handler->AddNode(node);
    } else if (HasLights()) {
        Log::Error("RoadSegmentCreator. '{}' has no light handler {}", PathInScene(*this), handlerIndex);
    }
}

// Old lights go even if no new ones follow, because there is no crossroad or there are too few
// arms.
void RoadSegmentCreator::TryToAddLights() {
    ClearLights();
    if (!FindCrossroad() || std::ssize(Arms()) < minTrafficNodesCountForAddLight) return;
    CheckLightData();
    if (addPedestrianLights) CreatePedestrianLights();
    if (addTrafficLights) CreateTrafficLights();
    CreateArrowLights();
}

void RoadSegmentCreator::ClearLights() {
    // The list is emptied before the first post is destroyed, so code that runs during the
    // destruction finds no half-dead entries in it.
    for (const auto& light : std::exchange(createdLights, {})) {
        if (light) DestroyNow(&light->Owner());
    }
    // This also catches posts under the two parents that are not in the list.
    DestroyChildren(trafficLights.Get());
    DestroyChildren(pedestrianLights.Get());
    lightBinding.clear();
    if (TrafficLightCrossroad* crossroad = FindCrossroad()) crossroad->ClearLights(false);
}

// Fits the list to the number of nodes. If a segment grows from three nodes to four, entries 0 to
// 2 stay and the fourth takes the kind and location of entry 0, but not its offsets or angles.
// Surplus entries are cut from the end.
void RoadSegmentCreator::CheckLightData() {
    LightObjectData like;  // a further arm has the same kind of post
    if (!lightObjectDatas.empty()) {
        like.SelectedLightPrefabType = lightObjectDatas.front().SelectedLightPrefabType;
        like.LightLocation = lightObjectDatas.front().LightLocation;
    }
    lightObjectDatas.resize(createdTrafficNodes.size(), like);
    for (LightObjectData& data : lightObjectDatas) data.Init();
}

// A position beyond the list is given one chance by resizing; if there is no such node, at()
// throws. The reference holds until the list is next resized.
LightObjectData& RoadSegmentCreator::GetLightData(int position) {
    if (position >= static_cast<int>(lightObjectDatas.size())) CheckLightData();
    return lightObjectDatas.at(position);
}

// A negative position stands for the settings that are shared by the nodes, and
// selectedLightNodeIndex uses -1 in this sense.
LightObjectData& RoadSegmentCreator::GetLightSettings(int position) {
    return position < 0 ? commonLightObjectData : GetLightData(position);
}

// The offset is in the frame of the node, not of the world, with x already mirrored as MirrorOf
// describes.
void RoadSegmentCreator::AddLightOffset(const Vec3& offset, LightType lightType) {
    LightObjectData& data = GetLightSettings(selectedLightNodeIndex);
    (lightType == LightType::Pedestrian ? data.PedestrianLightOffset : data.TrafficLightOffset) += offset;
}

void RoadSegmentCreator::AddLightRotation(const Quat& rotation, LightType lightType) {
    LightObjectData& data = GetLightSettings(selectedLightNodeIndex);
    const float yaw = ToEuler(rotation).y;
    if (lightType == LightType::Pedestrian) {
        // The pedestrian angle is stored in whole degrees, so the yaw is rounded: 350 plus 14.6
        // gives 365, which is stored as 5.
        const float sum = static_cast<float>(data.PedestrianAngleOffset) + Round(yaw);
        data.PedestrianAngleOffset = static_cast<int>(Round(ClampAngle(sum)));
        return;
    }
    // Without this, a list that is still empty would swallow the turn.
    data.Init();
    for (float& angle : data.AngleOffsets) angle = ClampAngle(angle + yaw);
}

// Corrects by one full turn at most, so the input has to lie between -360 and 720. For example,
// -15 becomes 345, while 360 stays 360. The result is rounded to tenths of a degree.
float RoadSegmentCreator::ClampAngle(float angle) {
    if (angle > 360) angle -= 360;
    else if (angle < 0) angle += 360;
    return Round(angle * 10) / 10;
}

// Finds the node and side of a post through its place in createdLights. It also selects that node,
// so that the AddLightOffset or AddLightRotation that follows writes to its settings and not to
// the shared ones. Nothing is returned, and the selection stays, if the post is not in the list or
// its node is gone.
std::optional<LightObjectBindingData> RoadSegmentCreator::SelectLight(const TrafficLightObject& post) {
    const auto index = std::ranges::find(createdLights, &post, &Ref<TrafficLightObject>::Get) - createdLights.begin();
    if (index >= std::ssize(createdLights) || index >= std::ssize(lightBinding)) return std::nullopt;
    if (!TryToGetNode(lightBinding[index].Index)) return std::nullopt;
    selectedLightNodeIndex = lightBinding[index].Index;
    return lightBinding[index];
}

// An offset's x leads away from the road, so the posts of the two sides move like mirror images.
static Vec3 MirrorOf(const LightObjectBindingData& post) {
    // Pedestrian posts have the opposite sign, because CreatePedestrianLights puts side 1 at
    // negative x. The signs have to match those of across in both builders.
    return {post.LightType == LightType::Traffic ? post.Side : -post.Side, 1, 1};
}

bool RoadSegmentCreator::MoveLight(const TrafficLightObject& post, const Vec3& position) {
    const std::optional<LightObjectBindingData> moved = SelectLight(post);
    if (!moved) return false;
    const Quat rotation = TryToGetNode(moved->Index)->Owner().Rotation();
    // The move is turned into the frame of the node and then mirrored. A traffic post on side -1
    // that goes 1 m further out moves by x -1, which is stored as +1.
    const Vec3 offset = Conjugate(rotation) * (position - post.Owner().Position()) * MirrorOf(*moved);
    AddLightOffset(offset, moved->LightType);
    // The loop moves the given post too, along with its counterpart on the other side, which goes
    // 1 m outwards in the same example.
    IterateLights(moved->Index, [&](SceneObject& other, const LightObjectBindingData& binding) {
        if (binding.LightType == moved->LightType)
            other.SetPosition(other.Position() + rotation * (offset * MirrorOf(binding)));
    });
    return true;
}

bool RoadSegmentCreator::TurnLight(const TrafficLightObject& post, float degrees) {
    const std::optional<LightObjectBindingData> turned = SelectLight(post);
    if (!turned) return false;
    const Quat turn = AngleAxis(degrees, Up);
    AddLightRotation(turn, turned->LightType);
    IterateLights(turned->Index, [&](SceneObject& other, const LightObjectBindingData& binding) {
        // Multiplying from the right turns a post about its own upright axis. Both sides turn the
        // same way; unlike moves, turns are not mirrored.
        if (binding.LightType == turned->LightType) other.SetRotation(other.Rotation() * turn);
    });
    return true;
}

// The node at this position goes, and those after it move up.
void RoadSegmentCreator::ForgetLightsOf(int position) {
    if (position < 0) return;
    // Has to come before the indices change, as it finds the posts by the old position.
    IterateLights(position, [](SceneObject& post, const LightObjectBindingData&) { DestroyNow(&post); });
    // The comparison counts as 1 or 0: if node 1 goes, indices 2 and 3 become 1 and 2, and 0
    // stays. No entry is taken out, which keeps the list in step with createdLights.
    for (LightObjectBindingData& binding : lightBinding) binding.Index -= binding.Index > position;
    if (position < std::ssize(lightObjectDatas)) lightObjectDatas.erase(lightObjectDatas.begin() + position);
    selectedLightNodeIndex = -1;
}

// Facing roads have one handler, 0 or 1, and pedestrians walk while the other one has green.
static int RoadOf(const TrafficNode& node) {
    const TrafficLightHandler* handler = node.trafficLightHandler.Get();
    // Without a handler the index of the node decides, with the same pairing as side -1 in
    // SetLightSettings.
    return (handler ? handler->relatedLightIndex : node.tempCreatorLocalIndex) % 2;
}

void RoadSegmentCreator::CreatePedestrianLights() {
    for (int i = 0; i < static_cast<int>(createdTrafficNodes.size()); ++i) {
        const TrafficNode* node = TryToGetNode(i);
        if (!node || node->trafficNodeType != TrafficNodeType::Default) continue;
        if (!GetCrosswalkEnabledState(node->tempCreatorLocalIndex, true)) continue;
        const LightObjectData& data = GetLightData(i);
        const Vec3 offset = commonLightObjectData.PedestrianLightOffset + data.PedestrianLightOffset;
        const Quat rotation = node->Owner().Rotation();
        for (const int side : {1, -1}) {
            // With a route width of 7 and an offset of 1, the post of side 1 stands at x -8 and
            // that of side -1 at x 8. The second gets a further half turn, so the two look in
            // opposite directions.
            const float across = static_cast<float>(-side) * (offset.x + node->CalculatedRouteWidth());
            const float yaw = static_cast<float>(data.PedestrianAngleOffset) + (side == -1 ? 180 : 0);
            PlaceLight(roadSegmentCreatorConfig ? roadSegmentCreatorConfig->pedestrianLightPrefab.Get() : nullptr,
                       pedestrianLights.Get(), node->Owner().Position() + rotation * Vec3(across, offset.y, offset.z),
                       rotation * AngleAxis(yaw, Up), 1 - RoadOf(*node), {i, side, LightType::Pedestrian});
        }
    }
}

void RoadSegmentCreator::CreateTrafficLights() {
    for (int i = 0; i < static_cast<int>(createdTrafficNodes.size()); ++i) {
        const TrafficNode* node = TryToGetNode(i);
        if (!node || node->trafficNodeType != TrafficNodeType::Default) continue;
        const LightObjectData& data = GetLightData(i);
        if (!data.Enabled) continue;
        const auto* prefab =
            roadSegmentCreatorConfig ? roadSegmentCreatorConfig->lightPrefabsData.Find(data.SelectedLightPrefabType) : nullptr;
        const Vec3 offset = commonLightObjectData.TrafficLightOffset + data.TrafficLightOffset;
        const Quat rotation = node->Owner().Rotation();
        for (int light = 0; light < data.LocalLightCount(); ++light) {
            // The first light stands on the left unless the location is Right, and a second one
            // stands on the right. With a route width of 7, lanes of 3.5 m and no offset, a post
            // ends up 8.75 m from the node.
            const int side = data.LightLocation == LightLocation::Right || light == 1 ? 1 : -1;
            // Half a lane beside the road.
            const float across = static_cast<float>(side) * (node->CalculatedRouteWidth() + customLaneWidth * 0.5f + offset.x);
            const float yaw = data.AngleOffsets[light] + (data.FlipAngleOffsets[light] ? 180 : 0);
            PlaceLight(prefab ? prefab->Get() : nullptr, trafficLights.Get(),
                       node->Owner().Position() + rotation * Vec3(across, offset.y, offset.z), rotation * AngleAxis(yaw, Up),
                       RoadOf(*node), {i, side, LightType::Traffic});
        }
    }
}

// Beside the lamps of their road, each on the side to which it points.
void RoadSegmentCreator::CreateArrowLights() {
    constexpr float Step = 0.42f;  // metres from one head to the next
    // Counts the arrows already hung per node and side, so that they line up: the first is 0.42 m
    // from the post, the second 0.84 m. The float is a workable key because it is exactly 1 or -1.
    std::map<std::pair<int, float>, int> hung;
    for (const CustomArrowLightSettings* arrow : trafficLightCrossroad->GetCustomArrows()) {
        const Path& path = *arrow->path;
        const int from = path.sourceTrafficNode ? GetNodeIndex(*path.sourceTrafficNode) : -1;
        const int to = path.connectedTrafficNode ? GetNodeIndex(*path.connectedTrafficNode) : -1;
        // Both ends of the path have to be nodes of this segment.
        if (from < 0 || to < 0 || !arrow->currentTrafficLightHandler) continue;
        const SceneObject* post = nullptr;
        // A copy, since PlaceLight appends to lightBinding and may move its entries. For the same
        // reason the arrow is placed after the iteration, not within it.
        LightObjectBindingData binding;
        IterateLights(from, [&](const SceneObject& object, const LightObjectBindingData& bound) {
            if (post || bound.LightType != LightType::Traffic) return;
            post = &object;
            binding = bound;
        });
        if (!post) continue;  // a road without posts shows no arrows either
        const float angle = path.pathRoadType == PathRoadType::TurnRoad ? GetSignedAngleRelativeNextTrafficNode(from, to) : 0;
        // Since the post faces the driver, its positive x is on the driver's left. Straight
        // arrows, with angle 0, share the other side with the turns of positive angle.
        const float side = angle < 0 ? 1.0f : -1.0f;  // of the post, which looks at the driver
        const float aside = side * Step * static_cast<float>(++hung[{from, side}]);
        const TrafficLightObject* light =
            PlaceLight(roadSegmentCreatorConfig ? roadSegmentCreatorConfig->arrowLightPrefab.Get() : nullptr,
                       trafficLights.Get(), post->Position() + post->Rotation() * Vec3(aside, 0, 0), post->Rotation(),
                       arrow->currentTrafficLightHandler->relatedLightIndex, binding);
        // Arrows for driving straight on keep pointing up.
        if (!light || angle == 0) continue;
        // Its lamps are arrows that point up.
        for (const TrafficLightFrame* frame : light->Owner().GetAllInChildren<TrafficLightFrame>()) {
            for (const Ref<SceneObject>& lamp : {frame->redLight, frame->greenLight})
                if (lamp) lamp->SetLocalRotation(AngleAxis(-90 * side, Forward));
        }
    }
}

// Without a template this logs an error, records nothing and returns null. Without a parent the
// light hangs under the segment itself.
TrafficLightObject* RoadSegmentCreator::PlaceLight(const TrafficLightObject* prefab, SceneObject* parent, const Vec3& position,
                                                   const Quat& rotation, int handlerIndex,
                                                   const LightObjectBindingData& binding) {
    if (!prefab) {
        Log::Error("RoadSegmentCreator. '{}' has no template for the lights of node {}", PathInScene(*this), binding.Index);
        return nullptr;
    }
    TrafficLightObject& light = GetStage().Copy(*prefab, parent ? parent : &Owner());
    light.Owner().SetPositionAndRotation(position, rotation);
    // Frames 0 of a template belong to the road it stands at. Those of an arrow have a handler of their own.
    if (handlerIndex < 2) light.SetIndexOffset(handlerIndex);
    else
        for (TrafficLightFrameBase* frame : light.Owner().GetAllInChildren<TrafficLightFrameBase>())
            light.ChangeFrameIndex(*frame, 0, handlerIndex);
    if (trafficLightCrossroad) trafficLightCrossroad->AddChildLight(light);
    // These two lines belong together: SelectLight uses an index from the first list in the
    // second.
    createdLights.push_back(light);
    lightBinding.push_back(binding);
    return &light;
}

}  // namespace city
