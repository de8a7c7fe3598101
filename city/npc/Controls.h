#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"

#include <optional>

// What moves a character and what it shoots at, whoever decides it: a player's hands, or code.
namespace city {

struct IMotionInput {
    virtual ~IMotionInput() = default;
    virtual Vec3 MovementInput() const = 0;  // on the ground, at most 1 long
    virtual Vec3 FireInput() const = 0;      // zero: it does not aim
};

struct IShootTargetProvider {
    virtual ~IShootTargetProvider() = default;
    virtual bool HasTarget() const = 0;
    virtual Vec3 GetTarget() = 0;  // a point in the world
    // From there to the target. None: nothing to shoot at.
    virtual std::optional<Vec3> GetShootDirection(const Vec3& sourcePosition) = 0;
};

class ShootTargetProviderBase : public IShootTargetProvider {
public:
    Vec3 TargetOffset{0, 0.1f, 0};

    std::optional<Vec3> GetShootDirection(const Vec3& sourcePosition) override {
        if (!HasTarget()) return std::nullopt;
        return Normalized(GetTarget() + TargetOffset - sourcePosition);
    }
};

class EmptyTargetProvider final : public IShootTargetProvider {
public:
    bool HasTarget() const override { return false; }
    Vec3 GetTarget() override { return Zero; }
    std::optional<Vec3> GetShootDirection(const Vec3&) override { return std::nullopt; }
};

}  // namespace city
