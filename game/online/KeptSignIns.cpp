/*
 * One preference holds a sealed JSON object with a token per server key. A change opens it, builds
 * a new object and seals that again.
 */
#include "game/online/KeptSignIns.h"

#include "engine/base/Json.h"
#include "engine/hosting/Secrets.h"
#include "engine/storage/Preferences.h"

namespace game::KeptSignIns {

namespace {

constexpr std::string_view PreferenceKey = "openWorldSignIns", DeviceKeyFile = "keys/device";

// Whatever is missing or fails, be it the stored text, the key, the seal or the JSON, the result
// is an empty object, which callers read as no tokens.
Json Read() {
    const std::string sealed = Preferences::GetText(PreferenceKey);
    const std::optional<std::string> key = sealed.empty() ? std::nullopt : Secrets::KeyFile(DeviceKeyFile);
    const std::optional<std::string> text = key ? Secrets::Unseal(*key, sealed) : std::nullopt;
    const std::optional<Json> tokens = text ? Json::Parse(*text) : std::nullopt;
    return tokens.value_or(Json::Object());
}

}  // namespace

// Looks without unsealing, and so relies on Keep to remove the preference along with the last
// token.
bool HasAny() { return Preferences::Has(PreferenceKey); }

std::string TokenFor(const std::string& serverKey) { return Read()[serverKey].AsText().value_or(""); }

void Keep(const std::string& serverKey, const std::string& token) {
    const std::optional<std::string> key = Secrets::KeyFile(DeviceKeyFile);
    if (!key || serverKey.empty()) return;
    const Json before = Read();
    Json tokens = Json::Object();
    // Leaving out the old entry serves both cases: a new token replaces it, an empty one forgets
    // it.
    for (const auto& [server, known] : before.Members()) {
        if (server != serverKey) tokens.Set(server, known);
    }
    if (!token.empty()) tokens.Set(serverKey, token);
    if (tokens.Members().empty()) Preferences::Remove(PreferenceKey);
    else Preferences::SetText(PreferenceKey, Secrets::Seal(*key, tokens.Write()));
}

}  // namespace game::KeptSignIns
