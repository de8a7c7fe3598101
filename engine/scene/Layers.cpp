/*
 * Translates between layer numbers, names and bit masks. The lookups go through KnownNames, which
 * reads the settings asset at the first question and keeps the list while its Sign lives. Without
 * a usable asset only layer 0 has a name.
 */
#include "engine/scene/Layers.h"

#include "engine/base/Log.h"
#include "engine/base/Peer.h"
#include "engine/scene/Describe.h"
#include "engine/scene/NamedNumbers.h"
#include "engine/scene/files/ContentFile.h"

namespace engine {

class PhysicsLayers : public SettingsAsset {
public:
    Dictionary<int, std::string> names;  // by number; 0 is always Default
};
ASSET(PhysicsLayers) { field("names", &PhysicsLayers::names); }

namespace Layers {

namespace {

constexpr std::string_view Path = "Settings/PhysicsLayers";

// At once, also while another file is read that names layers: Assets would put this one off.
std::unique_ptr<SettingsAsset> ReadSettings() {
    const auto file = Assets::Exists(Path) ? ContentFile::Open(Path, ContentFile::AssetEnding) : nullptr;
    std::unique_ptr<SettingsAsset> settings(file ? file->MakeAsset() : nullptr);
    if (settings) file->ReadFields();
    return settings;
}

// The list has an entry for each of the 32 layers, empty where there is no name. Entry 0 is filled
// first, so an asset that names layer 0 gets the error line, as does one that names 32 or -1.
std::vector<std::string> AllNames() {
    std::vector<std::string> names(Count);
    names[0] = "Default";
    const std::unique_ptr<SettingsAsset> read = ReadSettings();
    const auto* settings = dynamic_cast<const PhysicsLayers*>(read.get());
    if (!settings) return names;
    for (const auto& [layer, name] : settings->names) {
        if (layer >= 0 && layer < Count && names[layer].empty()) names[layer] = name;
        else Log::Error("{}: layer {} cannot be \"{}\". Take a number below {} that has no name", Path, layer, name, Count);
    }
    return names;
}

struct KnownLayers {
    Ref<PhysicsLayers> Sign;  // goes with all other settings when their stage ends: then the names are read anew
    std::vector<std::string> Names;
};

const std::vector<std::string>& KnownNames() {
    static PerPeer<KnownLayers> cached;
    KnownLayers& known = *cached;
    if (known.Sign) return known.Names;
    known.Sign = Assets::Create<PhysicsLayers>("PhysicsLayers");
    return known.Names = AllNames();
}

}  // namespace

// Unnamed layers are empty strings in the list, so an empty name must not be searched for: with
// only Default known it would yield 1.
int IndexOf(std::string_view name) {
    const auto& names = KnownNames();
    const auto found = name.empty() ? names.end() : std::find(names.begin(), names.end(), name);
    const auto index = found - names.begin();
    return found == names.end() ? -1 : static_cast<int>(index);
}

std::string_view NameOf(int layer) { return layer >= 0 && layer < Count ? KnownNames()[layer] : std::string_view(); }

const NumberNames Names{"layer", "layers", &NameOf};

// Layer 3 gives 8. An unknown name gives 0, a mask without any layer.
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
