#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"
#include "game/vehicles/PlayerInteraction.h"
#include "game/vehicles/Vehicle.h"
#include "game/vehicles/VehicleHealth.h"
#include "game/world/NetPlayer.h"

namespace game {

// What the local player is told about the vehicle that he sits in.
class VehicleUI final : public Component {
public:
    Ref<ui::Panel> panel;
    Ref<ui::Image> healthbar;
    Ref<ui::Label> carNameText, speedText, healthText;

    void OnFrame() override {
        const VehicleSync* vehicle = Seen();
        panel->SetShown(vehicle != nullptr);
        if (!vehicle) return;
        carNameText->text = vehicle->VehicleName;
        speedText->text = fmt::format("{:.0f} km/h", Vehicle::SpeedOf(vehicle->Owner()));
        const VehicleHealth* health = vehicle->Owner().Get<VehicleHealth>();
        const int32_t now = health ? std::max(0, *health->currentHealth) : 0;
        healthbar->fill = static_cast<float>(now) / VehicleHealth::maxHealth;
        healthText->text = fmt::format("Health: {}/{}", std::min(now, VehicleHealth::maxHealth), VehicleHealth::maxHealth);
    }

private:
    static const VehicleSync* Seen() {
        const NetPlayer* player = NetPlayer::LocalNetPlayer->Get();
        const PlayerInteraction* own = player ? player->Owner().Get<PlayerInteraction>() : nullptr;
        return own && own->IsInVehicle() && own->State() != Ride::PullingOut ? own->MyVehicle() : nullptr;
    }
};
COMPONENT(VehicleUI) {}

SCREEN(VehicleUI) {
    const ui::Box corner = screen.Corner(ui::Corner::BottomLeft), column = corner.Plate().Column();
    self.panel = corner.Panel();
    self.carNameText = column.Note({});
    self.speedText = column.Heading({});
    self.healthText = column.Note({});
    self.healthbar = column.Meter("directions_car", ui::Tone::Good);
    self.healthbar->Owner().Parent()->Get<ui::Rect>()->size.x = ui::Theme::Current().numberWidth;
    corner.Object().SetActive(false);
}

}  // namespace game
