#include "engine/net/NetworkPlace.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "game/world/NetPlayer.h"

namespace game {

// Who is near, with the player in the middle and north at the top.
struct MiniMap : Component {
    static constexpr float Range = 60;  // metres from the middle to the rim

    Ref<ui::Panel> panel;
    Ref<SceneObject> ground;

    void OnFrame() override { panel->SetShown(static_cast<bool>(*NetPlayer::LocalNetPlayer)); }
};
COMPONENT(MiniMap) {}

SCREEN(MiniMap) {
    const ui::Box corner = screen.Corner(ui::Corner::TopRight);
    self.ground = corner.RoundPicture().Owner();
    self.panel = corner.Panel();
    self.panel->Owner().SetActive(false);
}

// A player's mark on the map: an arrow for oneself, a dot for others. Bots have none.
struct PlayerMiniMapCircle : Component {
    Ref<ui::Image> PlayerCicle;

    void OnStart() override {
        const NetPlayer& player = *Ref(Owner().Get<NetPlayer>());
        const MiniMap* map = GetStage().FindFirst<MiniMap>();
        if (!map || player.IsBot() || !player.isClient()) return SetEnabled(false);
        const bool isLocal = player.isLocalPlayer();
        PlayerCicle = ui::Box(*map->ground).Icon(isLocal ? "navigation" : "circle", isLocal ? ui::Tone::Accent : ui::Tone::Bad);
        if (!isLocal) PlayerCicle->Owner().SetLocalScale(Vec3(0.5f));
    }

    // Who is further away stands at the rim, so that one sees where to go.
    void OnLateFrame() override {
        const NetPlayer* middle = NetPlayer::LocalNetPlayer->Get();
        const bool isHere = middle && middle->Place() == Owner().Get<NetPlayer>()->Place();
        PlayerCicle->Owner().SetActive(isHere);
        if (!isHere) return;
        const Vec3 way = Owner().Position() - middle->Owner().Position();
        Vec2 onMap = Vec2(way.x, way.z) / MiniMap::Range;
        onMap /= std::max(1.0f, glm::length(onMap));
        const float radius = (ui::Theme::Current().mapSize - ui::Theme::Current().iconSize) / 2;
        PlayerCicle->Owner().Get<ui::Rect>()->position = onMap * radius;
        if (middle == Owner().Get<NetPlayer>())
            PlayerCicle->Owner().SetLocalRotation(AngleAxis(-Owner().EulerAngles().y, Forward));
    }

    void OnDestroy() override {
        if (PlayerCicle) Destroy(&PlayerCicle->Owner());
    }
};
COMPONENT(PlayerMiniMapCircle) {}

}  // namespace game
