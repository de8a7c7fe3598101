#include "engine/physics/Layers.h"

#include "engine/base/Peer.h"
#include "engine/scene/Describe.h"

namespace engine {

namespace {

// Scenes store the numbers: add names, but never move one. The game's vehicles and doors use 1, 4, 6 and 9 without
// names.
std::vector<std::string> StandardNames() {
    std::vector<std::string> names(24);
    names[0] = "Default";
    names[5] = "UI";
    names[10] = "TrafficNode";
    names[11] = "PedestrianNode";
    names[12] = "Ground";
    names[13] = "Placeable";
    names[14] = "PlaceableFloor";
    names[15] = "FloorTrigger";
    names[16] = "WallTrigger";
    names[17] = "Car";
    names[18] = "Character";
    names[19] = "Post";
    names[20] = "Enemy";
    names[21] = "VisualEffect";
    names[22] = "Overlay";
    names[23] = "Barrier";
    return names;
}

}  // namespace

class PhysicsLayers : public SettingsAsset {
public:
    std::vector<std::string> names = StandardNames();  // by number
};
ASSET(PhysicsLayers) { field("names", &PhysicsLayers::names); }

namespace Layers {

namespace {

const std::vector<std::string>& Names() {
    constexpr std::string_view file = "Settings/PhysicsLayers";
    static PerPeer<Ref<PhysicsLayers>> cached;
    Ref<PhysicsLayers>& settings = *cached;
    if (!settings && Assets::Exists(file)) settings = Assets::Load<PhysicsLayers>(file);
    if (!settings) settings = Assets::Create<PhysicsLayers>("PhysicsLayers");
    return settings->names;
}

}  // namespace

int IndexOf(std::string_view name) {
    const auto& names = Names();
    const auto found = name.empty() ? names.end() : std::find(names.begin(), names.end(), name);
    const auto index = found - names.begin();
    return found == names.end() || index >= Count ? -1 : static_cast<int>(index);
}

std::string_view NameOf(int layer) {
    const auto& names = Names();
    return layer >= 0 && layer < Count && layer < static_cast<int>(names.size()) ? names[layer] : std::string_view();
}

uint32_t MaskOf(std::string_view name) {
    const int index = IndexOf(name);
    return index < 0 ? 0 : 1u << index;
}

uint32_t MaskOf(std::initializer_list<std::string_view> names) {
    uint32_t mask = 0;
    for (const auto name : names) mask |= MaskOf(name);
    return mask;
}

}  // namespace Layers
}  // namespace engine
