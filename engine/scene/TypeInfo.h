#pragma once

#include "engine/base/TypeName.h"
#include "engine/scene/Object.h"

#include <cstdint>
#include <span>
#include <string_view>
#include <type_traits>
#include <vector>

namespace engine {

class Component;
struct Field;
struct FieldType;

// What the engine knows about a described type: component, settings asset, or plain record inside them.
struct TypeInfo {
    std::string_view Name;  // as content writes it
    std::string_view FullName;
    enum class Category : uint8_t { Record, Component, Asset } What = Category::Record;
    const TypeInfo* Base = nullptr;
    void* (*Create)() = nullptr;  // null for abstract types
    void (*Delete)(void*) = nullptr;
    uint32_t Size = 0;
    int Order = 0;        // hooks of lower numbers run first
    uint32_t Hooks = 0;   // which hooks the type overrides, see HooksOf

    // Own and inherited fields in the order in which they are declared, bases first.
    std::span<const Field> Fields() const;

    static const TypeInfo* Find(std::string_view name);
    static std::span<const TypeInfo* const> All();
    // Ends the program with the type's name when no .cpp describes it.
    template <typename T>
    static const TypeInfo& Of() {
        static const TypeInfo& info = Require(FullTypeName<T>);
        return info;
    }
    static const TypeInfo& Require(std::string_view fullName);

    std::vector<Field>* fields_ = nullptr;  // filled on first use
};

// Asks a component whether it is a T, T being any class or interface. Answers are remembered for each pair of types.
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
const ComponentCast& KindOf() {
    return detail::CastTo<T>::Kind;
}

}  // namespace engine
