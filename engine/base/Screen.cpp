/*
 * Keeps size, full-screen state and resolutions for each peer; setters only store values, for a
 * window to follow.
 */
#include "engine/base/Screen.h"

#include "engine/base/Peer.h"

#include <glm/common.hpp>

#include <algorithm>

namespace engine::Screen {

namespace {

struct State {
    Int2 Size{1280, 720};
    bool IsFull = false;
    // Starts with the default size, so the list is never empty; Size must stay declared before it.
    std::vector<Int2> Resolutions{Size};
};
PerPeer<State> state;

}  // namespace

Int2 Size() { return state->Size; }
void SetSize(Int2 size) { state->Size = glm::max(size, Int2(1)); }
bool IsFullScreen() { return state->IsFull; }
void SetFullScreen(bool isFull) { state->IsFull = isFull; }
std::span<const Int2> Resolutions() { return state->Resolutions; }

void SetResolutions(std::vector<Int2> resolutions) {
    // Sorted by width, then height, which also brings duplicates together, as std::unique needs.
    // An empty list leaves the old one in place.
    std::ranges::sort(resolutions, {}, [](Int2 size) { return std::pair(size.x, size.y); });
    resolutions.erase(std::unique(resolutions.begin(), resolutions.end()), resolutions.end());
    if (!resolutions.empty()) state->Resolutions = std::move(resolutions);
}

}  // namespace engine::Screen
