#pragma once

#include "engine/render/Camera.h"
#include "engine/render/DrawList.h"

#include <string>
#include <string_view>
#include <vector>

namespace engine {

class World;

// Where layers draw.
struct LayerCanvas {
    DrawList Shapes;                 // in the world
    std::vector<std::string> Lines;  // of text, in a corner of the window
};

// Something that the game can show about its inside, switched on while it runs. Any .cpp file may add some:
//
//   static void DrawCullStates(LayerCanvas& canvas, World& world, const Camera& camera) { ... }
//   DEBUG_LAYER("cull", "How near everything counts as", DrawCullStates);
struct DebugLayer {
    std::string_view Name, Help;
    void (*Draw)(LayerCanvas& canvas, World& world, const Camera& camera);
    bool IsOn = false;
};

std::vector<DebugLayer>& DebugLayers();  // by name

namespace detail {
struct LayerEntry {
    explicit LayerEntry(const DebugLayer& layer);
};
}  // namespace detail

#define DEBUG_LAYER(name, help, draw) static const ::engine::detail::LayerEntry layer##draw({name, help, draw})

}  // namespace engine
