/*
 * Remembers which warnings were given and which names belong to which ids, so that a missing mesh
 * or material is reported once, and by name where one was noted. Both records share one lock.
 */
#include "engine/render/meshes/Libraries.h"

#include "engine/base/Log.h"

#include <mutex>
#include <unordered_map>
#include <unordered_set>

namespace engine {

namespace {

struct Notes {
    std::mutex Lock;
    std::unordered_set<std::string> Said;
    std::unordered_map<uint32_t, std::string> Names;
};

Notes& TheNotes() {
    static Notes notes;
    return notes;
}

std::string NameOf(uint32_t id) {
    const std::lock_guard lock(TheNotes().Lock);
    const auto found = TheNotes().Names.find(id);
    return found == TheNotes().Names.end() ? fmt::format("with the id {:08x}", id) : fmt::format("\"{}\"", found->second);
}

}  // namespace

void WarnOnce(const std::string& text) {
    const std::lock_guard lock(TheNotes().Lock);
    if (TheNotes().Said.insert(text).second) Log::Warning("{}", text);
}

// The first name noted for an id stays; later ones are ignored.
void NoteName(std::string_view name) {
    const std::lock_guard lock(TheNotes().Lock);
    TheNotes().Names.try_emplace(detail::IdOfName(name), name);
}

// NameOf releases the lock before WarnOnce takes it. Holding it across both would deadlock, as the
// mutex is not recursive.
void WarnOfMissing(MeshId mesh) {
    if (mesh != MeshId::None) WarnOnce(fmt::format("Meshes. There is no mesh {}", NameOf(static_cast<uint32_t>(mesh))));
}

void WarnOfMissing(MaterialId material) {
    WarnOnce(fmt::format("Materials. There is no material {}, neither in code nor in the content's folder Materials",
                         NameOf(static_cast<uint32_t>(material))));
}

}  // namespace engine
