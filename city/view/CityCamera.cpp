/*
 * Moves one viewpoint in three modes: free flight, behind a car, or straight down. Update first
 * turns the view, then settles the mode and the car from the keys, and only then moves, either
 * through Follow or by its own flight code. While a car is followed, yaw_ is an angle beside
 * carYaw_; otherwise it is a direction in the world. View turns this state into a camera without
 * changing it, and Aim hands the result to a scene camera.
 */
#include "city/view/CityCamera.h"

#include "city/vehicles/Components.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"
#include "engine/input/Input.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/SceneObject.h"

namespace city {

namespace {

constexpr float Lowest = 0.8f;  // metres above the ground

// Comes as much nearer in two short frames as in a long one.
float Share(float seconds, float quickness) { return 1 - std::exp(-seconds * quickness); }

// Brings an angle into -180 to 180, so 350 becomes -10 and 190 becomes -170.
float ShorterTurn(float degrees) { return std::remainder(degrees, 360.0f); }

}  // namespace

void CityCamera::LookFrom(const Vec3& position, float yaw, float pitch) {
    mode_ = Mode::Fly;
    position_ = position;
    yaw_ = yaw;
    pitch_ = pitch;
    velocity_ = Zero;
}

void CityCamera::LookFromAbove(const Vec3& middle, float height) {
    LookFrom(middle + Up * height, 0, 90);
    // Must come after LookFrom, which sets the mode to Fly.
    mode_ = Mode::Above;
}

Entity CityCamera::NextCar(EntityManager& entities) const {
    const Vec3 ahead = View(1).Rotation * Forward;
    Entity best;
    float least = INFINITY;
    Query<const LocalToWorld, On<CarTag>> cars(entities);
    cars.Each([&](Entity car, const LocalToWorld& at) {
        const Vec3 way = at.Position - position_;
        const float along = Dot(way, ahead);
        if (car == car_ || along < 2) return;
        const float aside = Length(way - ahead * along);
        // A follower prefers the next car along the road: 20 m ahead and 3 m aside counts 26 and
        // beats 30 m straight ahead. Otherwise only the distance from the line of sight counts,
        // however far away the car is.
        const float far = mode_ == Mode::Follow ? along + 2 * aside : aside;
        if (far >= least) return;
        least = far;
        best = car;
    });
    return best;
}

Entity CityCamera::NearestCar(EntityManager& entities) const {
    Entity best;
    float least = INFINITY;
    Query<const LocalToWorld, On<CarTag>>(entities).Each([&](Entity car, const LocalToWorld& at) {
        const float distance = DistanceSquared(at.Position, position_);
        if (distance < least) std::tie(least, best) = std::pair(distance, car);
    });
    return best;
}

void CityCamera::BeginToFollow(Entity car, EntityManager& entities) {
    if (!car) return;
    car_ = car;
    // When a car was already followed, only car_ changes: target_ and carYaw_ then glide over to
    // the new car in Follow, and the person's own angle stays.
    if (std::exchange(mode_, Mode::Follow) == Mode::Follow) return;
    pitch_ = 18;
    yaw_ = 0;  // from now on beside the car's own direction
    target_ = entities.Get<LocalToWorld>(car).Position;
    carYaw_ = ToEuler(entities.Get<LocalToWorld>(car).Rotation).y;
}

void CityCamera::Update(const Input& input, float seconds, EntityManager& entities, const Mouse& mouse) {
    if (mouse.Turn != Vec2(0) && mode_ != Mode::Above) {
        yaw_ = ShorterTurn(yaw_ + mouse.Turn.x);
        pitch_ = std::clamp(pitch_ - mouse.Turn.y, -85.0f, 89.0f);
    }
    if (input.WasPressed(Key::F)) BeginToFollow(NextCar(entities), entities);
    // Without this, a camera that wants cars would take the nearest one again two lines below.
    if (input.WasPressed(Key::G) || input.WasPressed(Key::T)) wantsCar_ = false;
    // A car that is gone is cleared first, so that a replacement can be found in this same frame
    // while the mode is still Follow. If there is none, the next step goes over to flight.
    if (mode_ == Mode::Follow && !entities.Has<LocalToWorld>(car_)) car_ = Entity();
    if (wantsCar_ && !car_) BeginToFollow(NearestCar(entities), entities);
    if ((input.WasPressed(Key::G) || !car_) && mode_ == Mode::Follow) {
        // Adds the car's direction back in, so that the picture does not jump: 90 for the car and
        // 20 beside it become 110.
        LookFrom(position_, carYaw_ + yaw_, pitch_);
        car_ = Entity();
    }
    if (input.WasPressed(Key::T)) {
        if (mode_ == Mode::Above) LookFrom(position_, yaw_, 45);
        else LookFromAbove(Flat(position_), std::max(position_.y, 150.0f));
    }
    if (mode_ == Mode::Follow) {
        distance_ = std::clamp(distance_ * std::pow(0.88f, mouse.Wheel), 4.0f, 150.0f);
        Follow(seconds, entities);
        return;
    }

    // The higher, the faster.
    const float speed = std::max(8.0f, position_.y * 0.8f) * (input.IsHeld(Key::Shift) ? 4.0f : 1.0f);
    const float right = input.Axis(Key::A, Key::D) + input.Axis(Key::Left, Key::Right);
    const float ahead = input.Axis(Key::S, Key::W) + input.Axis(Key::Down, Key::Up);
    const float up = input.Axis(Key::Q, Key::E) + input.PadPedals();
    const Vec3 before = position_;
    // Only the yaw turns the keys' direction, so W moves level even when the view looks down.
    const Vec3 way = AngleAxis(yaw_, Up) * Vec3(right, 0, ahead) + Up * up;
    velocity_ = Lerp(velocity_, way * speed, Share(seconds, 10));
    position_ += velocity_ * seconds;
    if (mode_ == Mode::Above) position_.y *= std::pow(0.88f, mouse.Wheel);
    else position_ += View(1).Rotation * Forward * (mouse.Wheel * speed * 0.25f);
    position_.y = std::clamp(position_.y, Lowest, 4000.0f);
    if (sights_) position_ = sights_->StayNear(before, position_);
}

void CityCamera::Follow(float seconds, EntityManager& entities) {
    const LocalToWorld& car = entities.Get<LocalToWorld>(car_);
    target_ = Lerp(target_, car.Position, Share(seconds, 12));
    // Takes the short way round: from 350 to 10 it turns by 20, not by -340. The lower quickness
    // lets the view swing round more slowly than target_ moves.
    carYaw_ += ShorterTurn(ToEuler(car.Rotation).y - carYaw_) * Share(seconds, 2.5f);
    const Quat rotation = FromEuler({pitch_, carYaw_ + yaw_, 0});
    position_ = target_ + Up * 1.4f - rotation * Forward * distance_;
    position_.y = std::max(position_.y, Lowest);
}

Camera CityCamera::View(float aspect) const {
    const float yaw = mode_ == Mode::Follow ? carYaw_ + yaw_ : yaw_;
    return {.Position = position_,
            .Rotation = FromEuler({pitch_, yaw, 0}),
            .FieldOfView = 55,
            .Aspect = aspect,
            .Near = std::clamp(position_.y * 0.05f, 0.3f, 10.0f),
            .Far = 6000};
}

void CityCamera::Aim(SceneCamera& camera) const {
    const Camera view = View(/*aspect=*/1);
    camera.Owner().SetPositionAndRotation(view.Position, view.Rotation);
    camera.fieldOfView = view.FieldOfView;
    camera.nearPlane = view.Near;
    camera.farPlane = view.Far;
}

}  // namespace city
