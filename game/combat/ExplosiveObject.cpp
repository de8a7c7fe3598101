/*
 * Two paths meet in the synced health. The server alone lowers it and, when it reaches 0, harms
 * the networked targets nearby. Each peer sees the 0 in its own OnFrame and then swaps the meshes,
 * harms its own bystanders and throws people around, once.
 */
#include "engine/net/Network.h"
#include "engine/net/Networked.h"
#include "engine/people/Fallen.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"
#include "engine/scene/Stage.h"
#include "game/combat/BlastWave.h"
#include "game/combat/Bystander.h"
#include "game/combat/Target.h"

namespace game {

// A barrel that two shots blow up, with all who stand near it.
class ExplosiveObject final : public Target {
public:
    Ref<SceneObject> explosionEffect;             // a template
    Ref<SceneObject> defaultMesh, destroyedMesh;  // one of them shows
    Event<> onExplosion;
    float explosionRadius = 10;  // m
    int32_t explosionDemage = 100;
    SyncVar<int32_t> currentHealth = 100;

    void TakeDamage(int32_t amount, AttackType, const std::string& attacker) override {
        constexpr int32_t HarmOfAnyShot = 50;
        // The sphere of a blast holds the barrel itself and maybe others that hit back. As the
        // health is 0 before Blast begins, such a second call ends here instead of going round for
        // ever.
        if (!isServer() || amount <= 0 || currentHealth <= 0) return;
        // A weak hit of 10 counts as 50, so a health of 100 goes to 50 and then to 0.
        currentHealth = std::max(0, currentHealth - std::max(amount, HarmOfAnyShot));
        if (currentHealth == 0) Blast(attacker);
    }

    // Whoever comes later finds what is left, and has neither heard nor suffered anything.
    void OnStart() override {
        isExploded_ = currentHealth < 1;
        if (isExploded_) ShowRemains();
    }

    void OnFrame() override {
        // The exchange lets the rest run a single time, and not at all where OnStart has found the
        // health below 1.
        if (currentHealth >= 1 || std::exchange(isExploded_, true)) return;
        ShowRemains();
        if (explosionEffect && isClient()) GetStage().Copy(*explosionEffect).SetPosition(Owner().Position());
        // Runs on clients too, because bystanders exist on one peer each and the server can't harm
        // them for the others.
        Bystander::HarmAround(Owner(), explosionRadius, explosionDemage);
        ThrowPeopleAround(Owner(), explosionRadius);
        onExplosion();
    }

private:
    void ShowRemains() const {
        if (defaultMesh) defaultMesh->SetActive(false);
        if (destroyedMesh) destroyedMesh->SetActive(true);
    }

    // Collects the targets before it harms any, so that somebody with several colliders in the
    // sphere suffers once, and a further barrel that goes off meanwhile doesn't disturb the
    // search.
    void Blast(const std::string& attacker) {
        std::vector<Target*> near;
        for (const Collider* each :
             OverlapSphere(Owner().Position(), explosionRadius, {.Triggers = false, .WorldOf = &Owner()})) {
            Target* target = Target::Of(*each);
            if (target && std::ranges::find(near, target) == near.end()) near.push_back(target);
        }
        for (Target* target : near) {
            // Has to come before the harm: a Health takes the prepared throw out again within
            // TakeDamage.
            target->WouldFall(Throw::ByBlast(target->Owner().Position() - Owner().Position()));
            target->TakeDamage(explosionDemage, AttackType::Exploded, attacker);
        }
    }

    bool isExploded_ = false;
};
COMPONENT(ExplosiveObject) {
    field("explosionEffect", &ExplosiveObject::explosionEffect).Help("A template");
    field("defaultMesh", &ExplosiveObject::defaultMesh).Help("Shown until it explodes");
    field("destroyedMesh", &ExplosiveObject::destroyedMesh).Help("Shown from then on");
    field("explosionRadius", &ExplosiveObject::explosionRadius).Range(0, 100).Unit("m");
    field("explosionDemage", &ExplosiveObject::explosionDemage).Range(0, 1000);
    field("currentHealth", &ExplosiveObject::currentHealth).Range(1, 1000);
}
NETWORKED(ExplosiveObject, "ExplosiveObject") { net.Variable(&ExplosiveObject::currentHealth); }

}  // namespace game
