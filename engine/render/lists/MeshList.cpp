#include "engine/render/MeshList.h"

#include "engine/entities/Transforms.h"

#include <algorithm>
#include <numeric>

namespace engine {

std::array<uint8_t, 4> PackTint(const Color& color) {
    const auto byte = [](float part) { return static_cast<uint8_t>(std::clamp(part, 0.0f, 1.0f) * 255 + 0.5f); };
    return {byte(color.R), byte(color.G), byte(color.B), byte(color.A)};
}

MeshInstance InstanceOf(const LocalToWorld& at, const MeshReference& look, const MeshTint* tint) {
    MeshInstance instance{.Position = at.Position, .Scale = at.Scale, .Rotation = at.Rotation};
    if (look.Material != MaterialId::None) {
        const Material& material = Meshes::Find(look.Material);
        instance.Tint = PackTint(material.Tint);
        instance.Light[0] = static_cast<uint8_t>(material.Glow * 255);
    }
    if (tint) instance.Tint = PackTint(tint->Value);
    return instance;
}

ViewVolume::ViewVolume(const Mat4& m) {
    const auto row = [&](int i) { return Vec4(m[0][i], m[1][i], m[2][i], m[3][i]); };
    for (int axis = 0; axis < 3; ++axis) {
        Planes[2 * axis] = row(3) + row(axis);
        Planes[2 * axis + 1] = row(3) - row(axis);
    }
    for (Vec4& plane : Planes) plane /= std::max(Length(Vec3(plane)), 1e-9f);
}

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

}  // namespace

void MeshList::Begin(const Camera& camera, const Daylight& light, int shadowPixels) {
    camera_ = camera;
    light_ = light;
    matrices_[Eye] = camera.ViewProjection();

    // Shadows are sharp where the camera looks at the ground, or in front of it when it looks up.
    const Vec3 ahead = camera.Rotation * Forward;
    const float height = std::max(camera.Position.y, 2.0f);
    const float toGround = ahead.y < -0.05f ? height / -ahead.y : 1e9f;
    for (int map = 0; map < ShadowMaps; ++map) {
        const float wanted = (map == 0 ? 35.0f : 180.0f) + height * (map == 0 ? 0.6f : 1.6f);
        const float reach = std::exp2(std::ceil(std::log2(wanted) * 4) / 4);  // in steps: else borders would crawl
        reaches_[map] = reach;
        const Vec3 center = camera.Position + ahead * std::min(toGround, reach * 0.75f);
        matrices_[FirstShadow + map] = ShadowMatrix(center, light.ToSun, reach, static_cast<float>(shadowPixels));
    }
    for (int view = 0; view < Views; ++view) volumes_[view] = ViewVolume(matrices_[view]);

    constexpr float FewPixels = 0.035f;  // of the picture's height
    farRatio_ = FewPixels * std::tan(camera.FieldOfView * DegreesToRadians / 2);

    // Batches keep their memory for the next frame, and go when nobody used them in the last one.
    std::erase_if(batches_, [](const Batch& batch) {
        return std::all_of(batch.Instances.begin(), batch.Instances.end(), [](auto& list) { return list.empty(); });
    });
    indexes_.clear();
    for (Batch& batch : batches_) {
        indexes_[batch.Id] = static_cast<uint32_t>(indexes_.size());
        batch.Mesh = nullptr;
        batch.Reach = INFINITY;
        for (auto& instances : batch.Instances) instances.clear();
    }
    for (uint32_t i = 0, count = static_cast<uint32_t>(batches_.size()); i < count; ++i) Prepare(i);
    lastMesh_ = MeshId::None;
}

void MeshList::Prepare(uint32_t index) {
    const MeshId id = batches_[index].Id;
    batches_[index].Mesh = Meshes::Find(id);
    const MeshId far = FarMesh(id);
    const int farBatch = Meshes::Has(far) ? static_cast<int>(BatchOf(far)) : -1;  // may move the batches
    batches_[index].Far = farBatch;
}

uint32_t MeshList::BatchOf(MeshId mesh) {
    if (mesh == lastMesh_) return lastBatch_;
    const auto [known, isNew] = indexes_.try_emplace(mesh, static_cast<uint32_t>(batches_.size()));
    const uint32_t index = known->second;
    if (isNew) {
        batches_.push_back({.Id = mesh});
        Prepare(index);
    }
    lastMesh_ = mesh;
    return lastBatch_ = index;
}

void MeshList::Add(MeshId mesh, const MeshInstance& instance) {
    if (mesh == MeshId::None) return;
    Batch& batch = batches_[BatchOf(mesh)];
    if (!batch.Mesh) return;
    const MeshBounds& bounds = batch.Mesh->Bounds;
    const Vec3 center = instance.Position + instance.Rotation * bounds.Center * instance.Scale;
    const float radius = bounds.Radius * instance.Scale;
    Batch* simple = batch.Far < 0 ? &batch : &batches_[static_cast<size_t>(batch.Far)];
    const float distance = Distance(center, camera_.Position);
    const bool isFar = radius < farRatio_ * distance;
    for (int view = 0; view < Views; ++view) {
        if (view != Eye && batch.Mesh->Shape.Decal) break;
        // Coarse shadows need no details.
        Batch& seen = isFar || view > FirstShadow ? *simple : batch;
        if (!volumes_[view].Touches(center, radius)) continue;
        seen.Instances[view].push_back(instance);
        if (view == Eye) seen.Reach = std::min(seen.Reach, distance + radius);
    }
}

std::vector<uint32_t> MeshList::FromNearToFar() const {
    std::vector<uint32_t> order(batches_.size());
    std::iota(order.begin(), order.end(), 0);
    std::sort(order.begin(), order.end(), [this](uint32_t a, uint32_t b) { return batches_[a].Reach < batches_[b].Reach; });
    return order;
}

size_t MeshList::Count(View view) const {
    size_t count = 0;
    for (const Batch& batch : batches_) count += batch.Instances[view].size();
    return count;
}

}  // namespace engine
