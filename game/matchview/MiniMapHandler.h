#pragma once

#include "engine/render/Texture.h"
#include "game/character/CharacterMonitor.h"
#include "game/matchview/MapOutline.h"

namespace engine {
class SceneCamera;
}
namespace engine::ui {
class Image;
class Panel;
class Rect;
}  // namespace engine::ui

namespace game {

// Something that the map shows.
struct MiniMapData {
    Ref<SceneObject> Owner;
    std::string Icon;
    bool RotateWithObject = false;
    Int3 Up{0, 1, 0};    // the owner's axis about which it turns, with its sign; y counts before z, and z before x
    float Rotation = 0;  // degrees, added to that
    Vec2 Size{20, 20};
    int Order = 0;             // a larger one lies in front
    bool ClampIcon = true;     // it stays at the border while its owner is beyond that ...
    float HideDistance = 100;  // m, but not so far from the local player
};

// A mark on the map.
class MiniMapUIObject final : public Component {
public:
    MiniMapData Data;

    void SetColor(const Color& color);
};

// The map of a match around the local character, in a corner of the screen. A camera above the scene draws it, or it is a
// prepared picture. It has a mark for each MiniMapSceneObject.
class MiniMapHandler final : public CharacterMonitor {
public:
    Ref<const Texture> borderTexture;    // behind the map; none: a plain plate
    bool useBorderAsMapTexture = false;  // only that is seen, and not the ground
    float borderOpacity = 1, mapOpacity = 1;
    Vec3 mapScale{1, 1, 1};
    std::vector<MapOutline> shapes{MapOutline::Round(), MapOutline::Square()};  // at whose border marks stop
    int shapeIndex = 0;

    // A prepared picture, in which two points are known.
    bool useBakedMap = false;
    Ref<const Texture> bakedMap;
    Vec2 bakedMapSize{512, 512};                              // on the screen, in canvas units
    bool moveMap = true;                                      // so that the local character stays in the middle
    Vec2 uiAnchorReferenceA{0, 0}, uiAnchorReferenceB{0, 0};  // canvas units from the picture's middle
    Ref<SceneObject> worldAnchorReferenceA, worldAnchorReferenceB;

    // The camera above the scene.
    uint32_t renderLayers = ~0u;
    Vec3 cameraOffset{0, 20, 0};  // m, from the local character
    float cameraRenderSize = 15;  // m, from the middle to the upper border
    float cameraFarClipPlane = 30;
    Vec3 cameraRotation{90, 0, 0};
    bool rotateMapWithLocalPlayer = false;

    Ref<ui::Panel> panel;
    Ref<ui::Rect> border, mask, map;
    Ref<ui::Image> picture;

    static MiniMapHandler* Instance();

    MiniMapUIObject& RegisterMapObject(const MiniMapData& data);
    void UnregisterMapObject(MiniMapUIObject& icon);
    void LockCamPosition(bool isLocked);  // it shows the middle of the scene, instead of following the character

    void OnCreate() override;
    void OnLateFrame() override;

protected:
    void OnAttachCharacter(SceneObject* character) override;

private:
    const SceneObject* Followed() const { return isLocked_ ? nullptr : localPlayer_.Get(); }
    const MapOutline* Shape() const;  // null without one
    void SortIcons();
    void TakeShape();
    void AimCamera();
    void FitPicture();
    float BakedRatio() const;
    Vec2 PlaceOnMap(const Vec3& position) const;
    void Place(const MiniMapUIObject& icon) const;
    float AngleOf(const MiniMapUIObject& icon) const;

    Ref<SceneCamera> camera_;
    Texture drawn_;  // by the camera
    Ref<SceneObject> localPlayer_;
    std::vector<Ref<MiniMapUIObject>> icons_;
    Vec2 maskSize_{0, 0};  // canvas units
    bool isLocked_ = false;
};

}  // namespace game
