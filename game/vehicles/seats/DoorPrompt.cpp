#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "engine/ui/Elements.h"
#include "game/screens/Attention.h"
#include "game/screens/KeyPrompt.h"
#include "game/vehicles/PlayerInteraction.h"
#include "game/vehicles/VehicleEnter.h"
#include "game/world/NetPlayer.h"
#include "game/world/Situation.h"

namespace game {

// Says at the door of a vehicle what E does there. Cars of the traffic have no doors: they are scenery, and each player sees
// his own. They are locked.
class DoorPrompt final : public Component {
public:
    void OnFrame() override {
        constexpr float Above = 1.3f;  // m, from the middle of a door: over the head of who stands before it
        KeyPrompt& prompt = *Ref(Owner().Get<KeyPrompt>());
        const NetPlayer* player = NetPlayer::LocalNetPlayer->Get();
        const auto* person = player ? player->Owner().Get<PlayerInteraction>() : nullptr;
        const VehicleEnter* door = person ? person->Door() : nullptr;
        const bool canLook = person && !person->IsInVehicle() && !player->IsDead() && Attention::IsFree();
        const Situation* now = player ? player->Owner().Get<Situation>() : nullptr;
        const bool usesOther = now && now->UsedWith(Key::E);
        const std::optional<Vec3> locked = canLook && !door && !usesOther ? FindLockedCar(*person) : std::nullopt;
        prompt.panel->SetShown(door || locked);
        prompt.cap->SetActive(!locked);
        if (locked) {
            Owner().SetPosition(*locked + Up * Above);
            prompt.label->text = "Locked";
        }
        if (!door) return;
        Owner().SetPosition(door->Owner().Position() + Up * Above);
        prompt.label->text = TextFor(*door->vehicle, door->SeatToAskFor());
    }

private:
    // The nearest point of one that stands beside him.
    std::optional<Vec3> FindLockedCar(const PlayerInteraction& person) {
        constexpr float Height = 0.8f, Beside = 0.9f;  // metres
        const Vec3 hand = person.Owner().Position() + Up * Height;
        const SceneObject* car = nullptr;
        Vec3 point = Zero;
        for (const Collider* each :
             OverlapSphere(hand, Beside, {.Layers = Layers::MaskOf("Car"), .Triggers = false, .WorldOf = &person.Owner()})) {
            if (each->Owner().GetInParents<VehicleSync>()) continue;
            car = &each->Owner();
            point = each->NearestPoint(hand);
        }
        const Vec3 before = std::exchange(carWasAt_, car ? car->Position() : Zero);
        return car && before == carWasAt_ ? std::optional(point) : std::nullopt;
    }

    Vec3 carWasAt_{0, 0, 0};  // in the last frame

    static std::string TextFor(const VehicleSync& vehicle, int32_t seatID) {
        if (!vehicle.seats[seatID].DriverSeat) return "Passenger seat";
        if (!vehicle.Driver()) return fmt::format("Get in ({})", vehicle.VehicleName);
        return fmt::format("Pull out {}", vehicle.DriverUsername->empty() ? "the driver" : *vehicle.DriverUsername);
    }
};
COMPONENT(DoorPrompt) {}

}  // namespace game
