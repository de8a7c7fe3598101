#pragma once

#include "engine/physics/BoundsTree.h"
#include "engine/scene/Object.h"

namespace engine {

class Collider;

// Every collider there is, where queries find it. Changes are only noted; the next query carries them out, so that
// building and moving things costs next to nothing.
class ColliderWorld {
public:
    static ColliderWorld& Get();

    void NoteChange(Collider& collider);
    void Remove(Collider& collider);
    const BoundsTree& Tree();  // as things are now

private:
    void Place(Collider& collider);

    BoundsTree tree_;
    std::vector<Ref<Collider>> changed_;
    uint64_t lastOrder_ = 0;
};

}  // namespace engine
