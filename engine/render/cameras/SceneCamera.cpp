/*
 * Turns a camera object of the stage into the plain Camera value that drawing works with, and
 * finds the right camera for each use. Pixel coordinates are viewport shares multiplied by
 * PixelSize, so a target texture takes the place of the screen in the aspect and in both
 * conversions. Main looks among cameras without a target and WithTarget among those with one, so
 * no camera is in both. DistanceIfLookedAt builds on Main and View.
 */
#include "engine/render/SceneCamera.h"

#include "engine/base/Screen.h"
#include "engine/render/Texture.h"
#include "engine/render/ViewVolume.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "engine/scene/NamedNumbers.h"
#include "engine/scene/Stage.h"

namespace engine {

COMPONENT(SceneCamera) {
    field("fieldOfView", &SceneCamera::fieldOfView).Range(1, 179).Unit("degrees");
    field("aspect", &SceneCamera::aspect).Range(0.1, 10).Help("None: that of its target, or of the screen");
    field("nearPlane", &SceneCamera::nearPlane).Range(0.001, 100).Unit("m");
    field("farPlane", &SceneCamera::farPlane).Range(1, 100000).Unit("m");
    field("orthographic", &SceneCamera::orthographic).Help("Without perspective");
    field("orthographicSize", &SceneCamera::orthographicSize).Range(0.001, 100000).Unit("m").ShowIf("orthographic");
    field("cullingMask", Named<Layers::Names>(&SceneCamera::cullingMask)).Help("What it shows");
    field("background", &SceneCamera::background).Help("None: the sky");
    field("target", &SceneCamera::target).Help("It draws into this texture, not on the screen");
    field("opensFor", &SceneCamera::opensFor).Help("What hides this object's surroundings is not drawn");
}

Camera SceneCamera::View() const {
    const Vec2 pixels(PixelSize());
    return {.Position = Owner().Position(),
            .Rotation = Owner().Rotation(),
            .FieldOfView = fieldOfView,
            .Aspect = aspect.value_or(pixels.x / pixels.y),
            .Near = nearPlane,
            .Far = farPlane,
            .OrthographicSize = orthographic ? std::optional(orthographicSize) : std::nullopt};
}

std::optional<PlayerInView> SceneCamera::Player() const {
    if (!opensFor) return std::nullopt;
    return PlayerInView{.Feet = opensFor->Position(), .Opening = player.Opening, .Size = player.Size};
}

// At least one pixel each way, since View divides by the height and RayThroughScreen by both: a
// size of 0 would give infinite or undefined numbers.
Int2 SceneCamera::PixelSize() const { return glm::max(target ? target->Size() : Screen::Size(), Int2(1)); }

// Only x and y become pixels; z passes through as ToViewport gave it.
Vec3 SceneCamera::ToScreen(const Vec3& point) const { return ToViewport(point) * Vec3(Vec2(PixelSize()), 1); }

ViewRay SceneCamera::RayThroughScreen(Vec2 pixel) const { return RayThroughViewport(pixel / Vec2(PixelSize())); }

SceneCamera* SceneCamera::Main(const Stage& stage) {
    for (SceneCamera* camera : stage.FindAll<SceneCamera>())
        if (camera->Enabled() && !camera->target && camera->Owner().Tag() == "MainCamera") return camera;
    return nullptr;
}

std::vector<SceneCamera*> SceneCamera::WithTarget(const Stage& stage) {
    std::vector<SceneCamera*> cameras = stage.FindAll<SceneCamera>();
    std::erase_if(cameras, [](const SceneCamera* camera) { return !camera->Enabled() || !camera->target; });
    return cameras;
}

std::optional<float> SceneCamera::DistanceIfLookedAt(const Vec3& place, float radius) {
    constexpr float FarAway = 150;  // metres
    const Stage* stage = Stage::FindCurrent();
    const SceneCamera* camera = stage ? Main(*stage) : nullptr;
    if (!camera) return std::nullopt;
    const Camera eyes = camera->View();
    const float distance = Distance(eyes.Position, place);
    // The cheap distance test comes first, so no volume is built for far places. It measures to
    // the middle of the place: at 160 m a radius of 20 m does not help.
    const bool isSeen = distance <= FarAway && ViewVolume(eyes.ViewProjection()).Touches(place, radius);
    return isSeen ? std::optional(distance) : std::nullopt;
}

}  // namespace engine
