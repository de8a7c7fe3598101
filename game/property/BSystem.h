#pragma once

#include "engine/scene/SceneObject.h"
#include "game/property/PlacementModule.h"
#include "game/screens/Attention.h"

namespace engine {
struct Hit;
}
namespace engine::ui {
class Label;
class Panel;
}  // namespace engine::ui

namespace game {

class BSystemUI;
class PlaceableObject;

// The local player's hands while he builds: it aims, shows what he has chosen where it would stand, and asks his
// PlacementModule for it. It lies below the player, and has his keys from the moment at which something is chosen.
class BSystem final : public Component {
public:
    Ref<SceneObject> preview;                       // below which the chosen thing shows
    std::string material, editMaterial;             // of a new thing, and of one that is being moved
    std::string refusedMaterial;                    // of either, where it can't stand
    std::vector<Ref<PlaceableSO>> digitPlaceables;  // on the keys 1 to 9

    Ref<PlaceableSO> currentPlaceableSO;  // none: nothing is chosen
    Event<> OnCurrentPlaceableSOChangedAction;
    bool canPlace = false;  // what is chosen, at this place:
    Vec3 position{0, 0, 0};
    Quat rotation = Identity;

    Ref<ui::Panel> keys;
    Ref<ui::Label> chosen, placeKey, menuKey, sellKey, escapeKey;

    void Choose(PlaceableSO* kind);  // null: he has built enough
    std::string WhereToBuild() const;
    bool IsEditing() const { return static_cast<bool>(editTarget_); }

    void OnCreate() override;
    void OnFrame() override;
    void OnDisable() override { PutAway(); }

private:
    bool HasHandsFree() const;
    bool WasPressed(DeviceButton button) const;
    bool WantsBack() const;
    bool WantsTurn() const;
    bool WantsToSell();
    Vec3 Head() const;
    Vec3 StartOfAim(const SceneObject& eye) const;
    bool LooksPast(const SceneObject& object) const;
    std::optional<Hit> FindAim() const;
    void FindPlace(const Hit& aim);  // where the chosen thing would stand
    void ShowPreview(bool isShown) const;
    const SceneObject* NearestSnap(const Hit& hit) const;
    std::optional<Vec3> FreeTileBefore(const Hit& hit) const;
    std::optional<Vec3> TileAboveStairs(const Hit& hit) const;
    int SnapLayer() const;
    Vec3 InGrid(const Vec3& point) const;
    bool IsInView() const;
    bool IsUpstairs() const;
    bool IsAbovePlace(const PlaceableObject& building) const;
    std::string WhyNot() const;  // empty when it can stand there
    std::string WhatGoes() const;
    void OfferToMove(const Hit& aim);
    void TakeUp(PlaceableObject& building);
    void Build(const std::optional<Hit>& aim);
    bool StandsThereAlready() const;
    PlaceableObject* OwnBuilding(const SceneObject& target) const;
    static std::string WhoBuilt(const PlaceableObject& building);
    void UseWhatIsShown();
    void Place();
    bool IsOnItsWay() const;
    void Sell();
    void PutAway();
    void ShowModel(PlaceableSO* kind);
    void ShowKeys() const;
    void ShowAim(const std::string& note) const;

    Ref<PlacementModule> player_;
    Ref<BSystemUI> menu_;
    Ref<PlaceableObject> editTarget_;  // hidden meanwhile
    Ref<PlaceableSO> shown_;           // what is chosen, or the next flight of those stairs
    Attention building_;
    PlacementModule::Room room_;  // for what is chosen, at this place and in this frame
    struct {
        Ref<PlaceableSO> Kind;
        Vec3 Position{0, 0, 0};
        double At = -1000;  // s
    } ordered_;
    bool isOnSnap_ = false, isAimAtOwnGround_ = false, isBlocked_ = false;
    std::optional<float> secondsToSell_;  // while he holds the key
    float turn_ = 0;                      // degrees: the player's own, on top of that of what it snaps to
};

}  // namespace game
