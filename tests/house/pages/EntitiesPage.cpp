#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"

// What docs/entities.md shows.
namespace engine::entities_page {

// clang-format off
struct Speed { float Value = 0; };                         // a record
struct IsPlayer {};                                        // a tag
struct IsParked : Switchable {};                           // one bit: on when added, switched in place
struct CullState : Switchable { int Distance = 0; };       // a record with a switch
struct Wheel : BufferElement { Entity Value; };            // an ordered, growable list of these
struct Level : Shared { int Value = 0; bool operator==(const Level&) const = default; };   // entities are stored by it
struct Voice : CleanUp { int Handle = 0; };                // stays after destruction until removed
struct BakedName : BuildTime { std::string Value; };       // exists only while content is baked

void ChangeAtOnce(EntityManager& entities) {
    const Entity car = entities.Create(Speed{5}, IsParked{});
    entities.Add(car, Speed{3}, IsPlayer{});                   // several: faster than one by one
    entities.Edit<Speed>(car).Value += 1;
    entities.Switch<IsParked>(car, false);
    const float speed = entities.Get<Speed>(car).Value;        // TryGet gives null when it is absent
    Elements<Wheel> wheels = entities.AddBuffer<Wheel>(car);
    const Entity twin = entities.Copy(car);                    // with its LinkedEntityGroup
    entities.Destroy(car);                                     // the head of a group destroys all of it
    static_cast<void>(speed), static_cast<void>(wheels), static_cast<void>(twin);
}
// clang-format on

struct BrakeSystem : System {
    Query<Speed, const LocalToWorld, On<IsPlayer>> cars_{Required};

    void OnUpdate() override {
        const ParallelCommands commands = Commands(CommandPoint::BeginSimulation).Parallel();
        cars_.Parallel([&](Step at, Speed& speed, const LocalToWorld& place) {  // on all cores
            speed.Value -= Time().Delta;
            if (place.Position.y < -100) commands.At(at.SortKey).Destroy(at.Self);
        });
        for (const Entity car : cars_.Snapshot()) {  // here everything is allowed, also to create and to destroy
            if (Entities().Get<Speed>(car).Value <= 0) Entities().Remove<Speed>(car);
        }
    }
};
SYSTEM(BrakeSystem).In<SimulationPhase>();

}  // namespace engine::entities_page
