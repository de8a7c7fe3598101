/*
 * Creates, copies, changes and destroys the entities of one world, whose components lie in the
 * columns of chunks owned by tables. A handle leads through its slot to a chunk and row, and is
 * good only while its version equals the slot's. Adding or removing a component, or replacing a
 * shared value, picks another table and moves the row there; plain values are written in place and
 * stamped as changed. Creation finds the table first, then makes handles, then appends rows.
 * Whatever moves rows goes through CheckStructure first, which throws while a loop runs.
 */
#include "engine/entities/EntityManager.h"

#include "engine/entities/Misuse.h"
#include "engine/entities/Query.h"
#include "engine/entities/Tables.h"

#include <sys/mman.h>

#include <mutex>

namespace engine {

using namespace detail;

// --- handles ---
//
// A version is the number of the manager's lane and a count of the index's uses, half the bits each. Living managers have
// different lanes. A lane keeps its counts for the next manager, and an index whose count is used up is never used again.
//
// A lane's slots are reserved as addresses only; the system gives memory where they are used. So they never move.

namespace {

constexpr uint32_t CountBits = 16;
constexpr uint32_t MaxCount = (1u << CountBits) - 1;

// Slots outlives the manager that used it: the next one to take the lane gets the same memory with
// its counts, so handles of the earlier world don't match there.
struct Lane {
    bool Used = false;
    Slot* Slots = nullptr;
};
struct Lanes {
    // Guards All, both for taking a lane and for giving it back. A lane's number is its position
    // in All, so entries are never removed.
    std::mutex Mutex;
    std::vector<Lane> All{{true, nullptr}};  // nobody gets number 0: null handles have version 0
};
Lanes& AllLanes() {
    static auto& lanes = *new Lanes;  // outlives every static manager
    return lanes;
}

}  // namespace

EntityManager::EntityManager() : impl_(std::make_unique<Impl>(*this)) {
    auto& lanes = AllLanes();
    std::lock_guard lock(lanes.Mutex);
    auto free = std::ranges::find(lanes.All, false, &Lane::Used);
    if (free == lanes.All.end()) {
        // The number has to fit the upper 16 bits of a version. With 65536 entries, the last one
        // is number 65535, and one more would overflow.
        if (lanes.All.size() > MaxCount) throw std::runtime_error("too many worlds at once");
        lanes.All.emplace_back();
        free = lanes.All.end() - 1;
    }
    if (!free->Slots) {
        // The first 2 MiB keep the usual page size, so a world with few entities doesn't take a
        // large page for its slots.
        constexpr size_t size = MaxEntities * sizeof(Slot), small = size_t{2} << 20;
        void* data = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
        if (data == MAP_FAILED) throw std::bad_alloc();
        // Large pages make random access cheap once there are many entities.
        madvise(static_cast<std::byte*>(data) + small, size - small, MADV_HUGEPAGE);
        free->Slots = static_cast<Slot*>(data);
        // Index 0 is the null handle. Its slot gets version 1, because a fresh slot is zero and
        // would match a null handle's version 0.
        free->Slots[0].Version = 1;
    }
    // Set only after the mapping worked, so a failed mmap leaves the lane free for another try.
    free->Used = true;
    impl_->Lane = static_cast<uint32_t>(free - lanes.All.begin());
    slots_ = free->Slots;
    chunks_ = impl_->Chunks.data();
    impl_->MakeRoomForChunks();
}

EntityManager::~EntityManager() {
    // An id without a chunk has a null entry. Cells are destroyed first, then the slots are
    // updated from the chunk's list of entities, and only then is the memory released.
    for (Chunk* chunk : impl_->Chunks) {
        if (!chunk) continue;
        const Table& table = *chunk->Owner;
        for (const uint16_t c : table.Complex) {
            for (int row = 0; row < chunk->Count; ++row)
                DestroyCell(*table.Columns[c].Type, chunk->Columns()[c].Data + size_t{table.Columns[c].Stride} * row);
        }
        for (int row = 0; row < chunk->Count; ++row) {
            Slot& slot = slots_[chunk->Entities[row].Index];
            // Dropping the lane bits and adding one to the count makes the old handles stale.
            // 0x00030005 becomes 6, and the next manager in lane 3 gives out 0x00030006 for this
            // index.
            slot = {.Version = (slot.Version & MaxCount) + 1};
        }
        OpenToReaders(*chunk, 0, chunk->Capacity);
        ::operator delete(chunk->Entities, CacheLine);
        ::operator delete(chunk, CacheLine);
    }
    // Shared values belong to the manager and not to the chunks, so each is destroyed once here,
    // however many entities had it.
    for (auto& [type, values] : impl_->SharedValues) {
        for (void* value : values) {
            DestroyCell(*type, value);
            ::operator delete(value, std::align_val_t(type->Align));
        }
    }
    // The lane is given back last. Once it is marked unused, another thread may build a manager on
    // the same slots.
    auto& lanes = AllLanes();
    std::lock_guard lock(lanes.Mutex);
    lanes.All[impl_->Lane].Used = false;
}

// Fills the span with new handles, taking freed indexes first, the latest one before the others,
// and then untouched ones. The slots don't yet say where the entities are; the callers here append
// the rows afterwards.
void EntityManager::Impl::MakeHandles(std::span<Entity> made) {
    Slot* const slots = Owner.slots_;
    for (Entity& entity : made) {
        int32_t index;
        if (!FreeIndexes.empty()) {
            index = FreeIndexes.back();
            FreeIndexes.pop_back();
        } else {
            while (slots[Owner.slotCount_].Version > MaxCount) ++Owner.slotCount_;
            // The last index is not given out. Its slot therefore stays zero, and the loop above
            // stops there at the latest instead of running past the reserved range.
            if (Owner.slotCount_ + 1 == MaxEntities) throw std::runtime_error("too many entities");
            index = static_cast<int32_t>(Owner.slotCount_++);
        }
        // A free slot holds only a count, and zero if it was never used, which is raised to 1. In
        // lane 3 the first use gives 0x00030001.
        slots[index].Version = std::max(slots[index].Version, 1u) | Lane << CountBits;
        entity = {index, slots[index].Version};
    }
    Owner.count_ += static_cast<int>(made.size());
}

void EntityManager::Impl::FreeHandle(int32_t index) {
    Slot& slot = Owner.slots_[index];
    // A count of 65535 becomes 65536, which is above MaxCount. Such an index isn't put back in the
    // list, and later managers of the lane skip it in MakeHandles.
    slot = {.Version = (slot.Version & MaxCount) + 1};
    if (slot.Version <= MaxCount) FreeIndexes.push_back(index);
    --Owner.count_;
}

// --- creation ---

Entity EntityManager::Create(const ComponentSet& set) {
    Entity made;
    CreateMany(set, {&made, 1});
    return made;
}

void EntityManager::CreateMany(const ComponentSet& set, std::span<Entity> made) {
    impl_->CheckStructure("Create");
    // The key pairs each type with its kept shared value, or null for other kinds. Entities with
    // different shared values thus end up in different tables.
    Impl::Key key;
    for (const ComponentType* type : set.Types())
        key.emplace_back(type, type->Kind == ComponentKind::Shared ? impl_->KeepShared(*type, type->Default) : nullptr);
    Table& table = impl_->TableFor(std::move(key));
    impl_->MakeHandles(made);
    impl_->Append(table, made, std::vector<Impl::Source>(table.Columns.size(), {nullptr, true}), 1);
}

// Types and values run in parallel: values[i] points to a record of types[i].
Entity EntityManager::CreateWith(std::span<const ComponentType* const> types, const void* const* values) {
    impl_->CheckStructure("Create");
    Impl::Key key;
    key.reserve(types.size());
    for (size_t i = 0; i < types.size(); ++i)
        key.emplace_back(types[i], types[i]->Kind == ComponentKind::Shared ? impl_->KeepShared(*types[i], values[i]) : nullptr);
    Table& table = impl_->TableFor(std::move(key));
    std::vector<Impl::Source> sources(table.Columns.size(), {nullptr, true});
    // The table has its own order of columns, so each value is placed by its type's column and not
    // by its position in the call.
    for (size_t i = 0; i < types.size(); ++i) sources[table.ColumnOf[types[i]->Id]].Cell = values[i];
    Entity made;
    impl_->MakeHandles({&made, 1});
    impl_->Append(table, {&made, 1}, sources, 1);
    return made;
}

// --- copies ---

std::vector<Entity> EntityManager::Impl::GroupOf(Entity head) {
    Members.clear();
    std::vector<Entity> group;
    const auto join = [&](Entity entity) {
        if (Owner.Exists(entity) && Members.emplace(entity.Index, static_cast<int>(group.size())).second)
            group.push_back(entity);
    };
    join(head);
    for (size_t i = 0; i < group.size(); ++i)
        for (const LinkedEntityGroup& linked : Owner.TryGet<LinkedEntityGroup>(group[i])) join(linked.Value);
    return group;
}

int EntityManager::Impl::MemberOf(Entity entity) const {
    const auto found = Members.find(entity.Index);
    // The index alone is not enough: a stale reference may have the index of a member but an older
    // version, and Exists rules that out.
    return found != Members.end() && Owner.Exists(entity) ? found->second : -1;
}

Entity EntityManager::Copy(Entity source) {
    Entity made;
    Copy(source, {&made, 1});
    return made;
}

void EntityManager::Copy(Entity source, std::span<Entity> made) {
    impl_->CheckStructure("Copy");
    if (!Exists(source)) throw Misuse("Copy of an entity that does not exist");
    const std::vector<Entity> group = impl_->GroupOf(source);
    const size_t size = group.size();

    // Copy after copy, each with its members in order.
    std::vector<Entity> all;
    // With a group of 3 and 2 copies there are 6 handles, and member 2 of copy 1 is at 1 * 3 + 2 =
    // 5. A lone entity needs no such list, and its handles go straight into the caller's span.
    if (size > 1) all.resize(made.size() * size);
    const std::span<Entity> copies = size > 1 ? std::span(all) : made;
    impl_->MakeHandles(copies);

    std::vector<Table*> tables;
    for (const Entity member : group) tables.push_back(&impl_->TableOfCopies(*Find(member).In->Owner));
    std::vector<Entity> ofTable;
    for (size_t first = 0; first < size; ++first) {
        Table& table = *tables[first];
        // Members that share a table are appended together, in the round of the first of them.
        // Later ones find their table earlier in the list and are skipped.
        if (std::find(tables.begin(), tables.begin() + first, &table) != tables.begin() + first) continue;
        std::vector<size_t> members;
        for (size_t i = first; i < size; ++i)
            if (tables[i] == &table) members.push_back(i);

        // Sorted by column, then by member, so each column has members.size() sources in a row.
        // That number is passed to Append.
        std::vector<Impl::Source> sources;
        for (const auto& column : table.Columns) {
            for (const size_t member : members) {
                const Cell cell = Find(group[member], *column.Type);
                sources.push_back({cell.At(column.Stride), cell.IsOn()});
            }
        }
        std::span<const Entity> rows = copies;
        if (size > 1) {
            ofTable.clear();
            // Rows follow the order of the sources, once per copy. For members 0 and 2 of a group
            // of 3, two copies give the handles 0, 2, 3 and 5.
            for (size_t copy = 0; copy < made.size(); ++copy)
                for (const size_t member : members) ofTable.push_back(copies[copy * size + member]);
            rows = ofTable;
        }
        impl_->Append(table, rows, sources, static_cast<int>(members.size()));
    }

    // References inside the group now point at the originals. They lie in the same places in every copy.
    for (size_t member = 0; member < size; ++member) {
        const Table& table = *tables[member];
        for (size_t c = 0; c < table.Columns.size(); ++c) {
            const auto& column = table.Columns[c];
            // A shared value is held once for many entities, so it can't be pointed at the members
            // of one copy.
            if (column.Type->EntityOffsets.empty() || column.SharedValue) continue;
            const auto cellOf = [&](size_t copy) {
                const Place place = Find(copies[copy * size + member]);
                return place.In->Columns()[c].Data + size_t{column.Stride} * place.Row;
            };
            if (made.empty()) continue;
            bool inner = false;
            // Looks at the first copy only. If nothing in its cell refers to the group, the same
            // holds for the other copies, and they are not visited.
            ForReferences(*column.Type, cellOf(0), [&](Entity& reference) { inner |= impl_->MemberOf(reference) >= 0; });
            for (size_t copy = 0; inner && copy < made.size(); ++copy) {
                ForReferences(*column.Type, cellOf(copy), [&](Entity& reference) {
                    const int target = impl_->MemberOf(reference);
                    // Member 2 seen from copy 1 of a group of 3 becomes handle 5. References to
                    // entities outside the group stay as they are.
                    if (target >= 0) reference = copies[copy * size + target];
                });
            }
        }
    }
    // The caller gets the heads only. GroupOf puts the head at position 0, so they are at every
    // multiple of size.
    if (size > 1)
        for (size_t copy = 0; copy < made.size(); ++copy) made[copy] = copies[copy * size];
}

// --- destruction ---

void EntityManager::Destroy(Entity entity) {
    impl_->CheckStructure("Destroy");
    impl_->Destroy(entity);
}

void EntityManager::Destroy(std::span<const Entity> entities) {
    impl_->CheckStructure("Destroy");
    // From the last to the first: entities made together leave from the end of their table, and nothing has to move.
    for (size_t i = entities.size(); i-- > 0;) impl_->Destroy(entities[i]);
}

void EntityManager::Impl::Destroy(Entity entity) {
    Place place = Owner.Find(entity);
    // An entity that only waits for its clean-up components to be removed is already destroyed, so
    // a second call does nothing.
    if (!place || place.In->Owner->IsDestroyed) return;
    if (const int column = place.In->Owner->GroupColumn; column >= 0) {
        // Taken out first: a member's group may link back.
        auto* cell = reinterpret_cast<BufferHead*>(place.In->Columns()[column].Data) + place.Row;
        BufferHead group = std::exchange(*cell, {});
        for (int i = group.Count; i-- > 0;) {
            const Entity member = static_cast<const LinkedEntityGroup*>(group.Data)[i].Value;
            if (member != entity) Destroy(member);
        }
        ClearBuffer(group, TypeOf<LinkedEntityGroup>());
        // Destroying the members may have moved this entity's row, or destroyed the entity itself
        // through a link back, so the earlier place can't be used any more.
        place = Owner.Find(entity);
        if (!place) return;
    }
    // With clean-up components the entity moves to a table of its remains and its handle stays
    // good. Remove frees it when the last of them goes.
    if (place.In->Owner->HasCleanUp) {
        Move(entity, TableOfRemains(*place.In->Owner));
    } else {
        DestroyRow(*place.In, place.Row);
        FreeHandle(entity.Index);
    }
}

// --- components ---

const void* EntityManager::TryGet(Entity entity, const ComponentType& type) const {
    const Cell cell = Find(entity, type);
    if (!cell) return nullptr;
    // A column without Data has no cell to point into. The default stands in for it, so that null
    // still means absent.
    return cell.In->Data ? cell.At(StrideOf(type.Kind, type.Size)) : type.Default;
}

// A missing component moves the entity to another table first, and the value is written after
// that. One that is there is only set, which for kinds other than shared needs no structural
// change and so works inside a loop.
void EntityManager::Add(Entity entity, const ComponentType& type, const void* value) {
    if (!Exists(entity)) throw Misuse(fmt::format("Add<{}> to an entity that does not exist", type.Name));
    const bool isThere = Has(entity, type);
    if (isThere && !value) return;
    if (!isThere) {
        impl_->CheckStructure("Add", &type);
        Table& from = *Find(entity).In->Owner;
        // The shared value is part of the choice of table, so the move alone puts it in place and
        // no Set follows.
        if (type.Kind == ComponentKind::Shared)
            return impl_->Move(entity, impl_->TableWithShared(from, type, value ? value : type.Default));
        impl_->Move(entity, impl_->TableWith(from, type));
    }
    if (value) Set(entity, type, value);
}

void EntityManager::Add(Entity entity, const ComponentSet& set) {
    const Place place = Find(entity);
    if (!place) throw Misuse("Add to an entity that does not exist");
    Table& from = *place.In->Owner;
    Table* to = &from;
    // Goes from table to table without touching the entity, and skips types the table reached so
    // far already has, including repeated ones. An entity that lacks nothing stays put and passes
    // even inside a loop.
    for (const ComponentType* type : set.Types()) {
        if (to->Find(*type) >= 0) continue;
        to = type->Kind == ComponentKind::Shared ? &impl_->TableWithShared(*to, *type, type->Default)
                                                 : &impl_->TableWith(*to, *type);
    }
    if (to == &from) return;
    impl_->CheckStructure("Add");
    impl_->Move(entity, *to);
}

void EntityManager::Set(Entity entity, const ComponentType& type, const void* value) {
    const Cell cell = Find(entity, type);
    if (!cell) FailAbsent(entity, type, "Set");
    if (type.Kind == ComponentKind::Shared) {
        impl_->CheckStructure("Set", &type);
        Table& from = *Find(entity).In->Owner;
        Table& to = impl_->TableWithShared(from, type, value);
        // If the value leads to the table the entity is in, nothing moves.
        if (&to != &from) impl_->Move(entity, to);
        return;
    }
    if (type.Kind == ComponentKind::Tag) return;
    std::byte* target = cell.At(StrideOf(type.Kind, type.Size));
    // Setting a component from its own cell has to stop here, because the next line would destroy
    // the value before it is copied.
    if (target == value) return;
    DestroyCell(type, target);
    CopyCell(type, target, value);
    MarkChanged(*cell.In);
}

void EntityManager::Remove(Entity entity, const ComponentType& type) {
    if (!Has(entity, type)) return;
    impl_->CheckStructure("Remove", &type);
    Table& to = impl_->TableWithout(*Find(entity).In->Owner, type);
    // Only a destroyed entity is freed this way. A living one that loses its last component moves
    // to a table without it and goes on existing.
    if (to.IsDestroyed && !to.HasCleanUp) {
        // That was the last thing that kept it.
        const Place place = Find(entity);
        impl_->DestroyRow(*place.In, place.Row);
        impl_->FreeHandle(entity.Index);
    } else {
        impl_->Move(entity, to);
    }
}

void EntityManager::Switch(Entity entity, const ComponentType& type, bool on) {
    const Cell cell = Find(entity, type);
    // A column without On bits belongs to a type that can't be switched, and is reported like an
    // absent one.
    if (!cell || !cell.In->On) FailAbsent(entity, type, "Switch");
    SwitchRow(*cell.In, cell.Row, on);
}

// --- singletons ---

namespace {

// Gives the query for a type, built at the first request and kept. Nothing locks the cache, so
// calls belong outside parallel loops; the test for that works only where Checks is on.
QueryBase& SingleQuery(EntityManager& manager, EntityManager::Impl& impl, const ComponentType& type) {
    if (Checks && visit.Query) {
        throw Misuse(fmt::format("{}: the single {} is asked for inside a parallel loop; ask before it", visit.Query->Owner(),
                                 type.Name));
    }
    // Sized once, for the types registered by then, and indexed by type id.
    if (impl.Singles.empty()) impl.Singles.resize(ComponentType::All().size());
    auto& query = impl.Singles[type.Id];
    if (!query) {
        query = std::make_unique<QueryBase>(manager);
        query->AddTerm(type, TermKind::On);
        // Entities of systems count as holders of a single too, while templates are still skipped.
        query->IncludeSystems();
    }
    return *query;
}

}  // namespace

// These methods are const but may have to build a query, which needs a manager that can be
// changed; impl_->Owner provides it.
Entity EntityManager::SingleEntity(const ComponentType& type) const { return SingleQuery(impl_->Owner, *impl_, type).Single(); }
Entity EntityManager::TrySingleEntity(const ComponentType& type) const {
    return SingleQuery(impl_->Owner, *impl_, type).TrySingle();
}
bool EntityManager::HasSingle(const ComponentType& type) const { return !SingleQuery(impl_->Owner, *impl_, type).IsEmpty(); }

// --- misuse ---

void EntityManager::FailAbsent(Entity entity, const ComponentType& type, const char* action) const {
    throw Misuse(Exists(entity) ? fmt::format("{}<{}>: entity {} has none", action, type.Name, entity.Index)
                                : fmt::format("{}<{}>: the entity does not exist", action, type.Name));
}

// Loops is null when no loop runs. Otherwise the message names the owner and the query of the
// running loop, and the type if one was given.
void EntityManager::Impl::CheckStructure(const char* action, const ComponentType* type) const {
    if (!Loops) return;
    throw Misuse(fmt::format("{}: {}{} while {} runs; use a command buffer or a snapshot", Loops->Query->Owner(), action,
                             type ? fmt::format("<{}>", type->Name) : "", Loops->Query->Name()));
}

void EntityManager::CheckAccess(Entity entity, const ComponentType& type, bool write) const {
    // Outside a parallel loop, in another world, or for the entity being visited, everything is
    // allowed.
    if (!visit.Query || visit.Manager != this || entity == visit.Self) return;
    if (write) {
        throw Misuse(
            fmt::format("{}: {} of another entity is written in a parallel loop; use Each", visit.Query->Owner(), type.Name));
    }
    // Reading another entity is fine as long as the loop's query doesn't write that type. If it
    // does, another thread may be writing the value at that moment.
    if (visit.Query->Writes(type)) {
        throw Misuse(fmt::format("{}: {} of another entity is read in a parallel loop that writes it; use Each",
                                 visit.Query->Owner(), type.Name));
    }
}

}  // namespace engine
