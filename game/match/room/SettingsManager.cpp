/*
 * Puts the stored settings back to their defaults, and separately the kill and death counts.
 */
#include "game/match/SettingsManager.h"

namespace game {

void SettingsManager::SetDefaults() {
    // Each setting carries its own default in Otherwise; the fold sets them one after another.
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
