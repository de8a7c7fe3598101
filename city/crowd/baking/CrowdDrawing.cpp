// How crowd skins get on the screen: the shader that plays an atlas, and what is done for a picture beside listing the
// entities.
#include "city/crowd/CrowdSkinProviderSystem.h"
#include "city/crowd/baking/CrowdBaker.h"
#include "engine/entities/Transforms.h"
#include "engine/render/SceneView.h"

namespace city {

// These tie components of an entity to shader values, so that people with the same material can be
// at different moments of a clip.
INSTANCE_VALUE(ShaderPlaybackTime, Constans::PlaybackTime);
INSTANCE_VALUE(ShaderTargetPlaybackTime, Constans::TargetPlaybackTime);
INSTANCE_VALUE(ShaderTransitionTime, Constans::TransitionTime);
INSTANCE_VALUE(ShaderTargetFrameStepInvData, Constans::TargetFrameStepInvParam);
INSTANCE_VALUE(ShaderTargetFrameOffsetData, Constans::TargetFrameOffsetParam);

namespace {

// It mixes up to four frames: the two around the moment, in the clip and in the target that the clip's end fades into.
// CrowdAtlas.h says what a texel holds.
constexpr const char* PlayAtlas = R"(
float time = _PlaybackTime >= 0.0 ? min(_PlaybackTime, _ClipLength) : mod(_GlobalTime + _Phase, _ClipLength);
float left = _ClipLength - time;
bool hasTarget = _PlaybackTime >= 0.0 && _TargetFrameStepInv > 0.0 && left < _TransitionTime;
float fade = hasTarget ? smoothstep(0.0, 1.0, 1.0 - left / _TransitionTime) : 0.0;
int lastRow = textureSize(_AnimTex, 0).y - 1;

position = normal = vec3(0.0);
for (int i = 0; i < (hasTarget ? 4 : 2); ++i) {
    float frame = i < 2 ? time * _FrameStepInv : max(_TargetPlaybackTime - left, 0.0) * _TargetFrameStepInv;
    float between = fract(frame) * _Interpolate;
    float weight = (i < 2 ? 1.0 - fade : fade) * (i % 2 == 0 ? 1.0 - between : between);
    ivec2 texel = ivec2(i < 2 ? _FrameOffset : _TargetFrameOffset) + ivec2(gl_VertexID, int(frame) + i % 2);
    texel.y = min(texel.y, lastRow);

    ivec4 high = ivec4(texelFetch(_AnimTex, texel, 0) * 255.0 + 0.5);
    vec4 facing = texelFetch(_NormalTex, texel, 0) * 255.0;
    ivec3 low = ivec3(high.a | int(facing.a + 0.5) << 8) >> ivec3(0, 5, 10) & 31;
    position += weight * (vec3(high.rgb << 5 | low) * (4.0 / 8191.0) + vec3(-2.0, -1.0, -2.0));
    normal += weight * (facing.rgb - 128.0);
}
)";
// The shader's 4.0 and its corner are copies of the atlas's, which this check keeps in step. Its
// 8191 and its shifts are not checked and must be changed by hand along with Encode. Red 191 with
// low bits 31 gives 191 * 32 + 31 = 6143, and 6143 * 4 / 8191 - 2 is about 0.9999.
static_assert(AnimationTextureDataContainer::CubeSide == 4 && AnimationTextureDataContainer::CubeCorner == Vec3(-2, -1, -2));

// In a clip of 2 s with a transition of 0.5 s, a time of 1.75 s leaves 0.25 s and gives a fade of
// 0.5, so both clips count for half. The weights add up to 1. At a clip's very end the second
// frame lies one row past its block but weighs nothing, and lastRow keeps that fetch inside the
// texture. A 2 marks a value made of two numbers.
SHADER_PIECE(CrowdAtlas, {.Values = {{Constans::GlobalTime},
                                     {Constans::ClipLengthParam},
                                     {Constans::PhaseParam},
                                     {Constans::FrameStepInvParam},
                                     {Constans::FrameOffsetParam, 2},
                                     {Constans::InterpolateParam},
                                     {Constans::PlaybackTime},
                                     {Constans::TransitionTime},
                                     {Constans::TargetPlaybackTime},
                                     {Constans::TargetFrameStepInvParam},
                                     {Constans::TargetFrameOffsetParam, 2}},
                          .Textures = {Constans::AnimationTexture, Constans::NormalTexture},
                          .Text = PlayAtlas});
// GenerateMaterial looks it up by this name and copies it.
MATERIAL("CrowdSkin", {.Shader = "CrowdAtlas"});

Footing FootingAt(const AnimationTextureDataContainer& atlas, const BakedFrames& clip, float time) {
    const float frame = std::clamp(time, 0.0f, clip.ClipLength) * clip.FrameStepInv();
    // Stopping one short of the last frame leaves a next one in the same block, given a clip of
    // two frames or more. At frame 30 of a clip with 31, before is 29 and the share 1.
    const int before = std::min(static_cast<int>(frame), clip.FrameCount - 2);
    const Footing &from = atlas.Footings[clip.FrameOffset.y + before], &to = (&from)[1];
    const float share = frame - static_cast<float>(before);
    return {Lerp(from.Hips, to.Hips, share), Lerp(from.LeftToes, to.LeftToes, share),
            Lerp(from.RightToes, to.RightToes, share)};
}

class CrowdDrawer : public SceneDrawer {
    void AddTo(MeshList& list, const DrawnScene& scene) override {
        const auto* provided = scene.Entities ? scene.Entities->TrySingle<AnimationBlobReference>() : nullptr;
        CrowdSkinFactory* factory = provided ? provided->BlobRef->Factory.Get() : nullptr;
        if (!factory) return;
        // The first picture with a factory bakes it, and later ones cost a comparison. This has to
        // come before the ground spots, which read atlases_ and the footings.
        if (std::exchange(bakedFor_, factory) != factory) Prepare(*factory);
        AddGroundSpots(list, *scene.Entities, *provided->BlobRef, static_cast<float>(scene.WorldTime));
    }

