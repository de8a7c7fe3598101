#include "engine/base/Workers.h"
#include "engine/render/lists/MeshListParts.h"
#include "engine/render/materials/MaterialLibrary.h"

#include <algorithm>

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

MeshList::MeshList() = default;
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
    for (const auto& part : parts_) part->Clear(filling_);
    for (auto& calls : calls_) calls.clear();
    for (auto& runs : runs_) runs.clear();
    lamps_.clear();
}

// Batches keep their memory for the next frames, and go when nobody has used them for a few.
void MeshList::Part::Clear(uint32_t filling) {
    constexpr uint32_t Patience = 8;
    Layers.clear();
    Lamps.clear();
    for (auto entry = Batches.begin(); entry != Batches.end();) {
        Batch& batch = entry->second;
        batch.Reach = INFINITY;
        batch.Next = nullptr;
        for (Batch::Instances& instances : batch.In) {
            instances.Drawn.clear();
            instances.Numbers.clear();
        }
        entry = filling - batch.Filling > Patience ? Batches.erase(entry) : std::next(entry);
    }
}

MeshList::Part& MeshList::PartOfThisThread() const { return *parts_[static_cast<size_t>(Workers::ThisThread())]; }

void MeshList::Add(MeshId mesh, const MeshInstance& instance) {
    if (!Shows(0)) return;
    InstanceDraft draft(*this, mesh);
    draft.drawn_.Tint = instance.Tint;
    draft.AddAt(Placement::Of(instance.Position, instance.Rotation, Vec3(instance.Scale)));
}

void MeshList::Add(const InstanceDraft& draft) {
    Look& look = draft.look_;
    const Placement& place = draft.drawn_.Place;
    const Vec3 center = place.ToWorld(look.Bounds.Center);
    const float radius = look.Bounds.Radius * place.LargestScale();
    const float distance = Distance(center, from_.Eyes.Position);
    if (!(distance + radius < INFINITY)) return;
    const bool isFar = look.Far && radius < farRadius_ + farRatio_ * distance;
    const bool isMirrored = place.IsMirrored();

    const auto put = [&](int view, bool far) -> Batch& {
        Batch*& batch = look.Batches[far][isMirrored];
        if (!batch) {
            DrawState state = look.State;
            if (far) state.Mesh = look.Far;
            state.IsMirrored = isMirrored;
            batch = &draft.part_.BatchOf(state, filling_);
        }
        Batch::Instances& instances = batch->In[view];
        instances.Drawn.push_back(draft.drawn_);
        if (const size_t count = look.State.Numbers())
            instances.Numbers.insert(instances.Numbers.end(), draft.numbers_.data(), draft.numbers_.data() + count);
        return *batch;
    };

    if (Sees(center, radius)) {
        if (look.IsOpaque) {
            Batch& batch = put(Eye, isFar);
            batch.Reach = std::min(batch.Reach, distance + radius);
        }
        if (!look.IsOpaque || draft.drawn_.Opacity < 255) {
            Batch& batch = put(SeeThrough, isFar);
            std::vector<DrawnInstance>& drawn = batch.In[SeeThrough].Drawn;
            if (look.IsOpaque) drawn.back().Style |= DrawnInstance::PanesOnly;
            const Vec3 facing = FacingOf(place, look.Bounds.Size, from_.Eyes.Position - center);
            draft.part_.Layers.push_back(
                {distance, radius, center, facing, &batch, static_cast<uint32_t>(drawn.size() - 1), 1});
        }
    }
    if (!look.IsOpaque || look.IsDecal || from_.ShadowPixels == 0) return;
    for (int view = FirstShadow; view < FirstShadow + ShadowMaps; ++view) {
        // Coarse shadows need no details.
        if (volumes_[view].Touches(center, radius)) put(view, isFar || (look.Far && view > FirstShadow));
    }
}

void MeshList::AddSprites(std::span<const DrawnInstance> farToNear, const Vec3& center) {
    if (farToNear.empty()) return;
    Part& part = PartOfThisThread();
    Batch& batch = part.BatchOf({.Mesh = Meshes::Find(MeshNamed("Sprite")), .IsSprite = true}, filling_);
    std::vector<DrawnInstance>& drawn = batch.In[SeeThrough].Drawn;
    part.Layers.push_back({Sortable(Distance(center, from_.Eyes.Position)), 0, center, Zero, &batch,
                           static_cast<uint32_t>(drawn.size()), static_cast<uint32_t>(farToNear.size())});
    drawn.insert(drawn.end(), farToNear.begin(), farToNear.end());
}

