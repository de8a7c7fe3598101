#pragma once

#include "game/character/Damage.h"

namespace game {

// Shows damage and healing as numbers that rise and fade over whom they concern.
class DamagePopups final : public Component {
public:
    int id = 0;  // by which a MPHealth names it
    Color damageColor{1, 0.25f, 0.2f}, healColor{0.3f, 0.9f, 0.4f};
    float lifeTime = 1;  // s
    float rise = 0.8f;   // m

    static DamagePopups* Find(int id);  // null when there is none

    void ShowDamage(const SceneObject& target, const DamageData& damage);
    void ShowHeal(const SceneObject& target, float amount);

private:
    bool IsSeen(const Vec3& place) const;
    void Show(const SceneObject& target, const Vec3& position, const std::string& text, const Color& color);
};

}  // namespace game
