#include "engine/net/Network.h"
#include "engine/net/Networked.h"
#include "engine/people/Fallen.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"
#include "engine/scene/Stage.h"
#include "game/combat/BlastWave.h"
#include "game/combat/Bystander.h"
#include "game/combat/Projectile.h"
#include "game/fright/Alarm.h"

namespace game {

COMPONENT(NetworkRocket) {
    field.Base<Projectile>();
    field("RocketExplosion", &NetworkRocket::RocketExplosion).Help("A template");
    field("Radius", &NetworkRocket::Radius).Range(0, 100).Unit("m").Help("Of the first blast, around the rocket");
    field("SecondRadius", &NetworkRocket::SecondRadius)
        .Range(0, 100)
        .Unit("m")
        .Help("Of the second blast, around the first one whom it harms");
}
NETWORKED(NetworkRocket, "NetworkRocket") {}

namespace {

constexpr int32_t HarmOfVehicles = 50, HarmOfPeople = 100;  // for each collider that a blast reaches

}  // namespace

void NetworkRocket::OnCollided(bool decides) {
    if (RocketExplosion) GetStage().Copy(*RocketExplosion).SetPosition(Owner().Position());
    Bystander::HarmAround(Owner(), Radius, HarmOfPeople);
    ThrowPeopleAround(Owner(), Radius);
    if (!decides) return;
    Blast(Owner().Position(), Radius);
    for (const Collider* near : OverlapSphere(Owner().Position(), Radius, {.Triggers = false, .WorldOf = &Owner()})) {
        if (const Target* target = Target::Of(*near)) return Blast(target->Owner().Position(), SecondRadius);
    }
}

void NetworkRocket::Blast(const Vec3& center, float radius) {
    for (const Collider* near : OverlapSphere(center, radius, {.Triggers = false, .WorldOf = &Owner()})) {
        if (Target* target = Target::Of(*near)) Report(*target, target->IsVehicle() ? HarmOfVehicles : HarmOfPeople);
    }
}

Throw NetworkRocket::FallOf(const Target& target) const {
    return center_ ? Throw::ByBlast(target.Owner().Position() - *center_) : Projectile::FallOf(target);
}

// The first report says about where it has exploded. For half a second others may follow, each collider once for each blast.
bool NetworkRocket::MayHit(const Target& target, int32_t damage) {
    constexpr double Lasting = 0.5;
    constexpr float Slack = 3;  // metres that somebody has gone since
    const int32_t mostHarm = std::max(Damage, target.IsVehicle() ? HarmOfVehicles : HarmOfPeople);
    const Vec3 place = target.Owner().Position();
    if (damage < 0 || damage > mostHarm || Way().Reach <= 0) return false;
    if (!center_) {
        const Vec3 center = Way().PointNear(place);
        if (Distance(center, place) > Radius + Slack) return false;
        center_ = center;
        Alarm::Raise(Owner(), center, Alarm::OfBlast);
        explodedAt_ = NetworkTime();
    }
    if (NetworkTime() > explodedAt_ + Lasting || Distance(*center_, place) > Radius + SecondRadius + Slack) return false;

    const auto colliders = target.Owner().GetAllInChildren<Collider>();
    const auto mostTimes =
        1 + 2 * std::ranges::count_if(colliders, [](const Collider* each) { return each->IsActiveAndEnabled(); });
    auto known = std::ranges::find(harmed_, &target, [](const auto& entry) { return entry.first.Get(); });
    if (known == harmed_.end()) known = harmed_.insert(known, {Ref<const Target>(target), 0});
    return ++known->second <= mostTimes;
}

}  // namespace game
