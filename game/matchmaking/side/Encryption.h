#pragma once

#include "engine/base/Peer.h"
#include "game/Game.h"

#include <optional>
#include <string>
#include <utility>

// A cipher for texts: AES-128 in CBC mode. It doesn't notice changes, so it is for what another system asks to have in this
// form.
namespace game::Encryption {

inline PerPeer<std::string> EncryptionKey;  // 16 characters. There is no default

// Both throw std::invalid_argument for a key of another length, and `Decrypt` for what is not Base64.
std::pair<std::string, std::string> Encrypt(const std::string& plainText);  // the cipher text and the IV, as Base64
std::optional<std::string> Decrypt(const std::string& cipherText, const std::string& iv);  // none: another key, or changed

}  // namespace game::Encryption
