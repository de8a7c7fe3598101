/*
 * Turns the animator graph that content describes into entities, and starts walks along it. At
 * baking, the nodes that a layer's entry leads to become entities linked by AnimConnectedNode, and
 * the entry is marked with its trigger's hash. At run time CrowdTransitionProviderSystem gathers
 * the marked ones in a dictionary. StartAnimationTransition looks a trigger up there and points a
 * walk at its entry, so a trigger is known only once that system has updated.
 */
#include "city/crowd/graph/AnimatorGraph.h"

#include "engine/baking/Baker.h"
#include "engine/base/Log.h"
#include "engine/entities/System.h"
#include "engine/scene/Describe.h"

namespace city {

RECORD(AnimationNodeData) {
    field("guid", &AnimationNodeData::guid);
    field("AnimName", &AnimationNodeData::AnimName).Help("Of an animation of the collection");
    field("uniqueAnimation", &AnimationNodeData::uniqueAnimation).Help("It plays on the person's own time");
    field("connectedNodes", &AnimationNodeData::connectedNodes).Help("The guid of what follows: an animation or a transition");
}
RECORD(TransitionNodeData) {
    field("guid", &TransitionNodeData::guid);
    field("transitionDuration", &TransitionNodeData::transitionDuration).Range(0, 60).Unit("s");
    field("animationTransitionType", &TransitionNodeData::animationTransitionType);
    field("connectedNodes", &TransitionNodeData::connectedNodes).Help("The guid of the animation that it fades into");
}
RECORD(TransitionLayerData) {
    field("ActivateTrigger", &TransitionLayerData::ActivateTrigger);
    field("activateTriggerHash", &TransitionLayerData::activateTriggerHash).Help("For a trigger that has no name");
    field("EntryNode", &TransitionLayerData::EntryNode).Help("The guid of the first animation");
    field("animationNodes", &TransitionLayerData::animationNodes);
    field("transitionNodes", &TransitionLayerData::transitionNodes);
}
ASSET(AnimatorDataContainer) { field("layers", &AnimatorDataContainer::layers); }
COMPONENT(CrowdGPUAnimatorAuthoring) { field("animatorContainer", &CrowdGPUAnimatorAuthoring::animatorContainer); }

namespace {

// Of nodes with the same guid the first counts. The result points into the layer's own list, which
// must not change while it is in use.
template <typename Node>
const Node* FindNode(const std::vector<Node>& nodes, const std::string& guid) {
    const auto found = std::ranges::find(nodes, guid, &NodeData::guid);
    return found == nodes.end() ? nullptr : &*found;
}

// Made anew for each layer, so a node's entity is shared within its layer but not beyond it.
class CrowdGPUAnimatorBaker {
public:
    CrowdGPUAnimatorBaker(Baker& baker, const TransitionLayerData& layer) : baker_(baker), layer_(layer) {}

    // With all that it leads to. A node is baked once, so a graph may have cycles.
    Entity AddNode(const AnimationNodeData& node) {
        if (const Entity* known = baked_.Find(&node)) return *known;
        // Filed before the connections are followed: in a ring of A, B and A again, the second
        // visit finds this entity, where it would otherwise recurse without end. The local is a
        // copy, as baked_ may grow meanwhile.
        const Entity entity = baked_[&node] = baker_.Extra();
        baker_.Add(entity, AnimNodeEntityData{AnimUtils::StringToHash(node.AnimName), node.uniqueAnimation});
        baker_.Add<AnimConnectedNode>(entity);
        for (size_t index = 0; index < node.connectedNodes.size(); ++index) {
            // Connect may create more nodes with buffers of their own, so the buffer is fetched
            // after it, and anew for each connection.
            if (const std::optional<AnimConnectedNode> way = Connect(node.connectedNodes[index]))
                baker_.Entities().Buffer<AnimConnectedNode>(entity).Add(*way);
            else {
                Log::Error("CrowdGPUAnimatorBaker. Node {} Guid {} connected node index {} is null", node.AnimName, node.guid,
                           index);
            }
        }
        return entity;
    }

private:
    std::optional<AnimConnectedNode> Connect(const std::string& guid) {
        // A direct link has no fade, so TransitionState stays at its default.
        if (const auto* next = FindNode(layer_.animationNodes, guid)) return AnimConnectedNode{.NextState = AddNode(*next)};
        const auto* transition = FindNode(layer_.transitionNodes, guid);
        if (!transition || transition->connectedNodes.empty()) return std::nullopt;
        const auto* next = FindNode(layer_.animationNodes, transition->connectedNodes.front());
        if (!next) return std::nullopt;
        // Created once the target is known, so a transition that leads nowhere leaves no stray
        // entity. From A through a fade of 0.3 s to B becomes one connection of A, with B as
        // NextState and the fade beside it. Two nodes that lead to the same transition get a fade
        // entity each.
        const Entity fade = baker_.Extra();
        baker_.Add(fade, TransitionNodeEntityData{transition->transitionDuration, transition->animationTransitionType});
        return AnimConnectedNode{.NextState = AddNode(*next), .TransitionState = fade};
    }

