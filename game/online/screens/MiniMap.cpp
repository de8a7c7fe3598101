#include "engine/net/NetworkPlace.h"
#include "engine/net/Networked.h"
#include "engine/physics/Colliders.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "game/screens/Attention.h"
#include "game/screens/KeyPrompt.h"
#include "game/world/NetPlayer.h"
#include "game/world/Situation.h"

namespace game {

// The blocks of the city and who is near, with the player in the middle and north at the top.
struct MiniMap : Component {
    Ref<ui::Panel> panel;
    Ref<SceneObject> ground;

    void OnCreate() override {
        // The city is made by a start hook, after the player.
        NetPlayer::OnLocalPlayerStarted->Add(this, [this] { isOutdated_ = true; });
    }
    void OnFrame() override {
        const NetPlayer* player = NetPlayer::LocalNetPlayer->Get();
        panel->SetShown(player && Attention::IsScreenFree());
        if (player && std::exchange(isOutdated_, false)) DrawBlocks(*player);
    }
    void OnLateFrame() override {
        const NetPlayer* player = NetPlayer::LocalNetPlayer->Get();
        if (player && blocks_) blocks_->position = OnMap(-player->Owner().Position());
    }

    static float UnitsPerMetre() {
        constexpr float Range = 60;  // metres from the middle to the rim
        return ui::Theme::Current().mapSize / 2 / Range;
    }
    static Vec2 OnMap(const Vec3& way) { return Vec2(way.x, way.z) * UnitsPerMetre(); }

private:
    // A block is as large as its colliders.
    void DrawBlocks(const NetPlayer& player) {
        if (blocks_) Destroy(&blocks_->Owner());
        if (!player.Place()) return;
        const auto add = [&](const char* name, SceneObject& parent) -> ui::Rect& {
            ui::Rect& rect = GetStage().Create(name, &parent).Add<ui::Rect>();
            rect.Anchor({0.5f, 0.5f});
            return rect;
        };
        blocks_ = add("Blocks", *ground);
        blocks_->Owner().SetSiblingIndex(0);
        for (const SceneObject* block : player.Place()->FindAllWithTag("Block")) {
            for (const Collider* ground : block->GetAll<Collider>()) {
                const SolidBounds bounds = ground->Bounds();
                ui::Rect& rect = add("Block", blocks_->Owner());
                rect.position = OnMap((bounds.Min + bounds.Max) / 2.0f);
                rect.size = OnMap(bounds.Max - bounds.Min);
                rect.Owner().Add<ui::Image>().color = ui::Theme::Current().control;
            }
        }
    }

    Ref<ui::Rect> blocks_;
    bool isOutdated_ = false;
};
COMPONENT(MiniMap) {}

SCREEN(MiniMap) {
    const ui::Box corner = screen.Corner(ui::Corner::TopRight);
    self.ground = corner.RoundPicture().Owner();
    self.ground->Add<PromptsStayBelow>();
    self.panel = corner.Panel();
    self.panel->Owner().SetActive(false);
}

// The mark of whatever it lies on. What is further away stands at the rim, so that one sees where to go.
struct MapMark {
    Ref<ui::Image> Picture;

    void Show(const SceneObject& of) const {
        const NetPlayer* middle = NetPlayer::LocalNetPlayer->Get();
        const bool isHere = middle && middle->Place() == NetworkPlace::Of(of) && of.IsActive() && !RidesAlong(of, *middle);
        Picture->Owner().SetActive(isHere);
        if (!isHere) return;
        const float rim = (ui::Theme::Current().mapSize - ui::Theme::Current().iconSize) / 2;
        const Vec2 place = MiniMap::OnMap(of.Position() - middle->Owner().Position());
        Picture->Owner().Get<ui::Rect>()->position = place / std::max(1.0f, glm::length(place) / rim);
    }
    void Remove() const {
        if (Picture) Destroy(&Picture->Owner());
    }

private:
    // His vehicle, and whoever sits beside him: their marks would only blur his own arrow.
    static bool RidesAlong(const SceneObject& of, const NetPlayer& player) {
        constexpr float InOneVehicle = 6;  // metres
        const Situation* now = player.Owner().Get<Situation>();
        return &of != &player.Owner() && now && now->inCar && Distance(of.Position(), player.Owner().Position()) < InOneVehicle;
    }
};

// A player has an arrow for himself, and a dot for others. Bots have none.
struct PlayerMiniMapCircle : Component {
    MapMark Mark;

    void OnStart() override {
        const NetPlayer& player = *Ref(Owner().Get<NetPlayer>());
        const MiniMap* map = GetStage().FindFirst<MiniMap>();
        if (!map || player.IsBot() || !player.isClient()) return SetEnabled(false);
        const bool isLocal = player.isLocalPlayer();
        Mark.Picture =
            ui::Box(*map->ground).Icon(isLocal ? "navigation" : "circle", isLocal ? ui::Tone::Accent : ui::Tone::Bad);
        if (!isLocal) Mark.Picture->Owner().SetLocalScale(Vec3(0.5f));
    }
    void OnLateFrame() override {
        const NetPlayer& player = *Owner().Get<NetPlayer>();
        Mark.Show(Owner());
        if (player.isLocalPlayer()) Mark.Picture->Owner().SetLocalRotation(AngleAxis(-Owner().EulerAngles().y, Forward));
    }
    void OnDestroy() override { Mark.Remove(); }
};
COMPONENT(PlayerMiniMapCircle) {}

// A thing that players look for.
struct MiniMapMark : Component {
    std::string icon = "place";
    MapMark Mark;

    void OnStart() override {
        const MiniMap* map = GetStage().FindFirst<MiniMap>();
        if (!map) return SetEnabled(false);
        Mark.Picture = ui::Box(*map->ground).Icon(icon);
    }
    void OnLateFrame() override { Mark.Show(Owner()); }
    void OnDisable() override {
        if (Mark.Picture) Mark.Picture->Owner().SetActive(false);
    }
    void OnDestroy() override { Mark.Remove(); }
};
COMPONENT(MiniMapMark) { field("icon", &MiniMapMark::icon); }

}  // namespace game
