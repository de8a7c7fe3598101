#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace game {

// How a copy follows what its owner sends.
struct RemoteBodySettings {
    float Rate = 5;               // of the gap that it closes in a second, while it doesn't predict
    bool PredictPosition = true;  // it goes on with the speed that it was sent
    bool SafePrediction = false;  // but only while nothing is in a ball around it
    float SafePredictionCheckRadius = 0.4f;
    float SafePredictionCheckHeight = 0;  // of the ball's middle above its place
    uint32_t SafePredictionLayers = 1;
    uint32_t GroundLayers = 1;     // it never sinks into these; 0: nothing is ground
    float GroundSnapRange = 0.5f;  // m above the ground in which it is pulled down while it falls; 0: never
    Vec2 MaxDeviation{5, 1};       // m across and upwards from where it was sent; 0: as far as it likes
    int SimulateLostFrames = 0;    // takes over what it was sent only in each n-th frame, for tests
};

// What the owner sends: seen from the platform if it is on one, else from the world.
struct BodyState {
    Vec3 Position{0, 0, 0};
    Vec3 EulerAngles{0, 0, 0};
    Vec3 Velocity{0, 0, 0};

    // A stranger may send any finite number. With the largest ones sums run over, and a copy would be nowhere for ever.
    bool IsPossible() const;
};

// The copy of a body that another peer moves. It goes on by dead reckoning, and is led to where it was sent little by little.
class RemoteBody {
public:
    RemoteBodySettings Settings;

    // From here on, what the object is and does counts as sent: nobody who stands still appears elsewhere.
    void StartAt(const SceneObject& object);
    void Receive(const BodyState& state, SceneObject* platform);
    void LookAhead(const SceneObject& object);  // in each step of physics
    void Follow(SceneObject& object, float seconds);

    const BodyState& Received() const { return received_; }
    Vec3 ReceivedPlace() const;  // in the world
    SceneObject* Platform() const { return platform_.Get(); }

private:
    void TakeReceived();
    Vec3 Predicted(const SceneObject& object, float seconds) const;
    Vec3 Bounded(Vec3 place, const SceneObject& object, float seconds) const;
    float GroundBelow(const Vec3& place, const SceneObject& object) const;
    void Turn(SceneObject& object, float seconds);

    BodyState received_, taken_;
    Ref<SceneObject> platform_;
    Vec3 placeOnPlatform_{0, 0, 0};
    Vec3 angles_{0, 0, 0};
    float age_ = 0;  // s since it started
    int framesToDrop_ = 0;
    bool canPredict_ = false, isNew_ = true;
};

}  // namespace game
