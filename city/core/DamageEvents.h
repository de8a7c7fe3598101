#pragma once

#include "city/core/EventStream.h"
#include "city/core/Health.h"

namespace city {

// On: it was hit and has survived. The system that shows the hit switches it off.
struct ProcessHitReactionTag : Switchable {};

// A single component that every world has. Nobody writes the health of another: hits go here, and count early in the next
// frame.
//
//     Singleton<DamageEvents> damage_;
//     const auto hits = damage_->CreateConsumerWriter();
//     bullets_.Parallel([&](Step at, ...) { hits.Write(at.SortKey, {.DamagedEntity = car, .Damage = 1}); });
struct DamageEvents : Unhashed {
    EventStream<DamageHitData>* Hits = nullptr;

    EventStream<DamageHitData>::Writer CreateConsumerWriter() const { return Hits->CreateConsumerWriter(); }
};

// What the entity's scene object does with hits; null: it has none, or does nothing.
ITakesDamage* ObjectThatIsHit(const EntityManager& entities, Entity entity);

}  // namespace city
