/*
 * Keeps the list of component types and works out, at registration, what the compiler does not
 * tell: where a record holds entities and which of its bytes count for the hash. RegisterComponent
 * builds one default record and lets each Entity in it report its address through entityRecorder.
 * A type's Id is its place in the list. CountComponents closes the list for good.
 */
#include "engine/entities/Component.h"

namespace engine {
namespace detail {

// Null except while a record is being built. Being constinit, it is ready before the static
// initialisers that register types.
constinit EntityRecorder* entityRecorder = nullptr;

void RecordEntity(const Entity* entity) { entityRecorder->Found.push_back(entity); }

namespace {

bool areCounted = false;

// Leaked: components register and are asked for while other statics come and go.
std::vector<const ComponentType*>& KnownTypes() {
    static auto& types = *new std::vector<const ComponentType*>;
    return types;
}

// The bytes left once padding and the versions of handles are taken out.
std::vector<ComponentType::Bytes> BytesToHash(const ComponentType& type, void (*clearPadding)(void*)) {
    std::vector<std::byte> counts(type.Size + type.Align, std::byte{0xFF});
    void* value = counts.data();
    size_t space = counts.size();
    auto* bytes = static_cast<std::byte*>(std::align(type.Align, type.Size, value, space));
    clearPadding(bytes);
    for (const uint32_t offset : type.EntityOffsets)
        std::fill_n(bytes + offset + offsetof(Entity, Version), sizeof(Entity::Version), std::byte{0});

    std::vector<ComponentType::Bytes> runs;
    // All bytes began as 0xFF, so a zero marks padding or a version. A one-byte field, three bytes
    // of padding and a four-byte field give the runs {0, 1} and {4, 4}.
    for (uint32_t at = 0; at < type.Size; ++at) {
        if (bytes[at] == std::byte{0}) continue;
        if (runs.empty() || runs.back().Offset + runs.back().Size != at) runs.push_back({at, 0});
        ++runs.back().Size;
    }
    return runs;
}

}  // namespace

size_t CountComponents() {
    areCounted = true;
    return KnownTypes().size();
}

const ComponentType* RegisterComponent(const ComponentTraits& traits, void (*build)(void*), void (*clearPadding)(void*)) {
    if (areCounted)
        throw std::logic_error(fmt::format("{} comes after the first EntityManager: make none before main", traits.Name));
    ComponentType type{traits};
    type.Id = static_cast<uint32_t>(KnownTypes().size());
    if (type.Size > 0) {
        auto* first = static_cast<std::byte*>(::operator new(type.Size, std::align_val_t(type.Align)));
        std::fill_n(first, type.Size, std::byte{0});
        EntityRecorder recorder;
        entityRecorder = &recorder;
        build(first);
        entityRecorder = nullptr;
        for (const Entity* entity : recorder.Found) {
            const auto offset = reinterpret_cast<const std::byte*>(entity) - first;
            // A constructor may also build entities outside the record, such as temporaries; their
            // addresses fall outside its bytes and are left out.
            if (offset >= 0 && offset < type.Size) type.EntityOffsets.push_back(static_cast<uint32_t>(offset));
        }
        std::ranges::sort(type.EntityOffsets);
        if (clearPadding) type.Hashed = BytesToHash(type, clearPadding);
        type.Default = first;  // for ever
    }
    return KnownTypes().emplace_back(new ComponentType(std::move(type)));
}

}  // namespace detail

const ComponentType* ComponentType::Find(std::string_view name) {
    // The first one registered wins if two types share a short name.
    for (const ComponentType* type : All())
        if (type->FullName == name || type->Name == name) return type;
    return nullptr;
}

std::span<const ComponentType* const> ComponentType::All() { return detail::KnownTypes(); }

}  // namespace engine
