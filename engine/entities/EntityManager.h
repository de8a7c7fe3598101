#pragma once

#include "engine/entities/Elements.h"

#include <memory>
#include <unordered_map>

namespace engine {

class QueryBase;
template <typename T>
class Touch;

// The entity is a template: queries skip it unless they ask, and `Copy` gives a living one.
struct TemplateTag {};
// The entity belongs to a system. Queries skip it unless they ask.
struct SystemTag {};
// An entity with this buffer heads a group that is copied and destroyed as one. The head itself comes first.
struct LinkedEntityGroup : BufferElement {
    Entity Value;
};

class ComponentSet {
public:
    ComponentSet() = default;
    explicit ComponentSet(std::span<const ComponentType* const> types) : types_(types.begin(), types.end()) {}
    template <typename... Ts>
    static ComponentSet Of() {
        (static_cast<void>(&detail::registered<Ts>), ...);  // so that it is registered before main like all others
        // Sets may be statics, too, and asked for before that.
        return ComponentSet(std::initializer_list<const ComponentType*>{detail::RegisterOnce<Ts>()...});
    }
    ComponentSet& Add(const ComponentType& type) {
        types_.push_back(&type);
        return *this;
    }
    std::span<const ComponentType* const> Types() const& { return types_; }
    std::span<const ComponentType* const> Types() && = delete;  // would not outlive the set

private:
    explicit ComponentSet(std::initializer_list<const ComponentType*> types) : types_(types) {}
    std::vector<const ComponentType*> types_;
};

// Stores the entities of one world and changes them immediately. Structural changes belong to the main thread, outside loops;
// inside a loop only reading, writing values and switching are allowed.
//
// A dead or null handle has no components: questions about it answer so, removing and destroying do nothing. Writing to
// a component that is not there throws Misuse.
class EntityManager {
public:
    EntityManager();
    ~EntityManager();
    EntityManager(const EntityManager&) = delete;
    EntityManager& operator=(const EntityManager&) = delete;

    template <typename... Ts>
    Entity Create(const Ts&... values) {
        static_assert(((KindOf<Ts> != ComponentKind::Buffer) && ...), "add the buffer to the entity, then its elements");
        const ComponentType* const types[] = {&TypeOf<Ts>()..., nullptr};
        const void* const data[] = {&values..., nullptr};
        return CreateWith({types, sizeof...(Ts)}, data);
    }
    Entity Create(const ComponentSet& set);
    void CreateMany(const ComponentSet& set, std::span<Entity> made);

    // With its linked group, and references inside the group pointed at the copies. Clean-up components are not copied.
    Entity Copy(Entity source);
    void Copy(Entity source, std::span<Entity> made);
    // Copies out of another world, in order; templates stay templates, build-time components stay behind. References to
    // entities that are not among them become what `outside` says; null without it.
    std::vector<Entity> CopyFrom(const EntityManager& other, std::span<const Entity> sources,
                                 const std::function<Entity(Entity)>& outside = nullptr);

    // The head of a group takes the group along.
    void Destroy(Entity entity);
    void Destroy(std::span<const Entity> entities);

    // True until the last clean-up component of a destroyed entity is removed.
    bool Exists(Entity entity) const { return static_cast<bool>(Find(entity)); }
    int Count() const { return count_; }  // templates and systems' entities included

    template <typename T>
    bool Has(Entity entity) const {
        return static_cast<bool>(Find(entity, detail::registered<std::remove_const_t<T>>.Id));
    }
    // Has it, and it is not switched off.
    template <typename T>
    bool IsOn(Entity entity) const {
        const detail::Cell cell = Find(entity, detail::registered<std::remove_const_t<T>>.Id);
        return cell && cell.IsOn();
    }

