/*
 * Fills a list of tests from static objects before any scene is handled, then uses it to keep one
 * component per role. RemoveDoubles first works out the role of each type that has living
 * components, and walks the scene only if some role is filled more than once. The first component
 * met keeps the role and later ones are logged and destroyed.
 */
#include "engine/baking/OnlyOne.h"

#include "engine/base/Log.h"
#include "engine/scene/Stage.h"

#include <map>

namespace engine {

namespace {

struct Kind {
    bool (*Is)(const Component&);
    bool IsFamily;
};
// A static inside the function exists from the first call on, so entries in other .cpp files can
// register in whatever order their statics start.
std::vector<Kind>& Kinds() {
    static std::vector<Kind> kinds;
    return kinds;
}

// What a component may not share with another one: its type, or its family. Null for most.
const void* RoleOf(const Component& component) {
    const auto kind = std::ranges::find_if(Kinds(), [&](const Kind& one) { return one.Is(component); });
    if (kind == Kinds().end()) return nullptr;
    // A family's key is the address of its list entry, so the list must not grow while roles are
    // in use.
    return kind->IsFamily ? static_cast<const void*>(&*kind) : &component.Type();
}

std::map<const TypeInfo*, const void*> RolesOfAllTypes() {
    std::map<const TypeInfo*, const void*> roles;
    for (const TypeInfo* type : TypeInfo::All()) {
        // The test needs an object to cast, and one stands for its whole type. Types without a
        // living component get no role.
        const std::vector<Component*>& living = *type->Living;
        if (const void* role = living.empty() ? nullptr : RoleOf(*living.front())) roles[type] = role;
    }
    return roles;
}

}  // namespace

detail::OnlyOneEntry::OnlyOneEntry(bool (*is)(const Component&), bool isFamily) { Kinds().push_back({is, isFamily}); }

void RemoveDoubles(const Scene& scene) {
    const std::map<const TypeInfo*, const void*> roles = RolesOfAllTypes();
    std::map<const void*, size_t> living;
    for (const auto& [type, role] : roles) living[role] += type->Living->size();
    if (std::ranges::all_of(living, [](const auto& role) { return role.second == 1; })) return;
    std::map<const void*, const Component*> firsts;
    for (const SceneObject* root : scene.Roots()) {
        for (Component* component : root->GetAllInChildren<Component>()) {
            const auto role = roles.find(&component->Type());
            if (role == roles.end()) continue;
            // An existing entry is left as it is by emplace, so this yields the first holder.
            const Component& first = *firsts.emplace(role->second, component).first->second;
            if (&first == component) continue;
            Log::Error("'{}' has a second {}, beside the {} of '{}', which counts. Remove one", component->Name(),
                       component->Type().Name, first.Type().Name, first.Name());
            DestroyNow(component);
        }
    }
}

}  // namespace engine
