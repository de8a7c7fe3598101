// A new train has its wagons where its template left them. Each is put on the track behind the head, as if it had driven there,
// before anybody can find it elsewhere.
#include "city/core/Groups.h"
#include "city/graph/RouteComponents.h"
#include "city/traffic/Configs.h"
#include "city/traffic/TrafficSpawnUtils.h"
#include "city/transport/TrainAuthorings.h"
#include "city/transport/trains/Tracks.h"
#include "engine/base/Log.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"
#include "engine/physics/RigidBody.h"

namespace city {

namespace {

// The train ends before this wagon.
void Uncouple(EntityManager& entities, Entity head, int first) {
    // Taken before the buffer shrinks, or the wagons to destroy would be unknown. The head is
    // cars[0], so element n of the buffer is cars[n + 1]: with three wagons and first = 1, one
    // stays, and cars[2] and cars[3] go.
    const std::vector<Entity> cars = Tracks::CarsOf(entities, head);
    entities.Buffer<TrafficWagonElement>(head).Resize(first);
    for (const Entity wagon : std::span(cars).subspan(first + 1)) {
        std::vector<Entity> parts{wagon};
        // The entry points are entities of their own and must go with the wagon.
        for (const VehicleEntryElement& door : entities.TryGet<VehicleEntryElement>(wagon))
            parts.push_back(door.EntryPointEntity);
        entities.Destroy(parts);
    }
}

void PlaceWagons(EntityManager& entities, Entity head) {
    const PathGraph graph = entities.Single<PathGraph>();  // a change of structure may move the component
    const TrafficPathComponent path = entities.Get<TrafficPathComponent>(head);
    // The car's origin lies OffsetY above the rail, while distances on the path are measured on
    // the rail.
    const Vec3 position =
        entities.Get<LocalTransform>(head).Position - Up * entities.Get<TrafficSettingsComponent>(head).OffsetY;
    Tracks::Behind place{path.CurrentGlobalPathIndex,
                         Tracks::DistanceAlong(graph, path.CurrentGlobalPathIndex, path.LocalPathNodeIndex, position),
                         entities.Get<TrafficFixedRouteComponent>(head)};
    const float gap = entities.Get<TrainDataComponent>(head).WagonOffset;
    const auto lengthOf = [&](Entity car) { return entities.Get<BoundsComponent>(car).Size.z; };

    const std::vector<Entity> cars = Tracks::CarsOf(entities, head);
    for (int i = 1; i < std::ssize(cars); ++i) {
        // From middle to middle: cars of 20 m and 16 m with a gap of 1 m lie 19 m apart, the
        // distance that TrafficWagonSyncSystem steers towards. The place is carried on, so each
        // wagon is measured from the one before. If the track ends at i = 2, Uncouple gets 1 and
        // only the first wagon stays.
        if (!Tracks::GoBack(entities, place, (lengthOf(cars[i - 1]) + lengthOf(cars[i])) / 2 + gap))
            return Uncouple(entities, head, i - 1);
        TrafficSpawnParams params =
            TrafficSpawnUtils::OnPath(graph, entities.Single<RuntimePathDataRef>(), place.Path, place.Distance);
        params.Speed = entities.Get<SpeedComponent>(head).Value;
        // As a child the wagon would move with the head, but it needs a place of its own on the
        // track.
        entities.Remove<Parent>(cars[i]);
        // GoBack works on the route in the place too, so the wagon gets the route as it is there,
        // not the head's.
        entities.Add(cars[i], place.Route);
        TrafficSpawnUtils::SetUp(entities, cars[i], params);
    }
}

}  // namespace

struct TrafficWagonInitSystem : System {
    Query<On<TrainWagonInitTag, TrafficFixedRouteComponent>> heads_{Required};
    Singleton<RuntimePathDataRef> pathNodes_;
    Setting<TrafficRailConfigReference> config_;