    Baker& baker_;
    const TransitionLayerData& layer_;
    Dictionary<const AnimationNodeData*, Entity> baked_;
};

}  // namespace

BAKER(CrowdGPUAnimatorAuthoring) {
    if (!authoring.animatorContainer) {
        Log::Error("CrowdGPUAnimatorBaker. AnimatorContainer is null");
        return;
    }
    const std::vector<TransitionLayerData>& layers = authoring.animatorContainer->layers;
    for (size_t index = 0; index < layers.size(); ++index) {
        const TransitionLayerData& layer = layers[index];
        // The entry must be an animation, as the guid of a transition is not found here. A layer
        // without one is logged, and the next is still baked.
        if (const AnimationNodeData* entry = FindNode(layer.animationNodes, layer.EntryNode)) {
            baker.Add(CrowdGPUAnimatorBaker(baker, layer).AddNode(*entry),
                      AnimNodeEntryEntityData{layer.ActivateTriggerHash()});
        } else Log::Error("PedestrianBakedAnimatorBaker layer index {}. Entry node is null", index);
    }
}

// Files the entry nodes whenever a scene has brought some.
struct CrowdTransitionProviderSystem : System {
    Query<const AnimNodeEntryEntityData> entries_{Required};
    Query<Changed<AnimNodeEntryEntityData>, On<AnimNodeEntryEntityData>> fresh_;

    void OnUpdate() override {
        if (fresh_.IsEmpty()) return;
        CrowdTransitions transitions;
        // Goes over all entries and not just the fresh ones, since the new record has to hold the
        // older triggers too. The first node that comes with a trigger keeps it.
        entries_.Each([&](Entity node, const AnimNodeEntryEntityData& entry) {
            if (!transitions.Contains(entry.ActivateTriggerHash)) transitions[entry.ActivateTriggerHash] = node;
            else Log::Error("PedestrianBakedTransitionProviderSystem. Duplicate hash {} found!", entry.ActivateTriggerHash);
        });
        Entities().Add(Self(), CrowdTransitionsReference{MakeRecord(std::move(transitions))});
    }
};
SYSTEM(CrowdTransitionProviderSystem).In<InitializationPhase>();

bool AnimEntitiesUtils::StartAnimationTransition(const CrowdTransitions& transitions, AnimationTransitionData& walk,
                                                 Touch<HasAnimTransitionTag> isWalking, int32_t transitionHash,
                                                 float startTime) {
    const Entity* entry = transitions.Find(transitionHash);
    // An unknown trigger leaves a walk in progress as it was.
    if (!entry) return false;
    // LastAnimHash is carried over and the other fields start afresh, so a walk under way is
    // replaced.
    walk = {.LastAnimHash = walk.LastAnimHash, .CurrentAnimationState = *entry, .StartTime = startTime};
    isWalking.Switch(true);
    return true;
}

}  // namespace city
