/*
 * Turns a head and its list of wagons into the linked entities of a train, in two ways. In baking,
 * the baker notes the cars' entities, and TrafficWagonBakingSystem later checks them and calls
 * MakeTrain. For objects in a running scene, TrainRuntimeAuthoring::Initialize collects the
 * wagons' entities itself. Both ways go through Couple, which writes the links between the cars.
 * TrainWagonSceneAdapter stands apart and hands the head's cull state on to a wagon's hull.
 */
#include "city/transport/TrainAuthorings.h"

#include "city/core/CullPhysics.h"
#include "city/traffic/Components.h"
#include "city/transport/Components.h"
#include "engine/baking/Baking.h"
#include "engine/base/Log.h"
#include "engine/entities/System.h"
#include "engine/physics/RigidBody.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(TrafficParentWagonAuthoring) {
    field("wagonOffset", &TrafficParentWagonAuthoring::wagonOffset).Range(0, 100).Unit("m").Help("Between two cars' ends");
    field("wagons", &TrafficParentWagonAuthoring::wagons).Help("Front to back");
}
COMPONENT(TrainWagonRuntimeAuthoring) { field("rb", &TrainWagonRuntimeAuthoring::rb); }
COMPONENT(TrainRuntimeAuthoring) {
    field("wagonOffset", &TrainRuntimeAuthoring::wagonOffset).Range(0, 100).Unit("m").Help("Between two cars' ends");
    field("wagons", &TrainRuntimeAuthoring::wagons).Help("Front to back");
}
COMPONENT(TrainWagonSceneAdapter) {
    field("parentAdapter", &TrainWagonSceneAdapter::parentAdapter).Help("Of the head");
    field("childAdapter", &TrainWagonSceneAdapter::childAdapter).Help("Of this wagon");
}

namespace {

// Each wagon points to the car in front of it and to the head. With wagons A and B, A gets the
// head as NextEntity, B gets A, and both get the head as owner. The order of the list is thus the
// order on the track.
void Couple(EntityManager& entities, Entity head, std::span<const Entity> wagons, float wagonOffset) {
    entities.Add(head, TrainDataComponent{wagonOffset});
    entities.Add(head, TrainComponent{.IsParent = true});
    entities.AddBuffer<TrafficWagonElement>(head).Clear();
    Entity front = head;
    for (const Entity wagon : wagons) {
        // Looked up anew for each wagon, as the Adds below change the structure and may move the
        // buffer.
        entities.Buffer<TrafficWagonElement>(head).Add({.Entity = wagon});
        entities.Add(wagon, TrainComponent{.NextEntity = std::exchange(front, wagon)});
        entities.Add(wagon, TrafficWagonComponent{head});
    }
}

void PutOnRails(EntityManager& entities, Entity car) {
    entities.Add(car, ComponentSet::Of<TrainTag, TrafficCustomLocomotion, IgnoreCullPhysicsTag>());
    // TrainMover takes only cars with this tag on, so without it the car would not be moved there.
    entities.Switch<TrafficCustomMovementTag>(car, true);
}

// A wagon comes and goes with its head, and takes no input.
void GiveUpOwnLife(EntityManager& entities, Entity wagon) {
    const ComponentSet own =
        ComponentSet::Of<PoolableTag, PooledEventTag, CullStateComponent, CullStateBakingTag, CulledEventTag, InViewOfCameraTag,
                         InPermittedRangeTag, CarModelComponent, VehicleInputReader>();
    for (const ComponentType* type : own.Types()) entities.Remove(wagon, *type);
    entities.Add<TrafficCustomApproachTag>(wagon);
}

}  // namespace

void MakeTrain(EntityManager& entities, Entity head, std::span<const Entity> wagons, float wagonOffset) {
    Couple(entities, head, wagons, wagonOffset);
    PutOnRails(entities, head);
    // TrainSpeedSystem drives only cars with TrainParentTag. The wagons must not have it, as they
    // take their speed from the head.
    entities.Add(head, ComponentSet::Of<TrainParentTag, HybridLinkedEntityTag>());
    // Baking does not know the world yet. Only the hybrid one has a system for the second.
    entities.Add(head, ComponentSet::Of<TrainWagonInitTag, TrainWagonSceneInitTag>());

    for (const Entity wagon : wagons) {
        PutOnRails(entities, wagon);
        GiveUpOwnLife(entities, wagon);
    }
}

struct TrafficParentWagonBakingData : BuildTime {
    std::string Name;
    std::vector<Entity> Wagons;
    float WagonOffset = 0;
};

