#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"
#include "game/screens/Attention.h"
#include "game/screens/WarningTextManager.h"
#include "game/vehicles/AeroplaneController.h"
#include "game/vehicles/AeroplaneUserControl.h"
#include "game/vehicles/AeroplaneWeapons.h"
#include "game/vehicles/CarController.h"
#include "game/vehicles/PlayerInteraction.h"
#include "game/vehicles/VehicleHealth.h"
#include "game/world/NetPlayer.h"

namespace game {

// What the local player is told about the vehicle that he sits in, and which keys move it.
class VehicleUI final : public Component {
public:
    Ref<ui::Panel> panel, carKeys, aeroplaneKeys, passengerKeys;
    Ref<SceneObject> flight;                          // what only a pilot needs
    Ref<SceneObject> sirenKey;                        // only police cars have one
    Ref<SceneObject> whereToDrive;                    // for who waits beside an empty driver's seat
    std::vector<Ref<SceneObject>> fourAxes, twoAxes;  // what steers, by the aeroplane's control
    std::vector<Ref<ui::Label>> exitKeys;
    Ref<ui::Image> healthbar, healthIcon, powerBar;
    Ref<ui::Label> carNameText, speedText, healthText, weaponText;

    void OnFrame() override {
        const VehicleSync* vehicle = Seen();
        const Vehicle* driven = vehicle ? vehicle->Owner().Get<Vehicle>() : nullptr;
        const bool drives = driven && driven->canDrive;
        const AeroplaneController* aeroplane = drives ? vehicle->Owner().Get<AeroplaneController>() : nullptr;
        const CarController* car = drives ? vehicle->Owner().Get<CarController>() : nullptr;
        panel->SetShown(vehicle != nullptr);
        carKeys->SetShown(drives && !aeroplane && Attention::IsFree());
        aeroplaneKeys->SetShown(drives && aeroplane && Attention::IsFree());
        passengerKeys->SetShown(vehicle && !drives && IsPassenger(*vehicle) && Attention::IsFree());
        sirenKey->SetActive(car && car->isPoliceCar);
        const VehicleHealth* health = vehicle ? vehicle->Owner().Get<VehicleHealth>() : nullptr;
        const bool burns = health && health->Burns();
        if (std::exchange(burnt_, burns) != burns) {
            if (burns) WarningTextManager::Instance().ShowWarning("The car burns. Get out!", INFINITY);
            else WarningTextManager::HideWarning();
        }
        if (!vehicle) return;
        for (const Ref<ui::Label>& key : exitKeys) key->text = ExitOf(*vehicle);
        whereToDrive->SetActive(vehicle->IsWheelFree());
        carNameText->text = vehicle->VehicleName;
        speedText->text = fmt::format("{:.0f} km/h", Vehicle::SpeedOf(vehicle->Owner()));
        const int32_t now = health ? std::max(0, *health->currentHealth) : 0;
        healthbar->fill = static_cast<float>(now) / VehicleHealth::maxHealth;
        healthbar->color = healthIcon->color = ui::Theme::Current().Of(ToneOf(now));
        healthText->text =
            burns ? "It burns. Get out!"
                  : fmt::format("Health: {}/{}", std::min(now, VehicleHealth::maxHealth), VehicleHealth::maxHealth);
        flight->SetActive(aeroplane != nullptr);
        if (aeroplane) ShowFlight(*aeroplane);
    }

private:
    static const PlayerInteraction* Own() {
        const NetPlayer* player = NetPlayer::LocalNetPlayer->Get();
        return player ? player->Owner().Get<PlayerInteraction>() : nullptr;
    }
    static const VehicleSync* Seen() {
        const PlayerInteraction* own = Own();
        return own && own->IsInVehicle() && own->State() != Ride::PullingOut ? own->MyVehicle() : nullptr;
    }
    // By the smoke that one sees.
    static ui::Tone ToneOf(int32_t health) {
        constexpr int32_t Smokes = 65, WillNotLast = 25;
        return health < WillNotLast ? ui::Tone::Bad : health < Smokes ? ui::Tone::Accent : ui::Tone::Good;
    }
    static bool IsPassenger(const VehicleSync& vehicle) { return Own()->State() == Ride::Seated && vehicle.Driver() != Own(); }
    static const char* ExitOf(const VehicleSync& vehicle) {
        if (vehicle.IsDeadlyToLeave()) return "Get out, on the ground";
        return vehicle.WayOut() == Ride::Leaving ? "Get out" : "Jump out";
    }
    void ShowFlight(const AeroplaneController& aeroplane) const {
        const bool hasTwoAxes = aeroplane.Owner().Get<AeroplaneUserControl2Axis>() != nullptr;
        for (const Ref<SceneObject>& key : fourAxes) key->SetActive(!hasTwoAxes);
        for (const Ref<SceneObject>& key : twoAxes) key->SetActive(hasTwoAxes);
        speedText->text += fmt::format(", {:.0f} m high", std::max(0.0f, aeroplane.Altitude));
        powerBar->fill = aeroplane.Throttle;
        const AeroplaneWeapons* weapons = aeroplane.Owner().Get<AeroplaneWeapons>();
        if (!weapons) return;
        weaponText->text = weapons->rocketsSelected ? fmt::format("Rockets: {}", weapons->RocketsLeft())
                           : weapons->GunRests()    ? "Gun: too hot"
                                                    : "Gun: ready";
    }

