/*
 * Carries out a blast and works out who is to be credited for harm. Explode turns the colliders
 * within a sphere into targets or, failing that, bodies, and handles each of them once. A target
 * receives a DamageData that weakens with distance, while a bare body is only pushed. The
 * DamageSource put into that data is what Character searches afterwards for the one who did it.
 */
#include "game/character/Damage.h"

#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"
#include "engine/physics/RigidBody.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "engine/scene/NamedNumbers.h"
#include "engine/scene/ObjectPool.h"
#include "engine/scene/Tween.h"
#include "game/character/CharacterLocomotion.h"
#include "game/character/Effects.h"
#include "game/character/Sounds.h"
#include "game/fright/Alarm.h"

namespace game {

SceneObject* DamageSource::Character() const {
    // The order decides: an owner that belongs to no character is passed over for the weapon, and
    // that for the object of the part. Null references are skipped.
    for (const SceneObject* from : {Owner.Get(), Object.Get(), Part ? &Part->Owner() : nullptr}) {
        if (CharacterLocomotion* character = from ? from->GetInParents<CharacterLocomotion>() : nullptr)
            return &character->Owner();
    }
    return nullptr;
}

DamageTarget* DamageTarget::Of(const Collider& hit) { return hit.Owner().GetInParents<DamageTarget>(); }

COMPONENT(Explosion) {
    field("radius", &Explosion::radius).Range(0, 1000).Unit("m");
    field("damage", &Explosion::damage).Range(0, 1e6).Help("In its middle");
    field("force", &Explosion::force).Range(0, 1000).Unit("m/s").Help("That it gives what it harms, in its middle");
    field("layers", Named<Layers::Names>(&Explosion::layers)).Help("What it reaches");
    field("effect", &Explosion::effect).Help("A template that is seen");
    field("sound", &Explosion::sound);
    field("lifeTime", &Explosion::lifeTime).Range(0, 3600).Unit("s").Help("Its object then goes back to its pool");
}

// Along the ground, and up: whoever stands on it couldn't fly otherwise.
static Vec3 WayFromBlast(const Vec3& middle, const Vec3& place) {
    constexpr float Lift = 0.7f;
    // The flat part is brought to length one before the lift is added, so the angle doesn't depend
    // on the distance: 1 along and 0.7 up become about 0.82 and 0.57, some 35 degrees.
    return Normalized(NormalizedSafe(Flat(place - middle)) + Up * Lift);
}

bool Explosion::Explode(SceneObject* originator, SceneObject* weapon) {
    const Vec3 middle = Owner().Position();
    ShowAt(effect, middle);
    PlayAt(sound, middle);
    Alarm::Raise(Owner(), middle, Alarm::OfBlast);
    std::vector<const void*> reached;  // one with several colliders is harmed once
    bool hasHarmedOthers = false;
    for (Collider* collider : OverlapSphere(middle, radius, {.Layers = layers, .Triggers = false, .WorldOf = &Owner()})) {
        DamageTarget* target = DamageTarget::Of(*collider);
        RigidBody* body = collider->AttachedBody();
        // A target goes before its body, so whatever can be harmed gets its push through Damage
        // and not a second one here. A collider with neither is skipped.
        const void* thing = target ? static_cast<const void*>(target) : body;
        if (!thing || std::ranges::find(reached, thing) != reached.end()) continue;
        reached.push_back(thing);
        if (!target) {
            body->AddExplosionForce(force, middle, radius, /*lowerBy=*/0, ForceMode::VelocityChange);
            continue;
        }
        // Asked before the damage is done, since a target that dies of it would no longer count.
        // The originator is harmed like the others but doesn't make the result true.
        hasHarmedOthers |= target->IsAlive() && originator != &target->HitObject();
        const Vec3 point = collider->NearestPoint(middle);
        // With a radius of 5, a point 2 m away gets 1 - 2 / 5 = 0.6, so 100 damage becomes 60 and
        // a force of 8 becomes 4.8. The lower bound on the radius avoids a division by zero.
        const float share = std::max(0.0f, 1 - Distance(point, middle) / std::max(radius, 1e-3f));
        target->Damage({.Amount = damage * share,
                        .Position = point,
                        .Direction = WayFromBlast(middle, target->HitObject().Position()),
                        .ForceMagnitude = force * share,
                        .Radius = radius,
                        .Source = {.Owner = originator, .Object = weapon ? weapon : &Owner(), .Part = this},
                        .HitCollider = collider});
    }
    CallLater(*this, lifeTime, [this] { ObjectPoolHelper::ReturnToPool(Owner()); });
    return hasHarmedOthers;
}

}  // namespace game
