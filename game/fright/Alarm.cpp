#include "game/fright/Alarm.h"

#include "engine/net/NetworkPlace.h"
#include "engine/scene/SceneObject.h"

namespace game {

void Alarm::Raise(const SceneObject& source, const Vec3& place, float reach, const Vec3& danger) {
    OnRaised->Raise({source, place, reach, danger});
}

// The instances of a server lie far from each other, but a shot flies far, too.
bool Alarm::Reaches(const SceneObject& somebody) const {
    return Distance(Place, somebody.Position()) < Reach && NetworkPlace::Of(Source) == NetworkPlace::Of(somebody);
}

}  // namespace game
