#pragma once

#include "engine/people/Person.h"
#include "game/Game.h"

namespace game {

// The looks of a character, of which one is seen: that of the Person beside it, and outfits on the same bones.
class CharacterModels final : public Component {
public:
    std::vector<Ref<PersonRecipe>> outfits;

    int Count() const { return 1 + static_cast<int>(outfits.size()); }
    std::optional<int> IndexOf(const PersonRecipe* look) const;  // also of a template; none: it isn't among them
    int ActiveIndex() const { return activeIndex_; }
    void SetActiveIndex(int index);        // the nearest that there is
    void SetTopColor(const Color& color);  // of every look

    void OnCreate() override;

private:
    friend void DescribeFields(FieldList<CharacterModels>&);
    void Show();
    void DyeTops();

    int activeIndex_ = 0;
    std::optional<Color> topColor_;          // none: that of each recipe
    std::vector<Ref<SceneObject>> objects_;  // of the outfits
};

}  // namespace game
