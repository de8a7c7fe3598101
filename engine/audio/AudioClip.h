#pragma once

#include "engine/audio/SoundRecipe.h"
#include "engine/scene/Assets.h"

#include <memory>
#include <span>

namespace engine {

// A clip as the player holds it, which may be longer than its asset lives.
class Clip {
public:
    explicit Clip(SoundRecipe recipe) : recipe_(std::move(recipe)), length_(1.0 * SampleCount(recipe_) / SampleRate) {}

    double Length() const { return length_; }  // seconds
    bool IsLoop() const { return recipe_.Loop; }
    // They are made when they are first asked for, which the silent output never does.
    std::span<const float> Samples() const;

private:
    SoundRecipe recipe_;
    double length_;
    mutable std::vector<float> samples_;
};

// A recipe under content/. Its fields are read when it is first played.
class AudioClip : public SettingsAsset, public SoundRecipe {
public:
    float Length() const { return Seconds; }
    const std::shared_ptr<const Clip>& Data() const;

private:
    mutable std::shared_ptr<const Clip> data_;
};

}  // namespace engine
