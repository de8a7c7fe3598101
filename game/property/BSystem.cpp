#include "game/property/BSystem.h"

#include "engine/base/Screen.h"
#include "engine/input/Input.h"
#include "engine/input/KeyNames.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"
#include "engine/render/MeshRenderer.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "engine/ui/OneFrame.h"
#include "game/property/BSystemUI.h"
#include "game/property/FurnitureSpot.h"
#include "game/property/PlaceableObject.h"
#include "game/property/PlacementModule.h"
#include "game/property/PropertyArea.h"
#include "game/screens/Money.h"
#include "game/screens/WarningTextManager.h"
#include "game/world/NetPlayer.h"
#include "game/world/Situation.h"

namespace game {

COMPONENT(BSystem) {
    field.Order(15);  // the player's keys are read
    field("preview", &BSystem::preview).Help("Below which the chosen thing shows");
    field("material", &BSystem::material).Help("Of a new thing");
    field("editMaterial", &BSystem::editMaterial).Help("Of a thing that is being moved");
    field("refusedMaterial", &BSystem::refusedMaterial).Help("Of both, where it can't stand");
    field("digitPlaceables", &BSystem::digitPlaceables).Help("On the keys 1 to 9");
    field("keys", &BSystem::keys).Hidden();
    field("chosen", &BSystem::chosen).Hidden();
    field("placeKey", &BSystem::placeKey).Hidden();
    field("menuKey", &BSystem::menuKey).Hidden();
    field("sellKey", &BSystem::sellKey).Hidden();
    field("escapeKey", &BSystem::escapeKey).Hidden();
}

SCREEN(BSystem) {
    const ui::Box corner = screen.Corner(ui::Corner::BottomRight), plate = corner.Plate();
    self.chosen = plate.Text({}, ui::Tone::Accent);
    self.placeKey = plate.KeyHint("Left mouse|RightTrigger", {});
    plate.KeyHint("R|LeftTrigger", "Turn it");
    self.menuKey = plate.KeyHint("X", "All that there is");
    self.sellKey = plate.KeyHint("Delete|Right", {});
    self.escapeKey = plate.KeyHint("Esc|East", {});
    self.keys = corner.Panel();
    corner.Object().SetActive(false);
}

void BSystem::OnCreate() {
    player_ = Owner().GetInParents<PlacementModule>();
    menu_ = Owner().Get<BSystemUI>();
}

bool BSystem::HasHandsFree() const {
    const Situation* now = player_->Owner().Get<Situation>();
    return !player_->Owner().Get<NetPlayer>()->IsDead() && !(now && (now->inCar || now->inShop || now->usesParachute));
}

bool BSystem::WasPressed(DeviceButton button) const {
    return building_ ? building_.WasPressed(button) : Attention::WasPressedInPlay(button);
}

// On a pad, B leads back from everything that one has opened. Elsewhere in play it stands for R.
bool BSystem::WantsBack() const { return WasPressed(Key::Escape) || WasPressed(PadButton::East); }
bool BSystem::WantsTurn() const {
    return WasPressed(PadButton::LeftTrigger) || (WasPressed(Key::R) && !WasPressed(PadButton::East));
}

// Nothing brings back what is sold, so a short press by mistake sells nothing.
bool BSystem::WantsToSell() {
    constexpr float LongEnough = 0.5f;  // s
    const Input& input = Input::Current();
    if (WasPressed(Key::Delete) || WasPressed(PadButton::Right)) secondsToSell_ = LongEnough;
    else if (!input.IsHeld(Key::Delete) && !input.IsHeld(PadButton::Right)) secondsToSell_.reset();
    return secondsToSell_ && (*secondsToSell_ -= GetStage().Time.Now().UnscaledDelta) <= 0;
}

// What he has chosen

void BSystem::Choose(PlaceableSO* kind) {
    if (editTarget_) editTarget_->Owner().SetActive(true);
    editTarget_ = nullptr;
    secondsToSell_.reset();
    currentPlaceableSO = kind;
    turn_ = 0;
    if (!kind) building_.GiveBack();
    else if (!building_) building_ = Attention::Take(Attention::Mouse::TurnsView), building_.LetOthersOpen();
    ShowModel(kind);
    OnCurrentPlaceableSOChangedAction();
}

void BSystem::ShowModel(PlaceableSO* kind) {
    shown_ = kind;
    const std::vector<SceneObject*> before(preview->Children().begin(), preview->Children().end());
    for (SceneObject* child : before) Destroy(child);
    canPlace = false;
    preview->SetActive(false);
    if (!kind || !kind->modelPrefab) return;
    SceneObject& model = GetStage().Copy(*kind->modelPrefab, preview.Get());
    for (Collider* collider : model.GetAllInChildren<Collider>(/*includeInactive=*/true)) collider->SetEnabled(false);
    for (MeshRenderer* part : model.GetAllInChildren<MeshRenderer>(/*includeInactive=*/true))
        part->tint = {1, 1, 1, 1};  // or the preview of a painted thing could not turn red
}

// Where it can't stand it is red, so that its owner sees what is in the way.
void BSystem::ShowPreview(bool isShown) const {
    preview->SetActive(isShown);
    // It is a little smaller and as much nearer to the camera. So it looks the same, but no wall in its place flickers through.
    constexpr float Scale = 0.995f;
    const SceneCamera* camera = SceneCamera::Main(GetStage());
    preview->SetPositionAndRotation(camera ? glm::mix(camera->Owner().Position(), position, Scale) : position, rotation);
    preview->SetLocalScale(Vec3(Scale));
    const std::string& look = !canPlace ? refusedMaterial : editTarget_ ? editMaterial : material;
    for (MeshRenderer* part : preview->GetAllInChildren<MeshRenderer>()) part->material = look;
}

void BSystem::TakeUp(PlaceableObject& building) {
    const std::vector<const PlaceableObject*> carried = player_->CarriedBy(building);
    if (!carried.empty()) {
        constexpr float LongEnough = 4;  // s, to read it
        const std::string more = carried.size() > 1 ? fmt::format(" and {} more", carried.size() - 1) : "";
        return WarningTextManager::Instance().ShowWarning(
            fmt::format("It holds up this: {}{}. Sell or move that first", carried.front()->Name(), more), LongEnough);
    }
    WarningTextManager::HideWarning();
    Choose(building.placeableSO.Get());
    editTarget_ = building;
    if (building.placeableSO->type != PlaceableSO::Type::Wall) turn_ = building.Owner().EulerAngles().y;
    building.Owner().SetActive(false);
}

// Where it would stand

// Whoever looks at a floor or a wall itself means the edge that is next to there, or its own place if that gets another kind.
const SceneObject* BSystem::NearestSnap(const Hit& hit) const {
    const PlaceableObject* building = OwnBuilding(*hit.Object);
    const int layer = SnapLayer();
    if (building && layer && building->placeableSO != currentPlaceableSO &&
        building->placeableSO->type == currentPlaceableSO->type)
        return &building->Owner();
    const SceneObject* nearest = nullptr;
    const auto distance = [&](const SceneObject& snap) { return Length(Flat(snap.Position() - hit.Point)); };
    for (const SceneObject* child : building&& layer ? building->Owner().Children() : std::span<SceneObject* const>()) {
        if (child->Layer() == layer && (!nearest || distance(*child) < distance(*nearest))) nearest = child;
    }
    return nearest;
}

// Whoever looks at the lower half of a wall with a floor in hand means the tile before it, if none lies there. The wall itself
// only knows the ceilings on both of its sides.
std::optional<Vec3> BSystem::FreeTileBefore(const Hit& hit) const {
    constexpr Vec3 Around{1, PlaceableSO::Thickness / 2, 1};
    const PlaceableObject* wall = OwnBuilding(*hit.Object);
    if (!wall || wall->placeableSO->type != PlaceableSO::Type::Wall || currentPlaceableSO->type != PlaceableSO::Type::Floor)
        return std::nullopt;
    const Vec3 middle = wall->Owner().Position(), ahead = wall->Owner().Forward();
    if (hit.Point.y > middle.y) return std::nullopt;
    const Vec3 toHisSide = Dot(hit.Point - middle, ahead) > 0 ? ahead : -ahead;
    const Vec3 tile = middle + toHisSide * (PlaceableSO::ToNext / 2) - Up * (PlaceableSO::Storey / 2);
    const QueryFilter floors{.Layers = Layers::MaskOf("PlaceableFloor"), .Triggers = false, .WorldOf = &player_->Owner()};
    return OverlapBox({.Center = tile, .Half = Around}, floors).empty() ? std::optional(tile) : std::nullopt;
}

// Whoever looks at the upper end of stairs means the place above them, where they end in a storey.
std::optional<Vec3> BSystem::TileAboveStairs(const Hit& hit) const {
    constexpr float End = 0.5f;  // m
    const PlaceableObject* stairs = OwnBuilding(*hit.Object);
    if (!stairs || !stairs->placeableSO->nextFlight || SnapLayer() != Layers::IndexOf("FloorTrigger")) return std::nullopt;
    const Vec3 above = stairs->Owner().Position() + Up * PlaceableSO::Storey;
    const QueryFilter snaps{.Layers = 1u << SnapLayer(), .WorldOf = &player_->Owner()};
    const bool isMeant = hit.Point.y > above.y - End && !OverlapBox({.Center = above, .Half = Vec3(End)}, snaps).empty();
    return isMeant ? std::optional(above) : std::nullopt;
}

// On which the triggers lie that fit what he has chosen; 0 for an object.
int BSystem::SnapLayer() const {
    const auto type = currentPlaceableSO ? currentPlaceableSO->type : PlaceableSO::Type::Object;
    if (type == PlaceableSO::Type::Object) return 0;
    return Layers::IndexOf(type == PlaceableSO::Type::Floor ? "FloorTrigger" : "WallTrigger");
}

// Floors on free ground lie in one grid, which fills the plot. So whatever is begun at two ends fits together.
Vec3 BSystem::InGrid(const Vec3& point) const {
    constexpr float Next = PlaceableSO::ToNext;
    if (!player_->propertyArea) return point;
    const Vec3 middle = player_->propertyArea->Owner().Position();
    const Vec3 cell = glm::floor((point - middle) / Next) + 0.5f;
    return {middle.x + cell.x * Next, middle.y + PlaceableSO::Thickness / 2, middle.z + cell.z * Next};
}

Vec3 BSystem::Head() const {
    constexpr float Height = 1.55f;  // m
    return player_->Owner().Position() + Up * Height;
}

// What lies between the camera and his head is behind him. What lies beyond a wall beside his head is in the next room.
Vec3 BSystem::StartOfAim(const SceneObject& eye) const {
    constexpr float OffWall = 0.05f;  // m
    const Vec3 head = Head();
    const Vec3 start = eye.Position() + eye.Forward() * std::max(0.0f, Dot(head - eye.Position(), eye.Forward()));
    const std::optional<Hit> wall =
        CastRay(head, start - head, glm::distance(head, start),
                {.Layers = Layers::MaskOf("Placeable"), .Triggers = false, .WorldOf = &player_->Owner()});
    return wall ? wall->Point + wall->Normal * OffWall : start;
}

// Whoever builds floors and walls means those behind the furniture, and no floor lies on a railing.
bool BSystem::LooksPast(const SceneObject& object) const {
    const PlaceableObject* building = SnapLayer() ? object.GetInParents<PlaceableObject>() : nullptr;
    return building && building->placeableSO && building->placeableSO->type != currentPlaceableSO->type &&
           !building->placeableSO->CarriesMore();
}

std::optional<Hit> BSystem::FindAim() const {
    constexpr float MaxPlacementDistance = 15;  // m
    const SceneCamera* camera = SceneCamera::Main(GetStage());
    if (!camera) return std::nullopt;
    const SceneObject &eye = camera->Owner(), &player = player_->Owner();
    const uint32_t solid = Layers::MaskOf({"Ground", "Placeable", "PlaceableFloor"});
    const uint32_t snaps = SnapLayer() != 0 ? 1u << SnapLayer() : 0;
    const auto look = [&](const Vec3& from, uint32_t layers) {
        const std::vector<Hit> met =
            CastRayAll(from, eye.Forward(), MaxPlacementDistance, {.Layers = layers, .WorldOf = &player});
        const auto seen = std::ranges::find_if(met, [&](const Hit& hit) { return !LooksPast(*hit.Object); });
        return seen == met.end() ? std::nullopt : std::optional(*seen);
    };
    const Vec3 start = StartOfAim(eye);
    const std::optional<Hit> hit = look(start, solid | snaps);
    const bool isWall = currentPlaceableSO && currentPlaceableSO->type == PlaceableSO::Type::Wall;
    const std::optional<Hit> seen = hit && isWall ? look(start, solid) : std::nullopt;
    if (!seen) return hit;
    // The places for walls stand one behind the other, and he means what he sees: on a floor the edge that is next to there, or
    // else the place of a wall, whose trigger begins right before it.
    constexpr float BeforeWall = 0.3f;  // m
    const PlaceableObject* building = OwnBuilding(*seen->Object);
    const auto type = building ? building->placeableSO->type : PlaceableSO::Type::Object;
    if (type == PlaceableSO::Type::Floor && seen->Normal.y > 0.5f) return seen;
    if (type != PlaceableSO::Type::Wall || seen->Distance <= BeforeWall) return hit;
    return look(seen->Point - eye.Forward() * BeforeWall, solid | snaps).value_or(*seen);
}

void BSystem::FindPlace(const Hit& aim) {
    const PlaceableSO& kind = *currentPlaceableSO;
    const bool isAtSnap = aim.Collider->IsTrigger();
    std::optional<Vec3> tile;
    if (!isAtSnap) tile = TileAboveStairs(aim);
    if (!isAtSnap && !tile) tile = FreeTileBefore(aim);
    const SceneObject* snap = isAtSnap ? aim.Object : tile ? nullptr : NearestSnap(aim);
    isOnSnap_ = snap != nullptr;
    isBlocked_ = false;
    const bool turnsWithSnap = snap && kind.type == PlaceableSO::Type::Wall;  // planks of all floors lie alike
    rotation = (turnsWithSnap ? snap->Rotation() : Identity) * AngleAxis(turn_, Up);
    if (kind.type == PlaceableSO::Type::Object && player_->propertyArea) {
        const FurnitureSpot spot = FurnitureSpot::For(kind, rotation, aim, *player_->propertyArea);
        position = spot.Position;
        isBlocked_ = !spot.IsFree;
    } else if (tile || snap) {
        position = tile ? *tile : snap->Position();
    } else {
        position = aim.Point + Up * kind.GetSize().y / 2.0f;
        if (kind.type == PlaceableSO::Type::Floor) position = InGrid(position);
    }
    const PlaceableObject* stairs = player_->FlightBelow(kind, position);
    if (stairs) rotation = stairs->Owner().Rotation() * AngleAxis(180, Up);
    PlaceableSO* const fitting = stairs && !editTarget_ ? kind.nextFlight.Get() : currentPlaceableSO.Get();
    if (shown_ != fitting) ShowModel(fitting);
}

// Nobody buys what he doesn't see.
bool BSystem::IsInView() const {
    const SceneCamera& camera = *SceneCamera::Main(GetStage());
    const Camera view = camera.View();
    const Vec3 eye = camera.Owner().Position(), start = StartOfAim(camera.Owner()), size = currentPlaceableSO->GetSize();
    if (glm::all(glm::lessThan(glm::abs(Conjugate(rotation) * (eye - position)), size / 2.0f))) return false;
    // The picture leaves out a ceiling between the camera and his head.
    const bool isFloor = currentPlaceableSO->type == PlaceableSO::Type::Floor, isOverHead = position.y > Head().y;
    if (isFloor && isOverHead && position.y < eye.y) return false;
    // Walls and ceilings stand on what he aims at, and may begin behind its edge.
    const bool canHide = currentPlaceableSO->type == PlaceableSO::Type::Object || (isFloor && !isOverHead);
    // Of a ceiling, the edges are enough: in a small room he sees no more. Of stairs, he sees the steps.
    const float wider = currentPlaceableSO->nextFlight ? 0.5f : canHide ? 1 : 1.25f;
    const SceneObject* replaced = room_.Replaced.empty() ? nullptr : &room_.Replaced.front()->Owner();
    const Int3 parts(size + 1.0f);  // along each side, none longer than a metre
    for (int i = 0; i < parts.x * parts.y * parts.z; ++i) {
        const Vec3 middle = Vec3(i % parts.x, i / parts.x % parts.y, i / parts.x / parts.y) + 0.5f;
        const Vec3 share = (middle / Vec3(parts) - 0.5f) * wider;
        const Vec3 part = position + rotation * (size * share), seen = view.ToViewport(part);
        if (seen.z > camera.nearPlane && seen.x > 0 && seen.x < 1 && seen.y > 0 && seen.y < 1 &&
            !(canHide && FurnitureSpot::IsWallBetween(start, part, player_->Owner(), replaced)))
            return true;
    }
    return false;
}

static constexpr float NearGround = 4;  // metres from his own

bool BSystem::IsUpstairs() const {
    const PropertyArea& area = *player_->propertyArea;
    const Vec3 feet = player_->Owner().Position();
    return area.Contains(feet) && feet.y - area.Owner().Position().y > PlaceableSO::Storey / 2;
}

std::string BSystem::WhereToBuild() const {
    const PropertyArea* area = player_->propertyArea.Get();
    if (!area) return "No ground is free for you here";
    const SceneCamera* camera = SceneCamera::Main(GetStage());
    const float distance = area->DistanceTo(player_->Owner().Position());
    const Vec3 way = Flat(area->Owner().Position() - player_->Owner().Position());
    if (currentPlaceableSO && currentPlaceableSO->type == PlaceableSO::Type::Floor && IsUpstairs())
        return "Up here, a floor needs a wall below or a floor beside it";
    if (distance < NearGround || !camera) return "Aim at your ground, between the yellow posts";
    const float ahead = Dot(way, camera->Owner().Forward()), right = Dot(way, camera->Owner().Right());
    const char* const side = std::abs(right) > std::abs(ahead) ? (right > 0 ? "to your right" : "to your left")
                                                               : (ahead > 0 ? "ahead" : "behind you");
    return fmt::format("Your ground, with the yellow posts, is {:.0f} m {}", distance, side);
}

// The ceiling, and not what stands in the place itself.
bool BSystem::IsAbovePlace(const PlaceableObject& building) const { return building.Owner().Position().y > position.y + 1; }

std::string BSystem::WhyNot() const {
    const PlaceableSO& kind = *currentPlaceableSO;
    if (!player_->propertyArea || !player_->propertyArea->Contains(position))
        return isAimAtOwnGround_ ? "Your ground ends here" : WhereToBuild();  // at the outer edge of a floor
    if (kind.type == PlaceableSO::Type::Wall && !isOnSnap_)
        return player_->HasThingsOfInstance() ? "Aim at the edge of a floor" : "Build a floor first: walls stand on its edges";
    if (!editTarget_ && kind.price - room_.Refund() > player_->Owner().Get<NetPlayer>()->funds)
        return "It costs " + MoneyText(kind.price);
    if (!editTarget_ && player_->isFull && room_.Replaced.empty())
        return fmt::format("Your ground holds no more than {} things", LandRegister::MostThings);
    const PlaceableObject* building = room_.InTheWay ? room_.InTheWay->Owner().GetInParents<PlaceableObject>() : nullptr;
    if (kind.type != PlaceableSO::Type::Object && building) {
        const bool isAbove = IsAbovePlace(*building), isBelow = building->StandsAt(position - Up * PlaceableSO::Storey);
        if (isBelow && building->placeableSO->nextFlight && !kind.nextFlight)
            return "The stairs end here. Beside them, a floor needs a wall below";
        const auto carried = isAbove ? player_->CarriedBy(*building) : std::vector<const PlaceableObject*>();
        const PlaceableObject& first = carried.empty() ? *building : *carried.front();
        return fmt::format("Sell or move this first: {}{}", first.Name(), isAbove ? " above" : "");
    }
    if (const NetPlayer* player = room_.InTheWay ? room_.InTheWay->Owner().GetInParents<NetPlayer>() : nullptr)
        return player == player_->Owner().Get<NetPlayer>() ? "You stand in the way" : "Somebody stands in the way";
    if (!IsInView()) return "Look where it should stand";
    return isBlocked_ || room_.InTheWay ? "Something is in the way" : "";
}

// Stairs bring their own floor, and a door its wall.
std::string BSystem::WhatGoes() const {
    std::string names;
    for (const PlaceableObject* each : room_.Replaced) {
        names += fmt::format("{}{}{}", names.empty() ? "" : ", ", each->Name(), IsAbovePlace(*each) ? " above" : "");
    }
    return names.empty() ? "" : fmt::format("Replaces {}. You get {} back", names, MoneyText(room_.Refund()));
}

// The same wall or floor in the same place. Otherwise what he has just built would turn red, and so would each wall of his
// rooms.
bool BSystem::StandsThereAlready() const {
    if (editTarget_ || currentPlaceableSO->type == PlaceableSO::Type::Object) return false;
    const PlaceableObject* building = room_.InTheWay ? OwnBuilding(room_.InTheWay->Owner()) : nullptr;
    return building && building->placeableSO == shown_ && building->StandsAt(position);
}

PlaceableObject* BSystem::OwnBuilding(const SceneObject& target) const {
    PlaceableObject* building = target.GetInParents<PlaceableObject>();
    return building && building->ownerId == player_->Owner().Get<NetPlayer>()->id ? building : nullptr;
}

// Who has left the world is not known any more.
std::string BSystem::WhoBuilt(const PlaceableObject& building) {
    const auto owner = NetPlayer::onlinePlayers->find(building.ownerId);
    if (owner == NetPlayer::onlinePlayers->end() || !owner->second) return building.Name();
    return fmt::format("{}, built by {}", building.Name(), *owner->second->username);
}

// His keys

void BSystem::ShowKeys() const {
    keys->SetShown(building_ && !building_.IsCovered());
    if (!currentPlaceableSO) return;
    const PlaceableSO& kind = *currentPlaceableSO;
    const int32_t funds = player_->Owner().Get<NetPlayer>()->funds;
    chosen->text =
        editTarget_ ? kind.uniqueName : fmt::format("{}, {} of {}", kind.uniqueName, MoneyText(kind.price), MoneyText(funds));
    placeKey->text = editTarget_ ? "Put it down" : "Build it";
    menuKey->Owner().Parent()->SetActive(!editTarget_);
    sellKey->text = "Hold to sell it for " + MoneyText(kind.sellPrice);
    sellKey->Owner().Parent()->SetActive(static_cast<bool>(editTarget_));
    escapeKey->text = editTarget_ ? "Leave it where it was" : "Done";
}

void BSystem::OnFrame() {
    ShowKeys();
    if (PropertyArea* area = player_->propertyArea.Get()) {
        const Vec3 place = player_->Owner().Position();
        const bool flies = place.y > area->Bounds().Max.y;
        area->ShowWords(!currentPlaceableSO && !flies && !area->Contains(place));
    }
    if (!HasHandsFree()) {
        menu_->SetActive(false);
        return PutAway();
    }
    if (!editTarget_ && Attention::WasPressedToOpen(Key::X)) return menu_->SetActive(true);
    if (menu_->Active() || building_.IsCovered()) return;
    if (currentPlaceableSO) UseWhatIsShown();
    Situation& now = *Ref(player_->Owner().Get<Situation>());
    const bool areDigitsHis = !editTarget_ && (currentPlaceableSO || now.inPropertyArea);  // elsewhere they take weapons
    const bool isBesideGround =
        !now.inPropertyArea && isAimAtOwnGround_ && player_->propertyArea->DistanceTo(player_->Owner().Position()) < NearGround;
    for (size_t i = 0; i < digitPlaceables.size() && !editTarget_; ++i) {
        if (!WasPressed(static_cast<Key>(static_cast<size_t>(Key::Digit1) + i))) continue;
        if (areDigitsHis) Choose(digitPlaceables[i].Get());
        else if (isBesideGround) WarningTextManager::Instance().ShowWarning("Step onto your ground to build");
    }

    const std::optional<Hit> aim = FindAim();
    isAimAtOwnGround_ = aim && player_->propertyArea && player_->propertyArea->Contains(aim->Point);
    if (currentPlaceableSO) Build(aim);
    else if (aim && Attention::IsFree()) OfferToMove(*aim);
}

// E reaches as far as he can build. The words only come where he steps up to a thing: else they would follow him through his
// house.
void BSystem::OfferToMove(const Hit& aim) {
    constexpr float Near = 1.3f;  // m, less than from the middle of a room to its walls
    const SceneObject& target = *aim.Object;
    PlaceableObject* building = target.GetInParents<PlaceableObject>();
    if (!building) return;
    Situation& now = *Ref(player_->Owner().Get<Situation>());
    const bool isOwn = OwnBuilding(target) != nullptr;
    if (isOwn) now.Reach(Usable::Building);
    if (now.UsedWith(Key::E).value_or(Usable::Building) != Usable::Building) return;
    const bool isNear = Length(Flat(aim.Point - Head())) < Near;
    if (isNear) ShowAim(isOwn ? fmt::format("{}: {} to move it", building->Name(), KeysInHand("E")) : WhoBuilt(*building));
    else if (isOwn) ShowAim("");
    if (isOwn && now.WantsToUse(Usable::Building)) TakeUp(*building);
}

void BSystem::Build(const std::optional<Hit>& aim) {
    if (aim) FindPlace(*aim);
    if (WantsTurn()) turn_ += currentPlaceableSO->type == PlaceableSO::Type::Wall ? 180 : 90;
    room_ = player_->RoomFor(*shown_, position, rotation);
    const bool isThere = aim && StandsThereAlready();
    const std::string whyNot = isThere ? "" : aim ? WhyNot() : WhereToBuild();
    canPlace = aim && !isThere && whyNot.empty();
    ShowPreview(aim && !isThere);
    ShowAim(canPlace ? WhatGoes() : whyNot);
}

// A click means what the last picture showed. Where he looks by now may have a place that he has never seen.
void BSystem::UseWhatIsShown() {
    if (WantsBack()) PutAway();
    else if (editTarget_ && WantsToSell()) Sell();
    else if (canPlace && !IsOnItsWay() && (WasPressed(MouseButton::Left) || WasPressed(PadButton::RightTrigger))) Place();
}

void BSystem::Place() {
    if (!editTarget_) {
        ordered_ = {currentPlaceableSO, position, GetStage().Time.Now().Elapsed};
        return player_->Send<&PlacementModule::CmdPlace>(currentPlaceableSO->uniqueName, position, rotation);
    }
    player_->Send<&PlacementModule::CmdEdit>(editTarget_->NetId(), position, rotation);
    editTarget_->MoveTo(position, rotation);  // the server sees no reason to refuse it
    PutAway();
}

// A second click, before the server has answered the first, would build the same once more. What can be replaced is there.
bool BSystem::IsOnItsWay() const {
    constexpr double LongestAnswer = 1;  // s
    if (!room_.Replaced.empty() && currentPlaceableSO != ordered_.Kind) return false;
    return position == ordered_.Position && GetStage().Time.Now().Elapsed < ordered_.At + LongestAnswer;
}

void BSystem::Sell() {
    player_->Send<&PlacementModule::CmdEditDelete>(editTarget_->NetId());
    PutAway();
}

void BSystem::PutAway() {
    if (currentPlaceableSO) Choose(nullptr);
}

void BSystem::ShowAim(const std::string& note) const {
    const ui::Theme& theme = ui::Theme::Current();
    const Vec2 middle = Vec2(Screen::Size()) / 2.0f;
    const float half = theme.stroke * 2;
    ui::ShowImage({middle - half, middle + half}, {.color = theme.text, .corner = half, .hasRim = true});
    // Warnings come in the middle, too, and fade out there.
    if (note.empty() || WarningTextManager::Instance().toast->Owner().IsActive()) return;
    // On the right, since the player himself stands left of the middle.
    const ui::LabelLook look{.text = note, .color = theme.text, .size = theme.textSize};
    const Vec2 size = ui::MeasureLabel(look), corner = middle + Vec2(theme.largeGap, -size.y / 2);
    ui::ShowImage({corner - theme.smallGap, corner + size + theme.smallGap}, {.color = theme.panel, .corner = theme.corner});
    ui::ShowLabel(corner, look, {0, 0});
}

}  // namespace game
