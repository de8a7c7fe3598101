/*
 * Drives one system through five frames while the entities behind its two singleton members come
 * and go. A frame without a tariff adds no fare, whereas a missing surcharge counts as zero.
 */
#include "engine/entities/System.h"
#include "engine/entities/World.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

struct Tariff {
    int Fare = 0;
};
struct TariffReference {
    RecordRef<Tariff> Config;
};
struct Surcharge {
    int Value = 0;
};

struct FareSystem : System {
    Setting<TariffReference> tariff_;
    MaybeSingleton<Surcharge> surcharge_;
    std::vector<int> Fares;

    void OnUpdate() override { Fares.push_back(tariff_->Fare + (surcharge_ ? surcharge_->Value : 0)); }
};
SYSTEM(FareSystem).In<SimulationPhase>();

TEST(SingletonMembers, AreWaitedForAndFollowWhatTheWorldHolds) {
    World world;
    const FareSystem& system = *world.CreateSystem<FareSystem>();
    world.Frame();
    const Entity tariff = world.Entities().Create(TariffReference{MakeRecord(Tariff{10})});
    world.Frame();
    const Entity surcharge = world.Entities().Create(Surcharge{1});
    world.Frame();
    world.Entities().Destroy(surcharge);
    world.Entities().Set(tariff, TariffReference{MakeRecord(Tariff{20})});
    world.Frame();
    world.Entities().Destroy(tariff);
    world.Frame();
    // Frames two to four ran: 10 + 0, then 10 + 1, then 20 + 0. The first and last had no tariff.
    EXPECT_EQ(system.Fares, (std::vector{10, 11, 20}));
}

}  // namespace
}  // namespace engine
