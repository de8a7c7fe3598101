/*
 * Runs the stop of a train that comes into contact with a station. The behaviour on the train
 * remembers the station, waits until the train stands and a delay is over, and then tries Activate
 * each frame until the stop's entity is there. The station makes the train idle and looks each
 * frame whether its TrafficPublicIdleComponent is gone. Then it raises TrainCompleted, which frees
 * the behaviour for the next station.
 */
#include "city/transport/TrainStation.h"

#include "city/core/DefaultWorldUtils.h"
#include "city/graph/LightTriggers.h"
#include "city/traffic/TrafficPlaces.h"
#include "city/traffic/TrafficStateExtension.h"
#include "city/transport/Components.h"
#include "engine/base/Log.h"
#include "engine/physics/Colliders.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

COMPONENT(TrainStation) { field("trainStationNode", &TrainStation::trainStationNode).Help("The lane of its stop"); }
COMPONENT(StoppingTrain) {
    field("delay", &StoppingTrain::delay).Range(0, 60).Unit("s").Help("Between coming to rest and the start of the stop");
}

bool TrainStation::IsAt(Entity lane) {
    const std::vector<TrainStation*> stations = Stage::Current().FindAll<TrainStation>();
    return std::ranges::any_of(stations,
                               [&](const TrainStation* station) { return station->trainStationNode.Entity() == lane; });
}

bool TrainStation::Activate(IHybridEntityRef& trainEntityRef) {
    EntityManager& entities = DefaultWorldUtils::EntityManager();
    const Entity train = trainEntityRef.RelatedEntity(), stop = trainStationNode.Entity();
    // Until the lane's entity is loaded nothing is changed, and the caller can try again. The flag
    // keeps these tries from logging a line each frame, and is reset once the stop is found.
    if (!entities.Has<TrafficNodeCapacityComponent>(stop)) {
        if (!std::exchange(hasSaidUnbound_, true)) {
            Log::Information(
                "TrainStation '{}'. Entity is null, make sure that all scene entities are loaded & appropriate entity is assigned",
                Name());
        }
        return false;
    }
    hasSaidUnbound_ = false;
    trains_.push_back(train);
    SetEnabled(true);
    if (!entities.Has<TrafficStateComponent>(train)) return true;  // its stop is over in the next frame

    // It stops also when another train has the place.
    CommandBuffer commands(entities);
    if (!TrafficPlaces::Take(entities, commands, train, stop)) {
        TrafficPlaces::GiveBack(entities, commands, train);
        commands.Add(train, TrafficNodeLinkedComponent{.LinkedPlace = stop});
    }
    // The recorded changes must be in place before the calls below work on the entities directly.
    commands.Play();
    // If the idle state is not set, the component is not added, and OnFrame ends the stop in the
    // next frame.
    if (TrafficStateExtension::SetIdleState(entities, train, TrafficIdleState::PublicTransportStop, true))
        entities.Add<TrafficPublicIdleComponent>(train);
    TrafficPlaces::SwitchBoarding(entities, stop, true);
    return true;
}

void TrainStation::Deactivate() {
    trains_.clear();
    SetEnabled(false);
}

void TrainStation::OnCreate() {
    trainStationNode.SubscribeBinding();
    SetEnabled(false);
}

void TrainStation::OnFrame() {
    const EntityManager& entities = DefaultWorldUtils::EntityManager();
    // Goes over a copy, since trains_ shrinks here and a handler of TrainCompleted could call
    // Activate, which adds to it. The train is taken out before the event, so such a new entry is
    // kept.
    for (const Entity train : std::vector(trains_)) {
        if (entities.Has<TrafficPublicIdleComponent>(train)) continue;
        std::erase(trains_, train);
        TrainCompleted(*this, train);
    }
    if (trains_.empty()) SetEnabled(false);
}

void TrainBehaviourBase::OnCreate() {
    HybridEntityRef = Owner().Get<IHybridEntityRef>();
    if (!HybridEntityRef) return Log::Error("{}: its {} finds no entity. Add an adapter to the object.", Name(), Type().Name);
    const auto mark = [](Entity train) { DefaultWorldUtils::EntityManager().Add<TrainStopsByContactTag>(train); };
    HybridEntityRef->OnEntityInitialized.Add(this, mark);
    if (HybridEntityRef->HasEntity()) mark(HybridEntityRef->RelatedEntity());
}

void TrainBehaviourBase::OnTriggerEnter(Collider& other) {
    if (!HybridEntityRef) return;
    // While one station is being served, contact with another, or with the same one again, is
    // ignored until Leave clears LastStation.
    if (auto* station = other.Owner().Get<TrainStation>(); station && !LastStation) {
        LastStation = station;
        ProcessEnteredStation();
    }
    if (auto* lights = other.Owner().Get<TrafficNodeLightTriggerSceneRef>()) lights->AddEntity(*HybridEntityRef);
}

// A hull may return to its pool in the middle of a stop.
void TrainBehaviourBase::OnDisable() { Leave(); }

bool TrainBehaviourBase::StartStation() {
    if (!LastStation) {  // it is gone
        ProcessStationComplete();
        return true;
    }
    if (!LastStation->Activate(*HybridEntityRef)) return false;
    // The event is raised for every train of the station, so each behaviour picks out its own.
    // Leave comes last because it removes this very handler.
    LastStation->TrainCompleted.Add(this, [this, own = HybridEntityRef->RelatedEntity()](TrainStation&, Entity train) {
        if (train != own) return;
        ProcessStationComplete();
        Leave();
    });
    return true;
}

void TrainBehaviourBase::Leave() {
    if (LastStation) LastStation->TrainCompleted.RemoveOwner(this);
    LastStation = nullptr;
}

Routine TrainBehaviour::WaitForStop() {
    while (ShouldWait()) co_await NextFrame();
    co_await Seconds(delay);
    while (!StartStation()) co_await NextFrame();
}

void StoppingTrain::ProcessEnteredStation() {
    Hold(true);
    TrainBehaviour::ProcessEnteredStation();
}

bool StoppingTrain::ShouldWait() const {
    const auto* speed = DefaultWorldUtils::EntityManager().TryGet<SpeedComponent>(HybridEntityRef->RelatedEntity());
    // NextSpeed gives exactly 0 once braking would take the speed below it: 0.05 m/s less 0.1 m/s
    // in one step gives 0, not -0.05. So the wait needs no tolerance. A train without a
    // SpeedComponent does not wait.
    return speed && speed->Value > 0;
}

void StoppingTrain::Hold(bool holds) {
    EntityManager& entities = DefaultWorldUtils::EntityManager();
    const Entity train = HybridEntityRef->RelatedEntity();
    if (entities.Has<TrafficStateComponent>(train))
        TrafficStateExtension::SetIdleState(entities, train, TrafficIdleState::UserCreated, holds);
}

}  // namespace city
