#include "engine/scene/Describe.h"
#include "engine/ui/Elements.h"
#include "game/screens/KeyPrompt.h"
#include "game/vehicles/PlayerInteraction.h"
#include "game/vehicles/VehicleEnter.h"
#include "game/world/NetPlayer.h"
#include "game/world/Situation.h"

namespace game {

// Says at the door of a vehicle what E does there, and that cars of the traffic are locked.
class DoorPrompt final : public Component {
public:
    void OnFrame() override {
        constexpr float Above = 1.3f;  // m, from the middle of a door: over the head of who stands before it
        KeyPrompt& prompt = *Ref(Owner().Get<KeyPrompt>());
        const NetPlayer* player = NetPlayer::LocalNetPlayer->Get();
        const auto* person = player ? player->Owner().Get<PlayerInteraction>() : nullptr;
        const Situation* now = player ? player->Owner().Get<Situation>() : nullptr;
        const VehicleEnter* door = person && (!now || now->Offers(Usable::Vehicle)) ? person->Door() : nullptr;
        const bool usesOther = now && now->UsedWith(Key::E), isLocked = person && !usesOther && person->LockedCar();
        prompt.panel->SetShown(door || isLocked);
        prompt.cap->SetActive(!isLocked);
        if (isLocked) {
            Owner().SetPosition(*person->LockedCar() + Up * Above);
            prompt.label->text = "Locked";
        }
        if (!door) return;
        Owner().SetPosition(door->Owner().Position() + Up * Above);
        prompt.label->text = TextFor(*door->vehicle, door->SeatToAskFor());
    }

private:
    static std::string TextFor(const VehicleSync& vehicle, int32_t seatID) {
        if (!vehicle.seats[seatID].DriverSeat) return "Passenger seat";
        if (!vehicle.Driver()) return fmt::format("Get in ({})", vehicle.VehicleName);
        return fmt::format("Pull out {}", vehicle.DriverUsername->empty() ? "the driver" : *vehicle.DriverUsername);
    }
};
COMPONENT(DoorPrompt) {}

}  // namespace game
