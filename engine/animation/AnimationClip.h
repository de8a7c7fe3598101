#pragma once

#include "engine/animation/Motion.h"
#include "engine/base/Dictionary.h"
#include "engine/scene/Assets.h"
#include "engine/scene/SourceLine.h"

#include <memory>

namespace engine {

// Content that an animator can play. Each kind of clip is a recipe for a Motion.
class AnimationClip : public SettingsAsset {
public:
    std::vector<ClipEvent> events;

    const std::shared_ptr<const Motion>& Data() const;  // made on first use; later changes of the fields don't count

protected:
    virtual Motion Make() const = 0;

private:
    mutable std::shared_ptr<const Motion> data_;
};

// What some objects are like at one moment. Each goes by its name, or by a path where that is not enough.
struct ClipKey {
    float Time = 0;
    Dictionary<std::string, Vec3> Place, Turn, Scale;  // seen from the parent; turns in degrees
    Dictionary<std::string, bool> Active;
    Dictionary<std::string, std::vector<float>> Fields;  // "Lamp:PointLamp.intensity"; without "Lamp:" of the object itself
    SourceLine Line;
};

// A clip for doors, landing gear and all else that is no person.
class KeyedClip final : public AnimationClip {
public:
    float seconds = 1;
    bool loop = false;
    bool eased = true;
    std::vector<ClipKey> keys;

private:
    Motion Make() const override;
};

}  // namespace engine
