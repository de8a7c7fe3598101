#pragma once

#include "engine/base/Maths.h"
#include "engine/scene/Component.h"
#include "game/Game.h"

#include <vector>

namespace game {

class _block;
class PedestrianGroup;

// Fills the blocks of a generated city with groups of civilians, beside a PedestrianSystem.
class SpawnPedestriansInGroups final : public Component {
public:
    std::vector<Ref<SceneObject>> pedestrianPrefabs;  // each with a PedestrianModelSelector
    int pedestrianCap = 120;
    int pedestrianGroupMin = 1, pedestrianGroupCap = 4;

    // Some groups at a time, until there are enough people. Who comes later to replace others appears out of sight.
    void CreatePedestriansInGroups();
    void Forget(size_t people) { pedestrianCount_ -= static_cast<int>(people); }
    void StartOver();

private:
    void FindBlocks();
    void SpawnPedestrianGroup(const _block& block, int size);
    void SpawnMember(PedestrianGroup& group, const _block& block);
    Vec3 AvoidOverlap(const Vec3& near) const;

    std::vector<Ref<_block>> blocks_;  // where people live, and can walk
    bool hasLooked_ = false, hasFilled_ = false;
    int pedestrianCount_ = 0;
};

}  // namespace game
