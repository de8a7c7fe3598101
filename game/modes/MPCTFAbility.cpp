/*
 * Turns a character's contact with triggers into requests to pick up or capture a flag. Enter and
 * stay both lead to Touch, which acts for living players only: one without a flag takes a loose
 * one, and a carried flag is captured in a zone of the player's own team. Who carries what is read
 * from the flags each time, so the ability keeps no copy of it that could go stale.
 */
#include "game/modes/MPCTFAbility.h"

#include "engine/base/Uptime.h"
#include "engine/physics/Colliders.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/character/CharacterLocomotion.h"
#include "game/match/MPPlayer.h"
#include "game/modes/MPDMCaptureZoneCTF.h"
#include "game/modes/MPDMObjectiveCTF.h"

namespace game {

COMPONENT(MPCTFAbility) {
    field.Base<CharacterAbility>();
    field("carryPosition", &MPCTFAbility::carryPosition)
        .Help("Of a flag; none: \"FlagCarryPosition\" below the character, or else 3 m above it");
    field("captureZoneTag", &MPCTFAbility::captureZoneTag);
    field("pickupTag", &MPCTFAbility::pickupTag);
}

void MPCTFAbility::OnCreate() {
    constexpr const char* Name = "FlagCarryPosition";
    constexpr float Height = 3;
    if (!carryPosition) carryPosition = Owner().FindBelow(Name);
    if (carryPosition) return;
    carryPosition = GetStage().Create(Name, &Owner());
    carryPosition->SetLocalPosition(Up * Height);
}

MPDMObjectiveCTF* MPCTFAbility::CarryingFlag() const {
    const MPPlayer* player = Owner().Get<MPPlayer>();
    for (MPDMObjectiveCTF* flag : GetStage().FindAll<MPDMObjectiveCTF>()) {
        if (player && flag->Carrier() == player->ID) return flag;
    }
    return nullptr;
}

// It asks again while the player stays there: the master client may see it further away for a moment.
void MPCTFAbility::Touch(Collider& other) {
    constexpr double Pause = 0.25;  // s
    const std::string& tag = other.Owner().Tag();
    const MPPlayer* player = Owner().Get<MPPlayer>();
    if ((tag != captureZoneTag && tag != pickupTag) || !IsActive() || !player || !Character().IsAlive()) return;
    // At most four requests a second. Only a request moves the time on, so a touch that asks for
    // nothing doesn't delay the next one.
    if (Uptime() < nextQuestion_) return;
    MPDMObjectiveCTF* carried = CarryingFlag();
    const MPDMCaptureZoneCTF* zone = other.Owner().Get<MPDMCaptureZoneCTF>();
    MPDMObjectiveCTF* touched = other.Owner().Get<MPDMObjectiveCTF>();
    if (carried && zone && zone->Team() == player->TeamNumber()) carried->CaptureFlag();
    else if (!carried && touched && !touched->IsCarried()) touched->Pickup(*player);
    else return;
    nextQuestion_ = Uptime() + Pause;
}

}  // namespace game
