#pragma once

#include "engine/render/PlayerInView.h"
#include "engine/scene/SceneObject.h"

#include <optional>

namespace engine {

class SceneCamera;
struct Hit;

struct CameraPose {
    Vec3 Position{0, 0, 0};
    Quat Rotation = Identity;
    float FieldOfView = 60;
};

inline constexpr Vec3 SaloonSize{1.82f, 1.45f, 4.6f};  // the offsets of cameras suit a car of this size
Vec3 LargerThanSaloon(const Vec3& size);               // by how much; 0 for a smaller one

// Works out a view and draws nothing: the CameraDirector gives the scene's camera the view of the one that is live. It moves
// its own object. Without targets it stays where it is.
class VirtualCamera : public Component {
public:
    Ref<SceneObject> follow, lookAt;
    int priority = 0;  // of those that are on the highest is live, and of equal ones the last that was switched on
    float fieldOfView = 60;
    Vec3 offset{0, 0, 0};                   // from what it follows
    bool turnsWithTarget = false;           // the offset does, and so does the view while there is nothing to look at
    float damping = 0;                      // seconds in which it catches up with what it follows
    uint32_t obstacleLayers = 0;            // it comes closer while scenery on these hides its target, a ferry included
    Vec3 targetSize = PlayerInView().Size;  // from left to right, its height and its length: the picture opens for all of that

    // In the next frame it stands at its target, and nothing is blended: for a target that was put elsewhere.
    virtual void Cut();

    void OnEnable() override;

protected:
    struct Following {
        const SceneObject& Target;
        Vec3 Anchor;  // where the camera takes it to be
        Vec3 Step;    // how far that has moved
        bool IsNew;   // since the last frame: nothing is to be smoothed
        float Seconds;
    };
    virtual Vec3 OffsetFrom(const SceneObject& target);  // in the world
    virtual Vec3 PlaceFor(const Following& now);
    virtual Vec3 PointToLookAt(const SceneObject& seen) const { return seen.Position(); }
    enum class Houses : uint8_t { Hide, AreLeftOut };
    float FreeShare(const Vec3& from, const Vec3& to, Houses houses = Houses::Hide) const;  // of the way, until an obstacle
    float RoomAside(const Vec3& place, const Vec3& right) const;  // metres to go there; negative: to the left
    float aside_ = 0;                                             // so much of that it has gone
    float headingBefore_ = 0;                                     // in the last frame
    std::optional<Vec3> seesPastHousesTo_;                        // see SceneCamera

private:
    friend class CameraDirector;
    CameraPose Advance(float seconds);
    Vec3 SizeOfTarget(const Vec3& eye) const;  // as one sees it from there
    float LeastReach(const Following& now, const Vec3& seen, const Vec3& nearest, const Vec3& farthest);
    float ForeseenShare(const Vec3& from, const Vec3& arm) const;
    float ShareOnStairs(const Following& now, const Vec3& seen, const Vec3& place) const;
    std::vector<Hit> BetweenEyeAnd(const Vec3& seen, const Vec3& eye, const Vec3& right) const;
    void ChooseShoulder(const Following& now, const Vec3& seen, const Vec3& aside);

    uint64_t switchedOn_ = 0;  // counts up over all cameras
    bool wantsCut_ = false;
    Ref<SceneObject> followed_;  // the next two hold for this one
    Vec3 anchor_{0, 0, 0};       // where it takes that to be
    float reach_ = 1;            // the share of its way out that obstacles leave it
    float inWall_ = 0;           // the share of its least distance that it keeps, whatever is behind its target
    std::vector<Ref<const SceneObject>> leavesOut_;  // of the picture, since the eye is in or behind them
    float shoulder_ = 1;                             // and the share of its way to the side; below 0 it is at the other side
    float wantsToChange_ = 0;                        // seconds
};

// Circles what it follows, on a curve through three rings.
class OrbitCamera final : public VirtualCamera {
public:
    float horizontalAxis = 0;   // degrees; at 0 it looks along the world's z
    float verticalAxis = 0.5f;  // from 0 on the bottom ring to 1 on the top one, and kept within these
    Vec2 bottomRing{2, 0.4f}, middleRing{4.5f, 2.3f}, topRing{2, 6};  // radius and height

private:
    Vec3 OffsetFrom(const SceneObject& target) override;
};

// Comes after its target by a heading of its own, and keeps the horizon level. Where houses leave no room it glides up to its
// target's shoulder and looks ahead from there; once they do it backs out slowly. Along a wall it keeps to the side, or that
// would fill the picture.
class TrailingCamera : public VirtualCamera {
public:
    Vec3 lookOffset{0, 1.5f, 6};  // from its target to the point that it looks at, by its own heading
    Vec3 nearest{0, 1.9f, 0};     // likewise, to where it is before a wall: a shoulder, in place of which it may take the other

