/*
 * Shows the health of the player's companions and tells when one falls or finds no seat. Each
 * frame it matches its own list of members with the session's characters, makes a gauge for
 * whoever has appeared, and then looks at the player's car.
 */
#include "city/npc/CarSlots.h"
#include "city/player/GameplayScreen.h"
#include "city/player/PlayerSession.h"
#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"

namespace city {

COMPONENT(BandPresenter) { field.Inject<&BandPresenter::Construct>(); }

void BandPresenter::Construct(PlayerSession& playerSession) { playerSession_ = playerSession; }

void BandPresenter::OnFrame() {
    const auto& band = playerSession_->CurrentSessionData().TotalCharaterData;
    // Entry 0 has no gauge here, so members_[i - 1] belongs to band[i].
    for (size_t i = 1; i < band.size(); ++i) {
        if (members_.size() < i) members_.emplace_back();
        Watch(members_[i - 1], band[i]);
    }
    row->SetActive(showsHealth &&
                   std::ranges::any_of(members_, [](const Member& member) { return static_cast<bool>(member.Health); }));
    TellWhoHasNoSeat();
}

// Friends without a seat run after the car, and catch up with it where it stands.
void BandPresenter::TellWhoHasNoSeat() {
    auto& band = playerSession_->CurrentSessionData();
    const CharacterSessionData* player = band.CurrentSelectedPlayer();
    auto* car = player && player->WorldNpcRef ? player->WorldNpcRef->Owner().GetInParents<CarSlots>() : nullptr;
    // A car that was told of stays quiet until another full one takes its place in fullCar_, or
    // the message would come in every frame.
    if (!car || car->HasSlots() || fullCar_ == car) return;
    const auto walks = [](const CharacterSessionData& one) {
        return one.WorldNpcRef && one.WorldNpcRef->IsAlive() && one.WorldNpcRef->locationType == NpcLocationType::Outside;
    };
    const auto walking = std::ranges::count_if(band.TotalCharaterData, walks);
    if (walking == 0) return;
    fullCar_ = car;
    screen->Tell(fmt::format("{} of your band found no seat. They follow on foot.", walking), "directions_walk");
}

void BandPresenter::Watch(Member& member, const CharacterSessionData& character) {
    const NpcBehaviourBase* npc = character.WorldNpcRef.Get();
    // Who has not yet appeared gets no gauge. Who had one and is gone goes on below with a health
    // of 0 and so counts as fallen.
    if (!npc && !member.Health) return;
    if (!member.Health) {
        member.Name = npc->Owner().Get<INpcIDProvider>()->ID();
        member.Health = ui::Box(*row).Gauge(member.Name, ui::Tone::Bad);
    }
    const int left = npc ? npc->CurrentHealth() : 0;
    // 30 left of 100 fill 0.3. A full health of 0 is taken as 1, to avoid dividing by zero.
    member.Health->fill = static_cast<float>(left) / static_cast<float>(std::max(character.FullHealth, 1));
    // Only the change from standing to fallen is told, so a member who recovers can be told of
    // again.
    const bool hadFallen = std::exchange(member.HasFallen, left <= 0);
    if (member.HasFallen && !hadFallen) screen->Tell(fmt::format("{} has fallen.", member.Name), "person_off");
}

}  // namespace city
