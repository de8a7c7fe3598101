/*
 * Keeps the skins of a crowd: for a person the mesh, the clips bound to it, a material and a
 * ragdoll. CreateFactory hands over to CrowdBaker::AddSkins, which lays out the atlases and then
 * calls back for AddEntries, AutoBindAnimation and ValidateAnimations, in that order. A skin and
 * its atlas find each other by the name of the mesh. Callers refer to skins and clips by index, so
 * the order must stay as it is once indices are in use.
 */
#include "city/crowd/CrowdSkinFactory.h"

#include "city/crowd/baking/CrowdBaker.h"
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(CrowdSkinFactory) {
    field("crowd", &CrowdSkinFactory::crowd);
    field("minAnimationTextMatchRate", &CrowdSkinFactory::minAnimationTextMatchRate)
        .Range(0, 1)
        .Help("Of a clip's name, which that of an animation must make up to be bound to it");
}
COMPONENT(PedestrianCrowdSkinFactory) { field.Base<CrowdSkinFactory>(); }

namespace {

using CollectionEntry = AnimationCollectionContainer::AnimationData;

// Says which animation is meant but brings no frames. AssignAnimationData adds those.
AnimationData BindAnimation(const CollectionEntry& entry) { return {.Guid = entry.Guid, .AnimationHash = entry.Hash()}; }

void AssignAnimationData(AnimationData& clip, const AnimationTextureData& block) {
    // Copies just the frames. The Guid and the hash stay those of the collection's entry, so the
    // animation is still found as itself when the clip has another name.
    static_cast<BakedFrames&>(clip) = block;
    clip.ClipName = block.AnimationName;
}

// An animation without a GUID goes by its name.
AnimationData* ClipFor(SkinData& skin, const CollectionEntry& entry) {
    // The result points into skin.Animations and is void once that grows.
    if (!entry.Guid.empty()) return skin.GetAnimationData(entry.Guid);
    const auto found = std::ranges::find(skin.Animations, entry.Hash(), &AnimationData::AnimationHash);
    return found == skin.Animations.end() ? nullptr : &*found;
}

// "Walk Fast" and "walk_fast" are both "walkfast".
std::string Plain(std::string_view name) {
    std::string plain;
    // Unsigned, since tolower is undefined for negative characters.
    for (const unsigned char letter : name) {
        if (letter != ' ' && letter != '_') plain += static_cast<char>(std::tolower(letter));
    }
    return plain;
}

struct Match {
    const AnimationTextureData* Block = nullptr;
    float Rate = 0;
};

// Of equally good ones the first.
Match BestMatch(const CollectionEntry& entry, std::span<const AnimationTextureData> blocks, float leastRate) {
    // A shared GUID beats a name. An empty one has to be ruled out, as it would equal that of a
    // block without a GUID.
    const auto same = std::ranges::find(blocks, entry.Guid, &AnimationTextureData::AnimationGUID);
    if (!entry.Guid.empty() && same != blocks.end()) return {&*same, 1};
    const std::string wanted = Plain(entry.Name);
    Match best;
    for (const AnimationTextureData& block : blocks) {
        const std::string name = Plain(block.AnimationName);
        if (wanted.empty() || name.find(wanted) == std::string::npos) continue;
        // "Walk" makes up 4 of the 8 letters of "Walk Fast", a rate of 0.5, while "Walk Fast" is
        // not found in "Walk" at all. The name contains the wanted one, so its size is not zero
        // here.
        const float rate = static_cast<float>(wanted.size()) / static_cast<float>(name.size());
        if (rate >= leastRate && rate > best.Rate) best = {&block, rate};
    }
    return best;
}

}  // namespace

AnimationData* SkinData::GetAnimationData(std::string_view guid) {
    const auto found = std::ranges::find(Animations, guid, &AnimationData::Guid);
    return found == Animations.end() ? nullptr : &*found;
}

void CrowdSkinFactory::CreateFactory() {
    // With skins in place a second call changes nothing. If the first one made none, the next
    // tries again.
    if (SkinCount() > 0) return;
    if (crowd) CrowdBaker::AddSkins(*this, *crowd);
    else Log::Error("Animation container not assigned");
}

void CrowdSkinFactory::OnCreate() {
    if (crowd) CreateFactory();
}

void CrowdSkinFactory::OnDestroy() {
    for (const SkinData& skin : characterAnimationContainer) Destroy(skin.Ragdoll.Get());
}

const SkinData* CrowdSkinFactory::GetSkinData(int skinIndex) const {
    return skinIndex >= 0 && skinIndex < SkinCount() ? &characterAnimationContainer[skinIndex] : nullptr;
}

// After ValidateAnimations the mandatory animations come first, in the collection's order, so
// below their number an index means the same animation in each skin. Beyond that it depends on
// which optional ones were found.
int32_t CrowdSkinFactory::GetSavedAnimationHash(int skinIndex, int animationIndex) const {
    const SkinData* skin = GetSkinData(skinIndex);
    if (!skin || animationIndex < 0 || animationIndex >= std::ssize(skin->Animations)) return AnimUtils::NoAnimation;
    return skin->Animations[animationIndex].AnimationHash;
}

