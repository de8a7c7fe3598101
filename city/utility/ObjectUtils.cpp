/*
 * Finds components and types through run-time type descriptions and copies components field by
 * field. The searches filter all components of the current stage by walking each type's chain of
 * bases, while CopyComponent demands exactly the same type.
 */
#include "city/utility/ObjectUtils.h"

#include "engine/scene/Fields.h"

namespace city {

namespace {

// Types are compared by address. The walk ends with null when the base is not in the chain; a type
// counts as its own base.
bool IsA(const TypeInfo* type, const TypeInfo& base) {
    while (type && type != &base) type = type->Base;
    return type != nullptr;
}

}  // namespace

std::vector<Component*> ObjectUtils::FindObjectsOfType(const TypeInfo& type, bool includeInactive) {
    auto components = Stage::Current().FindAll<Component>(includeInactive);
    std::erase_if(components, [&](const Component* component) { return !IsA(&component->Type(), type); });
    return components;
}

Component* ObjectUtils::FindObjectOfType(const TypeInfo& type, bool includeInactive) {
    // Gathers the full list even though only its first entry is used, so it costs as much as
    // finding all.
    const auto components = FindObjectsOfType(type, includeInactive);
    return components.empty() ? nullptr : components.front();
}

const TypeInfo* TypeHelper::ByName(std::string_view name) {
    if (const TypeInfo* type = TypeInfo::Find(name)) return type;
    const TypeInfo* similar = nullptr;
    for (const TypeInfo* type : TypeInfo::All()) {
        if (type->FullName == name) return type;
        // Only the first partial match is kept, and the loop goes on because a later full name
        // still wins.
        if (!similar && type->Name.find(name) != std::string_view::npos) similar = type;
    }
    return similar;
}

Component& ComponentUtil::CopyComponent(const Component& original, SceneObject& destination) {
    const TypeInfo& type = original.Type();
    Component* copy = nullptr;
    // The first component of the type is overwritten; one of a derived type does not count.
    for (Component* present : destination.Components())
        if (!copy && &present->Type() == &type) copy = present;
    if (!copy) copy = &destination.AddComponent(type);
    for (const Field& field : type.Fields()) field.Type->Assign(field.In(copy), field.In(&original));
    copy->OnPlaceChanged();  // a copied collider has another shape now
    return *copy;
}

}  // namespace city
