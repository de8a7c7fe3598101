#include "engine/entities/CommandBuffer.h"

#include "engine/base/Log.h"
#include "engine/base/Workers.h"
#include "engine/entities/Misuse.h"
#include "engine/entities/Tables.h"

namespace engine {

using namespace detail;

namespace {

// Atomic, because ParallelCommands::At builds buffers on worker threads. The first number is 1, as
// version 0 means no entity.
std::atomic<uint32_t> lastBuffer = 0;

}  // namespace

CommandBuffer::CommandBuffer(EntityManager& entities, std::string_view owner)
    : entities_(entities), owner_(owner), number_(++lastBuffer) {}

CommandBuffer::~CommandBuffer() {
    // The blocks are plain bytes, so what the kept values own is ended here, whether the buffer
    // was played or not.
    for (const Command& command : commands_)
        if (command.Value) DestroyCell(*command.Type, command.Value);
}

// --- recording ---

void CommandBuffer::CheckOpen() const {
    if (Checks && isPlayed_) throw Misuse(fmt::format("{}: a command buffer is used after its playback", owner_));
}

// Takes room from the newest block, or starts a new one and leaves the rest of the old one unused.
// Blocks stay where they are until the buffer goes, so the pointers in commands stay good. Asking
// for size + align lets the second std::align succeed wherever the block starts.
void* CommandBuffer::Reserve(size_t size, size_t align) {
    void* place = free_;
    if (!std::align(align, size, place, freeSize_)) {
        freeSize_ = std::max<size_t>(size + align, blocks_.empty() ? 1024 : 16 * 1024);
        place = blocks_.emplace_back(std::make_unique_for_overwrite<std::byte[]>(freeSize_)).get();
        std::align(align, size, place, freeSize_);
    }
    free_ = static_cast<std::byte*>(place) + size;
    // std::align has already taken off the padding: of 100 free bytes with 8 of padding it left
    // 92, and a value of 24 leaves 68.
    freeSize_ -= size;
    return place;
}

Entity CommandBuffer::RecordNew(Action action, Entity source, int values) {
    CheckOpen();
    made_.emplace_back(0, 0);
    const int standIn = static_cast<int>(made_.size());
    commands_.push_back({action, values, standIn, source, nullptr, nullptr});
    return {-standIn, number_};
}

void CommandBuffer::Record(Action action, Entity target, const ComponentType* type, const void* value) {
    CheckOpen();
    void* kept = nullptr;
    // Destroy passes neither type nor value, so the value must be tested before the type is read.
    if (value && type->Size > 0) {
        kept = Reserve(type->Size, type->Align);
        CopyCell(*type, kept, value);
    }
    commands_.push_back({action, 0, 0, target, type, kept});
}

void CommandBuffer::RecordElements(Action action, Entity target, const ComponentType& type, const void* elements,
                                   size_t count) {
    CheckOpen();
    void* kept = Reserve(sizeof(BufferHead), alignof(BufferHead));
    // A temporary head over the caller's elements, so that CopyCell can take them like the cell of
    // a buffer.
    const BufferHead source{const_cast<void*>(elements), static_cast<int32_t>(count), static_cast<int32_t>(count)};
    CopyCell(type, kept, &source);
    commands_.push_back({action, 0, 0, target, &type, kept});
}

Entity CommandBuffer::Create(const ComponentSet& set) {
    const Entity made = RecordNew(Action::Create, Entity(), static_cast<int>(set.Types().size()));
    for (const ComponentType* type : set.Types()) Record(Action::Value, made, type, nullptr);
    return made;
}

bool CommandBuffer::IsEmpty() const {
    return commands_.empty() &&
           std::ranges::all_of(ofThreads_, [](const auto& buffer) { return !buffer || buffer->commands_.empty(); });
}

ParallelCommands CommandBuffer::Parallel() {
    CheckOpen();
    // Sized before the threads record: At then touches just the slot of its own thread, and the
    // vector does not grow under them.
    ofThreads_.resize(Workers::Shared().Count());
    return ParallelCommands(*this);
}

CommandBuffer& ParallelCommands::At(int sortKey) const {
    auto& own = buffer_->ofThreads_[Workers::ThisThread()];
    if (!own) {
        own = std::make_unique<CommandBuffer>(buffer_->entities_, buffer_->owner_);
        own->outer_ = buffer_;
    }
    own->BeginRun(sortKey);
    return *own;
}

void CommandBuffer::BeginRun(int sortKey) {
    const uint32_t loop = entities_.parallelLoops_;
    // A run ends where the next begins, so keys 3, 3, 5 give two runs. A new loop starts a run
    // too, even if it goes on with the same key.
    if (runs_.empty() || runs_.back().SortKey != sortKey || runs_.back().Loop != loop)
        runs_.push_back({sortKey, loop, commands_.size()});
}

// --- playback ---

Entity CommandBuffer::Resolve(Entity entity) const {
    if (entity.Index >= 0) return entity;
    // The entry is still no entity while its Create or Copy has not played, or when the source of
    // the copy was gone.
    if (entity.Version == number_) return made_[-entity.Index - 1];
    // A thread's buffer can name what the main one creates, but not what another thread's buffer
    // creates.
    if (outer_) return outer_->Resolve(entity);
    if (Checks) throw Misuse(fmt::format("{}: a command names an entity that another buffer creates", owner_));
    return Entity();
}

void CommandBuffer::Drop(const Command& command) const {
    Log::Warning("{}: a command for {} was dropped: the entity has none", owner_, command.Type->Name);
}

void CommandBuffer::Play() {
    if (isPlayed_) throw Misuse(fmt::format("{}: a command buffer is played twice", owner_));
    // Set before the first command plays: with Checks on, recording during playback then throws
    // instead of growing commands_ under the loop.
    isPlayed_ = true;
    PlayCommands(0, commands_.size());

    struct Part {
        Run At;
        CommandBuffer* Buffer;
        size_t End;
    };
    std::vector<Part> parts;
    for (const auto& buffer : ofThreads_) {
        if (!buffer) continue;
        buffer->isPlayed_ = true;
        for (size_t i = 0; i < buffer->runs_.size(); ++i) {
            parts.push_back({buffer->runs_[i], buffer.get(),
                             i + 1 < buffer->runs_.size() ? buffer->runs_[i + 1].Begin : buffer->commands_.size()});
        }
    }
    // Runs with key and loop (5, 1), (3, 2), (3, 1) play as (3, 1), (3, 2), (5, 1). The sort is
    // stable, so equal runs of one thread keep the order recorded.
    std::ranges::stable_sort(parts, {}, [](const Part& part) { return std::pair(part.At.SortKey, part.At.Loop); });
    for (const Part& part : parts) part.Buffer->PlayCommands(part.At.Begin, part.End);
}

void CommandBuffer::PlayCommands(size_t begin, size_t end) {
    std::vector<const ComponentType*> types;
    std::vector<const void*> values;
    for (size_t i = begin; i < end; ++i) {
        const Command& command = commands_[i];
        if (command.What == Action::Create) {
            // The new one exists before its values are read: they may name it.
            types.clear();
            values.clear();
            for (int v = 0; v < command.Values; ++v) {
                types.push_back(commands_[i + 1 + v].Type);
                values.push_back(commands_[i + 1 + v].Value);
            }
            const Entity made = entities_.CreateWith(types, values.data());
            made_[command.StandIn - 1] = made;
            for (int v = 0; v < command.Values; ++v) {
                const ComponentType& type = *types[v];
                if (!values[v] || type.EntityOffsets.empty()) continue;
                ForReferences(type, const_cast<void*>(values[v]), [&](Entity& reference) { reference = Resolve(reference); });
                entities_.Set(made, type, values[v]);
            }
            // The Value commands are used up: a Create at 4 with two values reads 5 and 6, and the
            // loop goes on at 7.
            i += command.Values;
            continue;
        }
        const Entity target = Resolve(command.Target);
        const Place place = entities_.Find(target);
        // What is destroyed but waits for its clean-up counts as gone, except to those who clean up.
        const bool isGone = !place || (place.In->Owner->IsDestroyed && !(command.Type && command.Type->CleanUp));
        if (command.What == Action::Copy) {
            if (!isGone) made_[command.StandIn - 1] = entities_.Copy(target);
            continue;
        }
        if (isGone) continue;
        if (command.What == Action::Destroy) {
            entities_.Destroy(target);
            continue;
        }
        const ComponentType& type = *command.Type;
        if (command.Value) ForReferences(type, command.Value, [&](Entity& reference) { reference = Resolve(reference); });
        switch (command.What) {
            case Action::Add:
                entities_.Add(target, type, command.Value);
                break;
            case Action::Remove:
                entities_.Remove(target, type);
                break;
            case Action::Set:
                if (entities_.Has(target, type)) entities_.Set(target, type, command.Value ? command.Value : type.Default);
                else Drop(command);
                break;
            case Action::SwitchOn:
            case Action::SwitchOff:
                if (entities_.Has(target, type)) entities_.Switch(target, type, command.What == Action::SwitchOn);
                else Drop(command);
                break;
            case Action::Append: {
                // The cell is looked up after this, since adding a component can move the entity
                // to another table.
                entities_.Add(target, type);
                const Cell cell = entities_.Find(target, type);
                auto& head = *reinterpret_cast<BufferHead*>(cell.At(sizeof(BufferHead)));
                auto& added = *static_cast<BufferHead*>(command.Value);
                if (head.Count == head.Capacity) GrowBuffer(head, type, head.Count + 1);
                // With 3 elements of 8 bytes the new one goes to offset 24, and the count becomes
                // 4.
                void* element = static_cast<std::byte*>(head.Data) + size_t{type.Size} * head.Count++;
                if (type.Copy) type.Copy(element, added.Data);
                else std::memcpy(element, added.Data, type.Size);
                // The element was written straight into the cell, not through Set, so the change
                // is marked by hand.
                entities_.MarkChanged(*cell.In);
                break;
            }
            default:
                break;
        }
    }
}

}  // namespace engine
