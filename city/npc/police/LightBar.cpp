/*
 * Lights a car's lamps in turn and runs its siren while the car is under way. Each frame works
 * both out anew from the clock, the owner's health and the time of the last drive, so no lamp
 * counter has to be kept in step.
 */
#include "city/npc/LightBar.h"

#include "city/npc/Health.h"
#include "engine/physics/RigidBody.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

COMPONENT(LightBar) {
    field("lamps", &LightBar::lamps);
    field("siren", &LightBar::siren);
    field("secondsEach", &LightBar::secondsEach).Range(0.01, 10).Unit("s");
}

void LightBar::CopyLampsTo(SceneObject& car) const {
    auto& copy = car.Add<LightBar>();
    copy.secondsEach = secondsEach;
    // Empty entries are dropped here, so the copy may have a shorter round than its source.
    for (const Ref<SceneObject>& lamp : lamps)
        if (lamp) copy.lamps.emplace_back(car.GetStage().Copy(*lamp, &car));
}

// A short halt is part of the way. Once the car has come and stands, one hears the fight.
bool LightBar::IsOnItsWay() {
    constexpr float Walking = 2;       // m/s
    constexpr double LongestHalt = 3;  // seconds
    const auto* body = Owner().Get<RigidBody>();
    const double now = GetStage().Time.Now().Elapsed;
    // Before the first drive lastDrive_ is empty and the siren stays silent. A car last fast at 10
    // s counts as under way until 13 s.
    if (body && Length(body->Velocity()) > Walking) lastDrive_ = now;
    return lastDrive_ && now - *lastDrive_ < LongestHalt;
}

void LightBar::OnFrame() {
    const auto* health = Owner().Get<IHealth>();
    const bool works = !health || health->IsAlive();
    if (siren) siren->SetActive(works && IsOnItsWay());
    if (lamps.empty()) return;
    // With 0.5 s each and three lamps, 1.7 s gives 3 % 3 = 0, the first lamp. The return above
    // keeps an empty list from dividing by zero.
    const auto turn = static_cast<size_t>(GetStage().Time.Now().Elapsed / secondsEach) % lamps.size();
    for (size_t i = 0; i < lamps.size(); ++i)
        if (lamps[i]) lamps[i]->SetActive(works && i == turn);
}

}  // namespace city
