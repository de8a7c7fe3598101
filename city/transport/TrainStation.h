#pragma once

#include "city/core/EntityBinding.h"
#include "city/core/HybridEntity.h"

// A train that is a scene object stops by contact: it runs into the trigger of a station, comes to rest, and is handed to it.
// The stop is then the same as that of a bus.
namespace city {

// On an object with a trigger, outside the SubScene. It is on only while it serves a train.
class TrainStation : public Component {
public:
    EntityWeakRef trainStationNode;
    Event<TrainStation&, Entity> TrainCompleted;  // with the train whose stop is over

    static bool IsAt(Entity lane);  // a train stops there by contact, if at all

    // False while the station's lane is not loaded.
    bool Activate(IHybridEntityRef& trainEntityRef);
    void Deactivate();  // forgets its trains, and tells nobody

    void OnCreate() override;
    void OnFrame() override;
    void OnDestroy() override { trainStationNode.UnsubscribeBinding(); }

private:
    std::vector<Entity> trains_;
    bool hasSaidUnbound_ = false;
};

// On the object of a train's head. It also sets off the light triggers that it runs into.
class TrainBehaviourBase : public Component {
public:
    Ref<IHybridEntityRef> HybridEntityRef;
    Ref<TrainStation> LastStation;  // that it has entered, until its stop there is over

    void OnCreate() override;
    void OnTriggerEnter(Collider& other) override;
    void OnDisable() override;

protected:
    virtual void ProcessEnteredStation() = 0;
    virtual void ProcessStationComplete() = 0;
    bool StartStation();  // false when it has to be asked again

private:
    void Leave();
};

// Waits until the train has come to rest, and a moment more.
class TrainBehaviour : public TrainBehaviourBase {
public:
    float delay = 1;  // seconds

protected:
    void ProcessEnteredStation() override { StartRoutine(WaitForStop()); }
    virtual bool ShouldWait() const = 0;

private:
    Routine WaitForStop();
};

// For a train that traffic drives: it brakes at a station, and goes on when its stop is over.
class StoppingTrain : public TrainBehaviour {
protected:
    void ProcessEnteredStation() override;
    void ProcessStationComplete() override { Hold(false); }
    bool ShouldWait() const override;

private:
    void Hold(bool holds);
};

}  // namespace city
