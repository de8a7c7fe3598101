#include "game/vehicles/harm/VehicleBlast.h"

#include "engine/people/Fallen.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"
#include "game/combat/Bystander.h"
#include "game/combat/CouldHit.h"
#include "game/combat/Target.h"
#include "game/world/Situation.h"

namespace game {

namespace {

Vec3 MiddleOf(const Collider& collider) {
    const SolidBounds bounds = collider.Bounds();
    return Lerp(bounds.Min, bounds.Max, 0.5f);
}

// Between the surfaces of both: whoever stands before the bonnet is as near as who stands at a door.
float GapBetween(const SceneObject& vehicle, const Collider& victim) {
    float gap = INFINITY;
    for (const Collider* part : vehicle.GetAllInChildren<Collider>()) {
        if (part->IsTrigger()) continue;
        const Vec3 point = victim.NearestPoint(MiddleOf(*part));
        gap = std::min(gap, Distance(point, part->NearestPoint(point)));
    }
    return gap;
}

// Calls back for each of them once, with the share of the most harm that reaches him.
template <typename Victim, typename Function>
void ForAllAround(const SceneObject& vehicle, const Function& harm) {
    constexpr float Reach = 5, Near = 1;  // metres from its surface: beyond the one nobody is hurt, within the other most
    constexpr float HalfOfLongest = 6;    // metres
    const Vec3 middle = vehicle.Position() + Up;
    std::vector<std::pair<Victim*, float>> victims;
    for (const Collider* each : OverlapSphere(middle, Reach + HalfOfLongest, {.Triggers = false, .WorldOf = &vehicle})) {
        Victim* victim = each->Owner().GetInParents<Victim>();
        if (!victim || &each->Owner() == &vehicle || each->Owner().IsBelow(vehicle)) continue;
        const float share = std::clamp((Reach - GapBetween(vehicle, *each)) / (Reach - Near), 0.0f, 1.0f);
        if (share == 0 || IsShielded(vehicle, middle, MiddleOf(*each))) continue;
        auto known = std::ranges::find(victims, victim, &std::pair<Victim*, float>::first);
        if (known == victims.end()) known = victims.insert(known, {victim, 0});
        known->second = std::max(known->second, share * share * share);
    }
    for (const auto& [victim, share] : victims) harm(*victim, share);
}

}  // namespace

void HarmAroundVehicle(const SceneObject& vehicle, const std::string& attacker) {
    constexpr float Most = 35;  // of 100: a whole car stands two of its neighbours, so no street goes up in a row
    ForAllAround<Target>(vehicle, [&](Target& victim, float share) {
        const Situation* now = victim.Owner().Get<Situation>();
        if (!victim.CanBeHarmed() || (now && now->inCar)) return;
        victim.WouldFall(Throw::ByBlast(victim.Owner().Position() - vehicle.Position()));
        victim.TakeDamage(static_cast<int32_t>(std::lround(Most * share)), AttackType::Exploded, attacker);
    });
}

void HarmBystandersAround(const SceneObject& vehicle) {
    constexpr float Most = 500;  // of 100: few live through it who stand nearer than three metres
    ForAllAround<Bystander>(vehicle, [](Bystander& victim, float share) {
        if (const auto harm = static_cast<int32_t>(std::lround(Most * share)); harm > 0) victim.Suffer(harm);
    });
}

}  // namespace game
