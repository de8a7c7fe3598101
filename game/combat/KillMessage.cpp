#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Elements.h"
#include "engine/ui/Panel.h"
#include "game/combat/Health.h"
#include "game/world/WorldScreen.h"

namespace game {

static std::string NameOf(const std::string& killer, AttackType kind) {
    if (killer != Target::Nobody) return killer;
    return kind == AttackType::Car ? "Traffic" : kind == AttackType::Plane ? "A fall" : "An accident";
}

// The news of who has killed whom, and with what.
class KillMessage final : public Component {
public:
    void OnStart() override {
        screen_ = GetStage().FindFirst<WorldScreen>();
        Health::OnDeathConfirmed->Add(
            this, [this](const auto& killer, const auto& killed, AttackType kind) { ShowKillMessage(killer, killed, kind); });
    }

    void ShowKillMessage(const std::string& killer, const std::string& killed, AttackType kind) {
        constexpr const char* Names[] = {"Minigun", "Rockets", "Exploded", "Gun", "Car", "Plane"};
        constexpr float LongEnough = 10;  // s
        const auto number = static_cast<size_t>(kind);
        const std::string who = killer == killed  // by his own doing
                                    ? fmt::format("<color=grey>{}</color> has died", ui::Harmless(killed))
                                    : fmt::format("<color=red>{}</color> has killed <color=grey>{}</color>",
                                                  ui::Harmless(NameOf(killer, kind)), ui::Harmless(killed));
        const std::string how = number < std::size(Names) ? Names[number] : std::to_string(number);
        const ui::Toast& toast =
            screen_->news->Say(fmt::format("{} <color=cyan>[{}]</color>", who, how), ui::Tone::Text, LongEnough);
        toast.icon->icon = "dangerous";
        toast.label->hasColorMarks = true;
    }

private:
    Ref<WorldScreen> screen_;
};
COMPONENT(KillMessage) {}

}  // namespace game
