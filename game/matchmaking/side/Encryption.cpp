/*
 * Turns a text into a Base64 pair of cipher text and IV and back, leaving the cipher itself to
 * Secrets. Both directions fetch the key through one check, so an empty or mis-sized key throws
 * before the cipher is called.
 */
#include "game/matchmaking/side/Encryption.h"

#include "engine/hosting/Secrets.h"

#include <stdexcept>

namespace game::Encryption {

namespace {

constexpr size_t BlockBytes = 16;

const std::string& Key() {
    if (EncryptionKey->size() != BlockBytes) throw std::invalid_argument("EncryptionKey needs 16 characters");
    return *EncryptionKey;
}

std::string BytesOf(const std::string& base64) {
    std::optional<std::string> bytes = Secrets::FromBase64(base64);
    if (!bytes) throw std::invalid_argument("the text is not Base64");
    return *std::move(bytes);
}

}  // namespace

std::pair<std::string, std::string> Encrypt(const std::string& plainText) {
    // A new IV for each call lets equal texts give different cipher texts. Decryption needs the
    // same IV, so it is returned too.
    const std::string iv = Secrets::RandomBytes(BlockBytes);
    return {Secrets::ToBase64(Secrets::EncryptCbc(Key(), iv, plainText).value()), Secrets::ToBase64(iv)};
}

std::optional<std::string> Decrypt(const std::string& cipherText, const std::string& iv) {
    return Secrets::DecryptCbc(Key(), BytesOf(iv), BytesOf(cipherText));
}

}  // namespace game::Encryption
