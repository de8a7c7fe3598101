/*
 * Gives a character several looks on one body, shows one of them and can dye the tops of all.
 * OnCreate adds an object for each outfit, then dyes, then shows. Dyeing swaps meshes on the
 * renderers, while showing switches the Person's own renderer and the outfits' objects. Dyed
 * meshes are kept in Meshes under a name made from recipe and colour, so characters dressed alike
 * share them.
 */
#include "game/character/CharacterModels.h"

#include "engine/render/Skinning.h"
#include "engine/scene/Describe.h"

#include <fmt/format.h>

namespace game {

namespace {

// The same person in another top. Made on first use.
std::string MeshWithTop(const PersonRecipe& recipe, const Color& color) {
    const std::array<uint8_t, 4> bytes = PackTint(color);
    // Bytes 255, 128, 0 give "/topff8000". The fourth byte is left out, so colours that differ
    // only there share one mesh.
    std::string name = fmt::format("{}/top{:02x}{:02x}{:02x}", recipe.NearMesh(), bytes[0], bytes[1], bytes[2]);
    const MeshId near = MeshNamed(name);
    if (Meshes::Has(near)) return name;
    PersonLook look = recipe;
    look.TopColor = color;
    PersonMeshes meshes = MakeMeshes(look);
    Meshes::Add(near, std::move(meshes.Near));
    Meshes::Add(FarMesh(near), std::move(meshes.Far));
    return name;
}

}  // namespace

COMPONENT(CharacterModels) {
    field("outfits", &CharacterModels::outfits).Help("After the Person's own look, which has the number 0");
    field("activeIndex", &CharacterModels::activeIndex_).Range(0, 100);
}

void CharacterModels::OnCreate() {
    Person* person = Owner().Get<Person>();
    if (!person || !person->HasBody()) return;
    // An empty entry still takes a place, because objects_[i] must belong to outfits[i].
    for (const Ref<PersonRecipe>& outfit : outfits)
        objects_.emplace_back(outfit ? &person->AddOutfit(*outfit).Owner() : nullptr);
    DyeTops();
    Show();
}

std::optional<int> CharacterModels::IndexOf(const PersonRecipe* look) const {
    if (const Person* person = Owner().Get<Person>(); person && person->recipe == look) return 0;
    const auto found = std::ranges::find(outfits, look, &Ref<PersonRecipe>::Get);
    return found == outfits.end() ? std::nullopt : std::optional(1 + static_cast<int>(found - outfits.begin()));
}

void CharacterModels::SetActiveIndex(int index) {
    // With two outfits, 7 becomes 2 and -1 becomes 0.
    activeIndex_ = std::clamp(index, 0, Count() - 1);
    Show();
}

void CharacterModels::SetTopColor(const Color& color) {
    // A colour set before OnCreate is kept, and OnCreate dyes with it.
    if (std::exchange(topColor_, color) != color) DyeTops();
}

void CharacterModels::DyeTops() {
    const Person* person = Owner().Get<Person>();
    if (!topColor_ || !person || !person->HasBody()) return;
    person->Renderer().mesh = MeshWithTop(*person->recipe, *topColor_);
    for (size_t i = 0; i < objects_.size(); ++i) {
        if (objects_[i]) Ref(objects_[i]->Get<SkinnedRenderer>())->mesh = MeshWithTop(*outfits[i], *topColor_);
    }
}

void CharacterModels::Show() {
    // Without outfit objects the Person's own look stays as it is, whatever the index.
    if (objects_.empty()) return;
    Ref(Owner().Get<Person>())->Renderer().SetEnabled(activeIndex_ == 0);
    for (size_t i = 0; i < objects_.size(); ++i) {
        if (objects_[i]) objects_[i]->SetActive(static_cast<int>(i) + 1 == activeIndex_);
    }
}

}  // namespace game
