#include "city/core/Groups.h"
#include "city/core/Health.h"
#include "city/core/Trackers.h"
#include "city/npc/Components.h"
#include "city/npc/Steering.h"
#include "city/player/Components.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

struct EnemyNpcSpacingSystem;
struct NpcInputSystem;

namespace {

// A few steps across the line of fire, a rest to shoot, and back; not in step with the others.
Vec3 StepAside(const Vec3& place, const Vec3& shooter, double now, int who) {
    constexpr double Pace = 2.2, BetweenThem = 1.9;  // radians a second, radians
    constexpr double Rest = 0.55;                    // a share of the swing
    const double phase = std::sin(now * Pace + who * BetweenThem);
    if (std::abs(phase) < Rest) return Zero;
    const Vec3 aside = Cross(Up, NormalizedSafe(Flat(shooter - place)));
    return phase > 0 ? aside : -aside;
}

// Somebody who has just come to a halt so near to another that elbows or weapons touch takes a step. Where there is no room he
// soon gives up.
Vec3 MakeRoom(const std::vector<Vec3>& others, const Vec3& place, double sinceHalt) {
    constexpr float Room = 1.15f, Pace = 0.35f;  // metres, and a share of a run
    constexpr double Patience = 1.5;             // s
    Vec3 way{0, 0, 0};
    if (sinceHalt > Patience) return way;
    for (const Vec3& other : others) {
        const Vec3 apart = Flat(place - other);
        if (Length(apart) < Room) way += NormalizedSafe(apart) * (Room - Length(apart));
    }
    return NormalizedSafe(way) * Pace;
}

}  // namespace

// Those of the band who are shot at spread, and don't stand still for it. The others stand beside one another.
struct BandDodgeSystem : System {
    Query<const LocalToWorld, const PlayerMobNpcComponent, InputComponent, On<AliveTag>, Absent<PlayerTag>,
          Absent<NpcCustomDestinationComponent>, Absent<NpcShouldEnterCarTag>>
        band_{Required};
    Query<On<PlayerTag>, const LocalToWorld> leaders_;
    std::vector<Vec3> places_;

    void OnUpdate() override {
        places_.clear();
        leaders_.Each([&](const LocalToWorld& leader) { places_.push_back(leader.Position); });
        if (places_.size() != 1) return;
        const Vec3 leader = places_.front();
        band_.Each([&](const LocalToWorld& at, const PlayerMobNpcComponent&, const InputComponent&) {
            places_.push_back(at.Position);
        });
        band_.Parallel([&](const LocalToWorld& at, const PlayerMobNpcComponent& member, InputComponent& input) {
            constexpr float Farthest = 6;  // metres from the leader
            if (input.MovingInput != Vec2(0)) return;
            if (!member.IsShotFrom) {
                const Vec3 step = MakeRoom(places_, at.Position, Time().Elapsed - member.NextUnlockTime);
                input.MovingInput = {step.x, step.z};
                return;
            }
            Vec3 way = StepAside(at.Position, *member.IsShotFrom, Time().Elapsed, member.SideIndex);
            for (const Vec3& other : places_) way += StepApart(other, at.Position);
            if (Distance(at.Position, leader) > Farthest) way += NormalizedSafe(Flat(leader - at.Position)) * 2.0f;
            const Vec3 step = way / std::max(1.0f, Length(way));
            input.MovingInput = {step.x, step.z};
        });
    }
};
SYSTEM(BandDodgeSystem).In<SimulationGroup>().After<NpcInputSystem>().Before<EnemyNpcSpacingSystem>();

}  // namespace city
