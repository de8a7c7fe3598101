#pragma once

#include "city/City.h"
#include "engine/scene/SerializableDictionary.h"

#include <optional>
#include <string>
#include <vector>

namespace city {

// One edit of one field.
struct ParamData {
    std::string ConfigName;  // the path of the settings asset
    std::string ParamName;
    std::string InitialValue;  // before the first edit
    std::string Value;
};

using ParamDataDictionary = SerializableDictionary<std::string, ParamData>;

// What the start menu remembers from run to run, as JSON in the preferences.
struct PlayerMenuSettings {
    static constexpr std::string_view PrefsKey = "PlayerMenuSettingsKey";

    int SelectedSceneIndex = 0;
    int SelectedToolbarIndex = 0;
    ParamDataDictionary Params;
    std::vector<std::string> ConfigKeys;  // the assets that have edits

    static PlayerMenuSettings LoadPrefs();  // the default record when none is stored, or it cannot be read
    void SavePrefs() const;

    static std::string GetKey(std::string_view configName, std::string_view paramName);
    std::optional<ParamData> TryToGetParam(std::string_view configName, std::string_view paramName) const;
    bool HasConfig(std::string_view configName) const;
    void SaveData(const ParamData& paramData);       // back at its initial value, a field counts as never edited
    void RemoveConfig(std::string_view configName);  // with all its edits

private:
    void ForgetTakenBack();
};

}  // namespace city
