#pragma once

#include "game/Game.h"

#include <string>
#include <string_view>

// What a player has chosen for matches, kept in the preferences.
namespace game {

struct TextSetting {
    std::string_view Key, Otherwise;

    std::string Get() const;
    void Set(std::string_view value) const;
};

struct RealSetting {
    std::string_view Key;
    float Otherwise = 0;

    float Get() const;
    void Set(float value) const;
};

struct NumberSetting {
    std::string_view Key;
    int Otherwise = 0;
    int (*Stored)(int value) = nullptr;  // what is kept instead; null: the value itself

    int Get() const;
    void Set(int value) const;
};

struct SwitchSetting {
    std::string_view Key;

    bool Get() const;  // off while it was never set
    void Set(bool value) const;
};

namespace SettingsManager {

inline constexpr TextSetting PlayerName{"PlayerName", "Player"};
inline constexpr TextSetting SelectedCharacter{"SelectedCharacter"};
inline constexpr NumberSetting SelectedCharacterStartDataIndex{"SelectedCharacterStartDataIndex"};  // where it was in the list
inline constexpr NumberSetting SelectedSceneIndex{"SelectedSceneIndex"};
inline constexpr NumberSetting SelectedGameModeIndex{"SelectedGameModeIndex"};
inline constexpr NumberSetting SelectedKit{"SelectedKit"};
inline constexpr SwitchSetting IsMicMute{"IsMicMute"};

inline constexpr NumberSetting QualityLevel{"QualityLevel", 4, [](int level) { return level < 5 ? level : 0; }};
inline constexpr NumberSetting TargetFrameRate{"TargetFrameRate", 60, [](int rate) { return rate == 30 ? 30 : 60; }};
inline constexpr RealSetting Brightness{"Brightness", 1};
inline constexpr RealSetting MasterVolume{"MasterVolume", 1};
inline constexpr RealSetting FxVolume{"FxVolume", 0.75f};
inline constexpr RealSetting MusicVolume{"MusicVolume", 0.75f};

inline constexpr NumberSetting Difficulty{"Difficulty"};
inline constexpr RealSetting LookSensitivity{"LookSensitivity", 5};
inline constexpr SwitchSetting InvertLook{"InvertLook"};
inline constexpr SwitchSetting UseScopesInThirdPerson{"UseScopesInThirdPerson"};

inline constexpr NumberSetting DeathCount{"Deaths"};
inline constexpr NumberSetting KillCount{"Kills"};

void SetDefaults();  // but keeps quality, frame rate, counts, map and mode
void ResetStats();

}  // namespace SettingsManager

}  // namespace game
