#pragma once

#include "engine/relay/RoomView.h"
#include "game/Game.h"

namespace engine::ui {
class Image;
class Label;
class ToastColumn;
}  // namespace engine::ui

namespace game {

// How a weapon looks in the news.
struct WeaponIconData {
    std::string WeaponName;        // a part of the weapon's name; empty: any weapon
    Ref<const SceneObject> Model;  // a template, of which a picture is shown
    std::string Icon;              // without a model
};

// A line of the news: who has killed whom, and with what.
class MPKillInfoContainer final : public Component {
public:
    Ref<ui::Label> attackerText, targetText;
    Ref<ui::Image> attackerWeaponImage;

    void SetKillData(const std::string& attacker, const WeaponIconData& weapon, const std::string& target);
};

// The news of who was killed, the latest on top. On the master client it hears "ReportMPKill" (names of the attacker, the
// weapon and the target) and tells the others.
class MPKillFeed final : public Component {
public:
    float killInfoLifeTime = 2;                  // s; 0: until there are too many
    std::vector<WeaponIconData> weaponIconData;  // the first one that fits counts; without any, nothing is shown

    Ref<ui::ToastColumn> news;

    void Tell(std::string line);  // other news, on this peer alone
    void ReportKill(const std::string& attacker, const std::string& weapon, const std::string& target);
    void ReportKillRPC(const std::string& attacker, const std::string& weapon, const std::string& target,
                       const RoomMessage& message);

    void OnStart() override;

private:
    float SecondsOfLine() const;
    void Show(const std::string& attacker, const std::string& weapon, const std::string& target);
};

}  // namespace game
