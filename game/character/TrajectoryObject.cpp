#include "game/character/TrajectoryObject.h"

#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "engine/scene/NamedNumbers.h"
#include "engine/scene/ObjectPool.h"
#include "engine/scene/Stage.h"

namespace game {

COMPONENT(TrajectoryObject) {
    field("gravity", &TrajectoryObject::gravity).Range(-1000, 1000).Unit("m/s²");
    field("radius", &TrajectoryObject::radius).Range(0, 100).Unit("m");
    field("lifeTime", &TrajectoryObject::lifeTime).Range(0, 3600).Unit("s").Help("It then goes back to its pool");
    field("layers", Named<Layers::Names>(&TrajectoryObject::layers)).Help("What stops it");
}

void TrajectoryObject::Launch(const Vec3& velocity, SceneObject* originator) {
    velocity_ = velocity;
    originator_ = originator;
    secondsLeft_ = lifeTime;
}

void TrajectoryObject::OnStep() {
    if (secondsLeft_ <= 0) return;
    const float step = GetStage().Time.FixedStep;
    velocity_ += Up * (gravity * step);
    const Vec3 from = Owner().Position(), way = velocity_ * step;
    const QueryFilter filter{.Layers = layers, .Triggers = false, .WorldOf = &Owner()};
    for (const Hit& hit : CastSphereAll(from, radius, way, Length(way), filter)) {
        if (hit.Object->IsBelow(Owner()) || hit.Object == &Owner()) continue;
        if (originator_ && (originator_ == hit.Object || hit.Object->IsBelow(*originator_))) continue;
        Owner().SetPosition(from + Normalized(way) * hit.Distance);
        secondsLeft_ = 0;
        if (!OnHit.HasListeners()) return ObjectPoolHelper::ReturnToPool(Owner());  // who sent it is gone
        return OnHit(hit);
    }
    Owner().SetPosition(from + way);
    if ((secondsLeft_ -= step) <= 0) ObjectPoolHelper::ReturnToPool(Owner());
}

}  // namespace game
