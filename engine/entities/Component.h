#pragma once

#include "engine/base/TypeName.h"

#include <cstddef>
#include <cstdint>
#include <new>
#include <span>
#include <string_view>
#include <type_traits>
#include <vector>

namespace engine {

struct Entity;

namespace detail {
// While a component type is being registered, each Entity that its record builds reports its own address here.
struct EntityRecorder {
    std::vector<const Entity*> Found;
};
extern constinit EntityRecorder* entityRecorder;
void RecordEntity(const Entity* entity);
}  // namespace detail

// A handle. It stays valid to ask about for ever: once its entity is gone, it matches nothing.
struct Entity {
    int32_t Index = 0;     // small, reused, and the same in every run: rules may seed with it
    uint32_t Version = 0;  // 0: no entity

    Entity() noexcept {
        if (detail::entityRecorder) [[unlikely]]
            detail::RecordEntity(this);
    }
    constexpr Entity(int32_t index, uint32_t version) noexcept : Index(index), Version(version) {}

    explicit operator bool() const { return Version != 0; }
    friend bool operator==(const Entity&, const Entity&) = default;
    friend auto operator<=>(const Entity&, const Entity&) = default;
};

// What a component is, said by its bases. Nothing said: a plain record, or a tag when it has no fields.
//
//     struct SpeedComponent { float Value; };                        // record
//     struct CulledEventTag : Switchable {};                         // one bit: on when added, switched in place
//     struct LinkedEntityGroup : BufferElement { Entity Value; };    // the entity has an ordered, growable list of these
//     struct CullSharedConfig : Shared { ... operator== ... };       // one value per chunk; queries filter by it
//
struct Switchable {
    friend bool operator==(const Switchable&, const Switchable&) = default;
};
struct BufferElement {
    friend bool operator==(const BufferElement&, const BufferElement&) = default;
};
// Needs operator==. The value is kept once, however many entities have it.
struct Shared {
    friend bool operator==(const Shared&, const Shared&) = default;
};
// Outlives the entity's destruction until it is removed; the entity's handle stays good that long.
struct CleanUp {
    friend bool operator==(const CleanUp&, const CleanUp&) = default;
};
// Exists only while content is baked. May hold any C++ type.
struct BuildTime {
    friend bool operator==(const BuildTime&, const BuildTime&) = default;
};

enum class ComponentKind : uint8_t { Tag, Record, Buffer, Shared };

// A component type at run time. Compare by address; there is one for each type.
struct ComponentType {
    std::string_view Name;  // short, for messages
    std::string_view FullName;
    uint32_t Id = 0;  // counts from 0 in no particular order: nothing that a run can observe may depend on it
    uint32_t Size = 0;  // of the record, or of one buffer element; 0 for tags
    uint32_t Align = 1;
    ComponentKind Kind = ComponentKind::Tag;
    bool Switchable = false;
    bool CleanUp = false;
    bool BuildTime = false;
    std::vector<uint32_t> EntityOffsets;  // where the record refers to entities

    // Null where plain bytes do.
    void (*Construct)(void* target) = nullptr;
    void (*Copy)(void* target, const void* source) = nullptr;   // copy-constructs
    void (*Move)(void* target, void* source) = nullptr;         // move-constructs and ends the source
    void (*Destroy)(void* target) = nullptr;
    bool (*Equal)(const void* a, const void* b) = nullptr;      // shared values only
    const void* Default = nullptr;                               // a default-built record, for types without Construct

    static const ComponentType* Find(std::string_view name);  // short or full; null when there is none
    static std::span<const ComponentType* const> All();
};

namespace detail {

const ComponentType* RegisterComponent(ComponentType type, void (*buildInto)(void*));

template <typename T>
const ComponentType* RegisterComponent() {
    static_assert(std::is_default_constructible_v<T>, "a component starts from its defaults");
    ComponentType type;
    type.FullName = FullTypeName<T>;
    type.Name = TypeName<T>;
    type.Switchable = std::is_base_of_v<Switchable, T>;
    type.CleanUp = std::is_base_of_v<CleanUp, T>;
    type.BuildTime = std::is_base_of_v<BuildTime, T>;
    type.Kind = std::is_base_of_v<Shared, T>          ? ComponentKind::Shared
                : std::is_base_of_v<BufferElement, T> ? ComponentKind::Buffer
                : std::is_empty_v<T>                  ? ComponentKind::Tag
                                                      : ComponentKind::Record;
    if (!std::is_empty_v<T>) {
        type.Size = sizeof(T);
        type.Align = alignof(T);
    }
    if constexpr (!std::is_trivially_copyable_v<T>) {
        type.Construct = [](void* target) { new (target) T(); };
        type.Copy = [](void* target, const void* source) { new (target) T(*static_cast<const T*>(source)); };
        type.Move = [](void* target, void* source) {
            new (target) T(std::move(*static_cast<T*>(source)));
            static_cast<T*>(source)->~T();
        };
        type.Destroy = [](void* target) { static_cast<T*>(target)->~T(); };
    }
    if constexpr (std::is_base_of_v<Shared, T>)
        type.Equal = [](const void* a, const void* b) { return *static_cast<const T*>(a) == *static_cast<const T*>(b); };
    return RegisterComponent(std::move(type), [](void* target) { new (target) T(); });
}

template <typename T>
inline const ComponentType* const componentType = RegisterComponent<T>();

}  // namespace detail

template <typename T>
const ComponentType& TypeOf() {
    return *detail::componentType<std::remove_const_t<T>>;
}

}  // namespace engine
