#include "game/property/PlacementModule.h"

#include "engine/base/Log.h"
#include "engine/net/Network.h"
#include "engine/net/NetworkPlace.h"
#include "engine/net/Networked.h"
#include "engine/scene/Stage.h"
#include "game/property/PlaceableObject.h"
#include "game/property/PropertyArea.h"
#include "game/world/Instance.h"
#include "game/world/NetPlayer.h"

namespace game {

COMPONENT(PlacementModule) {
    field("placeableObjectPrefab", &PlacementModule::placeableObjectPrefab).Help("With a PlaceableObject");
    field("buildSystemPrefab", &PlacementModule::buildSystemPrefab).Help("With a BSystem, for the local player");
}
NETWORKED(PlacementModule, "PlacementModule") {
    net.Command<&PlacementModule::CmdPlace>();
    net.Command<&PlacementModule::CmdEdit>();
    net.Command<&PlacementModule::CmdEditDelete>();
    net.Call<&PlacementModule::RpcEditUpdate>();
    net.CallToOne<&PlacementModule::TargetAreaId>();
}

namespace {

// Buildings stand upright, whatever a client says, even if its numbers are too large to be multiplied.
Quat Upright(const Quat& rotation) {
    const Vec3 ahead = Flat(Normalized(rotation) * Forward);
    return AngleAxis(std::atan2(ahead.x, ahead.z) * RadiansToDegrees, Up);
}

}  // namespace

// The ground

void PlacementModule::OnStart() {
    if (!isServer() || !ownsProperty_ || !Place()) return;
    Ref(Owner().Get<NetPlayer>())->OnLeaving.Add(this, [this](NetPlayer&) { LeaveArea(); });
    StartRoutine(FindArea());
}

// He may have to wait until somebody gives up his.
Routine PlacementModule::FindArea() {
    constexpr float Pause = 5;  // s
    while (!(propertyArea = FreeArea())) co_await Seconds(Pause);
    propertyArea->ownerId = Owner().Get<NetPlayer>()->id;
    const std::vector<PropertyArea*> all = PropertyArea::properties(*Place());
    const auto number = std::ranges::find(all, propertyArea.Get()) - all.begin();
    Send<&PlacementModule::TargetAreaId>(static_cast<int32_t>(number));
}

// The one on which his buildings stand, or else one that nobody has.
PropertyArea* PlacementModule::FreeArea() const {
    const std::vector<PropertyArea*> all = PropertyArea::properties(*Place());
    for (const int32_t owner : {*Owner().Get<NetPlayer>()->id, 0}) {
        const auto found = std::ranges::find(all, owner, &PropertyArea::ownerId);
        if (found != all.end()) return *found;
    }
    return TakeFromAbsent();
}

// Buildings outlast their owner's visit, but not while somebody who plays has no ground: then the one who has been away longest
// loses his.
PropertyArea* PlacementModule::TakeFromAbsent() const {
    const Instance* instance = Owner().Get<NetPlayer>()->instance.Get();
    std::vector<PropertyArea*> left = PropertyArea::properties(*Place());
    std::erase_if(left, [&](const PropertyArea* area) { return !instance || instance->players.contains(area->ownerId); });
    if (left.empty()) return nullptr;
    PropertyArea* area = *std::ranges::min_element(left, {}, &PropertyArea::ownerLeftAt);
    for (const PlaceableObject* building : Buildings(area->ownerId)) NetworkServer::Destroy(&building->Owner());
    return area;
}

void PlacementModule::LeaveArea() {
    if (!propertyArea) return;
    propertyArea->ownerLeftAt = GetStage().Time.Now().Elapsed;
    if (Buildings(propertyArea->ownerId).empty()) propertyArea->ownerId = 0;
}

void PlacementModule::TargetAreaId(int32_t id) {
    const std::vector<PropertyArea*> all = Place() ? PropertyArea::properties(*Place()) : std::vector<PropertyArea*>();
    if (id < 0 || id >= std::ssize(all)) return;
    Log::Detail("Your ground is number {}", id);
    propertyArea = all[static_cast<size_t>(id)];
    propertyArea->ShowAsOwn();
}

void PlacementModule::OnStartLocalPlayer() {
    if (buildSystemPrefab) GetStage().Copy(*buildSystemPrefab, &Owner());
}

// Building

std::vector<PlaceableObject*> PlacementModule::Buildings(int32_t owner) const {
    std::vector<PlaceableObject*> found = Place()->FindAll<PlaceableObject>();
    std::erase_if(found, [&](const PlaceableObject* each) { return each->ownerId != owner; });
    return found;
}

bool PlacementModule::HasThingsOfInstance() const { return Place() && !Buildings(Owner().Get<NetPlayer>()->id).empty(); }

PlaceableObject* PlacementModule::FindOwn(uint32_t id) const {
    const SceneObject* object = propertyArea ? NetworkServer::Find(id) : nullptr;
    PlaceableObject* found = object ? object->Get<PlaceableObject>() : nullptr;
    return found && found->ownerId == Owner().Get<NetPlayer>()->id ? found : nullptr;
}

void PlacementModule::CmdPlace(const std::string& placeableSOUniqueName, const Vec3& position, const Quat& rotation) {
    const PlaceableSO* kind = PlaceableSO::GetPlaceableSO(placeableSOUniqueName);
    if (!kind || !propertyArea || !propertyArea->Contains(position) || !Owner().Get<NetPlayer>()->Pay(kind->price)) return;
    SceneObject& made = Make(*placeableObjectPrefab, position, Upright(rotation));
    PlaceableObject& building = *Ref(made.Get<PlaceableObject>());
    building.ownerId = Owner().Get<NetPlayer>()->id;
    building.placeableSOUniqueName = kind->uniqueName;
    NetworkServer::Spawn(made);
}

void PlacementModule::CmdEdit(uint32_t id, const Vec3& newPosition, const Quat& newRotation) {
    PlaceableObject* building = FindOwn(id);
    if (!building || !propertyArea->Contains(newPosition)) return;
    building->Owner().SetPositionAndRotation(newPosition, Upright(newRotation));
    Send<&PlacementModule::RpcEditUpdate>(id, building->Owner().Position(), building->Owner().Rotation());
}

void PlacementModule::CmdEditDelete(uint32_t id) {
    PlaceableObject* building = FindOwn(id);
    if (!building) return;
    const PlaceableSO* kind = PlaceableSO::GetPlaceableSO(*building->placeableSOUniqueName);
    NetworkServer::Destroy(&building->Owner());
    if (kind) Owner().Get<NetPlayer>()->Earn(kind->sellPrice);
}

void PlacementModule::RpcEditUpdate(uint32_t id, const Vec3& newPosition, const Quat& newRotation) {
    if (SceneObject* building = NetworkClient::Find(id)) building->SetPositionAndRotation(newPosition, newRotation);
}

}  // namespace game
