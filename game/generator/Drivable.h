#pragma once

namespace game {

// An interface of vehicles that players drive and leave in the street. The traffic waits behind a driver who may wait for green
// himself, but goes round a vehicle in which nobody sits at the wheel.
class Drivable {
public:
    virtual bool IsWheelFree() const = 0;  // nobody sits there, comes or goes

protected:
    ~Drivable() = default;
};

}  // namespace game
