/*
 * Gives a player his ground and carries out his orders to build, move and sell. On the server
 * OnStart opens the grounds of the world, then FindArea waits for one and sets propertyArea,
 * without which the orders do nothing. An order is checked with RoomFor and CarriedBy before
 * anything changes. Each thing exists twice, as a record in the LandRegister and as a
 * PlaceableObject in the world, and the record's Standing ties the two together. The client learns
 * its ground through TargetAreaId and can then ask the same checks for its preview.
 */
#include "game/property/PlacementModule.h"

#include "engine/base/Log.h"
#include "engine/net/Network.h"
#include "engine/net/NetworkPlace.h"
#include "engine/net/Networked.h"
#include "engine/physics/Colliders.h"
#include "engine/scene/Stage.h"
#include "game/property/PlaceableObject.h"
#include "game/property/PropertyArea.h"
#include "game/property/Support.h"
#include "game/world/Instance.h"
#include "game/world/NetPlayer.h"

namespace game {

COMPONENT(PlacementModule) {
    field("placeableObjectPrefab", &PlacementModule::placeableObjectPrefab).Help("With a PlaceableObject");
    field("buildSystemPrefab", &PlacementModule::buildSystemPrefab).Help("With a BSystem, for the local player");
}
NETWORKED(PlacementModule, "PlacementModule") {
    net.Variable(&PlacementModule::isFull);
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
    // Only the heading is left: an ahead with x 1 and z 0 becomes 90 degrees, and any tilt is
    // dropped.
    return AngleAxis(std::atan2(ahead.x, ahead.z) * RadiansToDegrees, Up);
}

// Its place on the ground, wherever the world lies this time.
void Lay(LandRegister::Thing& thing, const Vec3& position, const Quat& rotation, const PropertyArea& area) {
    constexpr float Millimetres = 1000, Hundredths = 100;
    // Undoes the turn of the ground, as PutUp applies it again. On unturned ground at x 100, a
    // thing at x 103.1234 is kept as 3.123, so it may later stand up to half a millimetre off
    // along each axis.
    const Quat back = Conjugate(area.Owner().Rotation());
    const Vec3 ahead = back * Upright(rotation) * Forward;
    thing.Position = glm::round(back * (position - area.Owner().Position()) * Millimetres) / Millimetres;
    thing.Turn = std::round(std::atan2(ahead.x, ahead.z) * RadiansToDegrees * Hundredths) / Hundredths;
}

}  // namespace

// The ground

void PlacementModule::OnStart() {
    if (!isServer() || !Place() || !Owner().Get<NetPlayer>()->instance) return;
    // This comes before the test for property, since the houses of others must stand even if this
    // player may own none. It also comes before FindArea, which recognises his old ground by the
    // owner set here.
    OpenGrounds();
    if (!ownsProperty_) return;
    Ref(Owner().Get<NetPlayer>())->OnLeaving.Add(this, [this](NetPlayer&) { LeaveArea(); });
    StartRoutine(FindArea());
}

LandRegister::World& PlacementModule::Register() const {
    return LandRegister::Current().Of(*Owner().Get<NetPlayer>()->instance);
}

// A player without a house gets an empty one by being looked up.
LandRegister::House& PlacementModule::OwnHouse() const { return Register().Houses[Owner().Get<NetPlayer>()->id]; }

// The first player of a world finds there what was built before it closed.
void PlacementModule::OpenGrounds() const {
    LandRegister::World& world = Register();
    // The world remembers for which place its houses were put up, so later players change nothing
    // here.
    if (world.Place == Place()) return;
    world.Place = Place();
    if (!LandRegister::IsKept()) world.Houses.clear();
    const std::vector<PropertyArea*> all = PropertyArea::properties(*Place());
    for (auto& [owner, house] : world.Houses) {
        const int32_t number = house.Plot.value_or(-1);
        PropertyArea* area = number >= 0 && number < std::ssize(all) ? all[static_cast<size_t>(number)] : nullptr;
        // The ground no longer exists or is taken. The house keeps its things but loses its
        // number, and FindArea puts it up elsewhere when its owner comes.
        if (!area || area->ownerId != 0) {
            house.Plot.reset();
            continue;
        }
        area->ownerId = owner;
        PutUp(owner, house, *area);
    }
}

