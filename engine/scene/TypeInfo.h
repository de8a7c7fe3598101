#pragma once

#include "engine/base/Peer.h"
#include "engine/base/TypeName.h"
#include "engine/scene/Object.h"

#include <cstdint>
#include <span>
#include <string_view>
#include <type_traits>
#include <vector>

namespace engine {

class Component;
class Services;
struct Field;
struct TypeInfo;

namespace detail {
template <typename T>
struct DescribedType {
    static inline const TypeInfo* Info = nullptr;  // set before main by the .cpp that describes T
};
// Reads the type's description on first use. Ends the program when there is none.
const TypeInfo& Resolve(const TypeInfo* info, std::string_view fullName);
}  // namespace detail

// Reflection data of a described type: a component, a settings asset, or a plain record inside them.
//
// `void*` here and in fields means a Component* for components, a SettingsAsset* for assets, and else the record.
struct TypeInfo {
    std::string_view Name;  // without namespaces
    std::string_view FullName;
    enum class Category : uint8_t { Record, Component, Asset } What = Category::Record;
    const TypeInfo* Base = nullptr;
    void* (*Create)() = nullptr;  // null for abstract types
    void (*Delete)(void*) = nullptr;
    uint32_t Size = 0;
    int Order = 0;       // hooks of lower numbers run first
    uint32_t Hooks = 0;  // which hooks the type overrides, see Hooks.h
    // Hands a component the services that it asked for. Null when it asks for none.
    void (*Inject)(Component& receiver, Services& services) = nullptr;
    // Makes the objects that a component needs below its own, such as the elements of a screen. It runs once, when the
    // component's fields are read and before any hook; a copy takes over the result. Not while a tool edits.
    void (*MakeParts)(Component& component) = nullptr;

    // Own and inherited fields in the order in which they are declared, bases first.
    std::span<const Field> Fields() const;
    const Field* FindField(std::string_view name) const;
    // An instance with all defaults; null for abstract types. Fields that equal its own need not be stored.
    const void* Default() const;

    // Content names a type with as many of its namespaces as it likes: "LoadingScreen", "game::LoadingScreen".
    bool IsCalled(std::string_view name) const;
    std::string_view NameInContent() const;  // the full name only where the short one is ambiguous

    // The components and assets that a name can mean.
    static std::vector<const TypeInfo*> FindAll(std::string_view name);
    // Null when the name means none, or several.
    static const TypeInfo* Find(std::string_view name);
    // Every described type, sorted by name.
    static std::span<const TypeInfo* const> All();
    // Ends the program with the type's name when no .cpp describes it.
    template <typename T>
    static const TypeInfo& Of() {
        static const TypeInfo& info = detail::Resolve(detail::DescribedType<std::remove_cv_t<T>>::Info, FullTypeName<T>);
        return info;
    }

    // For lookups, kept by SceneObject.cpp.
    mutable std::vector<int32_t> Casts;       // to what was asked for, by ComponentCast::Id
    PerPeer<std::vector<Component*>> Living;  // all of this type that belong to an object, in no order

    struct Inside;
    Inside* Private = nullptr;  // of TypeInfo.cpp
};

// A cached dynamic_cast from a component to any class or interface. The result is remembered for each pair of types.
struct ComponentCast {
    uint32_t Id;
    void* (*Cast)(Component* component);
};
uint32_t NextCastId();

namespace detail {
template <typename T>
struct CastTo {
    static void* Cast(Component* component);  // in SceneObject.h
    static inline const ComponentCast Kind{NextCastId(), &Cast};
};
}  // namespace detail

template <typename T>
const ComponentCast& CastOf() {
    return detail::CastTo<T>::Kind;
}

}  // namespace engine
