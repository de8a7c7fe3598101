/*
 * Collects layers in one list sorted by name, made at first use so that entries may register
 * during static initialization.
 */
#include "engine/render/Layers.h"

#include <algorithm>

namespace engine {

std::vector<Layer>& Layers() {
    static std::vector<Layer> layers;
    return layers;
}

detail::LayerEntry::LayerEntry(const Layer& layer) {
    const auto before = [](const Layer& a, const Layer& b) { return a.Name < b.Name; };
    // Layers of equal name stay in the order in which they came.
    Layers().insert(std::upper_bound(Layers().begin(), Layers().end(), layer, before), layer);
}

}  // namespace engine
