#include "city/player/riding/PlayerTrafficControlSystems.h"

#include "city/core/Groups.h"
#include "city/player/PlayerTrafficControl.h"
#include "city/traffic/CustomTrafficCars.h"
#include "city/traffic/TrafficControlUtils.h"
#include "engine/baking/Baker.h"
#include "engine/scene/Describe.h"

namespace city {

struct PlayerTrafficSwitchTargetNodeSystem;

SYSTEM(PlayerTrafficControlInitSystem).In<StructuralInitGroup>();  // before the car could choose a way by itself
SYSTEM(PlayerTrafficNextSwitchTargetNodeSystem).In<TrafficProcessNodeGroup>().After<PlayerTrafficSwitchTargetNodeSystem>();

void PlayerTrafficControlInitSystem::Initialize(PlayerSpawnTrafficControlService& service) {
    playerTrafficControlService_ = service;
    Enabled = true;
}

void PlayerTrafficControlInitSystem::OnUpdate() {
    for (const Entity car : selected_.Snapshot()) {
        Entities().Remove<TrafficPlayerSelected>(car);
        if (previousEntity_ != car) TrafficControlUtils::GiveBack(Entities(), previousEntity_);
        previousEntity_ = car;
        TrafficControlUtils::TakeControl(Entities(), car);
        playerTrafficControlService_->BindCar(car);
    }
}

void PlayerTrafficNextSwitchTargetNodeSystem::Initialize(PlayerSpawnTrafficControlService& service) {
    playerTrafficControlService_ = service;
    Enabled = true;
}

void PlayerTrafficNextSwitchTargetNodeSystem::OnUpdate() {
    cars_.Each([](Touch<TrafficNextTrafficNodeRequestTag> request) { request.Switch(false); });
    playerTrafficControlService_->UpdateNext();
}

// On the template of a car that only players ride: it never appears in traffic by itself.
class PlayerTrafficEntityControlAuthoring : public Component, public ICustomTrafficCar {
public:
    bool CustomHandling() const override { return true; }
};
COMPONENT(PlayerTrafficEntityControlAuthoring) {}
BAKER(PlayerTrafficEntityControlAuthoring) {
    baker.Add(baker.Self(), ComponentSet::Of<TrafficPlayerControlTag, TrafficPlayerSelected>());
}

}  // namespace city
