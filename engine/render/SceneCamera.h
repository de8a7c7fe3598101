#pragma once

#include "engine/render/Camera.h"
#include "engine/render/PlayerInView.h"
#include "engine/scene/Component.h"

#include <vector>

namespace engine {

class Texture;

// A camera that looks along its object's z axis. The game is seen through the one on an active object with the tag
// "MainCamera". One with a target draws into that texture instead, without shadows, in every frame in which it is on.
class SceneCamera final : public Component {
public:
    float fieldOfView = 60;
    std::optional<float> aspect;  // none: that of its target, or of the screen
    float nearPlane = 0.3f;
    float farPlane = 1000;
    bool orthographic = false;
    float orthographicSize = 5;       // metres from the middle to the upper border
    uint32_t cullingMask = ~0u;       // the layers that it shows
    std::optional<Color> background;  // none: the sky
    Ref<Texture> target;              // of the format Rgba
    Ref<const SceneObject> opensFor;  // whatever stands high and hides its surroundings is left out of the picture
    // How it opens for that one. A CameraDirector measures him, and closes walls that hide him no more.
    PlayerInView player{.Opening = PlayerInView::WidestOpening};

    std::vector<Ref<const SceneObject>> leavesOut;  // of the picture, with all below them. Their shadows stay
    std::optional<Vec3> seesPastHousesTo;           // houses that hide this place are left out likewise, see LayoutView

    Camera View() const;
    std::optional<PlayerInView> Player() const;  // none when it opens for nobody
    Int2 PixelSize() const;                      // of its target, or of the screen

    // Points of the screen are pixels from the lower left; those of the viewport go from 0 to 1. The z of a result is the
    // distance along the view, negative behind the camera.
    Vec3 ToScreen(const Vec3& point) const;
    Vec3 ToViewport(const Vec3& point) const { return View().ToViewport(point); }
    ViewRay RayThroughScreen(Vec2 pixel) const;
    ViewRay RayThroughViewport(Vec2 point) const { return View().RayThrough(point); }

    static SceneCamera* Main(const Stage& stage);                     // null while there is none
    static std::vector<SceneCamera*> WithTarget(const Stage& stage);  // those that are on
    // How far away the main camera sees that ball. None: it has it not in its picture, or too far away to make it out.
    static std::optional<float> DistanceIfLookedAt(const Vec3& place, float radius);
};

}  // namespace engine
