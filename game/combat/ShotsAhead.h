#pragma once

#include "game/combat/Projectile.h"

#include <deque>

namespace game {

// A shooter does not wait for the server's shots: these copies of his fly at once, until those come and speak for them.
class ShotsAhead {
public:
    void Add(Projectile& copy, const Vec3& way) { shots_.push_back({copy, way}); }
    // False when this peer has not fired it. Those before it were refused.
    bool HandOver(Projectile& spawned, const Vec3& way) {
        const auto own = std::ranges::find(shots_, way, &Shot::Way);
        if (own == shots_.end()) return false;
        if (own->Copy) own->Copy->SpeakThrough(spawned);
        shots_.erase(shots_.begin(), own + 1);
        return true;
    }

private:
    struct Shot {
        Ref<Projectile> Copy;
        Vec3 Way;
    };
    std::deque<Shot> shots_;
};

}  // namespace game
