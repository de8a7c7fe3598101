#include "game/property/PlaceableObject.h"

#include "engine/net/Networked.h"
#include "engine/physics/Colliders.h"
#include "engine/scene/Layers.h"
#include "engine/scene/Stage.h"
#include "game/world/NetPlayer.h"

namespace game {

COMPONENT(PlaceableObject) {}
NETWORKED(PlaceableObject, "PlaceableObject") {
    net.Variable(&PlaceableObject::ownerId);
    net.Variable(&PlaceableObject::placeableSOUniqueName);
}

namespace {

// Rails stay on a layer of their own, where they pull no camera in.
void PutOnLayer(SceneObject& object, int layer) {
    if (object.Layer() != Layers::IndexOf("Post")) object.SetLayer(layer);
    for (SceneObject* child : object.Children()) PutOnLayer(*child, layer);
}

}  // namespace

std::vector<PlaceableObject::Snap> PlaceableObject::SnapsOf(PlaceableSO::Type type) {
    using enum PlaceableSO::Type;
    constexpr Vec3 Next = -Forward * PlaceableSO::ToNext, Above = Up * PlaceableSO::Storey / 2.0f;
    std::vector<Snap> snaps;
    for (const float turn : {0, 90, 180, 270}) {
        const Quat rotation = AngleAxis(turn, Up);
        if (type == Floor) {
            snaps.push_back({Floor, rotation * Next, rotation});
            snaps.push_back({Wall, rotation * Next / 2.0f + Above, rotation});
        } else if (type == Wall && (turn == 0 || turn == 180)) {
            snaps.push_back({Floor, rotation * Next / 2.0f + Above, rotation});
        }
    }
    // As high as if a floor lay between: beside a stairwell one does, and the storeys go on at one height.
    if (type == Wall) snaps.push_back({Wall, Up * PlaceableSO::Storey});
    return snaps;
}

bool PlaceableObject::StandsAt(const Vec3& place) const {
    constexpr float SamePlace = 0.05f;  // m
    return Distance(Owner().Position(), place) < SamePlace;
}

void PlaceableObject::MoveTo(const Vec3& position, const Quat& rotation) {
    JoinFlights(/*stands=*/false);
    Owner().SetPositionAndRotation(position, rotation);
    JoinFlights(/*stands=*/true);
}

// A rail guards the upper end of stairs. It makes way for the next flight, which begins there.
void PlaceableObject::JoinFlights(bool stands) const {
    if (!placeableSO || !placeableSO->nextFlight) return;
    const auto guard = [](const PlaceableObject& stairs, bool isGuarded) {
        if (SceneObject* rail = stairs.Owner().FindBelow("LandingRail")) rail->SetActive(isGuarded);
    };
    for (const PlaceableObject* other : GetStage().FindAll<PlaceableObject>()) {
        if (other == this || !other->placeableSO || !other->placeableSO->nextFlight) continue;
        if (StandsAt(other->Owner().Position() + Up * PlaceableSO::Storey)) guard(*other, !stands);
        if (other->StandsAt(Owner().Position() + Up * PlaceableSO::Storey)) guard(*this, !stands);
    }
}

void PlaceableObject::OnStart() {
    placeableSO = PlaceableSO::GetPlaceableSO(*placeableSOUniqueName);
    if (!placeableSO) return;
    Owner().SetName(placeableSO->uniqueName);
    if (placeableSO->modelPrefab) GetStage().Copy(*placeableSO->modelPrefab, &Owner());
    const bool isFloor = placeableSO->type == PlaceableSO::Type::Floor;
    PutOnLayer(Owner(), Layers::IndexOf(isFloor ? "PlaceableFloor" : "Placeable"));
    JoinFlights(/*stands=*/true);
    const NetPlayer* player = NetPlayer::LocalNetPlayer->Get();
    if (!player || player->id != ownerId) return;
    if (placeableSO->type == PlaceableSO::Type::Wall && !placeableSO->CarriesMore()) return;
    for (const Snap& snap : SnapsOf(placeableSO->type)) CreateTrigger(snap);
}

void PlaceableObject::CreateTrigger(const Snap& snap) {
    // A little larger than what fits there, so that the ray meets the trigger first. On top of a wall the edge of a floor wins,
    // since it knows on which side the room is.
    const bool isOnWall = placeableSO->type == PlaceableSO::Type::Wall && snap.Fits == PlaceableSO::Type::Wall;
    const Vec3 rim{0.04f, 0, isOnWall ? 0.02f : 0.04f};
    SceneObject& trigger = GetStage().Create("Snap", &Owner());
    trigger.SetLocalPosition(snap.Position);
    trigger.SetLocalRotation(snap.Rotation);
    trigger.SetLayer(Layers::IndexOf(snap.Fits == PlaceableSO::Type::Floor ? "FloorTrigger" : "WallTrigger"));
    BoxCollider& box = trigger.Add<BoxCollider>();
    box.SetTrigger(true);
    box.SetSize(PlaceableSO::GetSize(snap.Fits) + rim);
}

}  // namespace game
