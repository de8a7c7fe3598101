#pragma once

#include "city/City.h"
#include "engine/animation/AnimationName.h"
#include "engine/scene/Assets.h"

namespace engine {
class AnimationClip;
class AnimatorController;
}  // namespace engine

// The content that a crowd is made from: content/People/Crowd.
namespace city {

class AnimatorDataContainer;
class AnimatorDataPreset;

namespace AnimUtils {

inline constexpr int32_t NoAnimation = -1;
constexpr int32_t StringToHash(std::string_view name) { return name.empty() ? NoAnimation : AnimationHash(name); }

}  // namespace AnimUtils

enum class AnimationUseType : int32_t { Mandatory, Optional };

// The animations that a crowd knows. Everything else refers to one by its GUID, or by the hash of its name.
class AnimationCollectionContainer final : public SettingsAsset {
public:
    static constexpr int DefaultInstanceCount = 10;

    struct AnimationData {
        std::string Name;
        bool UniqueAnimation = false;  // it has several instances, and whoever plays it takes one
        bool AllowDuplicate = false;   // or picks any, without taking it
        int InstanceCount = DefaultInstanceCount;
        AnimationUseType AnimationType = AnimationUseType::Mandatory;  // in every skin
        std::string Guid;

        int GetInstanceCount() const { return UniqueAnimation ? InstanceCount : 1; }
        int32_t Hash() const { return AnimUtils::StringToHash(Name); }
    };
    std::vector<AnimationData> animations;

    // Null when there is none.
    const AnimationData* GetAnimation(int index) const;
    const AnimationData* GetAnimation(std::string_view guid) const;
};

// A clip that is to be baked.
struct ClipData {
    Ref<AnimationClip> Clip;
    bool HasCustomFrameRate = false;
    int CustomFrameRate = 24;
    bool Interpolate = false;  // between its frames
    Vec3 Offset{0, 0, 0};      // by which the whole person is moved
    std::string CustomAnimationName;
    std::string Guid;  // of its animation; none: that is found by name

    std::string AnimationName() const;
};

class TemplateClipDataContainer final : public SettingsAsset {
public:
    int frameRate = 30;
    std::vector<ClipData> clips;
};

// Who is in a crowd, and how they move.
class CrowdRecipe final : public SettingsAsset {
public:
    std::string people;  // a folder of the content: each PersonRecipe in it is a skin
    Ref<AnimationCollectionContainer> animations;
    Ref<TemplateClipDataContainer> clips;
    Ref<AnimatorDataPreset> states;
    Ref<AnimatorDataContainer> graph;
    Ref<AnimatorController> rigController;
};

}  // namespace city
