// What a player reads of the own character: health, rounds, and what a key would do right now.
#include "engine/input/KeyNames.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "engine/ui/HurtFlash.h"
#include "game/character/CharacterMonitor.h"
#include "game/character/CharacterShooting.h"
#include "game/character/DetectObjectAbility.h"
#include "game/character/MPHealth.h"

namespace game {

// Refreshes the display from the character in each frame and keeps no copy of its numbers. The
// offer is set before the return for a missing character, so it empties as soon as there is none;
// the other texts keep their last content, and the panel is told to hide. SCREEN below builds the
// widgets and fills the references that OnFrame uses.
class CharacterHud final : public CharacterMonitor {
public:
    Ref<ui::Panel> panel;
    Ref<ui::Image> health;
    Ref<ui::Label> healthText, weapon, rounds, offer;

    void OnFrame() override {
        const SceneObject* character = Character();
        panel->SetShown(character && CanShowUI());
        offer->text = character && CanShowUI() ? WhatAKeyWouldDo(*character) : "";
        offer->Owner().Parent()->SetActive(!offer->text.empty());
        if (!character) return;
        const MPHealth* body = character->Get<MPHealth>();
        if (const Attribute* points = body ? body->HealthAttribute() : nullptr) {
            // Rounded up, so that a living character never reads 0: a health of 0.4 shows as 1,
            // while the meter below uses the exact value.
            const float left = std::ceil(points->Value());
            // It gets the rounded number, so a drop from 80.6 to 80.2 is no change here: both are
            // 81.
            hurt_.Watch(static_cast<int>(left), GetStage().Time.Now().Delta);
            health->fill = points->Value() / points->Max;
            healthText->text = fmt::format("Health: {:.0f}", left);
        }
        if (const CharacterShooting* shooting = character->Get<CharacterShooting>()) ShowWeapon(*shooting);
    }

private:
    static std::string WhatAKeyWouldDo(const SceneObject& character) {
        // Only one offer is shown: that of the first ability that has detected something.
        for (const DetectObjectAbility* ability : character.GetAll<DetectObjectAbility>()) {
            if (!ability->Detected()) continue;
            const std::string key = KeysInHand(fmt::format("{}|West", NameOf(ability->key)));
            return fmt::format("{}: {}", key, ability->AbilityMessage());
        }
        return {};
    }
    void ShowWeapon(const CharacterShooting& shooting) {
        const CharacterWeapon* held = shooting.Held();
        // With empty hands the object around the counter is hidden, so the count of the last
        // weapon, which stays in the text, isn't seen.
        rounds->Owner().Parent()->SetActive(held != nullptr);
        // The empty hand is asked about first, as there is no name to read without a weapon.
        weapon->text = !held ? "" : shooting.IsReloading() ? "Reloading" : held->displayName;
        if (held) rounds->text = fmt::format("{} / {}", shooting.Rounds(), shooting.SpareRounds());
    }

    ui::HurtFlash hurt_;
};
COMPONENT(CharacterHud) { field.Base<CharacterMonitor>(); }

SCREEN(CharacterHud) {
    const ui::Box corner = screen.Corner(ui::Corner::Bottom);
    self.panel = corner.Panel();
    self.offer = corner.Plate().Heading({});
    const ui::Box row = corner.Plate().Columns();
    const ui::Box body = row.Column(), hands = row.Column();
    self.healthText = body.Note({});
    self.health = body.Meter("favorite", ui::Tone::Bad);
    self.health->Owner().Parent()->Get<ui::Rect>()->size.x = ui::Theme::Current().numberWidth;
    self.weapon = hands.Note({});
    self.rounds = hands.Counter("adjust", {});
    corner.Object().SetActive(false);
}

}  // namespace game
