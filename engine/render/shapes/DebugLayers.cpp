/*
 * Holds the registered debug layers, sorted by name; the list is a function's static, so that it
 * exists whichever layer registers first.
 */
#include "engine/render/DebugLayers.h"

#include <algorithm>

namespace engine {

std::vector<DebugLayer>& DebugLayers() {
    static std::vector<DebugLayer> layers;
    return layers;
}

detail::LayerEntry::LayerEntry(const DebugLayer& layer) {
    const auto before = [](const DebugLayer& a, const DebugLayer& b) { return a.Name < b.Name; };
    DebugLayers().insert(std::upper_bound(DebugLayers().begin(), DebugLayers().end(), layer, before), layer);
}

}  // namespace engine
