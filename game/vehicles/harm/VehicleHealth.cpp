#include "game/vehicles/VehicleHealth.h"

#include "engine/net/NetworkPlace.h"
#include "engine/net/NetworkTransform.h"
#include "engine/net/Networked.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"
#include "engine/physics/RigidBody.h"
#include "engine/scene/Stage.h"
#include "engine/scene/Tween.h"
#include "game/combat/BlastWave.h"
#include "game/combat/Health.h"
#include "game/fright/Alarm.h"
#include "game/vehicles/PlayerInteraction.h"
#include "game/vehicles/VehicleMeshesDeformation.h"
#include "game/vehicles/VehicleSync.h"
#include "game/vehicles/harm/VehicleBlast.h"
#include "game/world/NetPlayer.h"
#include "game/world/Water.h"

namespace game {

COMPONENT(VehicleHealth) {
    using T = VehicleHealth;
    field("VehicleExplosionPrefab", &T::VehicleExplosionPrefab);
    field("VehicleDestroyedPrefab", &T::VehicleDestroyedPrefab).Help("The wreck, a template");
    field("shouldRegenerateHealth", &T::shouldRegenerateHealth).Help("From its first harm on, by 10 a second");
    field("survivesRollingOver", &T::survivesRollingOver);
    field("secondsAlone", &T::secondsAlone)
        .Range(0, 86400)
        .Unit("s")
        .Help("Away from where it began, until it is back there; 0: it stays");
    field("secondsAsWreck", &T::secondsAsWreck).Range(0, 86400).Unit("s").Help("Until it stands where it began; 0: for good");
    field("engineDemageLevel1", &T::engineDemageLevel1).Help("Smoke, and so are the next two");
    field("engineDemageLevel2", &T::engineDemageLevel2);
    field("engineDemageLevel3", &T::engineDemageLevel3);
    field("fire", &T::fire).Help("Shown while it burns");
}
NETWORKED(VehicleHealth, "VehicleHealth") {
    net.Variable(&VehicleHealth::currentHealth, [](VehicleHealth& self, int32_t, int32_t) { self.Show(); });
    net.Variable(&VehicleHealth::isOnFire);
}

bool VehicleHealth::BelongsTo(const std::string& username) const {
    const VehicleSync* seats = Owner().Get<VehicleSync>();
    return seats && !username.empty() && seats->DriverUsername == username;
}

std::optional<int> VehicleHealth::SmokeOf(int32_t health) {
    if (health > 45 && health < 65) return 1;
    if (health > 25 && health < 45) return 2;
    if (health > 0 && health < 25) return 3;
    return std::nullopt;
}

// The server

void VehicleHealth::OnStartServer() {
    firstPlace_ = Owner().Position();
    firstRotation_ = Owner().Rotation();
}

// Rockets, and whatever else would destroy a whole one, leave no time; the blast of another vehicle does. Nobody could get out
// of an aeroplane in the air, so that doesn't burn either.
bool VehicleHealth::WouldCatchFire(int32_t amount, AttackType kind) const {
    const VehicleSync* seats = Owner().Get<VehicleSync>();
    const bool isAircraft = seats && seats->fallType == Health::Aircraft;
    const bool isByOther = kind == AttackType::Exploded && amount < maxHealth;
    return !isAircraft && (kind == AttackType::Car || kind == AttackType::Gun || isByOther);
}

// Further crashes and bullets make the explosion neither sooner nor later, also while it burns on its roof.
void VehicleHealth::CatchFire(const std::string& attacker) {
    if (isOnFire) return;
    isOnFire = true;
    currentHealth = 1;
    secondsToExplosion_ = SecondsOfFire - std::max(0.0f, secondsOnRoof_ - SecondsToCatchFire);
    arsonist_ = attacker;
    Show();
}

void VehicleHealth::TakeDamage(int32_t amount, AttackType kind, const std::string& attacker) {
    if (!isServer() || IsWreck() || amount <= 0) return;
    isRegenerating_ = shouldRegenerateHealth;
    if (amount >= currentHealth && WouldCatchFire(amount, kind)) return CatchFire(attacker);
    const bool isBlownUp = kind == AttackType::Rockets || kind == AttackType::Exploded;
    if (amount >= currentHealth) return Explode(attacker, isBlownUp ? Blast::PartOfAnother : Blast::ItsOwn);
    currentHealth -= amount;
    Show();
}

// What blows it up has hurt those around it already. Where the server plays, too, it becomes a wreck on its screen only after
// it has harmed them, since a wreck is nowhere.
void VehicleHealth::Explode(const std::string& attacker, Blast blast) {
    isExploding_ = true;
    currentHealth = 0;
    const bool isAttacked = !attacker.empty() && attacker != Nobody;  // else it has crashed
    if (const VehicleSync* seats = Owner().Get<VehicleSync>()) {
        for (const PlayerInteraction* each : seats->People()) {
            Health* health = each->Owner().Get<Health>();
            if (!health) continue;
            const NetPlayer* victim = each->Owner().Get<NetPlayer>();
            const bool isByOther = isAttacked && !(victim && attacker == *victim->username);
            const std::string killer = isByOther ? fmt::format("{} of {}", Explosion, attacker) : Explosion;
            health->WouldFall(Throw::ByBlast(each->Owner().Position() - Owner().Position()));
            health->TakeDamage(Health::maxHealth, AttackType::Exploded, killer);
        }
    }
    if (blast == Blast::ItsOwn) HarmAroundVehicle(Owner(), isAttacked ? attacker : Explosion);
    isExploding_ = false;
    Show();
    if (secondsAsWreck > 0) CallLater(*this, secondsAsWreck, [this] { Renew(); });
}

// It waits while somebody has parked all around its place.
void VehicleHealth::Renew() {
    constexpr float Pause = 5;  // s
    const std::optional<Vec3> place = FindPlace();
    if (!place) {
        secondsLeftAlone_ = 0;
        if (IsWreck()) CallLater(*this, Pause, [this] { Renew(); });
        return;
    }
    Owner().SetActive(true);
    if (VehicleSync* seats = Owner().Get<VehicleSync>()) seats->LetServerMove();
    if (NetworkTransform* motion = Owner().Get<NetworkTransform>()) motion->Teleport(*place, firstRotation_);
    Stop();
    if (VehicleMeshesDeformation* dents = Owner().Get<VehicleMeshesDeformation>()) dents->Repair();
    currentHealth = maxHealth;
    isOnFire = false;
    Show();
}

// Where it began, unless somebody is there now, or the nearest free place beside that.
std::optional<Vec3> VehicleHealth::FindPlace() const {
    constexpr float Gap = 0.4f, FromGround = 0.3f;  // metres
    SolidBounds hull{Vec3(0), Vec3(0)};             // seen from the vehicle
    for (const Collider* each : Owner().GetAllInChildren<Collider>(/*includeInactive=*/true)) {
        if (each->IsTrigger()) continue;
        const Quat turned = Conjugate(Owner().Rotation()) * each->Owner().Rotation();
        const SolidBounds part = each->Shape().BoundsAt({Owner().ToLocal(each->Owner().Position()), turned});
        hull = {glm::min(hull.Min, part.Min), glm::max(hull.Max, part.Max)};
    }
    hull.Min.y = FromGround;
    const Vec3 size = hull.Max - hull.Min + Gap;
    const auto isOwn = [&](const SceneObject& object) {
        return &object == &Owner() || object.IsBelow(Owner()) || (wreck_ && object.IsBelow(*wreck_));
    };
    const QueryFilter things{.Layers = ~Layers::MaskOf("Ground"), .Triggers = false, .WorldOf = &Owner()};
    for (const Vec2 aside : {Vec2(0, 0), Vec2(1, 0), Vec2(-1, 0), Vec2(0, 1), Vec2(0, -1), Vec2(2, 0), Vec2(-2, 0), Vec2(1, 1),
                             Vec2(-1, 1), Vec2(1, -1), Vec2(-1, -1)}) {
        const Vec3 place = firstPlace_ + firstRotation_ * Vec3(aside.x * size.x, 0, aside.y * size.z);
        const QueryBox room{place + firstRotation_ * ((hull.Min + hull.Max) / 2.0f), size / 2.0f, firstRotation_};
        const bool isFirst = aside == Vec2(0, 0);  // what belongs to the street was there before
        const bool isTaken = std::ranges::any_of(OverlapBox(room, things), [&](const Collider* each) {
            return !isOwn(each->Owner()) && (!isFirst || Target::Of(*each));
        });
        if (!isTaken) return place;
    }
    return std::nullopt;
}

// Whoever drove it last finds it where he has parked, when he comes back from a house or a shop.
bool VehicleHealth::IsPlayerNear() const {
    constexpr float Near = 30, NearForDriver = 150;  // metres
    const std::vector<NetPlayer*> players = Place() ? Place()->FindAll<NetPlayer>() : std::vector<NetPlayer*>();
    const VehicleSync* seats = Owner().Get<VehicleSync>();
    return std::ranges::any_of(players, [&](const NetPlayer* each) {
        const bool hasDriven = seats && seats->LastDriver() == each;
        return !each->IsBot() && Distance(each->Owner().Position(), Owner().Position()) < (hasDriven ? NearForDriver : Near);
    });
}

// Or the only one of its kind would lie in some meadow for good. It doesn't vanish before anybody's eyes.
void VehicleHealth::ComeBack(float seconds) {
    constexpr float Near = 15, Upright = 0.5f;  // metres; the height of its upwards axis
    const VehicleSync* seats = Owner().Get<VehicleSync>();
    const bool isInPlace = Distance(Owner().Position(), firstPlace_) < Near && Owner().Up().y > Upright;
    const bool isLeft = seats && seats->People().empty() && !isInPlace;
    secondsLeftAlone_ = isLeft ? secondsLeftAlone_ + seconds : 0;
    if (secondsLeftAlone_ <= secondsAlone) return;
    if (IsPlayerNear()) secondsLeftAlone_ = 0;
    else Renew();
}

// First all get out, and the server puts them on land. At the next look it is empty.
void VehicleHealth::LeaveWater() {
    constexpr double Pause = 0.5;  // s
    const double now = GetStage().Time.Now().Elapsed;
    if (now < nextLook_) return;
    nextLook_ = now + Pause;
    VehicleSync* seats = IsInWater(Owner()) ? Owner().Get<VehicleSync>() : nullptr;
    if (!seats) return;
    const std::vector<PlayerInteraction*> people = seats->People();
    if (people.empty()) return Renew();
    for (const PlayerInteraction* each : people) seats->Free(*each);
}

void VehicleHealth::Regenerate(float seconds) {
    constexpr float Pause = 0.2f;  // s
    constexpr int32_t Step = 2;
    secondsToRegenerate_ += seconds;
    for (; secondsToRegenerate_ >= Pause; secondsToRegenerate_ -= Pause)
        if (currentHealth < maxHealth) currentHealth = std::min(maxHealth, currentHealth + Step);
}

// Whatever health it had, everybody has the same time to get out. One that burns only because it lies on its roof keeps what
// is left, once it is back on its wheels.
void VehicleHealth::Burn(float seconds) {
    if (isOnFire) {
        secondsToExplosion_ -= seconds;
        if (secondsToExplosion_ <= 0) Explode(arsonist_, Blast::ItsOwn);
        return;
    }
    const float share = 1 - (secondsOnRoof_ - SecondsToCatchFire) / SecondsOfFire;
    const auto most = static_cast<int32_t>(std::ceil(share * maxHealth));
    if (most < 1) Explode(Nobody, Blast::ItsOwn);
    else if (most < currentHealth) TakeDamage(currentHealth - most, AttackType::Exploded, Nobody);
}

// One that lies on its side hardly ever does so exactly.
bool VehicleHealth::LiesOnRoof() const {
    constexpr float OnSide = -0.1f;  // the height of its upwards axis
    return !survivesRollingOver && Owner().Up().y < OnSide;
}

void VehicleHealth::OnFrame() {
    if (IsWreck()) return;
    const float seconds = GetStage().Time.Now().Delta;
    secondsOnRoof_ = LiesOnRoof() ? secondsOnRoof_ + seconds : 0;
    if (fire) fire->SetActive(Burns());
    if (!isServer()) return;
    if (Burns()) return Burn(seconds);
    if (isRegenerating_) Regenerate(seconds);
    if (secondsAlone > 0) ComeBack(seconds);
    LeaveWater();
}

// What everybody sees

void VehicleHealth::OnStart() {
    hasStarted_ = true;
    Show();
}

void VehicleHealth::Show() {
    if (isExploding_) return;
    const Ref<SceneObject>* const stages[] = {&engineDemageLevel1, &engineDemageLevel2, &engineDemageLevel3};
    const std::optional<int> smoke = currentHealth == maxHealth ? 0 : SmokeOf(currentHealth);
    for (int i = 0; smoke && i < 3; ++i)
        if (*stages[i]) (*stages[i])->SetActive(i + 1 == *smoke);
    if (std::exchange(isShownAsWreck_, IsWreck()) != IsWreck()) ShowWreck();
}

void VehicleHealth::ShowWreck() {
    constexpr float BlastRadius = 5;                              // m
    if (IsWreck() && hasStarted_) HarmBystandersAround(Owner());  // latecomers have missed it
    Owner().SetActive(!IsWreck());
    if (wreck_) Destroy(wreck_.Get());
    if (!IsWreck()) return;
    OnDestroyed();
    if (hasStarted_) {
        Alarm::Raise(Owner(), Owner().Position(), Alarm::OfBlast);
        ThrowLocalPlayer(Owner(), BlastRadius);
    }
    if (VehicleDestroyedPrefab) wreck_ = CopyHere(*VehicleDestroyedPrefab);
    if (VehicleExplosionPrefab && isClient() && hasStarted_) CopyHere(*VehicleExplosionPrefab);  // latecomers heard nothing
}

// As fast as it was before, the new one would leave its place at once.
void VehicleHealth::Stop() const {
    RigidBody* body = Owner().Get<RigidBody>();
    if (!body) return;
    body->SetVelocity(Zero);
    body->SetAngularVelocity(Zero);
}

SceneObject& VehicleHealth::CopyHere(const SceneObject& prefab) const {
    if (const NetworkPlace* place = Place()) return place->Copy(prefab, Owner().Position(), Owner().Rotation());
    SceneObject& copy = GetStage().Copy(prefab);
    copy.SetPositionAndRotation(Owner().Position(), Owner().Rotation());
    return copy;
}

}  // namespace game
