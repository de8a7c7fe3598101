#include "game/dealing/people/NewPedestrianModelSelector.h"

#include "engine/base/Random.h"
#include "engine/relay/RoomView.h"
#include "engine/scene/Describe.h"

namespace game {

COMPONENT(NewPedestrianModelSelector) { field("models", &NewPedestrianModelSelector::models); }
COMPONENT(PedestrianSelector) { field("models", &PedestrianSelector::models); }

static void Wear(SceneObject& owner, const std::vector<Ref<PersonRecipe>>& models, uint32_t number) {
    Person* person = owner.Get<Person>();
    if (!person || models.empty()) return;
    person->recipe = models[number % models.size()];
    person->Build();
}

void NewPedestrianModelSelector::OnCreate() {
    const RoomView* view = Owner().Get<RoomView>();
    if (!view) return Wear(Owner(), models, 0);
    Wear(Owner(), models, static_cast<uint32_t>(view->CreationValue<int32_t>(0).value_or(view->Id())));
}

void PedestrianSelector::OnCreate() { Wear(Owner(), models, SharedRandom().NextUInt()); }

}  // namespace game
