#pragma once

#include "city/view/CityCamera.h"
#include "engine/scene/Component.h"

namespace city {

struct CitySights;

// Where the camera stands at first.
struct StartView {
    enum class Kind : uint8_t { Crossing, Street, Above, Car, Given };
    Kind Is = Kind::Crossing;
    Vec3 Position{0, 0, 0};    // of a given one
    float Turn = 0, Down = 0;  // degrees

    bool operator==(const StartView&) const = default;
};

// Flies the SceneCamera on its object through a city that has no player. B frightens the people where the camera looks.
class Sightseer : public Component {
public:
    void LookFrom(const StartView& view, const CitySights& sights);
    void ShootIn(double seconds);  // of game time, as B does at once
    void OnStart() override;
    void OnFrame() override;
    void OnDisable() override;
    void OnDestroy() override;

private:
    void MoveCamera();
    void Shoot() const;

    CityCamera camera_;
    Entity player_;  // what the city takes for the player
    double nextShot_ = INFINITY;
};

// The city lives around this object.
class CullPointCarrier : public Component {
public:
    void OnFrame() override;
};

}  // namespace city
