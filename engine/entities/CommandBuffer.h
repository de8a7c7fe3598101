#pragma once

#include "engine/entities/EntityManager.h"

namespace engine {

class ParallelCommands;

// Changes that are recorded now and happen when the buffer is played, in the order recorded. Commands for entities that
// are gone by then are dropped. `Create` and `Copy` give a stand-in, which later commands of this buffer may name, also
// inside the values of components.
class CommandBuffer {
public:
    explicit CommandBuffer(EntityManager& entities, std::string_view owner = "outside systems");
    ~CommandBuffer();
    CommandBuffer(const CommandBuffer&) = delete;
    CommandBuffer& operator=(const CommandBuffer&) = delete;

    template <typename... Ts>
    Entity Create(const Ts&... values) {
        static_assert(((KindOf<Ts> != ComponentKind::Buffer) && ...), "add the buffer afterwards");
        const Entity made = RecordNew(Action::Create, Entity(), sizeof...(Ts));
        (Record(Action::Value, made, &TypeOf<Ts>(), &values), ...);
        return made;
    }
    Entity Create(const ComponentSet& set);
    Entity Copy(Entity source) { return RecordNew(Action::Copy, source, 0); }
    void Destroy(Entity entity) { Record(Action::Destroy, entity, nullptr, nullptr); }

    template <typename T>
    void Add(Entity entity) {
        Record(Action::Add, entity, &TypeOf<T>(), nullptr);
    }
    template <typename T>
    void Add(Entity entity, const T& value) {
        static_assert(KindOf<T> != ComponentKind::Buffer, "use AddBuffer or Append");
        Record(Action::Add, entity, &TypeOf<T>(), &value);
    }
    template <typename T>
    void Remove(Entity entity) {
        Record(Action::Remove, entity, &TypeOf<T>(), nullptr);
    }
    // Dropped, with a warning, when the component is absent by then; so is Switch.
    template <typename T>
    void Set(Entity entity, const T& value) {
        static_assert(KindOf<T> != ComponentKind::Buffer, "use AddBuffer or Append");
        Record(Action::Set, entity, &TypeOf<T>(), &value);
    }
    template <typename T>
    void Switch(Entity entity, bool on) {
        static_assert(std::is_base_of_v<Switchable, T>);
        Record(on ? Action::SwitchOn : Action::SwitchOff, entity, &TypeOf<T>(), nullptr);
    }
    // Adds the buffer, or replaces what is in it.
    template <typename T>
    void AddBuffer(Entity entity, std::span<const std::type_identity_t<T>> elements) {
        static_assert(KindOf<T> == ComponentKind::Buffer);
        RecordElements(Action::Add, entity, TypeOf<T>(), elements.data(), elements.size());
    }
    // Adds the buffer if it is absent, then the element.
    template <typename T>
    void Append(Entity entity, const T& element) {
        static_assert(KindOf<T> == ComponentKind::Buffer);
        RecordElements(Action::Append, entity, TypeOf<T>(), &element, 1);
    }

    // For parallel loops. Their commands play after the buffer's own, ordered by sort key, and may name what it creates.
    ParallelCommands Parallel();

    bool IsEmpty() const;
    // Once. Nothing can be recorded afterwards.
    void Play();

private:
    friend class ParallelCommands;
    enum class Action : uint8_t { Create, Value, Copy, Destroy, Add, Remove, Set, SwitchOn, SwitchOff, Append };
    struct Command {
        Action What;
        int Values;   // that follow a Create
        int StandIn;  // of Create and Copy, from 1
        Entity Target;
        const ComponentType* Type;
        void* Value;  // null when none was given
    };
    // Commands recorded under one sort key.
    struct Run {
        int SortKey;
        uint32_t Loop;
        size_t Begin;
    };

    Entity RecordNew(Action action, Entity source, int values);
    void Record(Action action, Entity target, const ComponentType* type, const void* value);
    void RecordElements(Action action, Entity target, const ComponentType& type, const void* elements, size_t count);
    void* Reserve(size_t size, size_t align);
    void BeginRun(int sortKey);
    void PlayCommands(size_t begin, size_t end);
    void Drop(const Command& command) const;
    Entity Resolve(Entity entity) const;
    void CheckOpen() const;

    EntityManager& entities_;
    std::string_view owner_;
    uint32_t number_;  // the version of this buffer's stand-ins
    bool isPlayed_ = false;
    std::vector<Command> commands_;
    std::vector<std::unique_ptr<std::byte[]>> blocks_;  // hold the values
    std::byte* free_ = nullptr;
    size_t freeSize_ = 0;
    std::vector<Entity> made_;  // what the stand-ins became
    std::vector<Run> runs_;
    std::vector<std::unique_ptr<CommandBuffer>> ofThreads_;  // what each recorded; null for none
    const CommandBuffer* outer_ = nullptr;                   // of a thread's: the one that they all belong to
};

// Records from many threads: commands.At(step.SortKey).Destroy(step.Self). Plays by sort key, whatever the threads were.
class ParallelCommands {
public:
    CommandBuffer& At(int sortKey) const;

private:
    friend class CommandBuffer;
    explicit ParallelCommands(CommandBuffer& buffer) : buffer_(&buffer) {}
    CommandBuffer* buffer_;
};

}  // namespace engine
