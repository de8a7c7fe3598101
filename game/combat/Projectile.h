#pragma once

#include "engine/scene/Event.h"
#include "game/combat/CouldHit.h"

#include <vector>

namespace engine {
struct Hit;
}

namespace game {

// A shot in the air. The server makes it and tells everybody about it; no motion is sent, since every peer flies it by itself.
// What its shooter's peer sees it hit is hit, if the server finds that possible.
//
// The shooter does not wait for the server's: his peer flies a copy of its own at once, which speaks through that one.
class Projectile : public NetworkComponent {
public:
    static constexpr float SecondsOfLife = 5;

    std::string shooterUsername;
    int32_t Damage = 20;
    game::AttackType AttackType = game::AttackType::Gun;
    Ref<SceneObject> projectileModel;
    Ref<SceneObject> impact, bodyImpact;  // templates: what is left where it hits a thing, or somebody
    Event<> OnHarm;                       // on the shooter's peer, for each target

    // On the server, before it is spawned.
    void SetupProjectile_ServerSide(const SceneObject& shooter, const std::string& username, const Vec3& velocity);
    // On a client. `start` lies within the shooter, so that a muzzle in a wall hits that wall.
    void Fly(const std::string& username, const Vec3& start, const Vec3& velocity);
    void SpeakThrough(Projectile& spawned);      // of a copy
    const ShotWay& Way() const { return way_; }  // on the server

    void CmdTakeDamage(Target* health, int32_t damage);
    void CmdTakeDamageVehicle(Target* health, int32_t damage);
    void CmdCollided();
    void RpcOnCollided();

    void OnFrame() override;

protected:
    virtual void OnCollided(bool /*decides*/) {}  // it has ended here, and its shooter's peer decides what that does
    virtual bool MayHit(const Target& target, int32_t damage);  // on the server, for each report
    virtual Throw FallOf(const Target& target) const;           // the same, of whom it has killed

    void Report(Target& target, int32_t damage);

private:
    struct Claim {
        Ref<Target> On;
        int32_t Damage;
    };
    bool Decides() const { return NetId() == 0 || hasAuthority(); }
    std::optional<Hit> FirstHit(const Vec3& from, const Vec3& to) const;
    void Strike(const Hit& hit);
    void End();
    void Deliver();

    Vec3 velocity_{0, 0, 0}, start_{0, 0, 0}, tested_{0, 0, 0};
    bool isFlying_ = false, hasHit_ = false;
    ShotWay way_;  // the server's

    std::vector<Claim> owed_;  // that the server has not heard of yet
    bool owesEnd_ = false;
    Ref<Projectile> voice_;
};

class NetworkBullet final : public Projectile {};

// Blows up where it hits: once around itself, and once more around the first one whom that harms.
class NetworkRocket final : public Projectile {
public:
    Ref<SceneObject> RocketExplosion;  // a template
    float Radius = 5, SecondRadius = 10;

    NetworkRocket() { AttackType = game::AttackType::Rockets; }

private:
    void OnCollided(bool decides) override;
    bool MayHit(const Target& target, int32_t damage) override;
    Throw FallOf(const Target& target) const override;
    void Blast(const Vec3& center, float radius);

    std::optional<Vec3> center_;  // the server's
    double explodedAt_ = 0;
    std::vector<std::pair<Ref<const Target>, int>> harmed_;  // and how often
};

}  // namespace game
