#include "city/road/RoadSegmentCreator.h"

#include "city/road/TrafficLightHandler.h"
#include "engine/base/Log.h"
#include "engine/scene/Stage.h"
#include "engine/scene/PathInScene.h"

namespace city {

void LightObjectData::Init() {
    const size_t count = LocalLightCount();
    if (AngleOffsets.size() < count) AngleOffsets.resize(count, 0);
    if (FlipAngleOffsets.size() < count) FlipAngleOffsets.resize(count, false);
}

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

void RoadSegmentCreator::TryToAddLights() {
    ClearLights();
    const auto isArm = [&](const Ref<TrafficNode>& node) { return node && !IsParkingPlace(*node); };
    if (!FindCrossroad() || std::ranges::count_if(createdTrafficNodes, isArm) < minTrafficNodesCountForAddLight) return;
    CheckLightData();
    if (addPedestrianLights) CreatePedestrianLights();
    if (addTrafficLights && !IsCustom(true)) CreateTrafficLights();
}

void RoadSegmentCreator::ClearLights() {
    for (const auto& light : std::exchange(createdLights, {})) {
        if (light) DestroyNow(&light->Owner());
    }
    DestroyChildren(trafficLights.Get());
    DestroyChildren(pedestrianLights.Get());
    lightBinding.clear();
    if (TrafficLightCrossroad* crossroad = FindCrossroad()) crossroad->ClearLights(false);
}

void RoadSegmentCreator::CheckLightData() {
    lightObjectDatas.resize(createdTrafficNodes.size());
    for (LightObjectData& data : lightObjectDatas) data.Init();
}

LightObjectData& RoadSegmentCreator::GetLightData(int position) {
    if (position >= static_cast<int>(lightObjectDatas.size())) CheckLightData();
    return lightObjectDatas.at(position);
}

LightObjectData& RoadSegmentCreator::GetLightSettings(int position) {
    return position < 0 ? commonLightObjectData : GetLightData(position);
}

void RoadSegmentCreator::AddLightOffset(const Vec3& offset, LightType lightType) {
    LightObjectData& data = GetLightSettings(selectedLightNodeIndex);
    (lightType == LightType::Pedestrian ? data.PedestrianLightOffset : data.TrafficLightOffset) += offset;
}

void RoadSegmentCreator::AddLightRotation(const Quat& rotation, LightType lightType) {
    LightObjectData& data = GetLightSettings(selectedLightNodeIndex);
    const float yaw = ToEuler(rotation).y;
    if (lightType == LightType::Pedestrian) {
        const float sum = static_cast<float>(data.PedestrianAngleOffset) + Round(yaw);
        data.PedestrianAngleOffset = static_cast<int>(Round(ClampAngle(sum)));
        return;
    }
    data.Init();
    for (float& angle : data.AngleOffsets) angle = ClampAngle(angle + yaw);
}

float RoadSegmentCreator::ClampAngle(float angle) {
    if (angle > 360) angle -= 360;
    else if (angle < 0) angle += 360;
    return Round(angle * 10) / 10;
}

std::optional<LightObjectBindingData> RoadSegmentCreator::SelectLight(const TrafficLightObject& post) {
    const auto index = std::ranges::find(createdLights, &post, &Ref<TrafficLightObject>::Get) - createdLights.begin();
    if (index >= std::ssize(createdLights) || index >= std::ssize(lightBinding)) return std::nullopt;
    if (!TryToGetNode(lightBinding[index].Index)) return std::nullopt;
    selectedLightNodeIndex = lightBinding[index].Index;
    return lightBinding[index];
}

// An offset's x leads away from the road, so the posts of the two sides move like mirror images.
static Vec3 MirrorOf(const LightObjectBindingData& post) {
    return {post.LightType == LightType::Traffic ? post.Side : -post.Side, 1, 1};
}

bool RoadSegmentCreator::MoveLight(const TrafficLightObject& post, const Vec3& position) {
    const std::optional<LightObjectBindingData> moved = SelectLight(post);
    if (!moved) return false;
    const Quat rotation = TryToGetNode(moved->Index)->Owner().Rotation();
    const Vec3 offset = Conjugate(rotation) * (position - post.Owner().Position()) * MirrorOf(*moved);
    AddLightOffset(offset, moved->LightType);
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
        if (binding.LightType == turned->LightType) other.SetRotation(other.Rotation() * turn);
    });
    return true;
}

