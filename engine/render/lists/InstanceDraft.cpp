// How an instance and its named values get into a list, and out again. This runs for each thing in each frame.
#include "engine/entities/Transforms.h"
#include "engine/render/lists/MeshListParts.h"
#include "engine/render/lists/SightLine.h"
#include "engine/render/materials/MaterialLibrary.h"
#include "engine/render/meshes/Libraries.h"

namespace engine {

namespace {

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

// A ball is gone when it is two thirds of a pixel large, and a post when it covers a quarter of each. A lamp shines farther:
// drivers look out for traffic lights.
float GoneErrorOf(const Meshes::Entry& mesh) {
    const float radius = mesh.Bounds.Radius;
    const Vec3 size = mesh.Bounds.Size;
    if (mesh.IsLamp()) return 4;
    const float width = size.x + size.y + size.z - std::max({size.x, size.y, size.z}) - std::min({size.x, size.y, size.z});
    return std::min(1.5f, 4 * width / radius);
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
    if (name == WheelTurn) return drawn.WheelTurn * DrawnInstance::AngleStep;
    if (name == Steering) return drawn.Steering * DrawnInstance::AngleStep;
    if (name == Braking) return drawn.Braking / 255.0f;
    if (name == PaneOpacity) return drawn.Opacity / 255.0f;
    return std::nullopt;
}

}  // namespace

std::array<uint8_t, 4> DrawnInstance::PackEmission(const Color& color) {
    const float brightest = std::max({color.R, color.G, color.B}) / BrightestEmission;
    const uint8_t share = PackShare(std::ceil(brightest * 255) / 255);
    if (share == 0) return {0, 0, 0, 0};
    const float strength = share * BrightestEmission / 255;
    return {PackShare(color.R / strength), PackShare(color.G / strength), PackShare(color.B / strength), share};
}

// The key of an id is odd, that of an address even.
InstanceDraft::InstanceDraft(MeshList& list, MeshId mesh, MaterialId material)
    : InstanceDraft(list, mesh, static_cast<uintptr_t>(material) << 1 | 1, nullptr) {}

InstanceDraft::InstanceDraft(MeshList& list, MeshId mesh, const Material& material)
    : InstanceDraft(list, mesh, std::bit_cast<uintptr_t>(&material), &material) {}

InstanceDraft::InstanceDraft(MeshList& list, MeshId mesh, uintptr_t key, const Material* material)
    : list_(list),
      part_(list.PartOfThisThread()),
      look_(part_.LookOf(mesh, key, list.filling_)),
      mesh_(mesh),
      shader_(look_.State.Shader),
      drawn_(look_.Drawn) {
    if (look_.Filling == list.filling_ && look_.Mesh == mesh && look_.MaterialKey == key) [[likely]]
        CopyNumbers(look_.Numbers.data(), look_.PieceNumbers, numbers_.data());
    else LookUp(key, material);
}

[[gnu::noinline]] void InstanceDraft::LookUp(uintptr_t key, const Material* material) {
    look_.Filling = list_.filling_;
    look_.Mesh = mesh_;
    look_.MaterialKey = key;
    const auto id = static_cast<MaterialId>(key >> 1);
    if (!material) material = list_.materials_->TryFind(id);
    look_.MissingMaterial = material ? MaterialId::None : id;
    Resolve(material ? *material : list_.materials_->Find(MaterialId::None));
    look_.IsSound = material && look_.State.Mesh;
    look_.HasToWarn = !material || (!look_.State.Mesh && mesh_ != MeshId::None);
}

void InstanceDraft::Resolve(const Material& material) {
    DrawState& state = look_.State;
    const Meshes::Looks looks = part_.LooksOf(mesh_, list_.filling_);
    shader_ = material.shader.empty() ? nullptr : ShaderPiece::Find(material.shader);
    state = {.Mesh = looks.Near, .Shader = shader_};
    look_.PieceNumbers = static_cast<uint32_t>(state.PieceNumbers());
    if (!state.Mesh) return;
    const Blend blend = material.Blending();
    look_.Far = looks.Far;
    look_.Tiny = looks.Tiny;
    if (!shader_ || !shader_->CountsVertices()) look_.Between = looks.Between;
    else look_.Between = {};
    look_.Bounds = state.Mesh->Bounds;
    look_.GoneError = GoneErrorOf(looks.Tiny ? *looks.Tiny : *state.Mesh);
    look_.IsOpaque = blend == Blend::Opaque;
    look_.ThrowsShadow = look_.IsOpaque && state.Mesh->Shape.Decal <= 0;
    look_.NeedsSpot = look_.ThrowsShadow && state.Mesh->Has(Surface::Wheel) && list_.from_.IsMain;
    look_.Batches.fill(NoIndex);
    state.Textures[0] = material.GetTexture(StandardValue::MainTexture);
    if (shader_) {
        look_.Bounds.Radius += shader_->Written().Reach;
        for (size_t i = 0; i < shader_->Textures().size(); ++i)
            state.Textures[1 + i] = material.GetTexture(shader_->Textures()[i]);
        numbers_ = {};
    }
    drawn_ = {};
    if (blend == Blend::AddsLight) drawn_.Style = DrawnInstance::AddsLight;
    for (const auto& [name, value] : *list_.globals_) Set(name, value);
    for (const auto& [name, value] : material.values) Set(name, value);
    look_.Drawn = drawn_;
    CopyNumbers(numbers_.data(), look_.PieceNumbers, look_.Numbers.data());
}

bool InstanceDraft::HasToWarn() const { return look_.HasToWarn; }

void InstanceDraft::SetNumbers(ShaderPiece::Slot slot, const NamedValue& value) {
    for (int i = 0; i < slot.Count; ++i) SetNumber(slot.First + i, i < value.Count ? value.Numbers[i] : 0);
}

void InstanceDraft::Warn() {
    if (!std::exchange(look_.HasToWarn, false)) return;
    if (!look_.State.Mesh) WarnOfMissing(mesh_);
    if (look_.MissingMaterial != MaterialId::None) WarnOfMissing(look_.MissingMaterial);
}

uint32_t InstanceDraft::MakeBatch(Form form, bool isMirrored, bool isOpened) const {
    DrawState state = look_.State;
    if (form == Form::Far) state.Mesh = look_.Far;
    else if (form == Form::Tiny) state.Mesh = look_.Tiny;
    else if (form >= Form::Simple) state.Mesh = look_.Between[static_cast<size_t>(form) - static_cast<size_t>(Form::Simple)];
    state.IsOpened = isOpened;
    state.IsMirrored = isMirrored;
    state.Bones = static_cast<uint32_t>(skin_.size());
    const uint32_t index = part_.Batches.IndexOf(state);
    part_.Batches.Items[index].Decal = look_.State.Mesh->Shape.Decal;
    return index;
}

[[gnu::always_inline]] inline uint32_t InstanceDraft::BatchIndex(Form form, bool isMirrored, bool isOpened) const {
    constexpr auto Forms = static_cast<uint32_t>(Form::Count);
    static_assert(std::tuple_size_v<decltype(look_.Batches)> == 2 * Forms * 4);
    uint32_t& index = look_.Batches[(!skin_.empty() * Forms + static_cast<uint32_t>(form)) * 4 + isOpened * 2 + isMirrored];
    if (index == NoIndex) [[unlikely]]
        index = MakeBatch(form, isMirrored, isOpened);
    return index;
}

[[gnu::always_inline]] inline DrawnInstance& InstanceDraft::WriteInto(MeshList::Block& block) const {
    constexpr size_t Ahead = 4;  // else the next instance would wait for the memory that this one goes to
    const size_t ofPiece = look_.PieceNumbers, ofSkin = skin_.size_bytes() / sizeof(float), row = block.Count++;
    float* numbers = part_.Numbers.data() + block.FirstNumber + row * (ofPiece + ofSkin);
    CopyNumbers(numbers_.data(), ofPiece, numbers);
    if (ofSkin > 0) std::memcpy(numbers + ofPiece, skin_.data(), skin_.size_bytes());
    DrawnInstance* drawn = &part_.Instances[block.First + row];
    if (row + Ahead < block.Capacity) {
        __builtin_prefetch(drawn + Ahead, /*forWriting=*/1);
        __builtin_prefetch(numbers + Ahead * ofPiece, /*forWriting=*/1);
    }
    return *drawn = drawn_;
}

void InstanceDraft::AddLayer(uint32_t batch, const Vec3& center, float radius, float distance) const {
    MeshList::Block block = part_.Allocate(batch, 1 << MeshList::SeeThrough, 1);
    DrawnInstance& drawn = WriteInto(block);
    if (look_.IsOpaque) drawn.Style |= DrawnInstance::PanesOnly;
    const bool isDecal = look_.State.Mesh->Shape.Decal > 0;
    const Vec3 facing = isDecal ? Zero : FacingOf(drawn_.Place, look_.Bounds.Size, list_.Eyes().Position - center);
    part_.Layers.push_back({distance, radius, center, facing, &part_, block});
}

// The simplest one that is wrong by no more than this share of its radius.
[[gnu::always_inline]] inline InstanceDraft::Form InstanceDraft::FormFor(float error) const {
    constexpr float TinyError = 0.3f, FarError = 0.08f;  // what was made for far away need not be so exact
    if (error > TinyError && look_.Tiny) return Form::Tiny;
    if (error > FarError && look_.Far) return Form::Far;
    return NearFormFor(error);
}

// That without what was made for far away.
[[gnu::always_inline]] inline InstanceDraft::Form InstanceDraft::NearFormFor(float error) const {
    for (int step = Meshes::Entry::Steps - 1; step >= 0; --step)
        if (error > Meshes::Entry::StepErrors[step] && look_.Between[step]) return Form(static_cast<int>(Form::Simple) + step);
    return Form::Near;
}

// Of an instance that is no sprite.
static uint8_t ThinnessBits(const DrawnInstance& drawn) { return drawn.Style & ~(DrawnInstance::FirstThinnessBit - 1u); }

// False when all of it stays as it is.
bool InstanceDraft::ThinOut(bool isNear) {
    const PlacedMesh thing{drawn_.Place, look_.State.Mesh, look_.Far};
    const SightLine::Cut cut = isNear && !isPart_ ? list_.sight_->Of(thing, IsPerson()) : SightLine::Cut();
    const uint8_t thinness = std::max(cut.Style, leastThinness_.value_or(0));
    drawn_.Style = static_cast<uint8_t>((drawn_.Style & (DrawnInstance::FirstShapeBit - 1)) | thinness);
    // People look alike: one who is whole is noted, too, or he would count as the one beside him.
    if (thinness > 0 || IsPerson() || thing.Mesh->Has(Surface::Wheel)) part_.Thinned.push_back({thing, thinness, object_});
    return cut.IsOpened || thinness > 0;
}

// With a vehicle before the eye goes its shadow, too, and that of its parts and riders: one would wonder what throws it.
bool InstanceDraft::IsGoneWithVehicle() const {
    constexpr int Gone = (DrawnInstance::ThinnessSteps + 1) * DrawnInstance::FirstThinnessBit;
    return ThinnessBits(drawn_) == Gone && (look_.State.Mesh->Has(Surface::Wheel) || leastThinness_ == Gone);
}

[[gnu::always_inline]] inline void InstanceDraft::Add(float largestScale, bool isMirrored) {
    constexpr float LimbsReach = 1.7f;  // times the radius of the bind pose
    constexpr float HalfVehicle = 6;    // metres: what thins out takes along whoever sits in it
    constexpr MeshList::ViewSet Seen = 1 << MeshList::Eye, SharpShadow = 1 << MeshList::FirstShadow,
                                CoarseShadow = 1 << (MeshList::FirstShadow + 1);
    if (!look_.IsSound) [[unlikely]] {
        Warn();
        if (!look_.State.Mesh) return;
    }
    const Vec3 center = drawn_.Place.ToWorld(look_.Bounds.Center);
    const float radius = look_.Bounds.Radius * largestScale, distance = Distance(center, list_.Eyes().Position);
    MeshList::ViewSet views = list_.ViewsOf(center, skin_.empty() ? radius : radius * LimbsReach, look_.ThrowsShadow);
    if (isLeftOut_) [[unlikely]]
        views &= ~Seen;
    const float error = (list_.error_ + list_.errorRatio_ * distance) / radius;
    if (list_.shadowErrors_[1] > look_.GoneError * radius) views &= ~CoarseShadow;
    if (views == 0 || error > look_.GoneError || !(distance + radius < INFINITY)) return;

    // However coarse the picture is, nothing near takes the shape that was made for far away sooner than in a fine one, or one
    // would see it change. Its shadow may.
    constexpr float Near = 60, Finer = 4;  // metres; times
    const Form plain = FormFor(error);
    const bool wouldChange = plain >= Form::Far && distance < Near && list_.from_.Coarseness > 1;
    Form form = wouldChange ? std::max(FormFor(error / Finer), NearFormFor(error)) : plain;
    bool isOpened = false;
    if ((distance < list_.sightReach_ + radius + HalfVehicle || whole_ != 0) && (views & Seen)) [[unlikely]] {
        if (MustWait()) return AddAsCompanion();
        isOpened = ThinOut(distance < list_.sightReach_ + radius);
        if (isOpened) form = NearFormFor(error);
        if (IsGoneWithVehicle()) return;
    }
    if (look_.NeedsSpot && (views & Seen)) [[unlikely]]
        part_.Vehicles.push_back({{drawn_.Place, look_.State.Mesh}, ThinnessBits(drawn_)});
    if (form >= Form::Far && look_.IsOpaque) {  // nobody looks through its windows from there
        WriteInto(part_.BlockWithRoom(BatchIndex(form, isMirrored), views, distance + radius)).Opacity = 255;
        return;
    }
    if (!look_.IsOpaque || drawn_.Opacity < 255) [[unlikely]] {
        if (views & Seen) AddLayer(BatchIndex(form, isMirrored, isOpened), center, radius, distance);
        if (!look_.IsOpaque) return;
    }
    // Shadows need no details.
    for (const auto& [map, shadow] : {std::pair(0, SharpShadow), std::pair(1, CoarseShadow)}) {
        const float shadowError = list_.shadowErrors_[map] / radius;
        const Form simple =
            std::max(plain, map == 1 && look_.Far ? std::max(Form::Far, FormFor(shadowError)) : NearFormFor(shadowError));
        if (!(views & shadow) || (simple <= form && !isOpened)) continue;
        WriteInto(part_.BlockWithRoom(BatchIndex(simple, isMirrored), shadow, INFINITY));
        views &= ~shadow;
    }
    if (views != 0) WriteInto(part_.BlockWithRoom(BatchIndex(form, isMirrored, isOpened), views, distance + radius));
}

void InstanceDraft::AddAt(const Placement& place, std::span<const Placement> skin) {
    drawn_.Place = place;
    skin_ = skin;
    Add(place.LargestScale(), place.IsMirrored());
}

void InstanceDraft::AddAt(const LocalToWorld& at) {
    drawn_.Place = Placement::Of(at.Position, at.Rotation, Vec3(at.Scale));
    skin_ = {};
    Add(std::abs(at.Scale), /*isMirrored=*/at.Scale < 0);
}

std::optional<NamedValue> MeshList::Listed::Get(ValueId name) const {
    const ShaderPiece::Slot slot = State->Shader ? State->Shader->SlotOf(name) : ShaderPiece::Slot();
    if (slot.Count == 0) return GetStandard(*Drawn, name);
    return NamedValue(std::span(Numbers + slot.First, static_cast<size_t>(slot.Count)));
}

}  // namespace engine
