#pragma once

#include "engine/base/TypeName.h"

#include <concepts>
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

// A generational handle: an index and a version. It may be kept for ever; once its entity is gone, it matches nothing.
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

// The base classes of a component say how it is stored. Without any it is a plain record, or a tag when it has no fields.
//
//     struct SpeedComponent { float Value; };                        // record
//     struct CulledEventTag : Switchable {};                         // one bit: on when added, switched in place
//     struct LinkedEntityGroup : BufferElement { Entity Value; };    // the entity has an ordered, growable list of these
//     struct CullSharedConfig : Shared { ... operator== ... };       // one value per chunk; queries filter by it
//
struct Switchable {};
struct BufferElement {};
// Needs operator== over all fields (`= default` does). The value is kept once, however many entities have it.
struct Shared {};
// Outlives the entity's destruction until it is removed; the entity's handle stays good that long.
struct CleanUp {};
// Exists only while content is baked. May hold any C++ type.
struct BuildTime {};
// Left out of a world's hash: it holds pointers, references to scene objects, or what depends on the machine.
struct Unhashed {};

// Lets records with these bases have a defaulted operator==. Not for what derives from them: a type that forgot its own
// would compare equal to everything.
template <typename T>
requires std::is_same_v<T, Switchable> || std::is_same_v<T, BufferElement> || std::is_same_v<T, Shared> ||
    std::is_same_v<T, CleanUp> || std::is_same_v<T, BuildTime> || std::is_same_v<T, Unhashed>
constexpr bool operator==(const T&, const T&) { return true; }

enum class ComponentKind : uint8_t { Tag, Record, Buffer, Shared };

template <typename T>
inline constexpr ComponentKind KindOf = std::is_base_of_v<Shared, T>          ? ComponentKind::Shared
                                        : std::is_base_of_v<BufferElement, T> ? ComponentKind::Buffer
                                        : std::is_empty_v<T>                  ? ComponentKind::Tag
                                                                              : ComponentKind::Record;

// The properties of a component type that are known at compile time.
struct ComponentTraits {
    std::string_view Name;  // short, for messages
    std::string_view FullName;
    uint32_t Size = 0;  // of the record, or of one buffer element; 0 for tags
    uint32_t Align = 1;
    ComponentKind Kind = ComponentKind::Tag;
    bool Switchable = false;
    bool CleanUp = false;
    bool BuildTime = false;

    // Null where plain bytes do.
    void (*Construct)(void* target) = nullptr;
    void (*Copy)(void* target, const void* source) = nullptr;  // copy-constructs
    void (*Move)(void* target, void* source) = nullptr;        // move-constructs and ends the source
    void (*Destroy)(void* target) = nullptr;
    bool (*Equal)(const void* a, const void* b) = nullptr;  // shared values only
};

// A component type at run time. Compare by address; there is one for each type.
struct ComponentType : ComponentTraits {
    uint32_t Id = 0;  // counts from 0 in no particular order: nothing that a run can observe may depend on it
    std::vector<uint32_t> EntityOffsets;  // where the record refers to entities
    const void* Default = nullptr;        // a default-built record, for types without Construct

    // The bytes that say what the record is worth: no padding, no versions of handles. Empty when it is not hashed.
    struct Bytes {
        uint32_t Offset, Size;
    };
    std::vector<Bytes> Hashed;

    static const ComponentType* Find(std::string_view name);  // short or full; null when there is none
    static std::span<const ComponentType* const> All();
};

namespace detail {

// The caller relies on the count, so no type may be registered afterwards.
size_t CountComponents();

template <typename T>
void Build(void* target) {
    new (target) T();
}

template <typename T>
constexpr ComponentTraits TraitsOf() {
    static_assert(std::is_default_constructible_v<T>, "a component starts from its defaults");
    static_assert(alignof(T) <= 64);
    ComponentTraits traits;
    traits.FullName = FullTypeName<T>;
    traits.Name = TypeName<T>;
    traits.Kind = KindOf<T>;
    traits.Switchable = std::is_base_of_v<Switchable, T>;
    traits.CleanUp = std::is_base_of_v<CleanUp, T>;
    traits.BuildTime = std::is_base_of_v<BuildTime, T>;
    if constexpr (!std::is_empty_v<T>) {
        traits.Size = sizeof(T);
        traits.Align = alignof(T);
    }
    if constexpr (!std::is_trivially_copyable_v<T>) {
        traits.Construct = &Build<T>;
        if constexpr (std::is_copy_constructible_v<T>)
            traits.Copy = [](void* target, const void* source) { new (target) T(*static_cast<const T*>(source)); };
        else traits.Copy = [](void* target, const void*) { new (target) T(); };
        traits.Move = [](void* target, void* source) {
            new (target) T(std::move(*static_cast<T*>(source)));
            static_cast<T*>(source)->~T();
        };
        traits.Destroy = [](void* target) { static_cast<T*>(target)->~T(); };
    }
    if constexpr (KindOf<T> == ComponentKind::Shared) {
        static_assert(std::equality_comparable<T>, "a shared value needs operator==");
        traits.Equal = [](const void* a, const void* b) { return *static_cast<const T*>(a) == *static_cast<const T*>(b); };
    }
    return traits;
}

// `build` is null for tags, and `clearPadding` for records whose bytes say nothing.
const ComponentType* RegisterComponent(const ComponentTraits& traits, void (*build)(void*), void (*clearPadding)(void*));

template <typename T>
const ComponentType* RegisterOnce() {
    static constexpr ComponentTraits traits = TraitsOf<T>();
    static const ComponentType* const type = [] {
        if constexpr (std::is_empty_v<T>) return RegisterComponent(traits, nullptr, nullptr);
        else if constexpr (!std::is_trivially_copyable_v<T> || std::is_base_of_v<Unhashed, T>)
            return RegisterComponent(traits, &Build<T>, nullptr);
        else return RegisterComponent(traits, &Build<T>, [](void* value) { __builtin_clear_padding(static_cast<T*>(value)); });
    }();
    return type;
}

// Every type that a program mentions is registered before main.
struct Registered {
    const ComponentType* Type;
    uint32_t Id;
    explicit Registered(const ComponentType* type) : Type(type), Id(type->Id) {}
};
template <typename T>
inline const Registered registered{RegisterOnce<T>()};

}  // namespace detail

template <typename T>
const ComponentType& TypeOf() {
    return *detail::registered<std::remove_const_t<T>>.Type;
}

}  // namespace engine
