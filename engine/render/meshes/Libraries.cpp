#include "engine/render/meshes/Libraries.h"

#include "engine/base/Log.h"

#include <mutex>
#include <unordered_set>

namespace engine {

void WarnOnce(const std::string& text) {
    static std::mutex guard;
    static std::unordered_set<std::string> said;
    const std::lock_guard lock(guard);
    if (said.insert(text).second) Log::Warning("{}", text);
}

}  // namespace engine
