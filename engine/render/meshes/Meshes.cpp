/*
 * Keeps meshes by id and makes each when it is first asked for, along with simpler versions for
 * drawing from afar. An id is looked up among the named meshes and then among the copies of the
 * current peer. EntryOf checks a mesh and measures it before it is stored, and copies share that
 * entry until their vertices are moved. Simpler versions are made on the spot, or by a thread of
 * their own after SimplifyAside; until they are ready, LooksOf leaves them out.
 */
#include "engine/base/Log.h"
#include "engine/render/Mesh.h"
#include "engine/render/Simplify.h"
#include "engine/render/meshes/Libraries.h"
#include "engine/render/meshes/Slim.h"

#include <fmt/core.h>

#include <atomic>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>
#include <unordered_map>

namespace engine {

struct Meshes::Entry::Simpler {
    std::once_flag Making;
    // Set after Meshes is filled. Readers look at Meshes only once this is true, so they never see
    // a half-filled array.
    std::atomic<bool> IsMade = false;
    std::array<std::shared_ptr<const Entry>, Steps> Meshes;
};

namespace {

struct Slot {
    std::shared_ptr<Meshes::Entry> Made;
    // Ids and not pointers, so a far or tiny mesh may be registered later than the mesh it belongs
    // to.
    MeshId Far = MeshId::None, Tiny = MeshId::None;
    std::function<Mesh()> Make;  // when it is first asked for, by whichever thread
    std::once_flag Making;
};
using Slots = std::unordered_map<MeshId, Slot>;

Slots& NamedSlots() {
    static Slots slots;
    return slots;
}

// Shared, since a copy may be the last of its peer to go.
struct Copies {
    std::shared_ptr<Slots> All = std::make_shared<Slots>();
};
PerPeer<Copies> copies;

// The pointer survives further insertions, since the map does not move its elements, but not the
// removal of the id.
Slot* SlotOf(MeshId id) {
    if (const auto found = NamedSlots().find(id); found != NamedSlots().end()) return &found->second;
    const auto found = copies->All->find(id);
    return found == copies->All->end() ? nullptr : &found->second;
}

bool IsSound(const Mesh& mesh) {
    const size_t count = mesh.Vertices.size();
    return mesh.Triangles.size() % 3 == 0 && (mesh.TexturePoints.empty() || mesh.TexturePoints.size() == count) &&
           std::ranges::all_of(mesh.Triangles, [count](uint32_t corner) { return corner < count; });
}

// In a mesh with bones, the x and y of a vertex's detail are indexes of bones. Without bones they
// mean something else and are not checked.
bool NamesItsBones(const Mesh& mesh) {
    const auto isBone = [&](float index) { return index >= 0 && index < static_cast<float>(mesh.Bones.size()); };
    const auto isBound = [&](const MeshVertex& vertex) { return isBone(vertex.Detail.x) && isBone(vertex.Detail.y); };
    return mesh.Bones.empty() || std::ranges::all_of(mesh.Vertices, isBound);
}

// Throws before an entry exists, so a bad mesh never replaces a good one.
std::shared_ptr<Meshes::Entry> EntryOf(Mesh mesh) {
    constexpr size_t Few = 24, Many = 10000;  // triangles; simplifying many would hold up a frame
    if (!IsSound(mesh)) throw std::invalid_argument("The triangles or texture coordinates of a mesh do not fit its vertices");
    if (!NamesItsBones(mesh)) throw std::invalid_argument("A vertex of a skinned mesh names a bone that the mesh lacks");
    const auto entry = std::make_shared<Meshes::Entry>();
    entry->Bounds = BoundsOf(mesh);
    // One bit for each surface in use: a surface numbered 3 sets the bit of value 8.
    for (const MeshVertex& vertex : mesh.Vertices) entry->Surfaces |= 1u << static_cast<int>(vertex.Surface);
    entry->IsSlim = IsSlim(mesh);
    // What is measured above reads `mesh`, so the move has to come after it; from here on the
    // triangles are in Shape.
    entry->Shape = std::move(mesh);
    const size_t triangles = entry->Shape.Triangles.size() / 3;
    // The pieces of a decal touch without sharing corners, and would leave gaps.
    if (triangles >= Few && triangles < Many && entry->Shape.Decal <= 0)
        entry->Simple = std::make_shared<Meshes::Entry::Simpler>();
    return entry;
}

const Meshes::Entry* MadeOf(Slot* slot) {
    if (!slot) return nullptr;
    // If two threads ask at once, one makes the mesh and the other waits for it. If making it
    // throws, the next call tries again.
    if (slot->Make) std::call_once(slot->Making, [slot] { slot->Made = EntryOf(slot->Make()); });
    return slot->Made.get();
}

// A step is worth it when it saves a quarter of the triangles. Each begins with the whole mesh, which leaves fewer of them than
// the step before would.
void MakeSimpler(const Meshes::Entry& entry) {
    size_t last = entry.Shape.Triangles.size();
    for (size_t step = 0; step < Meshes::Entry::Steps; ++step) {
        Mesh mesh = Simplified(entry.Shape, entry.Bounds.Radius * Meshes::Entry::StepErrors[step]);
        // Both sides count indexes. After 3000 of them, a step with 2250 is kept and one with 2253
        // is skipped; its place stays null and the next step is still compared with 3000.
        if (mesh.Triangles.size() * 4 > last * 3 || mesh.Triangles.empty()) continue;
        last = mesh.Triangles.size();
        entry.Simple->Meshes[step] = EntryOf(std::move(mesh));
    }
    entry.Simple->IsMade = true;
}

// A thread that makes simpler versions, one mesh after the other.
class Simplifying {
public:
    void Add(std::shared_ptr<const Meshes::Entry> mesh) {
        const std::lock_guard lock(mutex_);
        waiting_.push_back(std::move(mesh));
        isMore_.notify_one();
    }

private:
    void Work(const std::stop_token& stop) {
        std::unique_lock lock(mutex_);
        // After a request to stop, the wait still returns true while meshes are waiting, so the
        // queue is worked off before the thread ends.
        while (isMore_.wait(lock, stop, [this] { return !waiting_.empty(); })) {
            const std::shared_ptr<const Meshes::Entry> mesh = std::move(waiting_.front());
            waiting_.pop_front();
            // Simplifying takes long, and Add would have to wait for it if the lock were held.
            lock.unlock();
            MakeSimpler(*mesh);
            lock.lock();
        }
    }

