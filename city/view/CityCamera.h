#pragma once

#include "city/ground/CityLayout.h"
#include "engine/entities/Component.h"
#include "engine/render/Camera.h"

namespace engine {
class EntityManager;
class Input;
class SceneCamera;
}  // namespace engine

namespace city {

// How a person looks at the city: flies over it, follows a car, or looks straight down.
//
// W A S D and the arrows move, Q and E sink and rise, Shift is fast; a drag turns the view, the wheel goes
// nearer. F follows the car that is nearest to the middle of the view, then the next one; G lets go. T looks from above.
class CityCamera {
public:
    enum class Mode : uint8_t { Fly, Follow, Above };
    // What of the mouse is meant for the camera in this frame.
    struct Mouse {
        Vec2 Turn{0, 0};  // degrees right and up
        float Wheel = 0;
    };

    void LookFrom(const Vec3& position, float yaw, float pitch);  // degrees; a positive pitch looks down
    void LookFromAbove(const Vec3& middle, float height);
    void StayNear(const CitySights& sights) { sights_ = sights; }
    // Follows the nearest car as soon as there is one, and another whenever that is gone, until the person lets go.
    void FollowCars() { wantsCar_ = true; }
    void Update(const Input& input, float seconds, EntityManager& entities, const Mouse& mouse);
    Camera View(float aspect) const;
    void Aim(SceneCamera& camera) const;  // gives it this view; its aspect stays that of the screen

    Mode CurrentMode() const { return mode_; }
    Entity Followed() const { return car_; }

private:
    Entity NextCar(EntityManager& entities) const;
    Entity NearestCar(EntityManager& entities) const;
    void BeginToFollow(Entity car, EntityManager& entities);
    void Follow(float seconds, EntityManager& entities);

    std::optional<CitySights> sights_;  // none: it flies anywhere
    Mode mode_ = Mode::Fly;
    Vec3 position_{0, 60, 0};
    float yaw_ = 0, pitch_ = 25;
    float distance_ = 12;  // behind the followed car
    Vec3 velocity_{0, 0, 0};
    Entity car_;
    bool wantsCar_ = false;
    Vec3 target_{0, 0, 0};
    float carYaw_ = 0;
};

}  // namespace city
