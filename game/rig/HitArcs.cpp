#include "game/rig/HitArcs.h"

#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"
#include "engine/scene/SceneObject.h"
#include "engine/scene/Stage.h"

namespace game {

COMPONENT(HitArcs) {}

void HitArcs::Show(const SceneObject& victim, const SceneObject& attacker) {
    marks_.Add(attacker.Position() - victim.Position());
}

void HitArcs::OnLateFrame() {
    if (const SceneCamera* camera = SceneCamera::Main(GetStage())) marks_.Show(*camera, GetStage().Time.Now().Delta);
}

}  // namespace game
