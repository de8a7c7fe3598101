#include "city/start/PlayerMenuSettings.h"

#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/FieldJson.h"
#include "engine/storage/Preferences.h"

namespace city {

RECORD(ParamData) {
    field("ConfigName", &ParamData::ConfigName);
    field("ParamName", &ParamData::ParamName);
    field("InitialValue", &ParamData::InitialValue);
    field("Value", &ParamData::Value);
}

RECORD(PlayerMenuSettings) {
    field("SelectedSceneIndex", &PlayerMenuSettings::SelectedSceneIndex);
    field("SelectedToolbarIndex", &PlayerMenuSettings::SelectedToolbarIndex);
    field("Params", &PlayerMenuSettings::Params);
    field("ConfigKeys", &PlayerMenuSettings::ConfigKeys);
}

PlayerMenuSettings PlayerMenuSettings::LoadPrefs() {
    PlayerMenuSettings settings;
    const std::string text = Preferences::GetText(PrefsKey);
    if (text.empty()) return settings;
    const std::optional<Json> json = Json::Parse(text);
    if (!json || !FromJson(TypeInfo::Of<PlayerMenuSettings>(), &settings, *json))
        Log::Warning("The saved settings of the start menu cannot be read, so it begins with its defaults");
    settings.ForgetTakenBack();  // earlier versions kept them
    return settings;
}

void PlayerMenuSettings::SavePrefs() const {
    Preferences::SetText(PrefsKey, ToJson(TypeInfo::Of<PlayerMenuSettings>(), this).Write());
}

std::string PlayerMenuSettings::GetKey(std::string_view configName, std::string_view paramName) {
    return fmt::format("{}:{}", configName, paramName);
}

std::optional<ParamData> PlayerMenuSettings::TryToGetParam(std::string_view configName, std::string_view paramName) const {
    const std::string key = GetKey(configName, paramName);
    return Params.ContainsKey(key) ? std::optional(Params[key]) : std::nullopt;
}

bool PlayerMenuSettings::HasConfig(std::string_view configName) const {
    return std::ranges::find(ConfigKeys, configName) != ConfigKeys.end();
}

void PlayerMenuSettings::SaveData(const ParamData& paramData) {
    Params.Set(GetKey(paramData.ConfigName, paramData.ParamName), paramData);
    ForgetTakenBack();
}

void PlayerMenuSettings::ForgetTakenBack() {
    Params.RemoveAll([](const auto& entry) { return entry.second.Value == entry.second.InitialValue; });
    ConfigKeys.clear();
    for (const auto& [key, edit] : Params) {
        if (!HasConfig(edit.ConfigName)) ConfigKeys.push_back(edit.ConfigName);
    }
}

void PlayerMenuSettings::RemoveConfig(std::string_view configName) {
    Params.RemoveAll([&](const auto& entry) { return entry.second.ConfigName == configName; });
    std::erase(ConfigKeys, configName);
}

}  // namespace city