void CrowdSkinFactory::InitMaterial(Material& material, const BakedFrames& clip) {
    material.Set(Constans::ClipLengthParam, clip.ClipLength);
    // Below zero the shader goes by the shared clock and ignores a target.
    material.Set(Constans::PlaybackTime, -1);
    material.Set(Constans::VertexCountParam, clip.VertexCount);
    material.Set(Constans::FrameStepInvParam, clip.FrameStepInv());
    material.Set(Constans::FrameCountParam, clip.FrameCount);
    material.Set(Constans::FrameOffsetParam, Vec2(clip.FrameOffset));
    material.Set(Constans::InterpolateParam, clip.Interpolate);
    material.Set(Constans::PhaseParam, clip.Phase);
    material.Set(Constans::TargetFrameOffsetParam, Vec2(-1, -1));
}

void CrowdSkinFactory::AddEntries() {
    for (const auto& atlas : animationTextureDataContainer.containers) {
        if (!ContainsMesh(atlas->SourceMesh)) AddEntry(atlas->Person->Name(), atlas->SourceMesh);
    }
}

void CrowdSkinFactory::AddEntry(const std::string& key, const std::string& mesh) {
    // Keys are unique, so a second person of the same name gets no skin.
    if (HasKey(key)) return;
    SkinData& skin = characterAnimationContainer.emplace_back(SkinData{.Key = key, .Mesh = mesh});
    // Optional ones join when AutoBindAnimation finds a clip for them.
    for (const CollectionEntry& entry : animationCollectionContainer->animations) {
        if (entry.AnimationType == AnimationUseType::Mandatory) skin.Animations.push_back(BindAnimation(entry));
    }
    GenerateMaterial(SkinCount() - 1);
}

bool CrowdSkinFactory::HasKey(std::string_view key) const {
    return std::ranges::count(characterAnimationContainer, key, &SkinData::Key) > 0;
}

bool CrowdSkinFactory::ContainsMesh(std::string_view mesh) const {
    return std::ranges::count(characterAnimationContainer, mesh, &SkinData::Mesh) > 0;
}

const AnimationTextureDataContainer* CrowdSkinFactory::GetContainerOf(int skinIndex) const {
    for (const auto& atlas : animationTextureDataContainer.containers) {
        if (atlas->SourceMesh == characterAnimationContainer.at(skinIndex).Mesh) return atlas.get();
    }
    return nullptr;
}

void CrowdSkinFactory::GenerateMaterial(int skinIndex) {
    SkinData& skin = characterAnimationContainer.at(skinIndex);
    // A copy, since the textures differ from person to person. They may still be empty: Bake fills
    // the same objects later, so an atlas must stay where it is in memory.
    skin.Material = Material::Find("CrowdSkin").Copy();
    for (const auto& atlas : animationTextureDataContainer.containers) {
        if (atlas->SourceMesh != skin.Mesh) continue;
        skin.Material->SetTexture(Constans::AnimationTexture, &atlas->texture);
        skin.Material->SetTexture(Constans::NormalTexture, &atlas->normalTexture);
    }
}

void CrowdSkinFactory::ValidateAnimations() {
    for (SkinData& skin : characterAnimationContainer) {
        // A separate list, as ClipFor still searches the old one. Walk (mandatory), Wave
        // (optional) and Run (mandatory) become Walk, Run, Wave. A mandatory one without a clip
        // keeps its place, an optional one is dropped.
        std::vector<AnimationData> clips;
        for (const AnimationUseType type : {AnimationUseType::Mandatory, AnimationUseType::Optional}) {
            for (const CollectionEntry& entry : animationCollectionContainer->animations) {
                if (entry.AnimationType != type) continue;
                if (const AnimationData* clip = ClipFor(skin, entry)) clips.push_back(*clip);
                else if (type == AnimationUseType::Mandatory) clips.push_back(BindAnimation(entry));
            }
        }
        skin.Animations = std::move(clips);
    }
}

// Gives one state per entry of the collection, in its order, which ReportUnbound counts on.
// Without force a clip that is already filled is left alone. One for which no match is found keeps
// what it had, even with force.
std::vector<AnimBindingState> CrowdSkinFactory::AutoBindAnimation(int skinIndex, bool force) {
    SkinData& skin = characterAnimationContainer.at(skinIndex);
    const AnimationTextureDataContainer* atlas = GetContainerOf(skinIndex);
    const auto bind = [&](const CollectionEntry& entry) {
        AnimationData* clip = ClipFor(skin, entry);
        if (clip && !clip->IsEmpty() && !force) return AnimBindingState::Default;
        const Match match = atlas ? BestMatch(entry, atlas->textureDatas, minAnimationTextMatchRate) : Match();
        if (!match.Block) return AnimBindingState::Failed;
        AssignAnimationData(clip ? *clip : skin.Animations.emplace_back(BindAnimation(entry)), *match.Block);
        return match.Rate > 0.99f ? AnimBindingState::Success : AnimBindingState::PartialSuccess;
    };
    std::vector<AnimBindingState> states;
    for (const CollectionEntry& entry : animationCollectionContainer->animations) states.push_back(bind(entry));
    return states;
}

std::vector<PedestrianRagdoll*> PedestrianCrowdSkinFactory::GetPrefabs() const {
    // One per skin, null where there is no ragdoll, so that a skin index fits here too.
    std::vector<PedestrianRagdoll*> prefabs;
    for (const SkinData& skin : characterAnimationContainer)
        prefabs.push_back(skin.Ragdoll ? skin.Ragdoll->Get<PedestrianRagdoll>() : nullptr);
    return prefabs;
}

}  // namespace city
