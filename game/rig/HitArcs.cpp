#include "game/rig/HitArcs.h"

#include "engine/render/ScreenArrow.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"

namespace game {

static constexpr float SpanOfArc = 50;  // degrees

COMPONENT(HitArcs) {}

SCREEN(HitArcs) {
    const ui::Theme& theme = ui::Theme::Current();
    const ui::Box middle = screen.Corner(ui::Corner::Top);
    ui::Rect& rect = middle.Get<ui::Rect>();
    rect.Anchor({0.5f, 0.5f});
    rect.letsPointerThrough = true;
    for (HitArcs::Arc& arc : self.arcs) {
        ui::Image& image = middle.Icon({}, ui::Tone::Bad);
        image.corner = theme.widestPage;
        image.ring = theme.smallGap;
        image.fill = SpanOfArc / 360;
        image.fillWay = FillWay::Around;
        arc.Shape = image.Owner().Get<ui::Rect>();
        arc.Shape->Anchor({0.5f, 0.5f});
        arc.Shape->floats = true;
        arc.Shape->size = Vec2(2 * theme.mapSize);
        image.Owner().SetActive(false);
    }
}

// One arc for each attacker, and the oldest for a new one.
void HitArcs::Show(const SceneObject& victim, const SceneObject& attacker) {
    constexpr float Seconds = 2;
    auto arc = std::ranges::find(arcs, &attacker, [](const Arc& one) { return one.Attacker.Get(); });
    if (arc == arcs.end()) arc = std::ranges::min_element(arcs, {}, &Arc::SecondsLeft);
    *arc = {arc->Shape, victim, attacker, attacker.Position(), Seconds};
}

void HitArcs::OnLateFrame() {
    constexpr float Fade = 1;  // seconds, at the end
    const SceneCamera* camera = SceneCamera::Main(GetStage());
    for (Arc& arc : arcs) {
        arc.SecondsLeft = std::max(0.0f, arc.SecondsLeft - GetStage().Time.Now().Delta);
        const bool isShown = arc.SecondsLeft > 0 && camera && arc.Victim;
        arc.Shape->Owner().SetActive(isShown);
        if (!isShown) continue;
        const float clockwise = DegreesOfArrow(arc.From - arc.Victim->Position(), *camera);
        arc.Shape->Owner().SetLocalRotation(AngleAxis(SpanOfArc / 2 - clockwise, Forward));
        arc.Shape->opacity = std::min(1.0f, arc.SecondsLeft / Fade);
    }
}

}  // namespace game