    // Null when it is absent; of a buffer: its elements, none when it is absent.
    template <typename T>
    auto TryGet(Entity entity) const {
        const detail::Cell cell = Find<T>(entity, false);
        if constexpr (KindOf<T> == ComponentKind::Buffer) return cell ? ElementsIn<T>(cell) : std::span<const T>();
        else return cell ? &ValueIn<const T>(cell) : nullptr;
    }
    template <typename T>
    decltype(auto) Get(Entity entity) const {
        const detail::Cell cell = Find<T>(entity, false);
        if (!cell) [[unlikely]]
            FailAbsent(entity, TypeOf<T>(), "Get");
        if constexpr (KindOf<T> == ComponentKind::Buffer) return ElementsIn<T>(cell);
        else return ValueIn<const T>(cell);
    }
    // Writing. Counts as changed, whether or not the caller writes.
    template <typename T>
    T* TryEdit(Entity entity) {
        static_assert(KindOf<T> != ComponentKind::Buffer, "use Buffer<T>()");
        static_assert(KindOf<T> != ComponentKind::Shared, "shared values are replaced with Set");
        const detail::Cell cell = Find<T>(entity, true);
        if (!cell) return nullptr;
        MarkChanged(*cell.In);
        return &ValueIn<T>(cell);
    }
    template <typename T>
    T& Edit(Entity entity) {
        T* value = TryEdit<T>(entity);
        if (!value) [[unlikely]]
            FailAbsent(entity, TypeOf<T>(), "Edit");
        return *value;
    }
    template <typename T>
    Elements<T> Buffer(Entity entity) {
        const detail::Cell cell = Find<T>(entity, true);
        if (!cell) [[unlikely]]
            FailAbsent(entity, TypeOf<T>(), "Buffer");
        MarkChanged(*cell.In);
        return Elements<T>(&ValueIn<detail::BufferHead>(cell));
    }
    template <typename T>
    void Set(Entity entity, const T& value) {
        if constexpr (KindOf<T> == ComponentKind::Shared) Set(entity, TypeOf<T>(), &value);
        else Edit<T>(entity) = value;
    }

    // Takes effect at once and moves no data, so it is allowed inside loops.
    template <typename T>
    void Switch(Entity entity, bool on) {
        static_assert(std::is_base_of_v<Switchable, T>);
        const detail::Cell cell = Find<T>(entity, true);
        if (!cell) [[unlikely]]
            FailAbsent(entity, TypeOf<T>(), "Switch");
        SwitchRow(*cell.In, cell.Row, on);
    }

    // Adding what is there replaces the value, or changes nothing when none is given.
    template <typename T>
    void Add(Entity entity) {
        Add(entity, TypeOf<T>(), nullptr);
    }
    template <typename T>
    void Add(Entity entity, const T& value) {
        static_assert(KindOf<T> != ComponentKind::Buffer, "add the buffer, then its elements");
        Add(entity, TypeOf<T>(), &value);
    }
    // Several at once: the entity moves to another table one time, not once for each of them.
    void Add(Entity entity, const ComponentSet& set);
    template <typename First, typename... Ts>
    requires(sizeof...(Ts) > 0 && !std::is_same_v<First, ComponentType>) void Add(Entity entity, const First& first,
                                                                                  const Ts&... others) {
        static_assert(KindOf<First> != ComponentKind::Buffer && ((KindOf<Ts> != ComponentKind::Buffer) && ...),
                      "add the buffer, then its elements");
        static const ComponentSet set = ComponentSet::Of<First, Ts...>();
        Add(entity, set);
        Set(entity, TypeOf<First>(), &first);
        (Set(entity, TypeOf<Ts>(), &others), ...);
    }
    template <typename T>
    requires(KindOf<T> == ComponentKind::Buffer) Elements<T> AddBuffer(Entity entity) {
        Add(entity, TypeOf<T>(), nullptr);
        return Buffer<T>(entity);
    }
    template <typename T>
    void Remove(Entity entity) {
        Remove(entity, TypeOf<T>());
    }

    // The one entity that has a T, switched on. None or several: Misuse; TrySingle gives null for none.
    template <typename T>
    decltype(auto) Single() const {
        return Get<T>(SingleEntity(TypeOf<T>()));
    }
    template <typename T>
    auto TrySingle() const {
        return TryGet<T>(TrySingleEntity(TypeOf<T>()));
    }
    template <typename T>
    T& EditSingle() {
        return Edit<T>(SingleEntity(TypeOf<T>()));
    }
    template <typename T>
    Elements<T> SingleBuffer() {
        return Buffer<T>(SingleEntity(TypeOf<T>()));
    }
    template <typename T>
    Entity SingleEntity() const {
        return SingleEntity(TypeOf<T>());
    }
    template <typename T>
    bool HasSingle() const {
        return HasSingle(TypeOf<T>());
    }

