#pragma once

#include "engine/physics/Solid.h"
#include "engine/scene/Component.h"

namespace engine {

class Collider;

// Where the last query found a collider.
struct PlacedCollider {
    Collider* Owner = nullptr;
    Solid Shape;
    bool IsTrigger = false;
    int Leaf = -1;       // in the tree of bounds
    uint64_t Order = 0;  // of creation
};

// A shape of a scene object that queries find (Queries.h), from its creation on and wherever the object is right now.
// Inactive objects and colliders that are switched off don't answer. Scaled objects have scaled colliders.
class Collider : public Component {
public:
    ~Collider() override;

    const Vec3& Center() const { return center_; }  // seen from the object
    void SetCenter(const Vec3& center);
    // Only there to notice who comes by: nothing bumps into it, and queries can leave it out.
    bool IsTrigger() const { return isTrigger_; }
    void SetTrigger(bool isTrigger);

protected:
    // Size and rounding on an object of this scale.
    virtual void Measure(const Vec3& scale, Vec3& half, float& radius) const = 0;
    void Changed();

private:
    friend class ColliderWorld;
    friend void DescribeFields(FieldList<Collider>&);
    void OnPlaceChanged() override { Changed(); }

    Vec3 center_{0, 0, 0};
    bool isTrigger_ = false;
    bool changed_ = false;  // waits for the next query to be placed anew
    PlacedCollider placed_;
};

class BoxCollider final : public Collider {
public:
    const Vec3& Size() const { return size_; }
    void SetSize(const Vec3& size);

private:
    friend void DescribeFields(FieldList<BoxCollider>&);
    void Measure(const Vec3& scale, Vec3& half, float& radius) const override;
    Vec3 size_{1, 1, 1};
};

class SphereCollider final : public Collider {
public:
    float Radius() const { return radius_; }
    void SetRadius(float radius);

private:
    friend void DescribeFields(FieldList<SphereCollider>&);
    void Measure(const Vec3& scale, Vec3& half, float& radius) const override;
    float radius_ = 0.5f;
};

// Upright along the object's y axis.
class CapsuleCollider final : public Collider {
public:
    float Radius() const { return radius_; }
    void SetRadius(float radius);
    float Height() const { return height_; }  // with both round ends
    void SetHeight(float height);

private:
    friend void DescribeFields(FieldList<CapsuleCollider>&);
    void Measure(const Vec3& scale, Vec3& half, float& radius) const override;
    float radius_ = 0.5f;
    float height_ = 1;
};

}  // namespace engine
