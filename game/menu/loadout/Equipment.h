#pragma once

#include "engine/ui/Controls.h"
#include "game/menu/loadout/CircularList.h"
#include "game/profile/Catalogues.h"
#include "game/profile/ProfileRecords.h"

namespace game {

// One piece of equipment that a player can choose.
struct EquipmentUI {
    std::string equipName;  // also in the profile and in rewards
    std::string equipDescription;
    Ref<const SceneObject> equipImage;  // a template
    int equipLevel = 0, equipExp = 0;
    EquipmentType equipType = EquipmentType::Character;

    static constexpr int ExperienceOfLevel = 10;
    void Gain(int experience);  // ten make a level

    void ShowIn(ui::Image& image) const {
        image.model = equipImage;
        image.covers = equipType == EquipmentType::Character;  // people are slim, and so are the places for them
    }
};

// What the list of equipment shows. It refers to a catalogue, which outlives it.
class EquipmentListBank {
public:
    struct Content {
        EquipmentUI* equip = nullptr;
    };

    void SetEquipmentArray(std::vector<EquipmentUI>& contents) { contents_ = &contents; }
    int GetContentCount() const { return contents_ ? static_cast<int>(contents_->size()) : 0; }
    Content GetListContent(int index) const { return {&(*contents_)[static_cast<size_t>(index)]}; }

private:
    std::vector<EquipmentUI>* contents_ = nullptr;
};

// A box of that list.
struct EquipmentListBox : Component {
    Ref<ui::Label> equipName, description, equipLevel, equipExperince;
    Ref<ui::Image> equipImage;
    EquipmentUI* equip = nullptr;  // that it shows

    void UpdateDisplayContent(const EquipmentListBank::Content& content);
};

// A slot of the loadout. Its button has a label "equipName" and an image "equipImage" below it.
struct EquipmentTypeButtonComponent : Component {
    EquipmentType equipType = EquipmentType::Character;
};

}  // namespace game
