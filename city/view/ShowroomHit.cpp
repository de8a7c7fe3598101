#include "city/core/DamageEvents.h"
#include "city/pedestrians/Components.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

// Hits the living car or person that is nearest to its object, once: for scenes that show what damage looks like.
class ShowroomHit : public Component {
public:
    float delay = 0;
    int damage = 1;
    float maxAside = 1000;  // to the object's left or right; a metre or two keeps the choice to one lane
    bool isPerson = false;

    void OnStart() override { StartRoutine(HitLater()); }

private:
    Routine HitLater() {
        co_await Seconds(delay);
        if (World* world = World::FindDefault()) Hit(world->Entities());
    }
    void Hit(EntityManager& entities) const {
        std::pair<float, Entity> nearest{std::numeric_limits<float>::max(), {}};
        Query<const LocalToWorld, On<AliveTag>, Any<CarTag, StateComponent>>(entities).Each(
            [&](Entity one, const LocalToWorld& place) {
                const Vec3 offset = place.Position - Owner().Position();
                if (entities.Has<StateComponent>(one) == isPerson && std::abs(Dot(offset, Owner().Right())) <= maxAside)
                    nearest = std::min(nearest, {LengthSquared(offset), one});
            });
        const auto* victim = entities.TryGet<LocalToWorld>(nearest.second);
        if (!victim) return;
        entities.Single<DamageEvents>().CreateConsumerWriter().Write(
            {nearest.second, damage, NormalizedSafe(victim->Position - Owner().Position()), victim->Position});
    }
};
COMPONENT(ShowroomHit) {
    field("delay", &ShowroomHit::delay).Range(0, 3600).Unit("s");
    field("damage", &ShowroomHit::damage).Range(0, 1000);
    field("isPerson", &ShowroomHit::isPerson);
    field("maxAside", &ShowroomHit::maxAside).Range(0, 1000).Unit("m");
}

}  // namespace city