// He may have to wait until somebody gives up his.
Routine PlacementModule::FindArea() {
    constexpr float Pause = 5;  // s
    while (!(propertyArea = FreeArea())) co_await Seconds(Pause);
    // There must be no co_await between finding the ground and writing its owner, or two waiting
    // players could get the same one.
    const int32_t id = Owner().Get<NetPlayer>()->id;
    propertyArea->ownerId = id;
    const std::vector<PropertyArea*> all = PropertyArea::properties(*Place());
    // Register and client know a ground by its index in this list, so the list must have the same
    // order on both sides and each time the world opens.
    const auto number = static_cast<int32_t>(std::ranges::find(all, propertyArea.Get()) - all.begin());
    LandRegister::House& house = OwnHouse();
    // If the number is unchanged, the house stands already, because OpenGrounds put it up or it
    // was left standing since his last visit. Putting it up again would double it.
    if (std::exchange(house.Plot, number) != number) {
        PutUp(id, house, *propertyArea);
        Register().HasChanged = true;
    }
    isFull = house.Things.size() >= LandRegister::MostThings;
    Send<&PlacementModule::TargetAreaId>(number);
}

// The one on which his buildings stand, or else one that nobody has.
PropertyArea* PlacementModule::FreeArea() const {
    const std::vector<PropertyArea*> all = PropertyArea::properties(*Place());
    // Two rounds, since a free ground may come earlier in the list than his own. An owner of 0
    // means nobody.
    for (const int32_t owner : {*Owner().Get<NetPlayer>()->id, 0}) {
        const auto found = std::ranges::find(all, owner, &PropertyArea::ownerId);
        if (found != all.end()) return *found;
    }
    return TakeFromAbsent();
}

// Buildings outlast their owner's visit, but not while somebody who plays has no ground: then the house of the one who has been
// away longest goes, and stands on other ground when he comes back.
PropertyArea* PlacementModule::TakeFromAbsent() const {
    const Instance& instance = *Owner().Get<NetPlayer>()->instance;
    auto& houses = Register().Houses;
    std::vector<PropertyArea*> left = PropertyArea::properties(*Place());
    // FreeArea found no ground without an owner, so what remains here belongs to somebody absent.
    // If nobody is, the result is null and FindArea goes on waiting.
    std::erase_if(left, [&](const PropertyArea* area) { return instance.players.contains(area->ownerId); });
    if (left.empty()) return nullptr;
    PropertyArea* area =
        *std::ranges::min_element(left, {}, [&](const PropertyArea* each) { return houses[each->ownerId].SeenAt; });
    LandRegister::House& house = houses[area->ownerId];
    // Only the number and the standing objects go. The things stay in the register, from which
    // FindArea builds the house again.
    house.Plot.reset();
    for (const LandRegister::Thing& thing : house.Things) {
        if (thing.Standing) NetworkServer::Destroy(&thing.Standing->Owner());
    }
    return area;
}

void PlacementModule::LeaveArea() {
    if (!propertyArea) return;
    // A house with things in it keeps its ground while its owner is away; an empty one gives it
    // back at once.
    if (!OwnHouse().Things.empty()) {
        Register().HasChanged = true;  // he was seen
        return;
    }
    // The owner is the key of the house, so he is cleared only after it is erased.
    Register().Houses.erase(propertyArea->ownerId);
    propertyArea->ownerId = 0;
}