    // The same by type. A value points to a record of the type; for buffers to a detail::BufferHead.
    Entity CreateWith(std::span<const ComponentType* const> types, const void* const* values);
    bool Has(Entity entity, const ComponentType& type) const { return static_cast<bool>(Find(entity, type)); }
    const void* TryGet(Entity entity, const ComponentType& type) const;
    void Set(Entity entity, const ComponentType& type, const void* value);
    void Add(Entity entity, const ComponentType& type, const void* value = nullptr);
    void Remove(Entity entity, const ComponentType& type);
    void Switch(Entity entity, const ComponentType& type, bool on);
    Entity SingleEntity(const ComponentType& type) const;
    Entity TrySingleEntity(const ComponentType& type) const;
    bool HasSingle(const ComponentType& type) const;  // at least one, switched on

    // Writes are stamped with the version; see QueryScope.
    uint64_t Version() const { return version_; }
    void NextVersion() { ++version_; }

    struct Impl;  // Tables.h

private:
    friend class QueryBase;
    friend class CommandBuffer;
    template <typename T>
    friend class Touch;
    friend struct WorldHash;

    detail::Place Find(Entity entity) const {
        if (static_cast<uint32_t>(entity.Index) >= detail::MaxEntities) return {};
        const detail::Slot slot = slots_[entity.Index];
        if (slot.Version != entity.Version) return {};
        return {chunks_[slot.Where >> detail::RowBits], static_cast<int>(slot.Where & detail::RowMask)};
    }
    detail::Cell Find(Entity entity, const ComponentType& type) const { return Find(entity, type.Id); }
    detail::Cell Find(Entity entity, uint32_t componentId) const {
        if (static_cast<uint32_t>(entity.Index) >= detail::MaxEntities) return {};
        const detail::Slot slot = slots_[entity.Index];
        if (slot.Version != entity.Version) return {};
        return {columns_[componentId][slot.Where >> detail::RowBits], slot.Where & detail::RowMask};
    }
    template <typename T>
    detail::Cell Find(Entity entity, bool writes) const {
        if constexpr (detail::Checks) CheckAccess(entity, TypeOf<T>(), writes);
        return Find(entity, detail::registered<std::remove_const_t<T>>.Id);
    }
    template <typename T>
    static T& ValueIn(detail::Cell cell) {
        using Bare = std::remove_const_t<T>;
        if constexpr (KindOf<Bare> == ComponentKind::Tag) return detail::tagValue<Bare>;
        else return *reinterpret_cast<T*>(cell.At(detail::StrideOf(KindOf<Bare>, sizeof(T))));
    }
    template <typename T>
    static std::span<const T> ElementsIn(detail::Cell cell) {
        const auto& head = ValueIn<detail::BufferHead>(cell);
        return {static_cast<const T*>(head.Data), static_cast<size_t>(head.Count)};
    }
    void MarkChanged(detail::Column& column) const { detail::SetMark(*column.Changed, version_); }
    void SwitchRow(detail::Column& column, uint32_t row, bool on) {
        uint64_t& word = column.On[row / 64];
        if ((word >> row % 64 & 1) == on) return;
        word ^= uint64_t{1} << row % 64;
        MarkChanged(column);
        detail::SetMark(*column.IsStale, true);
        if (ahead_) *ahead_ = {};
    }

    void CheckAccess(Entity entity, const ComponentType& type, bool write) const;
    [[noreturn]] void FailAbsent(Entity entity, const ComponentType& type, const char* action) const;

    detail::Slot* slots_ = nullptr;
    uint32_t slotCount_ = 1;               // index 0 is the null handle
    detail::Chunk** chunks_ = nullptr;     // by id
    detail::Column*** columns_ = nullptr;  // by component id, then by chunk id; null where there is none
    int count_ = 0;
    uint64_t version_ = 1;
    detail::Ahead* ahead_ = nullptr;  // of the serial loop that runs
    uint32_t parallelLoops_ = 0;      // so far; orders what they record
    std::unique_ptr<Impl> impl_;
};

}  // namespace engine
