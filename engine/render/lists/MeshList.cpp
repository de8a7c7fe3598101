/*
 * Collects what is to be drawn in a frame and puts it in order for the picture and for the shadow
 * maps. Begin derives the views from the viewpoint and empties the parts, of which each thread
 * then fills its own through the Add methods. Finish merges them: opaque blocks are grouped by
 * draw state with the nearest groups first, and see-through layers are sorted from far to near.
 * The calls that result only point at runs and states kept elsewhere, so they are dropped whenever
 * those are rebuilt.
 */
#include "engine/base/Workers.h"
#include "engine/entities/Transforms.h"
#include "engine/render/lists/MeshListParts.h"
#include "engine/render/lists/SightLine.h"
#include "engine/render/materials/MaterialLibrary.h"

#include <algorithm>
#include <numeric>

namespace engine {

namespace {

// A box around `center` that looks along the sunlight. It moves by whole pixels, so that shadows stand still.
Mat4 ShadowMatrix(const Vec3& center, const Vec3& toSun, float reach, float pixels) {
    const Vec3 z = -Normalized(toSun), x = Normalized(Cross(Up, z)), y = Cross(z, x);
    // The width of a shadow pixel in metres: a reach of 64 with 2048 pixels gives 0.0625.
    const float step = 2 * reach / pixels;
    const auto snapped = [&](const Vec3& axis) { return std::floor(Dot(axis, center) / step) * step; };
    const float depth = reach + 250;  // high houses stand between the sun and the box
    return {Vec4(x.x / reach, y.x / reach, z.x / depth, 0), Vec4(x.y / reach, y.y / reach, z.y / depth, 0),
            Vec4(x.z / reach, y.z / reach, z.z / depth, 0),
            Vec4(-snapped(x) / reach, -snapped(y) / reach, -Dot(z, center) / depth, 1)};
}

// Not-a-number would break every sort.
float Sortable(float distance) { return distance >= 0 ? distance : INFINITY; }

template <typename Visit>
void ForEachBit(uint32_t bits, const Visit& visit) {
    // Clears the lowest bit that is set after each visit: 0b1010 visits 1, then 3.
    for (; bits != 0; bits &= bits - 1) visit(std::countr_zero(bits));
}

// A radix sort, which leaves the lower halves in their order.
void SortByUpperHalf(std::vector<uint64_t>& keys, std::vector<uint64_t>& spare) {
    spare.resize(keys.size());
    // Four passes of a byte each, from the lowest byte of the upper half to the highest. Each pass
    // must keep the order of the one before, or the lower bytes would be lost.
    for (int shift = 32; shift < 64; shift += 8) {
        std::array<uint32_t, 256> next{};
        for (const uint64_t key : keys) ++next[key >> shift & 255];
        // Turns counts into the place where each byte value starts: counts of 2, 0, 3 become 0, 2,
        // 2.
        std::exclusive_scan(next.begin(), next.end(), next.begin(), 0u);
        for (const uint64_t key : keys) spare[next[key >> shift & 255]++] = key;
        keys.swap(spare);
    }
}

// The distance of its middle says little about a wide pane: whatever is about as far goes before or behind its plane.
template <typename Layer>
void SortAroundPanes(std::vector<Layer>& layers) {
    constexpr std::ptrdiff_t MostNeighbours = 16;
    for (auto next = layers.begin(); next != layers.end();) {
        const auto at = next++;
        if (at->Facing == Zero) continue;
        // A copy, because the partitions and rotations below move the layers while the lambdas
        // still read the pane.
        const Layer pane = *at;
        const auto isNear = [&](const Layer& other) { return std::abs(other.Distance - pane.Distance) < pane.Radius; };
        // Positive on the side turned to the eye. What is larger than the pane gets 0, which
        // leaves it on the side where the distance put it.
        const auto side = [&](const Layer& other) {
            return other.Radius > pane.Radius ? 0 : Dot(pane.Facing, other.Center - pane.Center);
        };
        auto first = at, end = next;
        while (first != layers.begin() && at - first < MostNeighbours && isNear(first[-1])) --first;
        while (end != layers.end() && end - next < MostNeighbours && isNear(*end)) ++end;
        // Layers run from far to near, so whatever is in front of the pane has to end up after it.
        // Stable, so that layers on the same side keep their order.
        const auto inFront = std::stable_partition(first, at, [&](const Layer& other) { return side(other) <= 0; });
        const auto behindEnd = std::stable_partition(next, end, [&](const Layer& other) { return side(other) < 0; });
        // Now: behind, in front, the pane, behind, in front. The second and the fourth change places.
        std::rotate(at, next, behindEnd);
        // With b in front and c behind, a b pane c d has become a b c pane d, and this makes it a
        // c pane b d.
        std::rotate(inFront, at, behindEnd);
        // Goes on after all that was moved, so the loop always advances and does not turn to the
        // same pane again.
        next = behindEnd;
    }
}

}  // namespace

Scenery::Scenery(Mesh mesh, Mesh simple, float error) : simpleError_(error), decal_(mesh.Decal) {
    // Without triangles mesh_ stays null, and MeshList::Add skips such scenery. The simple mesh is
    // then dropped, too.
    if (mesh.Triangles.empty()) return;
    mesh_ = Meshes::Unnamed(std::move(mesh));
    bounds_ = mesh_->Bounds;
    if (!simple.Triangles.empty()) simple_ = Meshes::Unnamed(std::move(simple));
}

MeshList::MeshList() : sorting_(std::make_unique<Sorting>()) {}
// Defined where Sorting is a complete type, as the unique_ptr needs that to delete it.
MeshList::~MeshList() = default;

void MeshList::Begin(const Viewpoint& viewpoint) {
    // Until from_ is replaced below it still holds the frame before, which gives the time that has
    // passed. The thinned things, too, must be fetched before the parts are cleared.
    SightLine::Earlier earlier{.Seconds = viewpoint.Time - from_.Time};
    for (const auto& part : parts_) earlier.Thinned.insert(earlier.Thinned.end(), part->Thinned.begin(), part->Thinned.end());
    from_ = viewpoint;
    const Camera& camera = from_.Eyes;
    matrices_[Eye] = camera.ViewProjection();
    seen_ = ViewVolume(matrices_[Eye]);

    const float halfHeight = camera.HalfHeightAt(camera.Near);
    // How far the corners of the near plane are from the eye. An outline closer than that may be
    // cut open by the plane, so Horizon does not let it hide anything.
    const float nearCorner = Length(Vec3(halfHeight * camera.Aspect, halfHeight, camera.Near));
    houses_.Begin(camera.Position, nearCorner, from_.OpensFor);

    // Shadows are sharp where the camera looks at the ground, or in front of it when it looks up.
    const Vec3 ahead = camera.Rotation * Forward;
    const float height = std::max(camera.Position.y, 2.0f);
    // How far along the view the ground is: from 10 metres up with ahead.y at -0.5 it is 20. A
    // view that is level or goes up gets a huge number, and the reach limits it below.
    const float toGround = ahead.y < -0.05f ? height / -ahead.y : 1e9f;
    constexpr float Quay = 5, Valley = 60;  // metres
    const Vec3 toSun = Normalized(from_.Light.ToSun);
    // The way along the sunlight that goes down by one metre. The limit keeps a sun near the
    // horizon from making it endless.
    alongShadows_ = toSun / -std::max(toSun.y, 0.05f);
    lowestGround_ = camera.Position.y > 0 ? -Quay : camera.Position.y - Valley;
    const auto pixels = static_cast<float>(std::max(from_.ShadowPixels, 1));
    for (int map = 0; map < ShadowMaps; ++map) {
        const float wanted = (map == 0 ? 35.0f : 180.0f) + height * (map == 0 ? 0.6f : 1.6f);
        // Rounded up to a quarter power of two: a camera up to 2 metres high wants 36.2 for the
        // first map and gets 2^5.25, about 38.
        const float reach = std::exp2(std::ceil(std::log2(wanted) * 4) / 4);  // in steps: else borders would crawl
        reaches_[map] = reach;
        shadowErrors_[map] = reach / pixels;  // half a pixel
        // At most three quarters of the reach ahead, which keeps the camera itself within the box.
        const Vec3 center = camera.Position + ahead * std::min(toGround, reach * 0.75f);
        matrices_[FirstShadow + map] = ShadowMatrix(center, from_.Light.ToSun, reach, pixels);
        sunlit_[map] = ViewBox(matrices_[FirstShadow + map]);
    }

    const float pixel = from_.Coarseness / 360;  // of half the picture's height
    // The size of a pixel grows evenly with distance, so its value at 0 and its growth per metre
    // are enough. If half the height is 0 at the eye and 0.5 at one metre, a coarseness of 1 gives
    // 0.1 metres at a distance of 72.
    error_ = pixel * camera.HalfHeightAt(0);
    errorRatio_ = pixel * camera.HalfHeightAt(1) - error_;

    sight_.reset();
    if (from_.OpensFor) sight_ = std::make_unique<SightLine>(from_, *from_.OpensFor, std::move(earlier));
    // Minus infinity makes every comparison with the reach fail, and that is what keeps sight_
    // from being used while it is null.
    sightReach_ = sight_ ? sight_->Reach() : -INFINITY;

    // What a peer makes on first use is made here, before the threads ask for it.
    materials_ = &MaterialLibrary::Current();
    globals_ = &GlobalValues();
    Meshes::Has(MeshId::None);

    // The looks that drafts keep in the parts carry this number, so raising it makes each of them
    // be looked up anew.
    ++filling_;
    while (parts_.size() < static_cast<size_t>(Workers::Shared().Count())) parts_.push_back(std::make_unique<Part>());
    for (const auto& part : parts_) part->Clear();
    ForgetOrder();
}

// Begin needs this because it clears the parts that calls point into, and Finish because it
// appends to both.
void MeshList::ForgetOrder() {
    for (auto& calls : calls_) calls.clear();
    lamps_.clear();
}

void MeshList::Part::Clear() {
    Batches.Clear();
    Blocks.clear();
    Layers.clear();
    Lamps.clear();
    Vehicles.clear();
    Thinned.clear();
    Companions.clear();
    BonesOfCompanions.clear();
    // Instances and Numbers keep their size, so that later frames can write into the same memory.
    UsedInstances = UsedNumbers = 0;
}

MeshList::Block MeshList::Part::Allocate(uint32_t batch, ViewSet views, uint32_t capacity) {
    const Block block{
        .First = UsedInstances, .FirstNumber = UsedNumbers, .Count = 0, .Capacity = capacity, .Batch = batch, .Views = views};
    const auto numbersEach = static_cast<uint32_t>(Batches.Items[batch].State.Numbers());
    UsedInstances += capacity;
    if (numbersEach > 0) UsedNumbers += capacity * numbersEach + 3;  // for CopyNumbers
    // Growing may move the arrays, which is why blocks hold indices and pointers are only made
    // once a block is there.
    if (Instances.size() < UsedInstances) Instances.resize(UsedInstances);
    if (Numbers.size() < UsedNumbers) Numbers.resize(UsedNumbers);
    return block;
}

// Each block of a batch is larger than the one before.
MeshList::Block& MeshList::Part::OpenBlock(uint32_t index, ViewSet views) {
    constexpr uint32_t Largest = 256;
    Batch& batch = Batches.Items[index];
    // Counts from one, so that 0 can mean that this batch has no block yet for these views.
    uint32_t& open = batch.OpenBlocks[views];
    if (open == 0 || Blocks[open - 1].Count == Blocks[open - 1].Capacity) {
        // Capacities go 1, 4, 16, 64, 256 and then stay, so a rare mesh wastes little and a common
        // one needs few runs.
        Blocks.push_back(Allocate(index, views, open == 0 ? 1 : std::min(Blocks[open - 1].Capacity * 4, Largest)));
        open = static_cast<uint32_t>(Blocks.size());
    }
    batch.LastViews = views;
    batch.LastBlock = open - 1;
    return Blocks[batch.LastBlock];
}

void MeshList::Add(MeshId mesh, const MeshInstance& instance) {
    if (!Shows(0)) return;
    InstanceDraft draft(*this, mesh);
    // Set after the constructor, which has already filled in the tint of the material.
    draft.drawn_.Tint = instance.Tint;
    draft.AddAt(LocalToWorld{instance.Position, instance.Rotation, instance.Scale});
}

void MeshList::Add(const Scenery& scenery, const SceneryPlace& place) {
    constexpr float Flat = 0.3f;  // metres: a street throws no shadow
    if (!scenery.mesh_ || !Shows(0)) return;
    const MeshBounds& bounds = scenery.bounds_;
    ViewSet views = ViewsOf(bounds.Center, bounds.Radius, /*throwsShadow=*/scenery.decal_ <= 0 && bounds.Size.y > Flat);
    // Houses hide a thing from the eye only; its shadow may still fall where one can see it.
    if (views & 1 << Eye && !houses_.IsEmpty() && houses_.Hides(bounds.Center, bounds.Size)) views &= ~(1u << Eye);
    // Twice the error is a whole shadow pixel: what is lower than that is left out of the map.
    for (int map = 0; map < ShadowMaps; ++map)
        if (bounds.Size.y < 2 * shadowErrors_[map]) views &= ~(1u << (FirstShadow + map));
    if (place.In == Shown::Picture) views &= 1u << Eye;
    if (place.In == Shown::Shadow) views &= ~(1u << Eye);
    if (views == 0) return;
    Part& part = PartOfThisThread();
    const float distance = Distance(bounds.Center, Eyes().Position);
    // Only houses make room for a player: through a hole in a hill he would see the sky.
    const bool isOpened = distance < sightReach_ + bounds.Radius && scenery.mesh_ && scenery.mesh_->Has(Surface::Wall) &&
                          sight_->Of({{}, scenery.mesh_.get()}).IsOpened;
    // Judged at the nearest point of the bounds, so that a large piece does not turn simple while
    // one stands beside it.
    const bool isFar = error_ + errorRatio_ * std::max(distance - bounds.Radius, 0.0f) > scenery.simpleError_;
    // From far away all views take the simple mesh, and scenery that has none is not listed at
    // all. Nearby only the shadows take it, if there is one.
    const ViewSet simply = isFar ? views : scenery.simple_ ? views & ~(1u << Eye) : 0;
    for (const auto& [mesh, those] : {std::pair(&scenery.mesh_, views & ~simply), std::pair(&scenery.simple_, simply)}) {
        if (!*mesh || those == 0) continue;
        const uint32_t batch = part.Batches.IndexOf({.Mesh = mesh->get(), .IsOpened = isOpened});
        part.Batches.Items[batch].Decal = scenery.decal_;
        Block& block = part.BlockWithRoom(batch, those, distance + bounds.Radius);
        // The bounds are compared with the eye as they are, so the mesh already lies in world
        // space; only the depth is left to lower it by.
        part.Instances[block.First + block.Count++] = {.Place = {.Position = Up * -place.Depth}};
    }
}

void MeshList::AddSprites(std::span<const DrawnInstance> farToNear, const Vec3& center) {
    if (farToNear.empty()) return;
    Part& part = PartOfThisThread();
    const uint32_t batch = part.Batches.IndexOf({.Mesh = Meshes::Find(MeshNamed("Sprite")), .IsSprite = true});
    // Allocated directly and not put among Blocks, so the opaque pass does not see it. The whole
    // span becomes one layer and keeps the order it came in.
    Block block = part.Allocate(batch, 1 << SeeThrough, static_cast<uint32_t>(farToNear.size()));
    block.Count = block.Capacity;
    std::ranges::copy(farToNear, &part.Instances[block.First]);
    part.Layers.push_back({Sortable(Distance(center, from_.Eyes.Position)), 0, center, Zero, &part, block});
}

float MeshList::ThinnessOfPuff(const Vec3& center, float radius) const {
    // 1 up to one radius from the middle, falling to 0 at two: a puff of radius 2 at 3 metres
    // gives 0.5.
    const float near = 1 - std::clamp(Distance(center, from_.Eyes.Position) / std::max(radius, 1e-3f) - 1, 0.0f, 1.0f);
    return std::max(near, sight_ ? sight_->ThinnessOfPuff(center, radius) : 0);
}

void MeshList::AddLamp(const DrawnLamp& lamp) {
    if (lamp.Range > 0 && LengthSquared(lamp.Light) > 0 && Sees(lamp.Position, lamp.Range))
        PartOfThisThread().Lamps.push_back(lamp);
}

void MeshList::Finish() {
    ForgetOrder();
    // Both steps come before the sorting, which lays out only what the parts hold by then.
    AddCompanions();
    AddVehicleSpots();
    FinishOpaque();
    FinishSeeThrough();
    for (const auto& part : parts_) lamps_.insert(lamps_.end(), part->Lamps.begin(), part->Lamps.end());
    // Lamps at equal distances are ordered by position, so that it does not matter which thread
    // added them. The farthest are cut off afterwards.
    std::ranges::sort(lamps_, {}, [&](const DrawnLamp& lamp) {
        return std::tuple(Sortable(Distance(lamp.Position, Eyes().Position)), lamp.Position.x, lamp.Position.z);
    });
    lamps_.resize(std::min(lamps_.size(), MostLamps));
}

// What other threads wrote lies in their caches, so it is only ever read from its beginning to its end.
void MeshList::GroupBatches() {
    Sorting& sorting = *sorting_;
    sorting.Groups.Clear();
    sorting.GroupOfBlock.clear();
    for (const auto& part : parts_) {
        // Batch indices count anew in each part, so this table serves one part at a time, while
        // GroupOfBlock runs on through all.
        sorting.GroupOfBatch.clear();
        for (const Batch& batch : part->Batches.Items) {
            Group& group = sorting.Groups.Items[sorting.GroupOfBatch.emplace_back(sorting.Groups.IndexOf(batch.State))];
            group.Decal = batch.Decal;
            // The nearest batch decides for the group.
            group.Reach = std::min(group.Reach, batch.Reach);
        }
        for (const Block& block : part->Blocks) {
            Group& group = sorting.Groups.Items[sorting.GroupOfBlock.emplace_back(sorting.GroupOfBatch[block.Batch])];
            // A block may be in several views, and each counts it for itself. FinishOpaque needs
            // these numbers to reserve room for the runs.
            ForEachBit(block.Views, [&](int view) {
                ++group.In[view].Runs;
                group.In[view].Instances += block.Count;
            });
        }
    }
}

// A counting sort of the blocks by their groups.
void MeshList::FinishOpaque() {
    GroupBatches();
    std::vector<Group>& groups = sorting_->Groups.Items;
    // Positive floats sort as their bits do. Decals follow them all.
    std::vector<uint64_t>& order = sorting_->Order;
    order.clear();
    for (const Group& group : groups) {
        // The top bit is clear in positive floats, even in infinity, so setting it puts decals
        // last, in the order of their numbers. The lower half of the key is the index of the
        // group.
        const uint64_t rank =
            group.Decal > 0 ? 1u << 31 | static_cast<uint32_t>(group.Decal) : std::bit_cast<uint32_t>(group.Reach);
        order.push_back(rank << 32 | order.size());
    }
    SortByUpperHalf(order, sorting_->Spare);

    // No view can have more runs than there are blocks. The size has to be settled before calls
    // take pointers into the runs.
    for (int view = Eye; view < SeeThrough; ++view) runs_[view].resize(sorting_->GroupOfBlock.size());
    std::array<uint32_t, SeeThrough> used{};
    for (const uint64_t key : order) {
        Group& group = groups[static_cast<uint32_t>(key)];
        for (int view = Eye; view < SeeThrough; ++view) {
            Group::InView& in = group.In[view];
            if (in.Runs == 0) continue;
            // Each group gets a stretch of its own: with 3 and 2 runs they start at 0 and 3. The
            // calls made here point at runs that are filled in below.
            in.NextRun = std::exchange(used[view], used[view] + in.Runs);
            calls_[view].push_back({&group.State, {&runs_[view][in.NextRun], in.Runs}, in.Instances});
        }
    }
    auto groupOfBlock = sorting_->GroupOfBlock.begin();
    for (const auto& part : parts_) {
        for (const Block& block : part->Blocks) {
            // Walks parts and blocks in the same order as GroupBatches did, or blocks would end up
            // in the wrong groups.
            Group& group = groups[*groupOfBlock++];
            ForEachBit(block.Views, [&](int view) { runs_[view][group.In[view].NextRun++] = part->RunOf(block); });
        }
    }
}

// From far to near.
void MeshList::SortLayers() {
    std::vector<const Layer*>& unsorted = sorting_->Unsorted;
    std::vector<uint64_t>& order = sorting_->Order;
    unsorted.clear();
    order.clear();
    for (const auto& part : parts_) {
        for (const Layer& layer : part->Layers) {
            // Turning the bits around turns the order around: 2.0 becomes 0xBFFFFFFF and 1.0
            // becomes 0xC07FFFFF, so the farther one comes first. This only holds for distances
            // that are not negative.
            order.push_back(uint64_t{~std::bit_cast<uint32_t>(layer.Distance)} << 32 | unsorted.size());
            unsorted.push_back(&layer);
        }
    }
    SortByUpperHalf(order, sorting_->Spare);
    std::vector<Layer>& layers = sorting_->Layers;
    layers.clear();
    for (const uint64_t key : order) layers.push_back(*unsorted[static_cast<uint32_t>(key)]);

    // Equal distances must not be left to the threads, or the picture would flicker.
    const auto tieBreak = [](const Layer& layer) {
        const DrawnInstance& drawn = layer.Owner->Instances[layer.Instances.First];
        return std::tuple(layer.Radius, drawn.Style, drawn.Tint, std::bit_cast<std::array<uint32_t, 3>>(layer.Center));
    };
    for (auto first = layers.begin(); first != layers.end();) {
        const auto end =
            std::find_if(first + 1, layers.end(), [&](const Layer& next) { return next.Distance != first->Distance; });
        if (end - first > 1) std::ranges::sort(first, end, {}, tieBreak);
        first = end;
    }
    // Comes after the ties are settled, because its result depends on the order it finds.
    SortAroundPanes(layers);
}

void MeshList::FinishSeeThrough() {
    SortLayers();
    const std::vector<Layer>& layers = sorting_->Layers;
    // What can be drawn with the call before it joins that.
    std::vector<Call>& calls = calls_[SeeThrough];
    // One run for each layer, reserved before the calls point into them.
    runs_[SeeThrough].resize(layers.size());
    Run* run = runs_[SeeThrough].data();
    for (const Layer& layer : layers) {
        const DrawState& state = layer.Owner->Batches.Items[layer.Instances.Batch].State;
        // Only neighbours may share a call, since joining others would break the order from far to
        // near.
        if (calls.empty() || *calls.back().State != state) calls.push_back({&state, {run, 0}, 0});
        *run++ = layer.Owner->RunOf(layer.Instances);
        // Runs are written one after the other, so the span of the last call only has to end
        // later.
        calls.back().Runs = {calls.back().Runs.data(), run};
        calls.back().Count += layer.Instances.Count;
    }
}

size_t MeshList::Count(View view) const {
    size_t count = 0;
    for (const Call& call : calls_[view]) count += call.Count;
    return count;
}

// The result points into the memory of the parts, so it must be used before the next Begin.
std::vector<MeshList::Listed> MeshList::Read(View view) const {
    std::vector<Listed> listed;
    for (const Call& call : calls_[view]) {
        for (const Run& run : call.Runs) {
            for (size_t i = 0; i < run.Instances.size(); ++i)
                listed.push_back({call.State, &run.Instances[i], run.Numbers + i * call.State->Numbers()});
        }
    }
    return listed;
}

}  // namespace engine