    void FaceAlong(float degrees) { heading_ = degrees; }  // from where it comes round; else it begins behind its target
    // To the right and up, in degrees. In a frame with such a turn it makes none by itself.
    virtual void TurnByHand(Vec2 degrees);
    void Cut() override;
    // Behind a lorry or a bus it is higher and farther off, so that one sees past it.
    void SuitVehicle(const Vec3& size);

protected:
    virtual float TurnAfter(const Following& now, float heading) = 0;  // degrees, in this frame
    void Tilt(float degrees);                                          // up
    float tilt_ = 0;                                                   // degrees that the hand has turned it up
    float dive_ = 0;                                                   // degrees that it leans forward with its target

private:
    Vec3 OffsetFrom(const SceneObject& target) override;
    Quat Facing() const;
    Vec3 Arm() const;         // `offset`, made longer for a large vehicle
    float Elevation() const;  // degrees at which that rises
    Vec3 PlaceFor(const Following& now) override;
    Vec3 PointToLookAt(const SceneObject& seen) const override;
    Vec3 Shoulder(const Following& now, const Quat& heading);
    void GlideAlong(const Vec3& arm, const Vec3& shoulder, const Following& now);
    struct Room {
        float Free, Foreseen;  // shares of its arm
    };
    Room RoomFor(const Vec3& arm, const Vec3& shoulder, Houses houses) const;
    Room SeePastHouses(const Vec3& arm, const Vec3& shoulder, const Following& now);

    std::optional<float> heading_;  // degrees
    bool isTurnedByHand_ = false;
    float roof_ = 0;        // the height of its vehicle, into which it would sink before a wall
    Vec3 larger_{0, 0, 0};  // by so much than a saloon that is
    float side_ = 1;        // the share of its way to the right shoulder; -1 is the left one
    float room_ = 1;        // the share of its arm that houses leave it
    float freeFor_ = 0;     // seconds in which they have left it enough
    Vec3 seenAt_{0, 0, 0};
};

// Drives behind a car: it turns with the car's heading.
class ChaseCamera final : public TrailingCamera {
public:
    ChaseCamera() { targetSize = PlayerInView::Car; }

    float turnDamping = 0.9f;  // seconds in which it comes round behind a car that has turned

    float Glance() const { return glance_; }  // degrees that the hand has turned it aside, less what it has come back
    void TurnByHand(Vec2 degrees) override;

private:
    float TurnAfter(const Following& now, float heading) override;
    float glance_ = 0;
};

// Goes after a walker as if on a slack leash: who runs to the side slowly draws it round, and who runs towards it pushes it
// back.
class LeashCamera final : public TrailingCamera {
    float TurnAfter(const Following& now, float heading) override;
};

// Shakes the view of the virtual camera beside it by gradient noise.
class CameraNoise final : public Component {
public:
    float amplitudeGain = 0, frequencyGain = 1;
    Vec3 shift{0.05f, 0.05f, 0};  // metres and degrees at a gain of 1, seen from the camera
    Vec3 turn{1, 1, 0.5f};

    void Jolt(float gain, float seconds);  // on top of the other gain; it fades meanwhile
    void Shake(CameraPose& pose, float seconds);

private:
    double phase_ = 0;
    float jolt_ = 0, joltSeconds_ = 1, joltLeft_ = 0;
};

// Lies beside a SceneCamera, and moves it after all other late hooks. While no virtual camera is on it does nothing.
// It has walls cut open while they hide whom the camera opens for.
class CameraDirector final : public Component {
public:
    float blendSeconds = 0.4f;  // from one virtual camera to the next; 0 cuts

    VirtualCamera* Live() const { return live_.Get(); }
    bool IsBlending() const { return blend_.has_value(); }

    void OnLateFrame() override;

private:
    struct Blend {
        Ref<VirtualCamera> Outgoing;  // it goes on following; none when a blend was interrupted, or it is gone
        CameraPose From;
        float Seconds = 0;
    };
    VirtualCamera* Choose() const;
    CameraPose Blended(const CameraPose& to, float seconds);
    static void OpenWalls(SceneCamera& camera, float seconds);

    Ref<VirtualCamera> live_;
    std::optional<CameraPose> shown_;  // in the last frame
    std::optional<Blend> blend_;
};

}  // namespace engine
