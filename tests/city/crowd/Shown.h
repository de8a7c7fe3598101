/*
 * Gives the crowd tests their skin choices and reads back what a square draws. ClipsDrawn goes
 * through the draw list and turns it into clip names, asking the animator for a rig and comparing
 * shader values for a crowd skin, so that tests can expect the same names from both kinds.
 */
#pragma once

#include "city/crowd/CrowdSkinProviderSystem.h"
#include "city/crowd/CrowdSquare.h"
#include "city/crowd/PedestrianEntityRef.h"
#include "engine/animation/Animator.h"

#include <gtest/gtest.h>

namespace city {

inline constexpr SkinChoice AlwaysCrowd{NpcRigType::PureGPU, NpcSkinType::RigShowAlways};
inline constexpr SkinChoice CrowdInView{NpcRigType::PureGPU, NpcSkinType::RigShowOnlyInView};
inline constexpr SkinChoice RigInView{NpcRigType::HybridLegacy, NpcSkinType::RigShowOnlyInView};
inline constexpr SkinChoice AlwaysRig{NpcRigType::HybridLegacy, NpcSkinType::RigShowAlways};
inline constexpr SkinChoice BothSkins{NpcRigType::HybridAndGPU};
inline constexpr SkinChoice RigOnRequest{NpcRigType::HybridOnRequestAndGPU};

// Two people, who are baked in no time.
inline void FewPeople(CrowdRecipe& crowd, SceneObject&) { crowd.people = "People"; }

// Null as long as no rig is linked, so tests also use it to ask whether there is one.
inline Animator* RigOf(const CrowdSquare& square, Entity pedestrian) {
    const auto* link = square.Entities().TryGet<PedestrianAnimatorLink>(pedestrian);
    return link ? link->Animator.Get() : nullptr;
}

inline std::vector<MeshList::Listed> PeopleDrawn(CrowdSquare& square) { return square.Look().Read(MeshList::Eye); }

// The names of the clips in the draw list, which must hold only the first skin.
inline std::vector<std::string> ClipsDrawn(CrowdSquare& square, Entity pedestrian) {
    std::vector<std::string> names;
    for (const MeshList::Listed& drawn : PeopleDrawn(square)) {
        if (drawn.State->Bones > 0) {
            const Animator& rig = *Ref(RigOf(square, pedestrian));
            const float pace = rig.GetFloat("yInput");  // beyond 1 it is a step to a side
            // A state on layer 1 covers the pace, which therefore counts only while that layer is
            // in Empty.
            if (!rig.CurrentState(1).IsName("Empty")) names.emplace_back(rig.CurrentState(1).Name);
            else {
                // A pace of 0.5 gives Walking, and exactly 1 falls through to Running.
                names.push_back(pace < 0    ? "Cowering"
                                : pace == 0 ? "Idle"
                                : pace < 1  ? "Walking"
                                : pace > 1  ? "WalkingLeft"
                                            : "Running");
            }
            continue;
        }
        // A crowd skin is recognised by its frame offset; clips that share one would each add
        // their name.
        for (const AnimationData& clip : square.Skins().CrowdSkins()->GetSkinData(0)->Animations) {
            if (drawn.Get(Constans::FrameOffsetParam) == NamedValue(Vec2(clip.FrameOffset))) names.push_back(clip.ClipName);
        }
    }
    return names;
}

}  // namespace city
