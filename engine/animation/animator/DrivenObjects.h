#pragma once

#include "engine/animation/animator/StateMachines.h"

namespace engine {

// What the slots of a controller mean below one animator. It mixes a pose and hands it to the objects.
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
    // The slots of their turns.
    struct Steady {
        uint32_t Parent = NoSlot;
        std::vector<uint32_t> Bones;
    };
    struct SlotUse {
        uint32_t Layers = 0;  // a bit for each that may drive it
        bool IsTurn = false;
    };
    // The weighted sum of what a layer's clips say of a slot.
    struct Sum {
        Vec4 Value{0};
        float Weight = 0;
    };

    bool Bind(const Track& track, uint32_t slot, SceneObject& object, bool isRoot);
    bool BindField(std::string_view address, uint32_t slot, const SceneObject& object);
    void BindLayers(const ControllerGraph& graph, const SceneObject& root, std::span<SceneObject* const> objects);
    void Add(const Playback& playback, std::span<Sum> sums) const;
    void AddChanges(const Playback& playback, std::span<Sum> sums) const;
    void Steer(const Steady& steady, std::span<Sum> sums) const;
    void Cover(size_t layer, float weight, std::span<const Sum> sums);
    void PutOnTop(size_t layer, float weight, std::span<const Sum> sums);

    std::vector<Vec4> rest_, pose_;  // the first is how the objects were found
    std::vector<SlotUse> uses_;
    std::vector<Steady> steady_;  // by layer
    uint32_t addingLayers_ = 0;   // a bit for each
    std::vector<Moved> moved_;
    std::vector<Ref<SceneObject>> tops_;  // moved, and below nothing that is moved
    std::vector<Switched> switched_;
    std::vector<DrivenField> fields_;
    std::array<Ref<SceneObject>, 4> ends_;
};

}  // namespace engine
