#pragma once

#include "engine/animation/animator/StateMachines.h"

namespace engine {

// The objects below one animator that the clips of its controller drive. Whatever a clip can drive is a slot of the controller:
// the place, turn or scale of a bone, whether an object is active, or a field of a component. A pose has a value for each slot.
// This mixes the pose of all clips that play, and hands it to the objects.
class DrivenObjects {
public:
    // What is not found is named in the log, and left out.
    DrivenObjects(const ControllerGraph& graph, SceneObject& root);

    void Mix(const StateMachines& machines);  // on any thread
    void MixNothing() { pose_ = rest_; }
    void MoveSilently() const;  // on any thread
    void Finish() const;        // on the main thread: tells of the moves, and sets activity and fields

    SceneObject* End(Limb limb) const { return ends_[static_cast<size_t>(limb)].Get(); }

private:
    static constexpr uint32_t NoSlot = ~0u;
    // An object with the slots that move it.
    struct Moved {
        Ref<SceneObject> Object;
        uint32_t Place = NoSlot, Turn = NoSlot, Scale = NoSlot;
    };
    struct Switched {
        Ref<SceneObject> Object;
        uint32_t Slot;
    };
    struct DrivenField {
        Ref<Component> Owner;
        const Field* Which;
        uint32_t Slot;
    };
    // Bones that share a twist, so that the last of them faces as in the layer's own clips: a gun points ahead while the hips
    // run. Each is named by the slot of its turn.
    struct Steady {
        uint32_t Parent = NoSlot;
        std::vector<uint32_t> Bones;  // from the parent on
    };
    struct SlotUse {
        uint32_t Layers = 0;  // a bit for each that may drive it
        bool IsTurn = false;  // a quaternion, of which two opposite ones mean the same
    };
    // The weighted sum of what a layer's clips say of a slot.
    struct Sum {
        Vec4 Value{0};
        float Weight = 0;
    };

    bool Bind(const Track& track, uint32_t slot, SceneObject& object, bool isRoot);
    bool BindField(std::string_view address, uint32_t slot, const SceneObject& object);
    void BindLayers(const ControllerGraph& graph, const SceneObject& root, std::span<SceneObject* const> objects);
    // For each layer: the sums of its clips, or of how far they have moved since their start, ...
    void Add(const Playback& playback, std::span<Sum> sums) const;
    void AddChanges(const Playback& playback, std::span<Sum> sums) const;
    void Steer(const Steady& steady, std::span<Sum> sums) const;
    // ... which replace the pose of the layers below, or come on top of it.
    void Cover(size_t layer, float weight, std::span<const Sum> sums);
    void PutOnTop(size_t layer, float weight, std::span<const Sum> sums);

    std::vector<Vec4> rest_, pose_;  // by slot; the first is how the objects were found
    std::vector<SlotUse> uses_;      // by slot
    std::vector<Steady> steady_;     // by layer
    uint32_t addingLayers_ = 0;      // a bit for each
    std::vector<Moved> moved_;
    std::vector<Ref<SceneObject>> tops_;  // moved, and below nothing that is moved
    std::vector<Switched> switched_;
    std::vector<DrivenField> fields_;
    std::array<Ref<SceneObject>, 4> ends_;
};

}  // namespace engine
