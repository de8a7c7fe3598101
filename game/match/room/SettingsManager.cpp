#include "game/match/SettingsManager.h"

#include "engine/storage/Preferences.h"

namespace game {

std::string TextSetting::Get() const { return Preferences::GetText(Key, Otherwise); }
void TextSetting::Set(std::string_view value) const { Preferences::SetText(Key, value); }

float RealSetting::Get() const { return Preferences::GetFloat(Key, Otherwise); }
void RealSetting::Set(float value) const { Preferences::SetFloat(Key, value); }

int NumberSetting::Get() const { return Preferences::GetInt(Key, Otherwise); }
void NumberSetting::Set(int value) const { Preferences::SetInt(Key, Stored ? Stored(value) : value); }

bool SwitchSetting::Get() const { return Preferences::GetInt(Key) == 1; }
void SwitchSetting::Set(bool value) const { Preferences::SetInt(Key, value ? 1 : 0); }

void SettingsManager::SetDefaults() {
    const auto reset = [](const auto&... settings) { (settings.Set(settings.Otherwise), ...); };
    reset(LookSensitivity, PlayerName, Difficulty, MasterVolume, FxVolume, MusicVolume, Brightness, SelectedKit,
          SelectedCharacter, SelectedCharacterStartDataIndex);
    IsMicMute.Set(false);
    InvertLook.Set(false);
}

void SettingsManager::ResetStats() {
    KillCount.Set(0);
    DeathCount.Set(0);
}

}  // namespace game
