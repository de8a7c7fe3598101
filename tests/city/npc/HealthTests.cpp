#include "city/npc/Health.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

#include <gtest/gtest.h>

namespace city {

struct HealthNotes : HealthBaseWithDelay {
    std::string Notes;
    void OnStart() override {
        OnDeath.Add(this, [this](HealthBehaviourBase&) { Notes += "death "; });
        OnDeathEffectFinished.Add(this, [this](HealthBehaviourBase&) { Notes += "gone "; });
    }
    void HandleHitReaction(const Vec3&, const Vec3& force) override { Notes += force == Zero ? "touch " : "hit "; }
};
COMPONENT(HealthNotes) {}

namespace {

TEST(Health, FallsRisesAndEndsOnce) {
    Stage stage;
    auto& health = stage.Create("Somebody").Add<HealthNotes>();
    stage.Frame();
    const struct { int Damage, Left; } blows[] = {{3, 1}, {-2, 3}, {-9, 4}, {9999, 0}, {1, 0}, {-5, 0}};
    for (const auto& [damage, left] : blows) {
        health.TakeDamage(damage, Up, damage == 3 ? Forward * 5.0f : Zero);
        EXPECT_EQ(health.CurrentHealth(), left) << damage;
    }
    EXPECT_EQ(health.Notes, "hit touch touch death ");
    for (int frame = 0; frame < 40; ++frame) stage.Frame(0.1f);
    EXPECT_EQ(health.Notes, "hit touch touch death gone ");

    health.Owner().SetActive(false);
    health.Owner().SetActive(true);
    EXPECT_EQ(health.CurrentHealth(), 4) << "out of its pool";
    health.Initialize(9999);
    health.TakeDamage(1);
    EXPECT_EQ(health.CurrentHealth(), 9998) << "more than the greatest health raises that";
}

}  // namespace
}  // namespace city
