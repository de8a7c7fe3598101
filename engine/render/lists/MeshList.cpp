#include "engine/base/Workers.h"
#include "engine/render/lists/MeshListParts.h"
#include "engine/render/materials/MaterialLibrary.h"

#include <algorithm>
#include <cstring>

namespace engine {

namespace {

// A box around `center` that looks along the sunlight. It moves by whole pixels, so that shadows stand still.
Mat4 ShadowMatrix(const Vec3& center, const Vec3& toSun, float reach, float pixels) {
    const Vec3 z = -Normalized(toSun), x = Normalized(Cross(Up, z)), y = Cross(z, x);
    const float step = 2 * reach / pixels;
    const auto snapped = [&](const Vec3& axis) { return std::floor(Dot(axis, center) / step) * step; };
    const float depth = reach + 250;  // high houses stand between the sun and the box
    return {Vec4(x.x / reach, y.x / reach, z.x / depth, 0), Vec4(x.y / reach, y.y / reach, z.y / depth, 0),
            Vec4(x.z / reach, y.z / reach, z.z / depth, 0),
            Vec4(-snapped(x) / reach, -snapped(y) / reach, -Dot(z, center) / depth, 1)};
}

// Not-a-number would break every sort.
float Sortable(float distance) { return distance >= 0 ? distance : INFINITY; }

// The side of a pane, or of anything as thin, that is turned to the eye. Zero for what has a body.
Vec3 FacingOf(const Placement& place, const Vec3& size, const Vec3& toEye) {
    const Vec3 axes[] = {place.X * size.x, place.Y * size.y, place.Z * size.z};
    for (int thin = 0; thin < 3; ++thin) {
        const Vec3 &one = axes[(thin + 1) % 3], &other = axes[(thin + 2) % 3];
        if (LengthSquared(axes[thin]) * 25 >= std::min(LengthSquared(one), LengthSquared(other))) continue;
        const Vec3 normal = Cross(one, other);
        return Dot(normal, toEye) < 0 ? -normal : normal;
    }
    return Zero;
}

// The distance of its middle says little about a wide pane: whatever is about as far goes before or behind its plane.
template <typename Layer>
void SortAroundPanes(std::vector<Layer>& layers) {
    constexpr std::ptrdiff_t MostNeighbours = 16;
    for (auto next = layers.begin(); next != layers.end();) {
        const auto at = next++;
        if (at->Facing == Zero) continue;
        const Layer pane = *at;
        const auto isNear = [&](const Layer& other) { return std::abs(other.Distance - pane.Distance) < pane.Radius; };
        const auto side = [&](const Layer& other) {
            return other.Radius > pane.Radius ? 0 : Dot(pane.Facing, other.Center - pane.Center);
        };
        auto first = at, end = next;
        while (first != layers.begin() && at - first < MostNeighbours && isNear(first[-1])) --first;
        while (end != layers.end() && end - next < MostNeighbours && isNear(*end)) ++end;
        const auto inFront = std::stable_partition(first, at, [&](const Layer& other) { return side(other) <= 0; });
        const auto behindEnd = std::stable_partition(next, end, [&](const Layer& other) { return side(other) < 0; });
        // Now: behind, in front, the pane, behind, in front. The second and the fourth change places.
        std::rotate(at, next, behindEnd);
        std::rotate(inFront, at, behindEnd);
        next = behindEnd;
    }
}

}  // namespace

MeshList::MeshList() : sorting_(std::make_unique<Sorting>()) {}
MeshList::~MeshList() = default;

void MeshList::Begin(const Viewpoint& viewpoint) {
    from_ = viewpoint;
    const Camera& camera = from_.Eyes;
    matrices_[Eye] = camera.ViewProjection();

    // Shadows are sharp where the camera looks at the ground, or in front of it when it looks up.
    const Vec3 ahead = camera.Rotation * Forward;
    const float height = std::max(camera.Position.y, 2.0f);
    const float toGround = ahead.y < -0.05f ? height / -ahead.y : 1e9f;
    const auto pixels = static_cast<float>(std::max(from_.ShadowPixels, 1));
    for (int map = 0; map < ShadowMaps; ++map) {
        const float wanted = (map == 0 ? 35.0f : 180.0f) + height * (map == 0 ? 0.6f : 1.6f);
        const float reach = std::exp2(std::ceil(std::log2(wanted) * 4) / 4);  // in steps: else borders would crawl
        reaches_[map] = reach;
        const Vec3 center = camera.Position + ahead * std::min(toGround, reach * 0.75f);
        matrices_[FirstShadow + map] = ShadowMatrix(center, from_.Light.ToSun, reach, pixels);
    }
    for (size_t view = 0; view < volumes_.size(); ++view) volumes_[view] = ViewVolume(matrices_[view]);

    constexpr float FewPixels = 0.035f;  // of the picture's height
    farRadius_ = FewPixels * camera.HalfHeightAt(0);
    farRatio_ = FewPixels * camera.HalfHeightAt(1) - farRadius_;

    // What a peer makes on first use is made here, before the threads ask for it.
    materials_ = &MaterialLibrary::Current();
    globals_ = &GlobalValues();
    Meshes::Has(MeshId::None);

    ++filling_;
    while (parts_.size() < static_cast<size_t>(Workers::Shared().Count())) parts_.push_back(std::make_unique<Part>());
    for (const auto& part : parts_) part->Clear();
    ForgetOrder();
}

void MeshList::ForgetOrder() {
    for (auto& calls : calls_) calls.clear();
    for (auto& runs : runs_) runs.clear();
    lamps_.clear();
}

void MeshList::Part::Clear() {
    Batches.Clear();
    Blocks.clear();
    Layers.clear();
    Lamps.clear();
    UsedInstances = UsedNumbers = 0;
}

MeshList::Block MeshList::Part::Allocate(uint32_t capacity, size_t numbersEach) {
    const Block block{.First = UsedInstances, .FirstNumber = UsedNumbers, .Count = 0, .Capacity = capacity};
    UsedInstances += capacity;
    UsedNumbers += capacity * static_cast<uint32_t>(numbersEach);
    if (Instances.size() < UsedInstances) Instances.resize(UsedInstances);
    if (Numbers.size() < UsedNumbers) Numbers.resize(UsedNumbers);
    return block;
}

// Each block of a batch is larger than the one before.
MeshList::Block& MeshList::Part::BlockWithRoom(Batch& batch, int view) {
    constexpr uint32_t Largest = 256;
    uint32_t& last = batch.LastBlocks[static_cast<size_t>(view)];
    if (last != NoIndex && Blocks[last].Count < Blocks[last].Capacity) return Blocks[last];
    const uint32_t capacity = last == NoIndex ? 1 : std::min(Blocks[last].Capacity * 4, Largest);
    Block& block = Blocks.emplace_back(Allocate(capacity, batch.State.Numbers()));
    block.Previous = std::exchange(last, static_cast<uint32_t>(Blocks.size() - 1));
    return block;
}

inline uint32_t InstanceDraft::BatchIndex(bool isFar) const {
    const bool isMirrored = drawn_.Place.IsMirrored();
    uint32_t& index = look_.Batches[!skin_.empty() * 4u + isFar * 2u + isMirrored];
    if (index != NoIndex) return index;
    DrawState state = look_.State;
    if (isFar) state.Mesh = look_.Far;
    state.IsMirrored = isMirrored;
    state.Bones = static_cast<uint32_t>(skin_.size());
    index = part_.Batches.IndexOf(state);
    part_.Batches.Items[index].Decal = look_.Decal;
    return index;
}

inline void InstanceDraft::WriteInto(MeshList::Block& block) const {
    const size_t ofPiece = look_.State.PieceNumbers(), ofSkin = skin_.size_bytes() / sizeof(float);
    part_.Instances[block.First + block.Count] = drawn_;
    float* next =
        std::copy_n(numbers_.data(), ofPiece, part_.Numbers.data() + block.FirstNumber + block.Count * (ofPiece + ofSkin));
    if (ofSkin > 0) std::memcpy(next, skin_.data(), skin_.size_bytes());
    ++block.Count;
}

MeshList::Part& MeshList::PartOfThisThread() const { return *parts_[static_cast<size_t>(Workers::ThisThread())]; }

void MeshList::Add(MeshId mesh, const MeshInstance& instance) {
    if (!Shows(0)) return;
    InstanceDraft draft(*this, mesh);
    draft.drawn_.Tint = instance.Tint;
    draft.AddAt(Placement::Of(instance.Position, instance.Rotation, Vec3(instance.Scale)));
}

void MeshList::Add(const InstanceDraft& draft) {
    const Look& look = draft.look_;
    const Placement& place = draft.drawn_.Place;
    const Vec3 center = place.ToWorld(look.Bounds.Center);
    const float radius = look.Bounds.Radius * place.LargestScale();
    const float distance = Distance(center, from_.Eyes.Position);
    if (!(distance + radius < INFINITY)) return;
    const bool isFar = look.Far && radius < farRadius_ + farRatio_ * distance;
    Part& part = draft.part_;
    const auto addOpaque = [&](int view, bool looksSimple) -> Batch& {
        const uint32_t index = draft.BatchIndex(looksSimple);
        Batch& batch = part.Batches.Items[index];
        draft.WriteInto(part.BlockWithRoom(batch, view));
        return batch;
    };

    constexpr float LimbsReach = 1.7f;  // times the radius of the bind pose
    const float reach = draft.skin_.empty() ? radius : radius * LimbsReach;
    const bool isSeen = Sees(center, reach);
    if (isSeen && (!look.IsOpaque || draft.drawn_.Opacity < 255)) {
        const uint32_t batch = draft.BatchIndex(isFar);
        Block block = part.Allocate(1, part.Batches.Items[batch].State.Numbers());
        draft.WriteInto(block);
        if (look.IsOpaque) part.Instances[block.First].Style |= DrawnInstance::PanesOnly;
        const Vec3 facing = look.Decal > 0 ? Zero : FacingOf(place, look.Bounds.Size, from_.Eyes.Position - center);
        part.Layers.push_back({distance, radius, center, facing, &part, batch, block});
    }
    if (!look.IsOpaque) return;
    if (isSeen) {
        Batch& batch = addOpaque(Eye, isFar);
        batch.Reach = std::min(batch.Reach, distance + radius);
    }
    if (look.Decal > 0 || from_.ShadowPixels == 0) return;
    for (int view = FirstShadow; view < FirstShadow + ShadowMaps; ++view) {
        // Coarse shadows need no details.
        if (volumes_[view].Touches(center, reach)) addOpaque(view, isFar || (look.Far && view > FirstShadow));
    }
}

void MeshList::AddSprites(std::span<const DrawnInstance> farToNear, const Vec3& center) {
    if (farToNear.empty()) return;
    Part& part = PartOfThisThread();
    const uint32_t batch = part.Batches.IndexOf({.Mesh = Meshes::Find(MeshNamed("Sprite")), .IsSprite = true});
    Block block = part.Allocate(static_cast<uint32_t>(farToNear.size()), 0);
    block.Count = block.Capacity;
    std::ranges::copy(farToNear, &part.Instances[block.First]);
    part.Layers.push_back({Sortable(Distance(center, from_.Eyes.Position)), 0, center, Zero, &part, batch, block});
}

void MeshList::AddLamp(const DrawnLamp& lamp) {
    if (lamp.Range > 0 && LengthSquared(lamp.Light) > 0 && Sees(lamp.Position, lamp.Range))
        PartOfThisThread().Lamps.push_back(lamp);
}

void MeshList::Finish() {
    ForgetOrder();
    FinishOpaque();
    FinishSeeThrough();
    for (const auto& part : parts_) lamps_.insert(lamps_.end(), part->Lamps.begin(), part->Lamps.end());
    std::ranges::sort(lamps_, {}, [&](const DrawnLamp& lamp) {
        return std::tuple(Sortable(Distance(lamp.Position, Eyes().Position)), lamp.Position.x, lamp.Position.z);
    });
    lamps_.resize(std::min(lamps_.size(), MostLamps));
}

void MeshList::FinishOpaque() {
    ByDrawState<Group>& groups = sorting_->Groups;
    groups.Clear();
    size_t blocks = 0;
    for (const auto& part : parts_) {
        blocks += part->Blocks.size();
        for (Batch& batch : part->Batches.Items) {
            const uint32_t index = groups.IndexOf(batch.State);
            Group& group = groups.Items[index];
            group.Decal = batch.Decal;
            group.Reach = std::min(group.Reach, batch.Reach);
            batch.Owner = part.get();
            batch.Next = std::exchange(group.First, &batch);
        }
    }
    // Positive floats sort as their bits do. Decals follow them all.
    std::vector<uint64_t>& order = sorting_->Order;
    order.clear();
    for (const Group& group : groups.Items) {
        const uint64_t rank =
            group.Decal > 0 ? 1u << 31 | static_cast<uint32_t>(group.Decal) : std::bit_cast<uint32_t>(group.Reach);
        order.push_back(rank << 32 | order.size());
    }
    std::ranges::sort(order);

    for (int view = Eye; view < SeeThrough; ++view) runs_[view].reserve(blocks);  // calls point into them
    for (const uint64_t key : order) {
        const Group& group = groups.Items[static_cast<uint32_t>(key)];
        for (const Batch* batch = group.First; batch; batch = batch->Next) AppendBlocks(group.State, *batch);
    }
}

void MeshList::AppendBlocks(const DrawState& state, const Batch& batch) {
    const Part& part = *batch.Owner;
    for (int view = Eye; view < SeeThrough; ++view) {
        for (uint32_t block = batch.LastBlocks[view]; block != NoIndex; block = part.Blocks[block].Previous)
            Append(view, state, part.RunOf(part.Blocks[block]));
    }
}

void MeshList::FinishSeeThrough() {
    std::vector<Layer>& layers = sorting_->Layers;
    layers.clear();
    for (const auto& part : parts_) layers.insert(layers.end(), part->Layers.begin(), part->Layers.end());
    // Equal distances must not be left to the threads, or the picture would flicker.
    const auto key = [](const Layer& layer) {
        const DrawnInstance& drawn = layer.Owner->Instances[layer.Instances.First];
        return std::tuple(layer.Radius, drawn.Style, drawn.Tint, std::bit_cast<std::array<uint32_t, 3>>(layer.Center));
    };
    std::ranges::sort(layers, [&](const Layer& a, const Layer& b) {
        return a.Distance != b.Distance ? a.Distance > b.Distance : key(a) < key(b);
    });
    SortAroundPanes(layers);
    runs_[SeeThrough].reserve(layers.size());
    for (const Layer& layer : layers)
        Append(SeeThrough, layer.Owner->Batches.Items[layer.Batch].State, layer.Owner->RunOf(layer.Instances));
}

// What can be drawn with the call before it joins that.
void MeshList::Append(int view, const DrawState& state, const Run& run) {
    const Run& kept = runs_[view].emplace_back(run);
    std::vector<Call>& calls = calls_[view];
    if (calls.empty() || *calls.back().State != state) calls.push_back({&state, {&kept, 0}, 0});
    Call& call = calls.back();
    call.Runs = {call.Runs.data(), call.Runs.size() + 1};
    call.Count += run.Instances.size();
}

size_t MeshList::Count(View view) const {
    size_t count = 0;
    for (const Call& call : calls_[view]) count += call.Count;
    return count;
}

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