    void OnUpdate() override {
        // A head without a route keeps its tag and waits. Placing wagons changes the structure,
        // hence the copy of the heads.
        for (const Entity head : heads_.Snapshot()) {
            Entities().Switch<TrainWagonInitTag>(head, false);
            Entities().Edit<TrafficSettingsComponent>(head).Acceleration = config_->Acceleration;
            PlaceWagons(Entities(), head);
        }
    }
};
SYSTEM(TrafficWagonInitSystem).In<StructuralInitGroup>();

// In the hybrid world the head gets its hull a frame later. That brings the hulls of the wagons: they leave it, and each is
// bound to its entity.
struct TrafficSceneWagonInitSystem : System {
    Query<On<TrainWagonSceneInitTag, TrafficFixedRouteComponent, SceneObjectLink, RigidBodyLink>> heads_{Required};
    Setting<TrafficRailConfigReference> config_;

    void OnUpdate() override {
        for (const Entity head : heads_.Snapshot()) {
            Entities().Switch<TrainWagonSceneInitTag>(head, false);
            TrafficSettingsComponent& driving = Entities().Edit<TrafficSettingsComponent>(head);
            driving.Acceleration = config_->Acceleration;
            driving.BrakePower = config_->BrakePower;
            if (const Ref<SceneObject> hull = Entities().Get<SceneObjectLink>(head).Object) BindWagons(head, *hull);
        }
    }

    void BindWagons(Entity head, const SceneObject& hull) const {
        const auto* train = hull.Get<TrainRuntimeAuthoring>();
        const auto objects = train ? train->wagons : std::vector<Ref<TrainWagonRuntimeAuthoring>>();
        const std::vector<Entity> cars = Tracks::CarsOf(Entities(), head);
        // Counts bound wagons, so cars[bound + 1] is the next to get a hull. An object that cannot
        // be bound is skipped and the next one takes its entity, while spare objects are turned
        // off. With three wagons and two usable objects it ends at 2, and the third wagon is
        // destroyed.
        int bound = 0;
        for (const Ref<TrainWagonRuntimeAuthoring>& object : objects) {
            const bool hasEntity = bound + 1 < std::ssize(cars);
            if (object) object->Owner().SetActive(hasEntity);
            if (object && hasEntity && Bind(cars[bound + 1], *object, hull.Parent())) ++bound;
        }
        if (bound + 1 == std::ssize(cars)) return;
        Log::Error("{}: this hull has too few wagons. List them in its TrainRuntimeAuthoring, each with a RigidBody and a {}.",
                   hull.Name(), TypeName<PhysicsHybridEntityAdapter>);
        Uncouple(Entities(), head, bound);
    }

    bool Bind(Entity wagon, const TrainWagonRuntimeAuthoring& authoring, SceneObject* parent) const {
        SceneObject& object = authoring.Owner();
        auto* adapter = object.Get<PhysicsHybridEntityAdapter>();
        // Checked before anything is changed, so a refused object leaves the wagon's entity as it
        // was.
        if (!adapter || !authoring.rb) return false;
        // A wagon's hull is moved by its own body, so it must not also move with the head's.
        object.SetParent(parent);
        Entities().Add(wagon, SceneObjectLink{.Object = object});
        Entities().Add(wagon, RigidBodyLink{.Body = authoring.rb});
        Entities().Add(wagon, PhysicsHybridEntityAdapterLink{.Adapter = adapter});
        adapter->SetHybridEnabled(true);
        adapter->HasCulling = false;
        adapter->Initialize(wagon);
        // A follower is initialized after this, so the head's state replaces this one where both
        // adapters are known.
        adapter->CheckCullState(CullState::InViewOfCamera);
        if (auto* follower = object.Get<TrainWagonSceneAdapter>()) follower->Initialize();
        return true;
    }
};
// Wagons that found no track are gone by then, so no hull is bound to them.
SYSTEM(TrafficSceneWagonInitSystem).In<StructuralInitGroup>().After<TrafficWagonInitSystem>();

}  // namespace city
