#include "engine/animation/Animator.h"
#include "engine/people/Person.h"
#include "engine/scene/Stage.h"

// What docs/people.md shows.
namespace engine::people_page {

void AddPlayer(Stage& stage, SceneObject& gun) {
    auto* recipe = Assets::Load<PersonRecipe>("People/Player");
    Person& person = *stage.Copy(recipe->Template()).Get<Person>();
    person.Owner().Get<Animator>()->controller = Assets::Load<AnimatorController>("People/Controllers/OnFoot");
    gun.SetParent(&person.HandAnchor(), /*keepWorldPlace=*/false);
    person.SetLimp(true);  // falls as a ragdoll, from the pose it has
}

}  // namespace engine::people_page
