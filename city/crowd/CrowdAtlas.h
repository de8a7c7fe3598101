#pragma once

#include "city/City.h"
#include "engine/animation/Motion.h"
#include "engine/people/GroundSpots.h"
#include "engine/people/Person.h"
#include "engine/render/Texture.h"

// Vertex animation textures. A clip is baked as the place of every vertex in every frame, and the shader reads its vertex
// there.
namespace city {

// The names by which materials and entities talk to the shader.
namespace Constans {

inline constexpr const char* AnimationTexture = "_AnimTex";
inline constexpr const char* NormalTexture = "_NormalTex";
inline constexpr const char* GlobalTime = "_GlobalTime";
// Of the material.
inline constexpr const char* ClipLengthParam = "_ClipLength";
inline constexpr const char* VertexCountParam = "_VertexCount";
inline constexpr const char* FrameStepInvParam = "_FrameStepInv";
inline constexpr const char* FrameCountParam = "_FrameCount2";
inline constexpr const char* FrameOffsetParam = "_FrameOffset";
inline constexpr const char* InterpolateParam = "_Interpolate";
inline constexpr const char* PhaseParam = "_Phase";
// Of the entity.
inline constexpr const char* PlaybackTime = "_PlaybackTime";
inline constexpr const char* TargetPlaybackTime = "_TargetPlaybackTime";
inline constexpr const char* TransitionTime = "_TransitionTime";
inline constexpr const char* TargetFrameStepInvParam = "_TargetFrameStepInv";
inline constexpr const char* TargetFrameOffsetParam = "_TargetFrameOffset";

}  // namespace Constans

// Where a clip lies in an atlas, and how it is played. Its first frame is the pose at 0, its last that at ClipLength.
struct BakedFrames {
    float ClipLength = 0;  // seconds
    float Phase = 0;       // seconds by which it is ahead of the clock of all, so that no two skins keep step
    int VertexCount = 0;
    int FrameCount = 0;
    Int2 FrameOffset{0, 0};  // its first texel. A frame is a row, with a texel for each vertex
    bool Interpolate = false;

    bool IsEmpty() const { return FrameCount < 2 || !(ClipLength > 0); }
    float FrameStepInv() const { return IsEmpty() ? 0 : static_cast<float>(FrameCount - 1) / ClipLength; }
    // How far into the clip everybody is who has no time of his own.
    float SharedTime(float now) const { return IsEmpty() ? 0 : std::fmod(now + Phase, ClipLength); }
};

// A block: one clip of one person.
struct AnimationTextureData : BakedFrames {
    std::shared_ptr<const Motion> SourceClip;
    std::string AnimationGUID;  // may be empty
    std::string AnimationName;
    Vec3 BakeOffset{0, 0, 0};
};

// The atlas of one person. Its blocks are laid out at the start, but its textures stay empty and its mesh does not exist until
// somebody draws.
struct AnimationTextureDataContainer {
    // Positions take 13 bits for each axis of a cube around the person: the high 8 lie in a colour of `texture`, the low 5 of
    // all three in the two alphas.
    static constexpr Vec3 CubeCorner{-2, -1, -2};
    static constexpr float CubeSide = 4;

    Ref<PersonRecipe> Person;
    std::string SourceMesh;  // the name of the mesh that plays from it
    std::vector<AnimationTextureData> textureDatas;
    int atlasWidth = 0, atlasHeight = 0;

    Texture texture, normalTexture;
    std::vector<Footing> Footings;  // for each row

    bool IsBaked() const { return !texture.IsEmpty(); }
};

struct AnimationTextureDataMultiContainer {
    std::vector<std::unique_ptr<AnimationTextureDataContainer>> containers;
};

}  // namespace city
