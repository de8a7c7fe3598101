/*
 * Fires an aeroplane's rockets, gun and flares. The pilot's client counts its own Magazine, shows
 * a shot at once with a local copy and sends a command. The server checks that shot against its
 * own Magazine, spawns the real projectile and tells the clients. There Follow either hands the
 * pilot's copy over to it or, for everyone else, sets it flying and shows the shot. OnFrame
 * publishes the server's counts, reads the pilot's keys and then updates gun, cameras and rockets
 * from the result.
 */
#include "game/vehicles/AeroplaneWeapons.h"

#include "engine/audio/AudioSource.h"
#include "engine/camera/VirtualCamera.h"
#include "engine/net/Network.h"
#include "engine/net/NetworkPlace.h"
#include "engine/net/Networked.h"
#include "engine/physics/RigidBody.h"
#include "engine/render/Effects.h"
#include "engine/scene/Stage.h"
#include "engine/scene/Tween.h"
#include "game/combat/GunEcho.h"
#include "game/rig/Aim.h"
#include "game/rig/InputHandler.h"
#include "game/screens/Attention.h"
#include "game/vehicles/PlayerInteraction.h"
#include "game/vehicles/Vehicle.h"
#include "game/vehicles/VehicleSync.h"

namespace game {

COMPONENT(AeroplaneWeapons) {
    using T = AeroplaneWeapons;
    field("canPlaneShoot", &T::canPlaneShoot);
    field("rocketPrefab", &T::rocketPrefab);
    field("rocketSpeed", &T::rocketSpeed).Range(1, 1000).Unit("m/s");
    field("rocketObjects", &T::rocketObjects).Help("The left one first. They are gone while they fly");
    field("rocketsDelay", &T::rocketsDelay).Range(0, 60).Unit("s").Help("Between two of them");
    field("rocketsRecharge", &T::rocketsRecharge).Range(0, 600).Unit("s").Help("After the last one");
    field("bulletPrefab", &T::bulletPrefab);
    field("bulletSpeed", &T::bulletSpeed).Range(1, 2000).Unit("m/s");
    field("bulletInitialPositions", &T::bulletInitialPositions).Help("The muzzles, which take turns");
    field("minigunCaliber30mmRatio", &T::minigunCaliber30mmRatio).Range(0.02f, 60).Unit("s").Help("From shot to shot");
    field("ShotsUntilOverheating", &T::ShotsUntilOverheating).Range(1, 10000);
    field("OverheatingCoolDown", &T::OverheatingCoolDown).Range(0, 600).Unit("s");
    field("minigunCaliber30mmBarrel", &T::minigunCaliber30mmBarrel).Help("Turns about its z axis, and needs a moment for that");
    field("minigunCaliber30mmMinValueOfRotation", &T::minigunCaliber30mmMinValueOfRotation)
        .Range(0, 0.95f)
        .Help("The share of its full speed from which it fires");
    field("minigunCaliber30mmMuzzleFlash", &T::minigunCaliber30mmMuzzleFlash);
    field("Caliber30mmSmokeTrail", &T::Caliber30mmSmokeTrail);
    field("minigunAudioSource", &T::minigunAudioSource);
    field("rocketAudioSource", &T::rocketAudioSource);
    field("gunEcho", &T::gunEcho);
    field("countermeasurePrefab", &T::countermeasurePrefab);
    field("countermeasureInitialPositions", &T::countermeasureInitialPositions).Help("One leaves each of them at a time");
    field("CountermeasuresUntilRecharge", &T::CountermeasuresUntilRecharge).Range(1, 100).Help("That one press drops");
    field("countermeasureSpeed", &T::countermeasureSpeed).Range(0, 100).Unit("m/s");
    field("MinigunCamera", &T::MinigunCamera);
    field("FirstPersonCamera", &T::FirstPersonCamera).Help("For who plays through his own eyes");
    field("sight", &T::sight).Help("Shown to the pilot, far ahead of the muzzles");
}
NETWORKED(AeroplaneWeapons, "AeroplaneWeapons") {
    net.Variable(&AeroplaneWeapons::availableRockets);
    net.Variable(&AeroplaneWeapons::isOverheating);
    net.Command<&AeroplaneWeapons::CmdShootRocket>();
    net.Command<&AeroplaneWeapons::CmdShootBullet>();
    net.Command<&AeroplaneWeapons::CmdFireCountermeasures>();
    net.Call<&AeroplaneWeapons::RpcRocketShoot>();
    net.Call<&AeroplaneWeapons::RpcBulletFired>();
    net.Call<&AeroplaneWeapons::RpcFireCountermeasures>();
}

bool Magazine::Take(double now, double early) {
    // Counted for the moment now + early, so a recharge that ends within the allowance is already
    // over.
    const int left = Left(now + early);
    if (left == 0 || now + early < next_) return false;
    left_ = left - 1;
    // Counts on from when the shot was due, not from when it was taken early, so the allowance
    // doesn't raise the rate. With 0.1 s between shots and one due at 10.0, taking it at 9.95
    // makes the next due at 10.1. The last of the magazine books the long pause instead.
    next_ = std::max(now, next_) + (left == 1 ? pause_ : between_);
    return true;
}

void AeroplaneWeapons::OnCreate() {
    seats_ = Owner().Get<VehicleSync>();
    // At least one, even without rocket objects, so the magazine isn't made with a size of zero.
    rockets_ = {static_cast<int>(std::max<size_t>(1, rocketObjects.size())), rocketsDelay, rocketsRecharge};
    // The pause begins with the last shot in the magazine, so with 100 it is the 101st that
    // overheats the gun.
    gun_ = {ShotsUntilOverheating + 1, minigunCaliber30mmRatio, OverheatingCoolDown};
}

// True just where the vehicle's controls are held, which decides between the own count and the
// networked one.
bool AeroplaneWeapons::IsFlownHere() const {
    const Vehicle* controls = Owner().Get<Vehicle>();
    return controls && controls->canDrive;
}

// The pilot's own count is ahead of the server's.
int AeroplaneWeapons::RocketsLeft() const { return IsFlownHere() ? rockets_.Left(NetworkTime()) : *availableRockets; }
bool AeroplaneWeapons::GunRests() const { return IsFlownHere() ? gun_.Left(NetworkTime()) == 0 : *isOverheating; }

// The pilot's client

void AeroplaneWeapons::ReadKeys(const InputHandler& input) {
    if (Attention::WasPressedInPlay(Key::N)) rocketsSelected = !rocketsSelected;
    // The old state is swapped out before the new one is tested, so holding the key toggles the
    // camera once, at the press. The flares work the same way.
    if (!std::exchange(wasSprinting_, input.sprintInput) && input.sprintInput) usesGunCamera_ = !usesGunCamera_;
    if (!std::exchange(wasJumping_, input.jumpInput) && input.jumpInput) Send<&AeroplaneWeapons::CmdFireCountermeasures>();
    // Called without a pressed trigger too, since the barrel has to slow down again.
    PullTrigger(input.fireInput && canPlaneShoot);
}

void AeroplaneWeapons::PullTrigger(bool shoots) {
    const FrameTime& time = GetStage().Time.Now();
    // Half a frame early puts a shot into the frame nearest to its due time, so the rate doesn't
    // sink with the frame rate.
    const double now = NetworkTime(), early = time.Delta / 2;
    const bool fires = shoots && !rocketsSelected && !bulletInitialPositions.empty() && gun_.Left(now) > 0;
    // Follows the wish to fire, not the shots: the barrel must turn up before the first of them
    // can leave.
    spin_ = Lerp(spin_, fires ? 1 : 0, std::min(1.0f, time.Delta));
    if (shoots && rocketsSelected) {
        // Read before Take lowers it. With four rockets, 4 left picks index 0 and 1 left picks
        // index 3, the order in which ShowView hides them.
        const int left = rockets_.Left(now + early);  // as Take counts them
        if (!rocketObjects.empty() && rockets_.Take(now, early))
            Shoot(*rocketObjects[rocketObjects.size() - left], /*isRocket=*/true);
    } else if (fires && (!minigunCaliber30mmBarrel || spin_ >= minigunCaliber30mmMinValueOfRotation) && gun_.Take(now, early)) {
        // The muzzles go round: with three of them, 2 is followed by 0.
        nextMuzzle_ = (nextMuzzle_ + 1) % bulletInitialPositions.size();
        Shoot(*bulletInitialPositions[nextMuzzle_], /*isRocket=*/false);
    }
}

void AeroplaneWeapons::Shoot(const SceneObject& muzzle, bool isRocket) {
    const Ref<SceneObject>& prefab = isRocket ? rocketPrefab : bulletPrefab;
    const Vec3 place = muzzle.Position(), way = muzzle.Forward();
    if (!prefab) return;
    if (isRocket) Send<&AeroplaneWeapons::CmdShootRocket>(place, way);
    else Send<&AeroplaneWeapons::CmdShootBullet>(place, way);
    Projectile& copy = *Ref(Place()->Copy(*prefab, place, LookRotation(way)).Get<Projectile>());
    // Remembered until the server's projectile arrives, so that Follow can match the two and the
    // pilot doesn't see his shot twice.
    inFlight_.Add(copy, way);
    copy.Fly(seats_->DriverUsername, place, way * (isRocket ? rocketSpeed : bulletSpeed));
    ShowShot(isRocket);
}

// The server

// The muzzle is at the aeroplane, which may be further than the server has heard.
Projectile* AeroplaneWeapons::LetFly(const Ref<SceneObject>& prefab, Magazine& from, const Vec3& position, const Vec3& way,
                                     float speed) {
    constexpr float Reach = 6, LongestDelay = 0.4f, Aside = 0.7f;  // metres; s; the cosine of the angle to its nose
    constexpr double Early = 0.2;                                  // s
    const PlayerInteraction* pilot = seats_ ? seats_->Driver() : nullptr;
    // The command must come from the connection of whoever sits in the driver's seat; a wreck or a
    // disarmed aeroplane fires nothing.
    if (!pilot || pilot->OwnerConnection() != OwnerConnection() || seats_->IsWreck() || !canPlaneShoot || !prefab)
        return nullptr;
    // The allowance grows with speed: at 100 m/s it is 40 m, so the muzzle may be 46 m from where
    // the server has the aeroplane.
    const float ahead = Length(Vehicle::VelocityOf(Owner())) * LongestDelay;
    // Written as negated tests so that a position or direction that is not a number fails them as
    // well. The direction must have a length of about 1, since it is multiplied by the speed
    // later.
    if (!(Distance(position, Owner().Position()) <= Reach + ahead) || !(std::abs(LengthSquared(way) - 1) < 0.01f))
        return nullptr;
    // Allows some 45 degrees to either side of the nose. Take comes last because it uses up a
    // shot: one refused for another reason costs nothing. Its 0.2 s make up for messages that
    // arrive closer together than they were sent.
    if (Dot(way, Owner().Forward()) < Aside || !from.Take(NetworkTime(), Early)) return nullptr;
    SceneObject& made = Make(*prefab, position, LookRotation(way));
    Projectile& shot = *Ref(made.Get<Projectile>());
    // Set up before Spawn, so the projectile has its shooter and velocity when it is announced.
    shot.SetupProjectile_ServerSide(Owner(), seats_->DriverUsername, way * speed);
    NetworkServer::Spawn(made, OwnerConnection());
    return &shot;
}

void AeroplaneWeapons::CmdShootRocket(const Vec3& position, const Vec3& way) {
    if (Projectile* rocket = LetFly(rocketPrefab, rockets_, position, way, rocketSpeed))
        Send<&AeroplaneWeapons::RpcRocketShoot>(rocket, way);
}

void AeroplaneWeapons::CmdShootBullet(const Vec3& position, const Vec3& way) {
    if (Projectile* bullet = LetFly(bulletPrefab, gun_, position, way, bulletSpeed))
        Send<&AeroplaneWeapons::RpcBulletFired>(bullet, way);
}

void AeroplaneWeapons::CmdFireCountermeasures() {
    if (NetworkTime() < nextFlares_ || !seats_ || !seats_->Driver()) return;
    // One round leaves per second, so this waits as many seconds as there are rounds: 12 flares
    // from 2 places take 6.
    nextFlares_ = NetworkTime() + CountermeasuresUntilRecharge / std::max<size_t>(1, countermeasureInitialPositions.size());
    Send<&AeroplaneWeapons::RpcFireCountermeasures>();
}

// Every client

void AeroplaneWeapons::Follow(Projectile& spawned, const Vec3& way, float speed) {
    // On the pilot's client the shot has been seen and heard already, so a successful handover
    // ends it here.
    if (inFlight_.HandOver(spawned, way)) return;
    spawned.Fly(seats_->DriverUsername, spawned.Owner().Position(), way * speed);
    ShowShot(speed == rocketSpeed);
}

void AeroplaneWeapons::RpcRocketShoot(Projectile* rocket, const Vec3& way) {
    // Null where the projectile isn't known to this client; the shot is then left out.
    if (rocket) Follow(*rocket, way, rocketSpeed);
}

void AeroplaneWeapons::RpcBulletFired(Projectile* bullet, const Vec3& way) {
    if (bullet) Follow(*bullet, way, bulletSpeed);
}

void AeroplaneWeapons::RpcFireCountermeasures() {
    constexpr float SecondsOfLife = 20;
    const auto drop = [this] {
        for (const Ref<SceneObject>& from : countermeasureInitialPositions) {
            SceneObject& flare = Place()->Copy(*countermeasurePrefab, from->Position(), from->Rotation());
            if (RigidBody* body = flare.Get<RigidBody>())
                body->SetVelocity(Vehicle::VelocityOf(Owner()) + from->Forward() * countermeasureSpeed);
            CallLater(flare, SecondsOfLife, [&flare] { Destroy(&flare); });
        }
    };
    // Tested before the division below, which needs at least one place.
    if (!countermeasurePrefab || countermeasureInitialPositions.empty()) return;
    // Rounded down: 13 flares from 2 places make 6 rounds, 12 flares in all. The first round falls
    // one second after the call.
    const int rounds = CountermeasuresUntilRecharge / static_cast<int>(countermeasureInitialPositions.size());
    for (int second = 1; second <= rounds; ++second) CallLater(*this, static_cast<float>(second), drop);
}

void AeroplaneWeapons::ShowShot(bool isRocket) {
    if (isRocket && rocketAudioSource) rocketAudioSource->Play();
    if (isRocket) return;
    // ShowGun judges from this time whether the gun still fires, and from burst_ how long the
    // burst was.
    lastShot_ = NetworkTime();
    ++burst_;
    if (minigunCaliber30mmMuzzleFlash) minigunCaliber30mmMuzzleFlash->Play();
}

// Whoever hears no further shot knows that the burst is over.
void AeroplaneWeapons::ShowGun(float seconds) {
    constexpr float FullTurn = 2000;  // degrees a second
    // Two and a half intervals, so one late shot doesn't break the sound: at 0.1 s from shot to
    // shot the burst ends after 0.25 s of silence.
    const bool fires = NetworkTime() < lastShot_ + minigunCaliber30mmRatio * 2.5;
    // On the pilot's client PullTrigger has moved spin_ in this frame; doing it here too would
    // spin the barrel up twice as fast.
    if (!IsFlownHere()) spin_ = Lerp(spin_, fires ? 1 : 0, std::min(1.0f, seconds));
    if (minigunCaliber30mmBarrel && spin_ > 0.001f) {
        minigunCaliber30mmBarrel->SetLocalRotation(minigunCaliber30mmBarrel->LocalRotation() *
                                                   AngleAxis(spin_ * FullTurn * seconds, Forward));
    }
    if (minigunAudioSource && minigunAudioSource->IsPlaying() != fires)
        fires ? minigunAudioSource->Play() : minigunAudioSource->Stop();
    if (Caliber30mmSmokeTrail && Caliber30mmSmokeTrail->IsEmitting() != fires)
        fires ? Caliber30mmSmokeTrail->Play() : Caliber30mmSmokeTrail->Stop();
    // Passed once per burst: the count is set to 0 below, and the echo waits for the next shots.
    if (fires || burst_ == 0) return;
    if (gunEcho) gunEcho->StartEcho(burst_, seats_->DriverUsername);
    burst_ = 0;
}

void AeroplaneWeapons::ShowView() const {
    const bool isPilot = IsFlownHere();
    const Aim* eyes = isPilot ? Ref(seats_->Driver())->Owner().Get<Aim>() : nullptr;
    const auto show = [](const Ref<VirtualCamera>& camera, bool isOn) {
        if (camera && camera->Enabled() != isOn) camera->SetEnabled(isOn);
    };
    show(MinigunCamera, isPilot && usesGunCamera_);
    // The gun camera takes precedence, so these two aren't on together.
    show(FirstPersonCamera, eyes && eyes->isFirstPerson && !usesGunCamera_);
    if (sight && sight->IsActive() != isPilot) sight->SetActive(isPilot);
    for (size_t i = 0; i < rocketObjects.size(); ++i) {
        // With four objects and three rockets left, index 0 gives 3 and is hidden, while index 1
        // gives 4 and stays. A recharge brings them back the same way.
        const bool isThere = i + RocketsLeft() >= rocketObjects.size();
        if (rocketObjects[i]->IsActive() != isThere) rocketObjects[i]->SetActive(isThere);
    }
}

void AeroplaneWeapons::OnFrame() {
    if (!seats_) return;
    if (isServer()) {
        // Clients that don't fly the aeroplane read these two through RocketsLeft and GunRests. A
        // peer that is server and client goes on to the part below as well.
        availableRockets = rockets_.Left(NetworkTime());
        isOverheating = gun_.Left(NetworkTime()) == 0;
    }
    if (!isClient()) return;
    const PlayerInteraction* pilot = IsFlownHere() ? seats_->Driver() : nullptr;
    // Without a pilot's input the choice of camera is forgotten, so the next flight starts without
    // the gun camera.
    if (const InputHandler* input = pilot ? pilot->Owner().Get<InputHandler>() : nullptr) ReadKeys(*input);
    else usesGunCamera_ = false;
    // After the keys, so a shot fired in this frame already counts for sound, flash and the
    // rockets shown.
    ShowGun(GetStage().Time.Now().Delta);
    ShowView();
}

}  // namespace game
