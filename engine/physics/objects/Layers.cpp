/*
 * Translates between the names, numbers and bit masks of collision layers. The standard names are
 * joined with those that a project's settings add, and the joined list is kept until the settings
 * asset is gone. Each lookup goes through that list, so the first one may load an asset.
 */
#include "engine/physics/Layers.h"

#include "engine/base/Log.h"
#include "engine/base/Peer.h"
#include "engine/scene/Describe.h"

namespace engine {

namespace {

// Scenes store the numbers: add names, but never move one.
std::vector<std::string> StandardNames() {
    // Numbers that get no name below stay empty, which marks them as free for the settings.
    std::vector<std::string> names(Layers::Count);
    names[0] = "Default";
    names[1] = "Passable";
    names[4] = "Unaimed";
    names[5] = "UI";
    names[6] = "Player";
    names[9] = "VehicleDoor";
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
    Dictionary<int, std::string> names;  // beside the standard ones, by number
};
ASSET(PhysicsLayers) { field("names", &PhysicsLayers::names); }

namespace Layers {

namespace {

std::vector<std::string> AllNames(const PhysicsLayers& settings) {
    std::vector<std::string> names = StandardNames();
    for (const auto& [layer, name] : settings.names) {
        // A name is taken only for a free number within range: 3 can be named, while 12 is already
        // \"Ground\" and is reported. A refused entry leaves the others in force.
        if (layer >= 0 && layer < Count && names[layer].empty()) names[layer] = name;
        else
            Log::Error("{}: layer {} cannot be \"{}\". Take a number below {} that has no name", settings.Path(), layer, name,
                       Count);
    }
    return names;
}

struct KnownLayers {
    Ref<PhysicsLayers> Settings;  // gone when their stage ends: then they are read anew
    std::vector<std::string> Names;
};

const std::vector<std::string>& Names() {
    constexpr std::string_view file = "Settings/PhysicsLayers";
    static PerPeer<KnownLayers> cached;
    KnownLayers& known = *cached;
    // The living settings asset is the sign that the list is still good.
    if (known.Settings) return known.Names;
    if (Assets::Exists(file)) known.Settings = Assets::Load<PhysicsLayers>(file);
    // Without a file an empty asset is created all the same. Otherwise there would be nothing to
    // mark the list as read, and it would be built again on every call.
    if (!known.Settings) known.Settings = Assets::Create<PhysicsLayers>("PhysicsLayers");
    return known.Names = AllNames(*known.Settings);
}

}  // namespace

int IndexOf(std::string_view name) {
    const auto& names = Names();
    // An empty name would match the first free number, so it is turned away before the search and
    // gives -1.
    const auto found = name.empty() ? names.end() : std::find(names.begin(), names.end(), name);
    const auto index = found - names.begin();
    return found == names.end() ? -1 : static_cast<int>(index);
}

// The view points into the kept list, so it should not be held beyond the settings' life.
std::string_view NameOf(int layer) { return layer >= 0 && layer < Count ? Names()[layer] : std::string_view(); }

uint32_t MaskOf(std::string_view name) {
    const int index = IndexOf(name);
    // \"Ground\" is 12 and gives 1 << 12 = 4096. An unknown name gives 0, a mask that meets no
    // layer, and not an error.
    return index < 0 ? 0 : 1u << index;
}

uint32_t MaskOf(std::initializer_list<std::string_view> names) {
    uint32_t mask = 0;
    // \"Default\" and \"Passable\" give 1 | 2 = 3, and an unknown name adds nothing.
    for (const auto name : names) mask |= MaskOf(name);
    return mask;
}

}  // namespace Layers
}  // namespace engine
