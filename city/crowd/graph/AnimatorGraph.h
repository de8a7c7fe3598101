#pragma once

#include "city/crowd/Components.h"
#include "city/crowd/CrowdAnimations.h"
#include "engine/base/Dictionary.h"
#include "engine/entities/Query.h"
#include "engine/entities/RecordRef.h"

// The animator graph of crowd skins: chains of clips, each played once on the entity's own time. A trigger starts a walk along
// one of them.
namespace city {

// Where the next clip is when it takes over.
enum class AnimationTransitionType : int32_t {
    Default,  // at its start, as is the next
    ToStart,
    ToGlobalTimeSync,  // at the same place as in all other people who play it
};

// --- as content says it ---

struct NodeData {
    std::string guid;
    std::vector<std::string> connectedNodes;  // by their guids, in the same layer. A walk takes the first that leads somewhere
};

struct AnimationNodeData : NodeData {
    std::string AnimName;
    bool uniqueAnimation = false;  // as the last of a walk, it too plays once. Else it goes on for good, by the clock of all
};

// A fade, between two of those.
struct TransitionNodeData : NodeData {
    float transitionDuration = 0;
    AnimationTransitionType animationTransitionType = AnimationTransitionType::Default;
};

struct TransitionLayerData {
    std::string ActivateTrigger;
    int32_t activateTriggerHash = 0;  // for a trigger that has no name
    std::string EntryNode;
    std::vector<AnimationNodeData> animationNodes;
    std::vector<TransitionNodeData> transitionNodes;

    int32_t ActivateTriggerHash() const {
        return ActivateTrigger.empty() ? activateTriggerHash : AnimationHash(ActivateTrigger);
    }
};

class AnimatorDataContainer final : public SettingsAsset {
public:
    std::vector<TransitionLayerData> layers;
};

class CrowdGPUAnimatorAuthoring final : public Component {
public:
    Ref<AnimatorDataContainer> animatorContainer;
};

// --- baked: an entity for each node ---

struct AnimNodeEntityData {
    int32_t AnimHash = 0;
    bool UniqueAnimation = false;
};
struct AnimConnectedNode : BufferElement {
    Entity NextState;
    Entity TransitionState;  // none: no fade
};
struct TransitionNodeEntityData {
    float TransitionDuration = 0;
    city::AnimationTransitionType AnimationTransitionType = city::AnimationTransitionType::Default;
};
struct AnimNodeEntryEntityData {
    int32_t ActivateTriggerHash = 0;
};

// The entry nodes by their triggers, kept by CrowdTransitionProviderSystem.
using CrowdTransitions = Dictionary<int32_t, Entity>;
struct CrowdTransitionsReference {
    RecordRef<CrowdTransitions> Transitions;
};

namespace AnimEntitiesUtils {

// False when no layer has that trigger.
bool StartAnimationTransition(const CrowdTransitions& transitions, AnimationTransitionData& walk,
                              Touch<HasAnimTransitionTag> isWalking, int32_t transitionHash, float startTime);

}  // namespace AnimEntitiesUtils

}  // namespace city