    bool burnt_ = false;  // in the last frame
};
COMPONENT(VehicleUI) {}

SCREEN(VehicleUI) {
    const ui::Box corner = screen.Corner(ui::Corner::BottomLeft), column = corner.Plate().Column();
    const auto meter = [](const ui::Box& box, const char* icon, ui::Tone tone) -> ui::Image& {
        ui::Image& fill = box.Meter(icon, tone);
        fill.Owner().Parent()->Get<ui::Rect>()->size.x = ui::Theme::Current().numberWidth;
        return fill;
    };
    self.panel = corner.Panel();
    self.carNameText = column.Note({});
    self.speedText = column.Heading({});
    const ui::Box flight = column.Column();
    self.flight = flight;
    self.weaponText = flight.Text({});
    self.powerBar = meter(flight, "speed", ui::Tone::Accent);
    self.healthText = column.Note({});
    self.healthbar = meter(column, "directions_car", ui::Tone::Good);
    self.healthIcon = self.healthbar->Owner().Parent()->Parent()->FindBelow("Icon")->Get<ui::Image>();

    const ui::Box car = screen.Keys(ui::Corner::BottomRight, /*toggles=*/{Key::F1});  // H is the horn
    car.KeyHint("W A S D|RightTrigger LeftTrigger", "Drive");
    car.KeyHint("Space", "Brake hard");
    self.sirenKey = car.KeyHint("Space", "Tap: siren").Owner().Parent();
    car.KeyHint("H", "Horn");
    car.KeyHint("L", "Head lights");
    self.exitKeys.emplace_back(car.KeyHint("E F", {}));
    self.carKeys = car.Panel();

    const ui::Box passenger = screen.Keys(ui::Corner::BottomRight);
    self.whereToDrive = passenger.Note("Nobody drives. The wheel is at the other door.").Owner();
    self.exitKeys.emplace_back(passenger.KeyHint("E F", {}));
    self.passengerKeys = passenger.Panel();

    const ui::Box aeroplane = screen.Keys(ui::Corner::BottomRight);
    const auto steers = [&](const char* keys, const char* text) { return Ref(aeroplane.KeyHint(keys, text).Owner().Parent()); };
    self.fourAxes = {steers("W S|RightTrigger LeftTrigger", "More power, less"),
                     steers("Mouse|Right stick", "Climb, sink, turn"), steers("A D", "Turn gently")};
    self.twoAxes = {steers("Mouse|RightTrigger LeftTrigger", "More power, less"),
                    steers("W A S D|Left stick", "Sink, climb, turn")};
    aeroplane.KeyHint("C", "Hold to look round");
    aeroplane.KeyHint("Right mouse|LeftTrigger", "Brake");
    aeroplane.KeyHint("Left mouse|RightShoulder", "Fire");
    aeroplane.KeyHint("N", "Gun or rockets");
    aeroplane.KeyHint("Shift", "Through the gun's sight");
    aeroplane.KeyHint("Space", "Flares");
    self.exitKeys.emplace_back(aeroplane.KeyHint("E F", {}));
    self.aeroplaneKeys = aeroplane.Panel();
    for (const Ref<ui::Panel>& each : {self.panel, self.carKeys, self.aeroplaneKeys, self.passengerKeys})
        each->Owner().SetActive(false);
}

}  // namespace game