// The node at this position goes, and those after it move up.
void RoadSegmentCreator::ForgetLightsOf(int position) {
    if (position < 0) return;
    IterateLights(position, [](SceneObject& post, const LightObjectBindingData&) { DestroyNow(&post); });
    for (LightObjectBindingData& binding : lightBinding) binding.Index -= binding.Index > position;
    if (position < std::ssize(lightObjectDatas)) lightObjectDatas.erase(lightObjectDatas.begin() + position);
    selectedLightNodeIndex = -1;
}

void RoadSegmentCreator::CreatePedestrianLights() {
    for (int i = 0; i < static_cast<int>(createdTrafficNodes.size()); ++i) {
        const TrafficNode* node = TryToGetNode(i);
        if (!node || node->trafficNodeType != TrafficNodeType::Default) continue;
        if (!GetCrosswalkEnabledState(node->tempCreatorLocalIndex, true)) continue;
        const LightObjectData& data = GetLightData(i);
        const Vec3 offset = commonLightObjectData.PedestrianLightOffset + data.PedestrianLightOffset;
        const Quat rotation = node->Owner().Rotation();
        // They show the light of the pedestrians, who walk while the other road drives.
        const int handlerIndex = 1 - node->tempCreatorLocalIndex % 2;
        for (const int side : {1, -1}) {
            const float across = static_cast<float>(-side) * (offset.x + node->CalculatedRouteWidth());
            const float yaw = static_cast<float>(data.PedestrianAngleOffset) + (side == -1 ? 180 : 0);
            PlaceLight(roadSegmentCreatorConfig ? roadSegmentCreatorConfig->pedestrianLightPrefab.Get() : nullptr,
                       pedestrianLights.Get(), node->Owner().Position() + rotation * Vec3(across, offset.y, offset.z),
                       rotation * AngleAxis(yaw, Up), handlerIndex, {i, side, LightType::Pedestrian});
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
            const int side = data.LightLocation == LightLocation::Right || light == 1 ? 1 : -1;
            // Half a lane beside the road.
            const float across = static_cast<float>(side) * (node->CalculatedRouteWidth() + customLaneWidth * 0.5f + offset.x);
            const float yaw = data.AngleOffsets[light] + (data.FlipAngleOffsets[light] ? 180 : 0);
            PlaceLight(prefab ? prefab->Get() : nullptr, trafficLights.Get(),
                       node->Owner().Position() + rotation * Vec3(across, offset.y, offset.z), rotation * AngleAxis(yaw, Up),
                       node->tempCreatorLocalIndex % 2, {i, side, LightType::Traffic});
        }
    }
}

void RoadSegmentCreator::PlaceLight(const TrafficLightObject* prefab, SceneObject* parent, const Vec3& position,
                                    const Quat& rotation, int handlerIndex, const LightObjectBindingData& binding) {
    if (!prefab) {
        Log::Error("RoadSegmentCreator. '{}' has no template for the lights of node {}", PathInScene(*this), binding.Index);
        return;
    }
    TrafficLightObject& light = GetStage().Copy(*prefab, parent ? parent : &Owner());
    light.Owner().SetPositionAndRotation(position, rotation);
    // Frames 0 of a template belong to the road it stands at.
    light.SetIndexOffset(handlerIndex);
    if (trafficLightCrossroad) trafficLightCrossroad->AddChildLight(light);
    createdLights.push_back(light);
    lightBinding.push_back(binding);
}

}  // namespace city
