#pragma once

#include "city/City.h"
#include "engine/scene/SceneObject.h"

namespace city::tiles {

// A rectangle around its object that the view's middle does not leave.
class CameraMapBounds : public Component {
public:
    Vec2 mapSize{50, 50};  // metres along its x and z

    bool IsAvailable(const Vec3& position) const;
};

// Moves the object that carries the camera over the map.
class CameraMoverBase : public Component {
public:
    Ref<CameraMapBounds> mapBounds;  // without one it goes anywhere
    Ref<SceneObject> originCameraObject;

    void ChangeOriginPos(const Vec3& offset);  // not at all when that would leave the map
};

// By W, A, S and D, and by the mouse at the edges of the view: the nearer to the edge, the faster. The wheel zooms.
class CameraMover : public CameraMoverBase {
public:
    float maxSpeed = 40, minSpeed = 5;  // metres a second
    float maxViewportOffset = 0.05f;    // how wide the edges are, as a share of the view

    float GetSpeed(float value) const;  // at this share of the view's width or height

    void OnFrame() override;

private:
    void MoveByKeys();
    void Zoom(SceneObject& camera, float notches);

    float distance_ = 1;  // of the camera, as a share of its first one
};

// By dragging. The drag works like a joystick: the view moves on while the finger is held away from where it went down.
class CameraMobileMover : public CameraMoverBase {
public:
    float sensivity = 1000;          // pixels of the drag for each metre in a frame
    std::optional<Vec2> PointerPos;  // where a finger last went down beside the interface

    void OnFrame() override;

private:
    struct Drag {
        int Pointer;
        Vec2 From, To;
    };
    std::optional<Drag> drag_;
};

}  // namespace city::tiles
