#pragma once

#include <string>
#include <string_view>

// Small values that the current peer keeps from run to run, in the file "preferences" of its data folder.
// A key that is missing, or holds another type, gives the default. A change is on the disk when the call returns; if it
// cannot be, the result is false after an error line, and the value holds for this run.
namespace engine::Preferences {

std::string GetText(std::string_view key, std::string_view otherwise = {});
int GetInt(std::string_view key, int otherwise = 0);
float GetFloat(std::string_view key, float otherwise = 0);
bool Has(std::string_view key);

bool SetText(std::string_view key, std::string_view value);
bool SetInt(std::string_view key, int value);
bool SetFloat(std::string_view key, float value);
bool Remove(std::string_view key);
bool Rename(std::string_view key, std::string_view newKey);  // true also when there is no such key

}  // namespace engine::Preferences
