#pragma once

#include "game/character/CharacterMonitor.h"
#include "game/screens/Attention.h"

namespace engine::ui {
class Button;
class Panel;
}  // namespace engine::ui

namespace game {

// A zone in which players can appear.
struct SpawnData {
    std::string Name;
    int Grouping = -1;                     // of its spawn points
    Ref<SceneObject> ReferenceSpawnPoint;  // one of them; the zone is on offer while it is active

    bool IsOnOffer() const;
};

// Lets a player choose where to enter a match with objectives, and where to come back after each death. The map is large
// meanwhile.
class MPSpawnPointSelector final : public CharacterMonitor {
public:
    bool hideIfNoObjectives = true;
    float cameraRenderSize = 250;  // m, from the middle of the map to its upper border
    Vec3 mapScale{2, 2, 1};
    std::vector<SpawnData> availableSpawnZones;
    bool syncRespawnerGrouping = true;  // the zone that was chosen also counts for the next respawn

    Ref<ui::Panel> panel;
    Ref<ui::Button> home;
    std::vector<Ref<ui::Button>> zones;

    bool CanShowUI() const override;

    void OnStart() override;
    void OnFrame() override;
    void OnDisable() override { Show(false); }

protected:
    void OnAttachCharacter(SceneObject* character) override;

private:
    struct MapView {
        float RenderSize;
        Vec3 Scale;
    };
    void OnClick(int grouping);
    void EnterMatch(int grouping);
    void Show(bool isShown);

    Attention attention_;              // while it is open
    float secondsUntilAnswer_ = 0;     // to the wish to enter the match
    std::optional<MapView> usualMap_;  // while it is large
};

}  // namespace game
