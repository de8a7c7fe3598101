#pragma once

#include "city/road/PointerRay.h"
#include "city/view/CityCamera.h"
#include "engine/entities/EntityManager.h"
#include "engine/render/SceneCamera.h"

namespace city {

// It flies while the right button is held, so that the letters are free otherwise. The middle button drags the ground, and
// the wheel goes towards the pointer.
class EditCamera {
public:
    explicit EditCamera(SceneObject& object);

    void LookAt(const Vec3& point, float distance);                       // steeply, and to the north
    void Update(Input& input, float seconds, std::optional<Vec2> mouse);  // no mouse while the interface has it
    bool IsFlying() const { return isFlying_; }
    void ShowSky(bool isShown);  // otherwise a plain colour stands in for the ground

    const SceneCamera& Lens() const { return *lens_; }
    PointerRay Ray(Vec2 pixel) const;
    PointerRay Middle() const;
    float MetresOfAPixel(const Vec3& point) const;

private:
    void MoveBy(const Vec3& offset);
    void MoveLens();

    Ref<SceneCamera> lens_;
    CityCamera flight_;
    EntityManager noCars_;
    bool isFlying_ = false;
};

}  // namespace city
