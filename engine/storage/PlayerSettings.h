#pragma once

#include <string>
#include <string_view>

// Preferences with a key, a type and a default.
namespace engine {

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

// What a player sets once, for every scene.
namespace PlayerSettings {

inline constexpr TextSetting PlayerName{"PlayerName", "Player"};
inline constexpr RealSetting MasterVolume{"MasterVolume", 1};
inline constexpr RealSetting LookSensitivity{"LookSensitivity", 5};    // the default is the usual speed
inline constexpr RealSetting StickSensitivity{"StickSensitivity", 1};  // of a pad
inline constexpr SwitchSetting InvertLook{"InvertLook"};
inline constexpr SwitchSetting FullScreen{"FullScreen"};
inline constexpr NumberSetting QualityLevel{"QualityLevel", 4, [](int level) { return level < 5 ? level : 0; }};
inline constexpr NumberSetting LoweredQuality{"LoweredQuality"};  // by the game itself, in levels

}  // namespace PlayerSettings

}  // namespace engine
