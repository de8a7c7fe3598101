#pragma once

#include "city/core/EntityBinding.h"
#include "city/graph/Components.h"
#include "city/player/PlayerActor.h"
#include "city/traffic/TrafficNodeEntitySelectorService.h"
#include "engine/scene/Routine.h"

// Riding in traffic: a car drives by itself, and the player chooses its ways and lanes by buttons over the road.
namespace city {

class GeneralSettingData;
class VehicleDataHolder;

// Makes the point that cameras follow.
class TrackingPointFactory : public Component {
public:
    Ref<PlayerActor> trackingPointPrefab;

    SceneObject& Spawn(const Vec3& position, const Quat& rotation) const;
};

// Keeps that point on an entity.
class TrackingCameraService : public Component {
public:
    Ref<TrackingPointFactory> trackingPointFactory;

    SceneObject& TrackingPoint();
    void SetPoint(const Vec3& position) { TrackingPoint().SetPosition(position); }
    void SetEntity(Entity entity) { targetEntity_ = entity; }
    void OnLateFrame() override;

private:
    Ref<SceneObject> trackingPoint_;
    Entity targetEntity_;
};

class PlayerSpawnTrafficControlService : public Component {
public:
    static constexpr float ButtonOffsetDistance = 10;  // metres along each way
    static constexpr std::string_view LaneButtonKey = "LaneButtons";

    Ref<TrackingCameraService> trackingCameraService;
    Ref<TrafficNodeEntitySelectorService> trafficNodeEntitySelectorService;
    int carModel = 0;          // its number among all models
    EntityWeakRef spawnPoint;  // the lane in which the car appears

    void Construct(PlayerActorTracker& playerActorTracker) { playerActorTracker_ = playerActorTracker; }
    void Initialize();
    void Spawn();  // the car appears when there is traffic
    void BindCar(Entity car);
    void UpdateNext();  // shows the ways on, unless one was taken
    Entity CurrentCar() const { return currentCarEntity_; }
    bool OffersWays() const { return nextNodeButtons_.size() > 1; }  // the way that was chosen has a button, too
    bool OffersLanes() const { return !laneButtons_.empty(); }

    void OnFrame() override;
    void OnDestroy() override { spawnPoint.UnsubscribeBinding(); }

private:
    using Buttons = EntitySceneSelectorServiceBase::Entries;

    Routine PlayerTrafficSpawn();
    Entity TryToSpawn() const;
    void Take(const PathConnectionElement& way);
    void Choose(const PathConnectionElement& way);
    void ShowWays(Buttons buttons);
    void ShowLanes();

    Ref<PlayerActorTracker> playerActorTracker_;
    Entity currentCarEntity_;
    Buttons nextNodeButtons_, laneButtons_;
};

}  // namespace city
