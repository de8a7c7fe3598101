#include "game/dealing/dialogue/DialogueSetup.h"

#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/dealing/dialogue/DialogueManager.h"

namespace game {

COMPONENT(DialogueCameraSetup) {}
COMPONENT(Destroyer) {}

void DialogueCameraSetup::OnStart() { Ref(Owner().Get<DialogueManager>())->camera = SceneCamera::Main(GetStage()); }

void Destroyer::OnStart() { Destroy(GetStage().Find("Dialogue Manager")); }

}  // namespace game
