/*
 * Passes typed settings on to Preferences, each under its own key.
 */
#include "engine/storage/PlayerSettings.h"

#include "engine/storage/Preferences.h"

namespace engine {

std::string TextSetting::Get() const { return Preferences::GetText(Key, Otherwise); }
void TextSetting::Set(std::string_view value) const { Preferences::SetText(Key, value); }

float RealSetting::Get() const { return Preferences::GetFloat(Key, Otherwise); }
void RealSetting::Set(float value) const { Preferences::SetFloat(Key, value); }

int NumberSetting::Get() const { return Preferences::GetInt(Key, Otherwise); }
// Only writing goes through Stored: for QualityLevel a 4 stays 4, while a 5 is kept as 0.
void NumberSetting::Set(int value) const { Preferences::SetInt(Key, Stored ? Stored(value) : value); }

// Any number but 1 reads as off.
bool SwitchSetting::Get() const { return Preferences::GetInt(Key) == 1; }
void SwitchSetting::Set(bool value) const { Preferences::SetInt(Key, value ? 1 : 0); }

}  // namespace engine