    std::mutex mutex_;
    std::condition_variable_any isMore_;
    std::deque<std::shared_ptr<const Meshes::Entry>> waiting_;
    // Must stay the last member: the thread uses the others as soon as it starts, and it is
    // stopped and joined before they are destroyed.
    std::jthread thread_{[this](const std::stop_token& stop) { Work(stop); }};
};
bool simplifiesAside = false;

// The first call starts the work. Done on the spot, it returns true at once; done aside, it
// returns false until the thread has finished.
bool HasSimpler(const Meshes::Entry& mesh) {
    if (!mesh.Simple) return false;
    std::call_once(mesh.Simple->Making, [&] {
        if (!simplifiesAside) return MakeSimpler(mesh);
        static Simplifying thread;
        // The queue shares ownership, so the entry outlives a removal or replacement of its mesh
        // in the meantime.
        thread.Add(mesh.shared_from_this());
    });
    return mesh.Simple->IsMade;
}

// Each vertex faces as the triangles around it do, the larger ones counting more.
void RecalculateNormals(Mesh& mesh) {
    std::vector<Vec3> sums(mesh.Vertices.size(), Zero);
    for (size_t i = 0; i < mesh.Triangles.size(); i += 3) {
        const auto at = [&](size_t corner) { return mesh.Vertices[mesh.Triangles[i + corner]].Position; };
        // The length of the cross product is twice the triangle's area, so adding it without
        // normalizing gives larger triangles their weight.
        const Vec3 area = Cross(at(1) - at(0), at(2) - at(0));
        for (size_t corner = 0; corner < 3; ++corner) sums[mesh.Triangles[i + corner]] += area;
    }
    for (size_t i = 0; i < sums.size(); ++i) {
        // A vertex without triangles, or one whose triangles cancel out, keeps the normal it had.
        if (LengthSquared(sums[i]) > 1e-20f) mesh.Vertices[i].Normal = PackNormal(NormalizedSafe(sums[i]));
    }
}

}  // namespace

MeshBounds BoundsOf(const Mesh& mesh) {
    if (mesh.Vertices.empty()) return {};
    Vec3 low = mesh.Vertices[0].Position, high = low;
    for (const MeshVertex& vertex : mesh.Vertices) {
        low = glm::min(low, vertex.Position);
        high = glm::max(high, vertex.Position);
    }
    MeshBounds bounds{.Center = (low + high) * 0.5f, .Size = high - low};
    // The radius is measured from the middle of the box to the farthest vertex, which is often
    // less than half the diagonal.
    for (const MeshVertex& vertex : mesh.Vertices)
        bounds.Radius = std::max(bounds.Radius, Distance(bounds.Center, vertex.Position));
    return bounds;
}

Meshes::Named::Named(std::string_view name, std::function<Mesh()> make) {
    Slot& slot = NamedSlots()[MeshNamed(name)];
    if (slot.Make) Log::Error("Two meshes are called \"{}\". Give one of them another name.", name);
    slot.Far = FarMesh(MeshNamed(name));
    slot.Tiny = TinyMesh(MeshNamed(name));
    slot.Make = std::move(make);
}

void Meshes::Add(MeshId id, Mesh mesh) {
    // Comes first because it may throw, which leaves the known mesh as it was.
    std::shared_ptr<Entry> entry = EntryOf(std::move(mesh));
    Slot* known = SlotOf(id);
    Slot& slot = known ? *known : NamedSlots()[id];
    slot.Made = std::move(entry);
    slot.Far = FarMesh(id);
    slot.Tiny = TinyMesh(id);
    // Otherwise MadeOf could still call the old function and overwrite the mesh just added.
    slot.Make = nullptr;
}

std::shared_ptr<const Meshes::Entry> Meshes::Unnamed(Mesh mesh) { return EntryOf(std::move(mesh)); }

bool Meshes::Has(MeshId id) { return SlotOf(id) != nullptr; }

void Meshes::Remove(MeshId id) { NamedSlots().erase(id); }

const Meshes::Entry* Meshes::Find(MeshId id) {
    const Entry* entry = MadeOf(SlotOf(id));
    if (!entry) WarnOfMissing(id);
    return entry;
}

// Unlike Find, this does not warn of a missing mesh. Any of the looks may be null, including
// single steps in Between that were not worth keeping.
Meshes::Looks Meshes::LooksOf(MeshId id) {
    Slot* slot = SlotOf(id);
    if (!slot) return {};
    Looks looks{.Near = MadeOf(slot), .Far = MadeOf(SlotOf(slot->Far)), .Tiny = MadeOf(SlotOf(slot->Tiny))};
    if (!looks.Near || !HasSimpler(*looks.Near)) return looks;
    for (size_t step = 0; step < Entry::Steps; ++step) looks.Between[step] = looks.Near->Simple->Meshes[step].get();
    return looks;
}

void Meshes::SimplifyAside() { simplifiesAside = true; }

void Meshes::MoveVertices(MeshId id, std::span<const Vec3> positions) {
    Slot* slot = SlotOf(id);
    if (!MadeOf(slot) || positions.size() != slot->Made->Shape.Vertices.size())
        throw std::invalid_argument(fmt::format("{} positions do not fit the vertices of the mesh", positions.size()));
    // An entry may be shared with copies, or with the thread that simplifies. Right after a
    // MeshCopy is made the count is at least 2, so the first move gives this slot an entry of its
    // own and the others keep their shape.
    if (slot->Made.use_count() > 1) slot->Made = std::make_shared<Entry>(*slot->Made);
    Entry& entry = *slot->Made;
    // The simpler versions show the old shape. They are not made again for a mesh that has been
    // moved.
    entry.Simple = nullptr;
    for (size_t i = 0; i < positions.size(); ++i) entry.Shape.Vertices[i].Position = positions[i];
    RecalculateNormals(entry.Shape);
    entry.Bounds = BoundsOf(entry.Shape);
    ++entry.Version;
}

MeshCopy::MeshCopy(MeshId original) : id_(NextCopyId<MeshId>(Meshes::Has)), original_(original) {
    // Find also makes the mesh if needed, so that Made is filled below. If there is no original,
    // it warns, and the copy's id stays without a mesh.
    if (!Meshes::Find(original)) return;
    const Slot& source = *SlotOf(original);
    // Inserting may rehash the map, but `source` stays valid even if the original is itself a copy
    // in it.
    Slot& slot = (*copies->All)[id_];
    slot.Made = source.Made;
    slot.Far = source.Far;
    slot.Tiny = source.Tiny;
    registration_ = {nullptr, [all = copies->All, id = id_](void*) { all->erase(id); }};
}

}  // namespace engine