BAKER(TrafficParentWagonAuthoring) {
    TrafficParentWagonBakingData train{.Name = authoring.Name(), .WagonOffset = authoring.wagonOffset};
    for (const Ref<SceneObject>& wagon : authoring.wagons) train.Wagons.push_back(baker.Of(wagon));
    baker.Add(baker.Self(), train);
}

// The cars' own bakers have all run by now.
struct TrafficWagonBakingSystem : System {
    Query<const TrafficParentWagonBakingData, IncludeTemplates> heads_{Required};

    void OnUpdate() override {
        // MakeTrain adds and removes components, so the loop runs over a copy of the heads, and
        // the data is copied out before the call.
        for (const Entity head : heads_.Snapshot()) {
            const TrafficParentWagonBakingData train = Entities().Get<TrafficParentWagonBakingData>(head);
            // A head in its own list would become its own front car and lose its input. An empty
            // list passes, and gives a train of one car.
            const auto isWagon = [&](Entity wagon) { return wagon != head && Entities().Has<TrafficTag>(wagon); };
            if (Entities().Has<TrafficTag>(head) && std::ranges::all_of(train.Wagons, isWagon))
                MakeTrain(Entities(), head, train.Wagons, train.WagonOffset);
            else Log::Error("{}: this is no train. Give it and each of its wagons a TrafficCarEntityAuthoring.", train.Name);
        }
    }
};
SYSTEM(TrafficWagonBakingSystem).In<BakingGroup>().WithWorld();

void TrainWagonRuntimeAuthoring::Reset() { rb = Owner().Get<RigidBody>(); }

ComponentSet TrainWagonRuntimeAuthoring::GetComponentSet() const {
    // CustomTrainTag keeps these wagons out of TrafficWagonSyncSystem, which therefore does not
    // set their speed.
    return ComponentSet::Of<TrainTag, TrainComponent, TrafficWagonComponent, CustomTrainTag, TrafficCustomMovementTag,
                            TrafficCustomApproachTag>();
}

void TrainWagonRuntimeAuthoring::Initialize(EntityManager& entities, SceneObject&, Entity entity) {
    entities.Switch<TrafficCustomMovementTag>(entity, true);
}

ComponentSet TrainRuntimeAuthoring::GetComponentSet() const {
    return ComponentSet::Of<TrainTag, TrainDataComponent, TrainComponent, TrafficWagonElement>();
}

// A wagon's object makes its entity when it is first asked for it, so the order in which they wake up does not matter.
void TrainRuntimeAuthoring::Initialize(EntityManager& entities, SceneObject& root, Entity entity) {
    std::vector<Entity> coupled;
    // A bad entry does not break the chain: with A, an empty entry and C, C is coupled behind A.
    for (const Ref<TrainWagonRuntimeAuthoring>& wagon : wagons) {
        auto* link = wagon ? wagon->Owner().Get<IHybridEntityRef>() : nullptr;
        if (link && link->RelatedEntity()) coupled.push_back(link->RelatedEntity());
        else Log::Error("{}: a wagon has no entity, and is left out. Give it a HybridEntityRuntimeAuthoring.", root.Name());
    }
    Couple(entities, entity, coupled, wagonOffset);
}

void TrainRuntimeAuthoring::Destroy() {
    for (const Ref<TrainWagonRuntimeAuthoring>& wagon : wagons)
        if (wagon) wagon->Owner().SetParent(&Owner());
}

void TrainWagonSceneAdapter::Reset() {
    // Starts one object up, so that the search cannot find the wagon's own adapter.
    if (const SceneObject* above = Owner().Parent()) parentAdapter = above->GetInParents<PhysicsHybridEntityAdapter>();
    childAdapter = Owner().Get<PhysicsHybridEntityAdapter>();
}

void TrainWagonSceneAdapter::Initialize() {
    // The event tells only of later changes, so the present state is taken over at once.
    UpdateState();
    if (!parentAdapter) return;
    // Initialize may run again when a hull is bound anew. Without this the wagon would be
    // subscribed twice.
    parentAdapter->OnPhysicsStateChanged.RemoveOwner(this);
    parentAdapter->OnPhysicsStateChanged.Add(this, [this](PhysicsHybridEntityAdapter&) { UpdateState(); });
}

void TrainWagonSceneAdapter::UpdateState() {
    if (parentAdapter && childAdapter) childAdapter->CheckCullState(parentAdapter->CullState());
}

// The handler holds a bare pointer to this adapter, so it must not outlast it.
void TrainWagonSceneAdapter::OnDisable() {
    if (parentAdapter) parentAdapter->OnPhysicsStateChanged.RemoveOwner(this);
}

}  // namespace city
