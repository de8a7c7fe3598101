// What all kinds of props share. Late in a frame the order is: light reset, props reset, damage, culling. So no prop is
// tested before its pose is back.
#include "city/core/CullPhysics.h"
#include "city/core/Groups.h"
#include "city/graph/Components.h"
#include "city/pedestrians/Components.h"
#include "city/props/BrokenPosts.h"
#include "city/props/Components.h"
#include "city/props/PropsAuthoring.h"
#include "engine/entities/System.h"

namespace city {

struct LightPropDamageSystem;
struct LightPropResetSystem;

namespace {

constexpr float MaxDiffDistance = 0.1f;  // square metres: about 32 cm
constexpr float MaxAngle = 5;            // degrees

void OfferSeats(EntityManager& entities, Entity prop, bool isOffered) {
    constexpr float Same = 0.01f;
    const auto* seats = entities.TryGet<const PropSeatsComponent>(prop);
    if (!seats) return;
    Query<const NodeSeatSettingsComponent, NodeCapacityComponent>(entities).Each(
        [&](const NodeSeatSettingsComponent& bench, NodeCapacityComponent& free) {
            if (Distance(bench.InitialPosition, seats->Node) > Same) return;
            free.MaxAvailaibleCount = free.CurrentCount = isOffered ? bench.SeatsCount : 0;
        });
}

}  // namespace

// The up axis counts, too: a post that falls sideways turns about its forward axis, and its foot stays where it was.
bool IsDisplaced(const PropsComponent& placed, const LocalTransform& at) {
    static const float leastCosine = std::cos(MaxAngle * DegreesToRadians);
    const auto hasTurned = [](const Vec3& before, const Vec3& now) { return Dot(before, now) < leastCosine * Length(before); };
    return DistanceSquared(placed.InitialPosition, at.Position) > MaxDiffDistance ||
           hasTurned(placed.InitialForward, at.Forward()) || hasTurned(placed.InitialUp, at.Up());
}

// Puts props back where they were placed, and hands those that reacted to the reset of their kind.
struct PropsResetSystem : System {
    Query<const PropsComponent, LocalTransform, Maybe<BodyVelocity>, Touch<PropsResetTag>, Touch<PropsDamagedTag>,
          On<PropsResetTag, PropsDamagedTag>>
        props_{Required};

    void OnUpdate() override {
        props_.Each([&](Entity prop, const PropsComponent& placed, LocalTransform& at, BodyVelocity* velocity,
                        Touch<PropsResetTag> reset, Touch<PropsDamagedTag> damaged) {
            at.Position = placed.InitialPosition;
            at.Rotation = LookRotation(placed.InitialForward, placed.InitialUp);
            if (velocity) *velocity = {};  // a body that is not parked would tumble on
            if (auto* collider = Entities().TryEdit<BodyCollider>(prop)) collider->Filter.CollidesWith = placed.CollidesWith;
            OfferSeats(Entities(), prop, true);
            reset.Switch(false);
            if (Entities().Has<PropsCustomResetTag>(prop)) Entities().Switch<PropsCustomResetTag>(prop, true);
            else damaged.Switch(false);
        });
    }
};
SYSTEM(PropsResetSystem).In<LateEventGroup>().After<LightPropResetSystem>();

// Finds the props that have left their pose. Nothing writes the transforms of those that sleep, so they are not visited.
struct PropsDamageSystem : System {
    LiveBodies<const PropsComponent, const LocalTransform, Touch<PropsProcessDamageTag>, Off<PropsProcessDamageTag>,
               Off<PropsDamagedTag>, Changed<LocalTransform>>
        props_{Required};

    void OnUpdate() override {
        props_.Each(
            [&](Entity prop, const PropsComponent& placed, const LocalTransform& at, Touch<PropsProcessDamageTag> process) {
                if (!IsDisplaced(placed, at)) return;
                process.Switch(true);
                BrokenPosts::BreakOff(Entities(), prop);
            });
    }
};
SYSTEM(PropsDamageSystem).In<LateEventGroup>().After<PropsResetSystem>();

// Asks for the reset of damaged props that are far from the cull point.
struct PropsCullSystem : System {
    Query<Touch<PropsResetTag>, On<PropsDamagedTag, CulledEventTag>, Off<PropsResetTag>, NotOn<PropsCustomResetTag>> props_{
        Required};

    void OnUpdate() override {
        props_.Each([](Touch<PropsResetTag> reset) { reset.Switch(true); });
    }
};
SYSTEM(PropsCullSystem).In<LateEventGroup>().After<PropsDamageSystem>();

// The others have no reaction, nor have the special kinds where the settings let nothing break. They only count as damaged, so
// that they are put back.
struct PlainPropDamageSystem : System {
    Query<Touch<PropsProcessDamageTag>, Touch<PropsDamagedTag>, On<PropsProcessDamageTag>> props_{Required};

    void OnUpdate() override {
        props_.Each([&](Entity prop, Touch<PropsProcessDamageTag> process, Touch<PropsDamagedTag> damaged) {
            process.Switch(false);
            damaged.Switch(true);
            OfferSeats(Entities(), prop, false);
        });
    }
};
SYSTEM(PlainPropDamageSystem).In<LateSimulationGroup>().After<LightPropDamageSystem>();

// Gives props that come into view their bodies back.
struct RevertCulledPropsPhysicsSystem : System {
    BodiesToRevert<On<CustomCullPhysicsTag, PropsComponent>> props_;

    void OnUpdate() override {
        for (const Entity prop : props_.Snapshot()) RevertBody(Entities(), prop);
    }
};
SYSTEM(RevertCulledPropsPhysicsSystem).In<MainThreadEventGroup>();

// Carries the parts of the props that have moved. It also serves props that fall but do not break.
struct PropPartsSystem : System {
    Query<const LocalToWorld, const PropPartElement, Changed<LocalToWorld>> props_{Required};

    void OnUpdate() override {
        props_.Each([&](const LocalToWorld& whole, std::span<const PropPartElement> parts) {
            for (const PropPartElement& part : parts)
                if (auto* at = Entities().TryEdit<LocalToWorld>(part.Part)) *at = Combine(whole, part.Place);
        });
    }
};
SYSTEM(PropPartsSystem).In<SimulationGroup>().WithWorld();

}  // namespace city
