/*
 * Puts a number into the world for each hit or healing and lets it rise, fade and vanish.
 * ShowDamage and ShowHeal choose text, place and color, and Show makes a child object with a label
 * and hands it to a tween. At each step the tween moves the number along with its target, fades it
 * and asks IsSeen whether it may be visible.
 */
#include "game/character/DamagePopups.h"

#include "engine/physics/Queries.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "engine/scene/Stage.h"
#include "engine/scene/Tween.h"
#include "engine/ui/Elements.h"
#include "game/screens/WorldLabel.h"

namespace game {

COMPONENT(DamagePopups) {
    field("id", &DamagePopups::id).Help("By which a MPHealth names it");
    field("damageColor", &DamagePopups::damageColor);
    field("healColor", &DamagePopups::healColor);
    field("lifeTime", &DamagePopups::lifeTime).Range(0, 60).Unit("s");
    field("rise", &DamagePopups::rise).Range(0, 100).Unit("m");
}

// Searches the current stage anew at each call. If two share an id, the first one found is taken.
DamagePopups* DamagePopups::Find(int id) {
    for (DamagePopups* popups : Stage::Current().FindAll<DamagePopups>()) {
        if (popups->id == id) return popups;
    }
    return nullptr;
}

void DamagePopups::ShowDamage(const SceneObject& target, const DamageData& damage) {
    // An infinite or undefined amount has no number to show. Others are rounded to whole ones, so
    // 12.6 reads "13" and 0.4 reads "0".
    if (std::isfinite(damage.Amount)) Show(target, damage.Position, fmt::format("{:.0f}", damage.Amount), damageColor);
}

void DamagePopups::ShowHeal(const SceneObject& target, float amount) {
    constexpr float Height = 1.6f;
    Show(target, target.Position() + Up * Height, fmt::format("+{:.0f}", amount), healColor);
}

// A number on a wall would tell of a fight behind it.
bool DamagePopups::IsSeen(const Vec3& place) const {
    constexpr float Apart = 0.3f;  // metres: the place may lie on the ground
    const SceneCamera* camera = SceneCamera::Main(GetStage());
    if (!camera) return true;
    const Vec3 eye = camera->Owner().Position(), way = place - eye;
    const QueryFilter cover{.Layers = Layers::MaskOf({"Default", "Ground", "Car"}), .Triggers = false, .WorldOf = &Owner()};
    // The ray ends 0.3 m before the place, so that the ground it lies on doesn't count as cover:
    // at 10 m only the first 9.7 m are tested. Nearer than 0.3 m the length stays at 0 and not
    // below.
    return !CastRay(eye, way, std::max(Length(way) - Apart, 0.0f), cover);
}

// It goes along with whoever runs on, but not to where he gets up again.
void DamagePopups::Show(const SceneObject& target, const Vec3& position, const std::string& text, const Color& color) {
    constexpr float Farthest = 1;  // metres in a frame
    SceneObject& popup = GetStage().Create(text, &Owner());
    popup.SetPosition(position);
    const Ref<ui::Label> label = popup.Add<WorldLabel>().label;
    label->Owner().GetInParents<ui::Canvas>()->givesWay = false;  // a second hit follows at once
    label->text = text;
    // Hidden until a step of the tween has placed it and found it in view.
    label->Owner().SetActive(false);
    // The copies of followed, from and place are the tween's memory from one step to the next,
    // which is why the lambda is mutable.
    const auto move = [=, this, &popup, followed = Ref(target), from = target.Position(),
                       place = position](float share) mutable {
        const Vec3 step = followed ? followed->Position() - from : Zero;
        // A runner at 6 m/s moves 0.1 m in a frame of 1/60 s and is followed. A jump of more than
        // 1 m drops the target for good, and the number goes on rising where it last was.
        if (Length(step) > Farthest) followed = nullptr;
        else from += step, place += step;
        popup.SetPosition(place + Up * (rise * share));
        label->color = {color.R, color.G, color.B, color.A * (1 - share)};
        label->Owner().SetActive(IsSeen(popup.Position()));
    };
    StartTween(popup, {.Seconds = lifeTime, .OnComplete = [&popup] { Destroy(&popup); }}, move);
}

}  // namespace game
