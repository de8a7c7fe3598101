#include "engine/baking/OnlyOne.h"

#include "engine/base/Log.h"
#include "engine/scene/Stage.h"

namespace engine {

namespace {

std::vector<bool (*)(const Component&)>& Kinds() {
    static std::vector<bool (*)(const Component&)> kinds;
    return kinds;
}

// In the order of the scene.
std::vector<Component*> AllOf(const TypeInfo& type, const Scene& scene) {
    std::vector<Component*> all;
    for (const SceneObject* root : scene.Roots())
        std::ranges::copy_if(root->GetAllInChildren<Component>(), std::back_inserter(all),
                             [&](const Component* component) { return &component->Type() == &type; });
    return all;
}

}  // namespace

detail::OnlyOneEntry::OnlyOneEntry(bool (*is)(const Component&)) { Kinds().push_back(is); }

void RemoveDoubles(const Scene& scene) {
    for (const TypeInfo* type : TypeInfo::All()) {
        const std::vector<Component*>& living = *type->Living;
        if (living.size() < 2 || std::ranges::none_of(Kinds(), [&](auto is) { return is(*living.front()); })) continue;
        const std::vector<Component*> all = AllOf(*type, scene);
        for (size_t i = 1; i < all.size(); ++i) {
            Log::Error("'{}' has a second {}, beside that of '{}', which counts. Remove one", all[i]->Name(), type->Name,
                       all[0]->Name());
            DestroyNow(all[i]);
        }
    }
}

}  // namespace engine