    // GetContainerOf compares names, so it is asked once per skin here and not for each person in
    // each picture. The factory must have its skins by then, as later ones are not picked up.
    void Prepare(CrowdSkinFactory& factory) {
        CrowdBaker::Bake(factory.animationTextureDataContainer);
        atlases_.clear();
        for (int skin = 0; skin < factory.SkinCount(); ++skin) atlases_.push_back(factory.GetContainerOf(skin));
    }

    void AddGroundSpots(MeshList& list, EntityManager& entities, const AnimationBlob& skins, float now) const {
        Query<const LocalToWorld, const SkinAnimatorData, const ShaderPlaybackTime, Maybe<const MeshLayer>, On<MeshReference>>
            people(entities);
        // Runs in parallel, so it must not change the drawer.
        people.Parallel([&](const LocalToWorld& at, const SkinAnimatorData& skin, const ShaderPlaybackTime& playback,
                            const MeshLayer* layer) {
            const GroundSpot spot(list, at.Position);
            if (!spot.IsSeen() || !list.Shows(layer ? layer->Value : 0)) return;
            const ClipBlobData* clip = skins.FindClip(skin.SkinIndex, skin.CurrentAnimationHash);
            if (!clip) return;
            // FindClip has accepted the skin index by now, which the unchecked index into atlases_
            // relies on. A negative playback time means the shared clock, as it does in the
            // shader.
            const Footing own =
                FootingAt(*atlases_[skin.SkinIndex], *clip, playback.Value >= 0 ? playback.Value : clip->SharedTime(now));
            spot.Add({at.ToWorld(own.Hips), at.ToWorld(own.LeftToes), at.ToWorld(own.RightToes)});
        });
    }

    // The factory that atlases_ was collected from.
    Ref<CrowdSkinFactory> bakedFor_;
    std::vector<const AnimationTextureDataContainer*> atlases_;  // by skin index
};
SCENE_DRAWER(CrowdDrawer);

}  // namespace

}  // namespace city