void MeshList::AddLamp(const DrawnLamp& lamp) {
    if (lamp.Range > 0 && LengthSquared(lamp.Light) > 0 && Sees(lamp.Position, lamp.Range))
        PartOfThisThread().Lamps.push_back(lamp);
}

void MeshList::Finish() {
    FinishOpaque();
    FinishSeeThrough();
    for (const auto& part : parts_) lamps_.insert(lamps_.end(), part->Lamps.begin(), part->Lamps.end());
    std::ranges::sort(lamps_, {}, [&](const DrawnLamp& lamp) {
        return std::tuple(Sortable(Distance(lamp.Position, Eyes().Position)), lamp.Position.x, lamp.Position.z);
    });
    lamps_.resize(std::min(lamps_.size(), MostLamps));
}

void MeshList::FinishOpaque() {
    // The batches of the first thread take those of the others along.
    Part& first = *parts_.front();
    size_t count = 0;
    for (const auto& part : parts_) {
        count += part->Batches.size();
        if (part.get() == &first) continue;
        for (auto& [state, batch] : part->Batches) {
            if (batch.Filling != filling_) continue;
            Batch& head = first.BatchOf(state, filling_);
            head.Reach = std::min(head.Reach, batch.Reach);
            batch.Next = std::exchange(head.Next, &batch);
        }
    }
    std::vector<std::tuple<int, float, const Batch*>> order;
    order.reserve(first.Batches.size());
    for (const auto& [state, batch] : first.Batches) {
        if (batch.Filling == filling_) order.emplace_back(state.Mesh->Shape.Decal, batch.Reach, &batch);
    }
    std::ranges::sort(order);

    for (int view = Eye; view < SeeThrough; ++view) runs_[view].reserve(count);  // calls point into them
    for (const auto& [decal, reach, head] : order) {
        for (int view = Eye; view < SeeThrough; ++view) {
            for (const Batch* batch = head; batch; batch = batch->Next)
                Append(static_cast<View>(view), *batch, 0, batch->In[view].Drawn.size());
        }
    }
}

void MeshList::FinishSeeThrough() {
    std::vector<Layer> layers;
    for (const auto& part : parts_) layers.insert(layers.end(), part->Layers.begin(), part->Layers.end());
    // Equal distances must not be left to the threads, or the picture would flicker.
    const auto key = [](const Layer& layer) {
        const DrawnInstance& drawn = layer.In->In[SeeThrough].Drawn[layer.First];
        return std::tuple(layer.Radius, drawn.Style, drawn.Tint, std::bit_cast<std::array<uint32_t, 3>>(layer.Center));
    };
    std::ranges::sort(layers, [&](const Layer& a, const Layer& b) {
        return a.Distance != b.Distance ? a.Distance > b.Distance : key(a) < key(b);
    });
    SortAroundPanes(layers);
    runs_[SeeThrough].reserve(layers.size());
    for (const Layer& layer : layers) Append(SeeThrough, *layer.In, layer.First, layer.Count);
}

// What can be drawn with the call before it joins that.
void MeshList::Append(View view, const Batch& batch, size_t first, size_t count) {
    if (count == 0) return;
    const Batch::Instances& instances = batch.In[view];
    const Run& run = runs_[view].emplace_back(
        Run{{&instances.Drawn[first], count}, instances.Numbers.data() + first * batch.State->Numbers()});
    std::vector<Call>& calls = calls_[view];
    if (calls.empty() || *calls.back().State != *batch.State) calls.push_back({batch.State, {&run, 0}, 0});
    Call& call = calls.back();
    call.Runs = {call.Runs.data(), call.Runs.size() + 1};
    call.Count += count;
}

size_t MeshList::Count(View view) const {
    size_t count = 0;
    for (const auto& part : parts_) {
        for (const auto& [state, batch] : part->Batches) count += batch.In[view].Drawn.size();
    }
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
