#include "engine/scene/SerializableDictionary.h"

#include "engine/base/Log.h"

namespace engine {

namespace detail {

void KeyIndex::Add(size_t hash) {
    hashes_.push_back(hash);
    if (hashes_.size() * 2 > slots_.size()) {
        Rebuild();
    } else {
        Place(hashes_.size() - 1);
    }
}

void KeyIndex::Remove(size_t entry) {
    hashes_.erase(hashes_.begin() + static_cast<std::ptrdiff_t>(entry));
    Rebuild();
}

void KeyIndex::Place(size_t entry) {
    size_t slot = Spread(hashes_[entry]);
    while (slots_[slot & (slots_.size() - 1)]) ++slot;
    slots_[slot & (slots_.size() - 1)] = static_cast<int>(entry) + 1;
}

void KeyIndex::Rebuild() {
    slots_.assign(std::bit_ceil(hashes_.size() * 4 + 4), 0);
    for (size_t entry = 0; entry < hashes_.size(); ++entry) Place(entry);
}

void ReportNullKey(size_t entry) { Log::Warning("Entry {} of a dictionary has no key and is left out", entry); }

}  // namespace detail

KeyCode HotkeyDictionaryExtension::GetKey(const HotkeyDictionary* hotkeyDictionary, const std::string& dictKey,
                                          KeyCode defaultKey) {
    return hotkeyDictionary && hotkeyDictionary->ContainsKey(dictKey) ? (*hotkeyDictionary)[dictKey] : defaultKey;
}

}  // namespace engine
