#pragma once

#include "city/City.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/SceneObject.h"

namespace engine::ui {
class Button;
}

namespace city::tiles {

class CameraMobileMover;

// What the player of the tile game wants, from whatever device. Each of the clicks is true for one frame.
class TileGameInputBase : public Component {
public:
    virtual bool EscapeClicked() const = 0;  // drop the tile
    virtual bool ActionClicked() const = 0;  // place or remove
    virtual bool RotateClicked() const = 0;
    // The point of the ground that is meant. None while the player points at none, or at the interface.
    virtual std::optional<Vec3> GetMousePosition() const = 0;

    // None for a level ray, and for one that rises.
    static std::optional<Vec3> GroundUnder(const ViewRay& ray);
    std::optional<Vec3> GetCenterOfSceneView() const;  // the ground in the middle of the view

protected:
    std::optional<Vec3> GroundAt(Vec2 pixel) const;
};

// Mouse and keyboard, or a pad, which means what lies in the middle of the view.
class TileGameInput : public TileGameInputBase {
public:
    bool EscapeClicked() const override;
    bool ActionClicked() const override;
    bool RotateClicked() const override;
    std::optional<Vec3> GetMousePosition() const override;
};

// Three buttons on the screen, and a tap on the ground.
class TileGameMobileInput : public TileGameInputBase {
public:
    Ref<CameraMobileMover> cameraMobileMover;  // knows where the finger went down
    Ref<ui::Button> unselectButton, actionButton, rotateButton;

    void SwitchButtons(bool isActive);
    void SwitchAction(bool isActive, std::string_view label);
    void SwitchUnselect(bool isActive);

    bool EscapeClicked() const override;  // also by the key
    bool ActionClicked() const override { return actionClicked_; }
    bool RotateClicked() const override { return rotateClicked_; }
    std::optional<Vec3> GetMousePosition() const override;

    void OnCreate() override;
    void OnLateFrame() override { escapeClicked_ = actionClicked_ = rotateClicked_ = false; }

private:
    bool escapeClicked_ = false, actionClicked_ = false, rotateClicked_ = false;
};

}  // namespace city::tiles
