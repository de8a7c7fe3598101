// How named values get into an instance, and out again.
#include "engine/render/lists/MeshListParts.h"
#include "engine/render/materials/MaterialLibrary.h"
#include "engine/render/meshes/Libraries.h"

namespace engine {

namespace {

constexpr float AngleStep = Pi / 32768;

int16_t PackAngle(float radians) {
    const float steps = radians / AngleStep;
    return std::abs(steps) < 1e18f ? static_cast<int16_t>(static_cast<int64_t>(steps)) : 0;  // whole turns wrap away
}

std::array<uint8_t, 4> PackEmission(const Color& color) {
    const float brightest = std::max({color.R, color.G, color.B}) / DrawnInstance::BrightestEmission;
    const uint8_t share = PackShare(std::ceil(brightest * 255) / 255);
    if (share == 0) return {0, 0, 0, 0};
    const float strength = share * DrawnInstance::BrightestEmission / 255;
    return {PackShare(color.R / strength), PackShare(color.G / strength), PackShare(color.B / strength), share};
}

std::optional<NamedValue> GetStandard(const DrawnInstance& drawn, ValueId name) {
    using enum StandardValue;
    const auto shares = [](const std::array<uint8_t, 4>& bytes) {
        return Vec4(bytes[0], bytes[1], bytes[2], bytes[3]) / 255.0f;
    };
    const Vec4 emission = shares(drawn.Emission);
    if (name == BaseColor) return shares(drawn.Tint);
    if (name == EmissionColor) return Vec3(emission) * emission.w * DrawnInstance::BrightestEmission;
    if (name == Glow) return drawn.Glow / 255.0f;
    if (name == WheelTurn) return drawn.WheelTurn * AngleStep;
    if (name == Steering) return drawn.Steering * AngleStep;
    if (name == Braking) return drawn.Braking / 255.0f;
    if (name == PaneOpacity) return drawn.Opacity / 255.0f;
    return std::nullopt;
}

}  // namespace

// The key of an id is odd, that of an address even.
InstanceDraft::InstanceDraft(MeshList& list, MeshId mesh, MaterialId material)
    : InstanceDraft(list, mesh, static_cast<uintptr_t>(material) << 1 | 1, nullptr) {}

InstanceDraft::InstanceDraft(MeshList& list, MeshId mesh, const Material& material)
    : InstanceDraft(list, mesh, std::bit_cast<uintptr_t>(&material), &material) {}

InstanceDraft::InstanceDraft(MeshList& list, MeshId mesh, uintptr_t key, const Material* material)
    : list_(list), part_(list.PartOfThisThread()), look_(part_.LookOf(mesh, key, list.filling_)) {
    if (look_.Filling == list.filling_ && look_.Mesh == mesh && look_.MaterialKey == key) {
        drawn_ = look_.Drawn;
        shader_ = look_.State.Shader;
        if (shader_) numbers_ = look_.Numbers;
        return;
    }
    look_.Filling = list.filling_;
    look_.Mesh = mesh;
    look_.MaterialKey = key;
    const auto id = static_cast<MaterialId>(key >> 1);
    if (!material) material = list.materials_->TryFind(id);
    look_.MissingMaterial = material ? MaterialId::None : id;
    Resolve(material ? *material : list.materials_->Find(MaterialId::None));
    look_.HasToWarn = !material || (!look_.State.Mesh && mesh != MeshId::None);
}

void InstanceDraft::Resolve(const Material& material) {
    DrawState& state = look_.State;
    const Meshes::Looks looks = Meshes::LooksOf(look_.Mesh);
    state = {.Mesh = looks.Near, .Shader = material.shader.empty() ? nullptr : ShaderPiece::Find(material.shader)};
    if (!state.Mesh) return;
    const Blend blend = material.Blending();
    look_.Far = looks.Far;
    look_.Bounds = state.Mesh->Bounds;
    look_.IsOpaque = blend == Blend::Opaque;
    look_.Decal = state.Mesh->Shape.Decal;
    look_.Batches.fill(NoIndex);
    state.Textures[0] = material.GetTexture(StandardValue::MainTexture);
    shader_ = state.Shader;
    if (shader_) {
        look_.Bounds.Radius += shader_->Written().Reach;
        for (size_t i = 0; i < shader_->Textures().size(); ++i)
            state.Textures[1 + i] = material.GetTexture(shader_->Textures()[i]);
        numbers_ = {};
    }
    if (blend == Blend::AddsLight) drawn_.Style = DrawnInstance::AddsLight;
    for (const auto& [name, value] : *list_.globals_) Set(name, value);
    for (const auto& [name, value] : material.values) Set(name, value);
    look_.Drawn = drawn_;
    if (state.Shader) look_.Numbers = numbers_;
}

MeshId InstanceDraft::Mesh() const { return look_.Mesh; }
bool InstanceDraft::HasToWarn() const { return look_.HasToWarn; }

void InstanceDraft::SetStandard(ValueId name, const NamedValue& value) {
    using enum StandardValue;
    if (name == BaseColor) drawn_.Tint = PackTint(value.AsColor());
    else if (name == EmissionColor) drawn_.Emission = PackEmission(value.AsColor());
    else if (name == Glow) drawn_.Glow = PackShare(value.AsNumber());
    else if (name == WheelTurn) drawn_.WheelTurn = PackAngle(value.AsNumber());
    else if (name == Steering) drawn_.Steering = PackAngle(value.AsNumber());
    else if (name == Braking) drawn_.Braking = PackShare(value.AsNumber());
    else if (name == PaneOpacity) drawn_.Opacity = PackShare(value.AsNumber());
}

void InstanceDraft::Paint(const Color& color) {
    drawn_.Tint = PackTint({color.R, color.G, color.B, color.A * drawn_.Tint[3] / 255});
}

bool InstanceDraft::IsPainted() const { return (drawn_.Tint[0] & drawn_.Tint[1] & drawn_.Tint[2]) != 255; }

void InstanceDraft::AddAt(const Placement& place, std::span<const Placement> skin) {
    if (look_.HasToWarn) [[unlikely]] {
        look_.HasToWarn = false;
        if (!look_.State.Mesh) WarnOfMissing(look_.Mesh);
        if (look_.MissingMaterial != MaterialId::None) WarnOfMissing(look_.MissingMaterial);
    }
    drawn_.Place = place;
    skin_ = skin;
    if (look_.State.Mesh) list_.Add(*this);
}

std::optional<NamedValue> MeshList::Listed::Get(ValueId name) const {
    const ShaderPiece::Slot slot = State->Shader ? State->Shader->SlotOf(name) : ShaderPiece::Slot();
    if (slot.Count == 0) return GetStandard(*Drawn, name);
    return NamedValue(std::span(Numbers + slot.First, static_cast<size_t>(slot.Count)));
}

}  // namespace engine
