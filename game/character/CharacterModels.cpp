#include "game/character/CharacterModels.h"

#include "engine/render/Skinning.h"
#include "engine/scene/Describe.h"

namespace game {

COMPONENT(CharacterModels) {
    field("outfits", &CharacterModels::outfits).Help("After the Person's own look, which has the number 0");
    field("activeIndex", &CharacterModels::activeIndex_).Range(0, 100);
}

void CharacterModels::OnCreate() {
    Person* person = Owner().Get<Person>();
    if (!person || !person->HasBody()) return;
    for (const Ref<PersonRecipe>& outfit : outfits)
        objects_.emplace_back(outfit ? &person->AddOutfit(*outfit).Owner() : nullptr);
    Show();
}

void CharacterModels::SetActiveIndex(int index) {
    activeIndex_ = std::clamp(index, 0, Count() - 1);
    Show();
}

void CharacterModels::Show() {
    if (objects_.empty()) return;
    Owner().Get<Person>()->Renderer().SetEnabled(activeIndex_ == 0);
    for (size_t i = 0; i < objects_.size(); ++i) {
        if (objects_[i]) objects_[i]->SetActive(static_cast<int>(i) + 1 == activeIndex_);
    }
}

}  // namespace game
