#include "engine/scene/Describe.h"
#include "engine/ui/Elements.h"
#include "game/screens/KeyPrompt.h"
#include "game/vehicles/PlayerInteraction.h"
#include "game/vehicles/VehicleEnter.h"
#include "game/world/NetPlayer.h"

namespace game {

// Says at the door of a vehicle what E does there.
class DoorPrompt final : public Component {
public:
    void OnFrame() override {
        constexpr float Above = 0.8f;  // m, from the middle of a door
        KeyPrompt& prompt = *Ref(Owner().Get<KeyPrompt>());
        const NetPlayer* player = NetPlayer::LocalNetPlayer->Get();
        const auto* person = player ? player->Owner().Get<PlayerInteraction>() : nullptr;
        const VehicleEnter* door = person ? person->Door() : nullptr;
        prompt.panel->SetShown(door != nullptr);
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
