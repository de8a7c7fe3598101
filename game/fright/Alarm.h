#pragma once

#include "engine/base/Maths.h"
#include "engine/base/Peer.h"
#include "engine/scene/Event.h"
#include "game/Game.h"

namespace engine {
class SceneObject;
}

namespace game {

// Something that people run away from. In the open world a server raises it for its bots, and each client, whoever has shot,
// for the passers-by whom it has alone. In a room every peer does, for those whom it leads.
struct Alarm {
    static constexpr float OfShot = 40, OfImpact = 20, OfBlast = 60, OfDeath = 12;  // metres

    const SceneObject& Source;
    Vec3 Place;   // where it is heard
    float Reach;  // metres from there
    Vec3 Danger;  // what one runs from: where a bullet strikes, that is the gun

    static inline PerPeer<Event<const Alarm&>> OnRaised;

    static void Raise(const SceneObject& source, const Vec3& place, float reach) { Raise(source, place, reach, place); }
    static void Raise(const SceneObject& source, const Vec3& place, float reach, const Vec3& danger);
    bool Reaches(const SceneObject& somebody) const;
};

}  // namespace game
