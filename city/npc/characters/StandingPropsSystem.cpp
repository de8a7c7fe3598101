/*
 * On each update, gathers the ground parts of the props that are neither damaged nor culled and
 * files them in a grid, which others reach through StandingProps on the system's own entity.
 */
#include "city/core/CullComponents.h"
#include "city/core/Groups.h"
#include "city/npc/Components.h"
#include "city/npc/Steering.h"
#include "city/props/Components.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

// Files the props that characters get round, of either world.
struct StandingPropsSystem : System {
    Query<const PropGroundElement, const LocalToWorld, Maybe<const PropSeatsComponent>, NotOn<PropsDamagedTag>,
          NotOn<CulledEventTag>>
        props_;
    Query<On<NpcTag>> characters_{Required};  // most cities to look at have none
    std::vector<StandingProp> found_;
    PropGrid filed_;

    // Points at the member itself, so the later filings show without setting the component again.
    void OnCreate() override { Entities().Add(Self(), StandingProps{.All = &filed_}); }
    void OnUpdate() override {
        found_.clear();
        props_.Each([&](std::span<const PropGroundElement> ground, const LocalToWorld& at, const PropSeatsComponent* seats) {
            for (const PropGroundElement& part : ground) {
                // Parts are given relative to their prop and are turned and moved into the world
                // with it.
                found_.push_back(
                    {at.Position + at.Rotation * part.Middle, at.Rotation * part.Rotation, part.Size, seats != nullptr});
            }
        });
        filed_.File(found_);
    }
};
SYSTEM(StandingPropsSystem).In<HashMapGroup>().WithWorld();

}  // namespace city
