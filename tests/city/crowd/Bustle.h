/*
 * Keeps a square of people in random change and looks for broken bookkeeping between frames.
 * RunBustle makes the changes, steps the square and calls FaultIn on every tenth frame, stopping
 * at the first problem. The random sequence starts from a fixed index, so runs with the same
 * arguments apart from the thread count can be compared by their hash.
 */
#pragma once

#include "city/core/EntityPools.h"
#include "city/crowd/CrowdSkinProviderSystem.h"
#include "city/crowd/CrowdSquare.h"
#include "city/crowd/PedestrianEntityRef.h"
#include "engine/base/Random.h"
#include "engine/base/Workers.h"
#include "engine/entities/World.h"
#include "engine/scene/ObjectPool.h"

namespace city {

struct BustleResult {
    std::string Fault;  // the first; empty when there was none
    uint64_t Hash = 0;
};

// What must hold between two frames.
inline std::string FaultIn(CrowdSquare& square) {
    EntityManager& entities = square.Entities();
    // Each rig outside its pool must belong to one person whose animator link is on. A surplus
    // means a rig was not returned, a shortage that two people share one.
    const int inUse = Query<On<PedestrianAnimatorLink>>(entities).Count();
    int outOfPool = 0, holders = 0;
    for (const auto* rig : square.Stage().FindAll<PoolableObjectInfo>(/*includeInactive=*/true)) outOfPool += !rig->inPool;
    if (outOfPool != inUse) return fmt::format("{} rigs are out of their pools, but {} in use", outOfPool, inUse);
    // The animation data may be absent altogether, in which case nobody may hold an instance and
    // the sum stays 0.
    if (entities.HasSingle<AnimationBlobReference>()) {
        for (const TakenInstanceElement& instance : entities.Single<TakenInstanceElement>()) holders += instance.Holders;
    }
    if (holders != Query<On<TakenAnimationDataComponent, SkinAnimatorData>>(entities).Count()) return "the dead hold instances";
    // A rig and a crowd mesh are two ways to show the same person, so they may never be on
    // together.
    if (!Query<On<PedestrianAnimatorLink, MeshReference>>(entities).IsEmpty()) return "somebody is seen twice";
    return "";
}

// People change state, leave the view, go and come at random: each about once a second.
inline BustleResult RunBustle(const SkinChoice& choice, int count, float seconds, int threads) {
    const int threadsBefore = Workers::Shared().Count();
    Workers::Shared().SetCount(threads);
    CrowdSquare square(choice);
    std::vector<Entity> people = square.AddGrid(count, 30, 1);
    RandomGenerator random = RandomGenerator::FromIndex(1);
    BustleResult result;
    for (int frame = 0; frame < seconds * 50 && result.Fault.empty(); ++frame) {
        // With 50 frames a second, count / 50 changes a frame come to count a second. Below 50
        // people the division gives 0 and nothing changes.
        for (int change = 0; change < count / 50; ++change) {
            Entity& person = people[random.NextInt(0, count)];
            // The upper bounds are exclusive, as the index into people requires: what runs from 0
            // to 11 and pick from 0 to 5.
            const int what = random.NextInt(0, 12), pick = random.NextInt(0, 6);
            if (what < 4) square.SetInView(person, pick % 2);
            else if (what < 6) square.SetMovement(person, static_cast<MovementState>(1 + pick % 3));
            else if (what < 9) square.SetCustomState(person, static_cast<AnimationState>(4 + pick));
            else if (what == 9) square.SetCustomState(person, AnimationState::Default);
            else if (what == 10)
                PoolEntityUtils::DestroyEntity(square.Entities(), std::exchange(person, square.Add(pick * 4, Zero)));
            else if (square.Entities().Has<PreventHybridSkinTagTag>(person))
                square.Entities().Switch<PreventHybridSkinTagTag>(person, pick % 2);
        }
        square.Frame();
        if (frame % 10 == 0) result.Fault = FaultIn(square);
    }
    // Taken while the square still exists, and also after an early stop, so a hash counts only
    // when Fault is empty.
    result.Hash = WorldHash::Of(square.Entities()).Total;
    Workers::Shared().SetCount(threadsBefore);
    return result;
}

}  // namespace city
