#include "city/core/CullComponents.h"
#include "city/core/Groups.h"
#include "city/npc/Steering.h"
#include "city/props/Components.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

// Lists the benches that characters get round, of either world.
struct StandingBenchesSystem : System {
    Query<const PropSeatsComponent, const LocalToWorld, NotOn<PropsDamagedTag>, NotOn<CulledEventTag>> benches_;
    std::vector<StandingBench> found_;

    void OnCreate() override { Entities().Add(Self(), StandingBenches{.All = &found_}); }
    void OnUpdate() override {
        found_.clear();
        benches_.Each([&](const PropSeatsComponent& bench, const LocalToWorld& at) {
            found_.push_back({at.Position + at.Rotation * bench.Middle, at.Rotation, bench.Size});
        });
    }
};
SYSTEM(StandingBenchesSystem).In<HashMapGroup>().WithWorld();

}  // namespace city
