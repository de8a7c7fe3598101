#include "game/civilians/SpawnPedestriansInGroups.h"

#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/navigation/NavMeshAgent.h"
#include "engine/physics/Queries.h"
#include "engine/scene/Describe.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/Stage.h"
#include "game/civilians/Pedestrian.h"
#include "game/civilians/PedestrianModelSelector.h"
#include "game/civilians/PedestrianSystem.h"
#include "game/generator/Audience.h"
#include "game/generator/Block.h"
#include "game/generator/FindInScene.h"
#include "game/generator/Pick.h"
#include "game/generator/PopulationControl.h"
#include "game/generator/WaypointLogger.h"

namespace game {

COMPONENT(SpawnPedestriansInGroups) {
    using T = SpawnPedestriansInGroups;
    field("pedestrianPrefabs", &T::pedestrianPrefabs).Help("Each with a PedestrianModelSelector");
    field("pedestrianCap", &T::pedestrianCap).Range(0, 5000).Help("How many people there are");
    field("pedestrianGroupMin", &T::pedestrianGroupMin).Range(1, 20);
    field("pedestrianGroupCap", &T::pedestrianGroupCap).Range(1, 20).Help("The largest group");
}

namespace {

std::vector<WaypointLogger*> PathPointsOf(const _block& block) {
    const SceneObject* points = block.Owner().FindChild("PathPoints");
    return points ? points->GetAllInChildren<WaypointLogger>() : std::vector<WaypointLogger*>();
}

}  // namespace

void SpawnPedestriansInGroups::StartOver() {
    blocks_.clear();
    hasLooked_ = hasFilled_ = false;
    pedestrianCount_ = 0;
}

void SpawnPedestriansInGroups::FindBlocks() {
    for (_block* block : FindAllInScene<_block>(*this)) {
        if (block->chosenMap && !PathPointsOf(*block).empty()) blocks_.emplace_back(block);
    }
    if (blocks_.empty())
        Log::Warning("{}: nobody lives here. Some block needs a chosenMap, and PathPoints.", PathInScene(Owner()));
}

void SpawnPedestriansInGroups::CreatePedestriansInGroups() {
    constexpr int GroupsAtOnce = 5;
    if (!std::exchange(hasLooked_, true)) FindBlocks();
    if (blocks_.empty() || pedestrianPrefabs.empty()) return;
    for (int i = 0; i < GroupsAtOnce && pedestrianCount_ < pedestrianCap; ++i) {
        const int most = std::max(pedestrianGroupMin, pedestrianGroupCap);
        const int size = std::min(SharedRandom().NextInt(pedestrianGroupMin, most + 1), pedestrianCap - pedestrianCount_);
        if (const Ref<_block>& block = PickFrom(blocks_, SharedRandom())) SpawnPedestrianGroup(*block, size);
    }
    hasFilled_ |= pedestrianCount_ >= pedestrianCap;
}

void SpawnPedestriansInGroups::SpawnPedestrianGroup(const _block& block, int size) {
    const Vec3 place = PickFrom(PathPointsOf(block), SharedRandom())->Owner().Position();
    if (hasFilled_ && IsSeen(GetStage(), place, /*size=*/4)) return;  // another time, elsewhere
    PedestrianSystem& system = *Ref(Owner().Get<PedestrianSystem>());
    SceneObject& object = GetStage().Create(fmt::format("Group ({})", system.groupLst.size()), &Owner());
    object.SetPosition(place);
    PedestrianGroup& group = object.Add<PedestrianGroup>();
    for (int i = 0; i < size; ++i) SpawnMember(group, block);
    system.groupLst.emplace_back(group);
    pedestrianCount_ += size;
}

void SpawnPedestriansInGroups::SpawnMember(PedestrianGroup& group, const _block& block) {
    constexpr int MostDraws = 11;
    PedestrianTraits traits;
    std::vector<const SceneObject*> fitting;
    for (int i = 0; i < MostDraws && fitting.empty(); ++i) {
        PreInitPedestrianData(traits, *block.chosenMap);
        for (const Ref<SceneObject>& prefab : pedestrianPrefabs) {
            const auto* selector = prefab ? prefab->Get<PedestrianModelSelector>() : nullptr;
            if (selector && selector->HasModelFor(traits)) fitting.push_back(prefab.Get());
        }
    }
    if (fitting.empty()) {
        Log::Error("No model found for {}, {}, {}", NameOf(traits.myGender), NameOf(traits.myRace),
                   NameOf(traits.myWealthClass));
        return;
    }
    SceneObject& object = GetStage().Copy(*PickFrom(fitting, SharedRandom()), &group.Owner());
    object.SetName(fmt::format("Pedestrian ({}{})", pedestrianCount_, group.allMembers.size()));
    if (NavMeshAgent* agent = object.Get<NavMeshAgent>()) agent->Warp(AvoidOverlap(group.Owner().Position()));
    object.SetRotation(AngleAxis(SharedRandom().NextFloat(0, 360), Up));
    object.Get<PedestrianModelSelector>()->Become(traits, *block.chosenMap);
    group.AddMember(*Ref(object.Get<Pedestrian>()));
}

// On the ground, and an arm's length from everybody else if there is room.
Vec3 SpawnPedestriansInGroups::AvoidOverlap(const Vec3& near) const {
    constexpr float Around = 2, Apart = 0.5f;
    constexpr int MostTries = 8;
    Vec3 spot = near;
    for (int i = 0; i < MostTries; ++i) {
        const Vec3 aside = AngleAxis(SharedRandom().NextFloat(0, 360), Up) * Forward * SharedRandom().NextFloat(0, Around);
        spot = Navigation::NearestPoint(near + aside, Around, {.WorldOf = &Owner()}).value_or(near);
        if (!SphereTouches(spot + Up, Apart, {.Layers = Layers::MaskOf("Character"), .WorldOf = &Owner()})) break;
    }
    return spot;
}

}  // namespace game
