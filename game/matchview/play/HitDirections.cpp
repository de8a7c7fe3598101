// From where the own character is hit: arcs around the middle of the screen, which turn with the view.
#include "engine/physics/Colliders.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "game/character/CharacterMonitor.h"
#include "game/character/EventBus.h"

namespace game {

struct HitDirections final : CharacterMonitor {
    static constexpr int MostArcs = 4;
    static constexpr float Span = 50;              // degrees of an arc
    static constexpr float Seconds = 2, Fade = 1;  // how long one shows, and fades at the end of that

    struct Arc {
        Ref<ui::Rect> Shape;
        Ref<SceneObject> Attacker;
        Vec3 From{0, 0, 0};
        float SecondsLeft = 0;
    };
    std::vector<Arc> arcs;

    void OnAttachCharacter(SceneObject* character) override {
        if (SceneObject* before = Character()) EventBus::StopListeningOn(*before, *this, "OnHealthDamage");
        if (!character) return;
        EventBus::ListenOn(*character, *this, "OnHealthDamage",
                           [this, character](float, Vec3, Vec3, SceneObject* attacker, Ref<Collider>) {
                               if (attacker && attacker != character) Show(*attacker);
                           });
    }

    // One arc for each attacker, and the oldest for a new one.
    void Show(SceneObject& attacker) {
        auto arc = std::ranges::find(arcs, Ref(attacker), &Arc::Attacker);
        if (arc == arcs.end()) arc = std::ranges::min_element(arcs, {}, &Arc::SecondsLeft);
        arc->Attacker = attacker;
        arc->From = attacker.Position();
        arc->SecondsLeft = Seconds;
    }

    void OnLateFrame() override {
        const SceneCamera* camera = SceneCamera::Main(GetStage());
        for (Arc& arc : arcs) {
            arc.SecondsLeft = std::max(0.0f, arc.SecondsLeft - GetStage().Time.Now().Delta);
            const bool isShown = arc.SecondsLeft > 0 && camera && Character() && CanShowUI();
            arc.Shape->Owner().SetActive(isShown);
            if (!isShown) continue;
            const Vec3 way = arc.From - Character()->Position();
            const float clockwise = std::atan2(way.x, way.z) * RadiansToDegrees - camera->Owner().EulerAngles().y;
            arc.Shape->Owner().SetLocalRotation(AngleAxis(Span / 2 - clockwise, Forward));
            arc.Shape->opacity = std::min(1.0f, arc.SecondsLeft / Fade);
        }
    }
};
COMPONENT(HitDirections) { field.Base<CharacterMonitor>(); }

SCREEN(HitDirections) {
    const ui::Theme& theme = ui::Theme::Current();
    const ui::Box middle = screen.Corner(ui::Corner::Top);
    ui::Rect& rect = middle.Get<ui::Rect>();
    rect.Anchor({0.5f, 0.5f});
    rect.letsPointerThrough = true;
    for (int i = 0; i < HitDirections::MostArcs; ++i) {
        ui::Image& arc = middle.Icon({}, ui::Tone::Bad);
        arc.corner = theme.widestPage;
        arc.ring = theme.smallGap;
        arc.fill = HitDirections::Span / 360;
        arc.fillWay = FillWay::Around;
        ui::Rect& shape = *Ref(arc.Owner().Get<ui::Rect>());
        shape.Anchor({0.5f, 0.5f});
        shape.floats = true;
        shape.size = Vec2(2 * theme.mapSize);
        self.arcs.push_back({.Shape = shape});
        arc.Owner().SetActive(false);
    }
}

}  // namespace game