void PlacementModule::Save(Account&) const {
    // Register follows the player's instance without a test of its own, so that must be tested
    // first.
    if (Place() && Owner().Get<NetPlayer>()->instance)
        LandRegister::Current().BeforeSaving(Register(), Owner().Get<NetPlayer>()->id);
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

bool PlacementModule::HasThingsOfInstance() const {
    // Asks what stands in the world, not the register: things that PutUp has left out don't count.
    const auto isOwn = [id = *Owner().Get<NetPlayer>()->id](const PlaceableObject* each) { return each->ownerId == id; };
    return Place() && std::ranges::any_of(Place()->FindAll<PlaceableObject>(), isOwn);
}

void PlacementModule::PutUp(int32_t owner, LandRegister::House& house, const PropertyArea& area) const {
    int leftOut = 0;
    for (LandRegister::Thing& thing : house.Things) {
        // What can't be put up stays in the register, so it can reappear where its kind is known.
        PutUp(owner, thing, area);
        leftOut += !thing.Standing;
    }
    if (leftOut > 0) {
        Log::Warning(
            "{} of {} things that the account {} has built are left out: this server doesn't know them, or they lie "
            "outside its ground",
            leftOut, house.Things.size(), owner);
    }
}

void PlacementModule::PutUp(int32_t owner, LandRegister::Thing& thing, const PropertyArea& area) const {
    // The reverse of Lay: from the ground's own coordinates back to those of the world.
    const Vec3 position = area.Owner().Position() + area.Owner().Rotation() * thing.Position;
    if (!PlaceableSO::GetPlaceableSO(thing.Kind) || !area.Contains(position)) return;
    SceneObject& made = Make(*placeableObjectPrefab, position, area.Owner().Rotation() * AngleAxis(thing.Turn, Up));
    PlaceableObject& building = *Ref(made.Get<PlaceableObject>());
    // Owner and kind are written before Spawn, so that the object isn't spawned without them.
    building.ownerId = owner;
    building.placeableSOUniqueName = thing.Kind;
    NetworkServer::Spawn(made);
    // FindOwn finds the record through this, so a thing without it can be neither moved nor sold.
    thing.Standing = building;
}

// Null if he has no ground, or if the id is unknown, isn't a building or is somebody else's. The
// result points into the vector of things, so it is good only until one is added or erased.
LandRegister::Thing* PlacementModule::FindOwn(uint32_t id) const {
    const SceneObject* object = propertyArea ? NetworkServer::Find(id) : nullptr;
    const PlaceableObject* building = object ? object->Get<PlaceableObject>() : nullptr;
    if (!building || building->ownerId != Owner().Get<NetPlayer>()->id) return nullptr;
    auto& things = OwnHouse().Things;
    const auto found = std::ranges::find(things, building, [](const auto& thing) { return thing.Standing.Get(); });
    return found == things.end() ? nullptr : &*found;
}

std::vector<const PlaceableObject*> PlacementModule::CarriedBy(const PlaceableObject& building) const {
    std::vector<const PlaceableObject*> others, carried;
    std::vector<BuiltBox> boxes;
    if (!Place() || !propertyArea || !building.placeableSO) return carried;
    if (building.placeableSO->type == PlaceableSO::Type::Object) return carried;  // nothing stands on furniture
    const auto add = [&](const PlaceableObject& each) {
        const PlaceableSO& kind = *each.placeableSO;
        // The absolute value makes a box along the axes out of a turned size: a wall of 4 by 4 by
        // 0.16 m, turned by 90 degrees, becomes 0.16 by 4 by 4.
        const Vec3 half = glm::abs(each.Owner().Rotation() * kind.GetSize()) / 2.0f;
        const Vec3 middle = each.Owner().Position() - Up * propertyArea->Owner().Position().y;
        boxes.push_back({kind.type, {middle - half, middle + half}, kind.CarriesMore()});
    };
    for (const PlaceableObject* each : Place()->FindAll<PlaceableObject>()) {
        if (each == &building || each->ownerId != building.ownerId || !each->placeableSO) continue;
        others.push_back(each);
        add(*each);
    }
    // Support is worked out without the building and then with it. Only what floats in the first
    // case and not in the second is carried by it; what floats either way doesn't count.
    const std::vector<bool> without = Floating(boxes);
    if (std::ranges::find(without, true) == without.end()) return carried;
    // It must come last, so that the indices of the others stay the same in both results.
    add(building);
    const std::vector<bool> with = Floating(boxes);
    for (size_t i = 0; i < others.size(); ++i) {
        if (without[i] && !with[i]) carried.push_back(others[i]);
    }
    return carried;
}

const PlaceableObject* PlacementModule::FlightBelow(const PlaceableSO& kind, const Vec3& position) const {
    if (!kind.nextFlight || !Place()) return nullptr;
    // A storey is 4.16 m: for stairs at a height of 8.32 m, the flight below is looked for at
    // 4.16.
    const Vec3 below = position - Up * PlaceableSO::Storey;
    const std::vector<PlaceableObject*> all = Place()->FindAll<PlaceableObject>();
    const auto found = std::ranges::find_if(all, [&](const PlaceableObject* each) {
        return each->placeableSO && each->placeableSO->nextFlight && each->StandsAt(below) &&
               each->ownerId == Owner().Get<NetPlayer>()->id;
    });
    return found == all.end() ? nullptr : *found;
}

// Of two flights of stairs, one above the other: the upper one has no floor over the lower one, and leads back.
static bool LeadsOn(const PlaceableSO& kind, const Vec3& position, const Quat& rotation, const PlaceableObject& building) {
    const bool isBelow = building.StandsAt(position - Up * PlaceableSO::Storey);
    if (!isBelow && !building.StandsAt(position + Up * PlaceableSO::Storey)) return false;
    const PlaceableSO &other = *building.placeableSO, &lower = isBelow ? other : kind, &upper = isBelow ? kind : other;
    // The two must face opposite ways, to within about 8 degrees. Stairs at a right angle give 0
    // and don't pass.
    return lower.nextFlight == &upper && Dot(rotation * Forward, building.Owner().Forward()) < -0.99f;
}

// Another kind of floor or wall comes in its place. Stairs also open the ceiling above them.
bool PlacementModule::GivesWayTo(const PlaceableSO& kind, const Vec3& position, const PlaceableObject& building) const {
    if (building.ownerId != Owner().Get<NetPlayer>()->id || !building.placeableSO) return false;
    const PlaceableSO& old = *building.placeableSO;
    if (kind.type == PlaceableSO::Type::Object || old.type != kind.type) return false;
    // RoomFor asks only about what CheckBox has met, so a floor one storey up comes into question
    // when parts of the new one reach it. It goes only if nothing rests on it.
    if (kind.type == PlaceableSO::Type::Floor && building.StandsAt(position + Up * PlaceableSO::Storey))
        return CarriedBy(building).empty();
    if (&old == &kind || !building.StandsAt(position)) return false;
    // A wall may replace a railing whatever stands around. A railing may replace a wall only if
    // nothing rests on that wall.
    return kind.CarriesMore() || !old.CarriesMore() || CarriedBy(building).empty();
}

// Asks CheckBox again and again, each time discounting the buildings that have been met and may be
// passed over. Since each of them joins gone, it isn't met twice and the loop comes to an end. A
// flight of stairs that leads on is passed over but stays; what gives way is also listed as
// Replaced. The first obstacle that is neither ends the search and remains in InTheWay.
PlacementModule::Room PlacementModule::RoomFor(const PlaceableSO& kind, const Vec3& position, const Quat& rotation,
                                               const SceneObject* moved) const {
    Room room;
    std::vector<const SceneObject*> gone;
    if (moved) gone.push_back(moved);
    while ((room.InTheWay = kind.CheckBox(position, rotation, Owner(), gone))) {
        PlaceableObject* building = room.InTheWay->Owner().GetInParents<PlaceableObject>();
        if (!building || !building->placeableSO) break;
        if (!LeadsOn(kind, position, rotation, *building)) {
            if (!GivesWayTo(kind, position, *building)) break;
            room.Replaced.push_back(building);
        }
        gone.push_back(&building->Owner());
    }
    return room;
}

int32_t PlacementModule::Room::Refund() const {
    int32_t sum = 0;
    for (const PlaceableObject* each : Replaced) sum += each->placeableSO->sellPrice;
    return sum;
}

// An honest client's preview has checked the same as these three. So they refuse only what has become impossible since: a
// second sofa in the same place, say, ordered by a click while the line was slow.

void PlacementModule::CmdPlace(const std::string& placeableSOUniqueName, const Vec3& position, const Quat& rotation) {
    const PlaceableSO* kind = PlaceableSO::GetPlaceableSO(placeableSOUniqueName);
    if (!kind || !propertyArea || !propertyArea->Contains(position)) return;
    if (FlightBelow(*kind, position)) kind = kind->nextFlight.Get();
    const Room room = RoomFor(*kind, position, Upright(rotation));
    std::vector<LandRegister::Thing>& things = OwnHouse().Things;
    // On full ground an order still passes if it replaces something, since the number of things
    // doesn't grow then.
    if (room.InTheWay || (things.size() >= LandRegister::MostThings && room.Replaced.empty())) return;
    // The refund counts before anything is sold: with a price of 500 and a refund of 200, he needs
    // 300. Were this tested after the sale, a refused order would cost him the old things. Sell
    // then pays him the 200, and Pay takes the full 500.
    if (kind->price - room.Refund() > Owner().Get<NetPlayer>()->funds) return;
    for (const PlaceableObject* old : room.Replaced) Sell(old->NetId());
    if (!Owner().Get<NetPlayer>()->Pay(kind->price)) return;
    LandRegister::Thing& thing = things.emplace_back(LandRegister::Thing{.Kind = kind->uniqueName});
    Lay(thing, position, rotation, *propertyArea);
    PutUp(propertyArea->ownerId, thing, *propertyArea);
    // Sell has set it to false, so it is worked out again from the new number.
    isFull = things.size() >= LandRegister::MostThings;
}

void PlacementModule::CmdEdit(uint32_t id, const Vec3& newPosition, const Quat& newRotation) {
    const LandRegister::Thing* thing = FindOwn(id);
    if (!thing) return;
    // Taken from the record now, because a sale below may shift the records and leave the pointer
    // at another one.
    PlaceableObject& moved = *thing->Standing;
    SceneObject& building = moved.Owner();
    const Room room = RoomFor(*PlaceableSO::GetPlaceableSO(thing->Kind), newPosition, Upright(newRotation), &building);
    // Otherwise its owner, who has moved it already, hears where it stands.
    if (!room.InTheWay && propertyArea->Contains(newPosition) && CarriedBy(moved).empty()) {
        for (const PlaceableObject* old : room.Replaced) Sell(old->NetId());
        moved.MoveTo(newPosition, Upright(newRotation));
        // Hence the second search: of three things, the last moves from index 2 to 1 when the
        // first is sold.
        Lay(*FindOwn(id), newPosition, newRotation, *propertyArea);
        Register().HasChanged = true;
    }
    Send<&PlacementModule::RpcEditUpdate>(id, building.Position(), building.Rotation());
}

void PlacementModule::CmdEditDelete(uint32_t id) {
    const LandRegister::Thing* thing = FindOwn(id);
    if (thing && CarriedBy(*thing->Standing).empty()) Sell(id);
}

void PlacementModule::Sell(uint32_t id) {
    // Whether something rests on it is for the callers to check; here it goes in any case.
    const LandRegister::Thing* thing = FindOwn(id);
    if (!thing) return;
    // Kind and object must be read before the erasure, after which the pointer no longer leads to
    // this record.
    const PlaceableSO* kind = PlaceableSO::GetPlaceableSO(thing->Kind);
    std::vector<LandRegister::Thing>& things = OwnHouse().Things;
    SceneObject& building = thing->Standing->Owner();
    building.SetActive(false);  // it goes with the end of the frame, and must not matter to further orders until then
    NetworkServer::Destroy(&building);
    things.erase(things.begin() + (thing - things.data()));
    isFull = false;
    LandRegister::Current().NoteSale(Register());
    if (kind) Owner().Get<NetPlayer>()->Earn(kind->sellPrice);
}

void PlacementModule::RpcEditUpdate(uint32_t id, const Vec3& newPosition, const Quat& newRotation) {
    const SceneObject* object = NetworkClient::Find(id);
    if (PlaceableObject* building = object ? object->Get<PlaceableObject>() : nullptr)
        building->MoveTo(newPosition, newRotation);
}

}  // namespace game
