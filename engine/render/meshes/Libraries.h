#pragma once

#include "engine/base/Peer.h"
#include "engine/render/MeshComponents.h"
#include "engine/scene/Stage.h"

#include <string>

// What the libraries of meshes, materials and shader pieces share.
namespace engine {

// What is missing is missing in every frame: once is enough to say so. Any thread may call.
void WarnOnce(const std::string& text);

// An id does not tell its name. Code that knows one notes it, so that warnings can say it. Any thread may call.
void NoteName(std::string_view name);
void WarnOfMissing(MeshId mesh);
void WarnOfMissing(MaterialId material);

// A value for each peer that starts anew with each of its stages, as content does.
template <typename T>
class PerStage {
public:
    T& operator*() const {
        const Stage* stage = Stage::FindCurrent();
        const uint32_t id = stage ? stage->Id() : 0;
        Kept& kept = *kept_;
        if (kept.StageId != id) kept = {id, T()};
        return kept.Value;
    }
    T* operator->() const { return &**this; }

private:
    struct Kept {
        uint32_t StageId = 0;
        T Value{};
    };
    PerPeer<Kept> kept_;
};

// Copies are numbered in the order in which they are made, so their ids are the same in every run.
template <typename Id, typename IsTaken>
Id NextCopyId(const IsTaken& isTaken) {
    static PerStage<uint32_t> last;
    while (isTaken(Id{++*last})) {
    }
    return Id{*last};
}

}  // namespace engine
