#pragma once

#include "city/player/GeneralSettingData.h"
#include "engine/scene/FieldEditing.h"

namespace city {

// One switch or choice of the start menu's "Game" tab, and another value for it.
struct MenuEdit {
    const Field* Setting;
    std::string Value;

    void Apply(GeneralSettingData& settings) const {
        SettingsAsset* asset = &settings;
        FieldEditing::Parse(*Setting->Type, Setting->In(asset), Value, std::string(Setting->Name));
    }
};

// Those that leave the player a character of the city's own.
inline std::vector<MenuEdit> AllMenuEdits() {
    const GeneralSettingData usual;
    const SettingsAsset* asset = &usual;
    std::vector<MenuEdit> edits;
    for (const Field& field : TypeInfo::Of<GeneralSettingData>().Fields()) {
        if (field.Hidden || field.Name == "playerAgentType") continue;
        const std::string now = FieldEditing::TextOf(*field.Type, field.In(asset));
        if (field.Type->What == FieldType::Kind::Bool) edits.push_back({&field, now == "true" ? "false" : "true"});
        for (const std::string_view choice : field.Type->Choices())
            if (!choice.empty() && choice != now && choice != "Custom") edits.push_back({&field, std::string(choice)});
    }
    return edits;
}

}  // namespace city
