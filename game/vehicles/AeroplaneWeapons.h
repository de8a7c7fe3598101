#pragma once

#include "engine/net/NetworkComponent.h"
#include "game/combat/ShotsAhead.h"

#include <optional>

namespace engine {
class AudioSource;
class ParticleEffect;
class VirtualCamera;
}  // namespace engine

namespace game {

class GunEcho;
class InputHandler;
class VehicleSync;

// So many shots, one after the other, and then a pause until there are as many again: rockets, and a gun that runs hot.
class Magazine {
public:
    Magazine() = default;
    Magazine(int size, float secondsBetween, float secondsEmpty)
        : size_(size), between_(secondsBetween), pause_(secondsEmpty) {}

    int Left(double now) const { return left_ && (*left_ > 0 || now < next_) ? *left_ : size_; }
    // One shot, if it is time. Lines bring it a little early now and then, which those after it pay for.
    bool Take(double now, double early = 0);

private:
    int size_ = 0;
    float between_ = 0, pause_ = 0;
    std::optional<int> left_;
    double next_ = 0;
};

// Rockets in pairs, a gun that runs hot, and flares. The pilot's client fires at once; the server counts by itself, and lets
// nobody else fire.
class AeroplaneWeapons final : public NetworkComponent {
public:
    bool canPlaneShoot = true;

    Ref<SceneObject> rocketPrefab;
    float rocketSpeed = 250;                         // m/s: they get as far as one sees from the air
    std::vector<Ref<SceneObject>> rocketObjects;     // the left one first. They are gone while they fly
    float rocketsDelay = 0.5f, rocketsRecharge = 3;  // s

    Ref<SceneObject> bulletPrefab;
    float bulletSpeed = 320;                               // m/s
    std::vector<Ref<SceneObject>> bulletInitialPositions;  // the muzzles, which take turns
    float minigunCaliber30mmRatio = 0.1f;                  // s from shot to shot
    int32_t ShotsUntilOverheating = 30;
    float OverheatingCoolDown = 5;                                             // s
    Ref<SceneObject> minigunCaliber30mmBarrel;                                 // none: it needs no time to spin up
    float minigunCaliber30mmMinValueOfRotation = 0.3f;                         // of its full speed, to fire
    Ref<ParticleEffect> minigunCaliber30mmMuzzleFlash, Caliber30mmSmokeTrail;  // of its own
    Ref<AudioSource> minigunAudioSource, rocketAudioSource;
    Ref<GunEcho> gunEcho;

    Ref<SceneObject> countermeasurePrefab;
    std::vector<Ref<SceneObject>> countermeasureInitialPositions;
    int32_t CountermeasuresUntilRecharge = 20;
    float countermeasureSpeed = 12;  // m/s

    Ref<VirtualCamera> MinigunCamera, FirstPersonCamera;
    Ref<SceneObject> sight;  // shown to the pilot, far ahead of the muzzles

    SyncVar<int32_t> availableRockets{2};
    SyncVar<bool> isOverheating;
    bool rocketsSelected = false;  // by the local pilot

    bool IsFlownHere() const;  // by the local player
    int RocketsLeft() const;   // as this peer sees it
    bool GunRests() const;

    void CmdShootRocket(const Vec3& position, const Vec3& way);
    void CmdShootBullet(const Vec3& position, const Vec3& way);
    void CmdFireCountermeasures();
    void RpcRocketShoot(Projectile* rocket, const Vec3& way);
    void RpcBulletFired(Projectile* bullet, const Vec3& way);
    void RpcFireCountermeasures();

    void OnCreate() override;
    void OnFrame() override;

private:
    void ReadKeys(const InputHandler& input);
    void PullTrigger(bool shoots);
    void Shoot(const SceneObject& muzzle, bool isRocket);
    Projectile* LetFly(const Ref<SceneObject>& prefab, Magazine& from, const Vec3& position, const Vec3& way, float speed);
    void Follow(Projectile& spawned, const Vec3& way, float speed);
    void ShowShot(bool isRocket);
    void ShowGun(float seconds);
    void ShowView() const;

    Ref<VehicleSync> seats_;
    Magazine rockets_, gun_;  // the server's, or the pilot's guess
    size_t nextMuzzle_ = 0;
    ShotsAhead inFlight_;
    bool wasSprinting_ = false, wasJumping_ = false, usesGunCamera_ = false;  // of the pilot's keys
    float spin_ = 0;                                                          // of the barrel's full speed
    double lastShot_ = -1000;
    int burst_ = 0;          // shots without a pause
    double nextFlares_ = 0;  // on the server
};

}  // namespace game
