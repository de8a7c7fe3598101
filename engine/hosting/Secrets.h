#pragma once

#include <optional>
#include <string>
#include <string_view>

// Random values, hashes and ciphers. Strings hold raw bytes unless a comment says text. Any thread may call these, and
// they throw a std::runtime_error only when the library itself fails.
namespace engine::Secrets {

std::string RandomBytes(size_t count);
std::string RandomToken(size_t bytes = 32);                   // as hexadecimal text
bool AreEqual(std::string_view one, std::string_view other);  // in constant time

std::string ToHex(std::string_view bytes);
std::string ToBase64(std::string_view bytes);
std::optional<std::string> FromBase64(std::string_view text);  // white space is skipped

std::string Sha256(std::string_view bytes);
std::string Pbkdf2Sha1(std::string_view password, std::string_view salt, int iterations, size_t length);

// A salted scrypt hash, as text that names its own cost. Both take about 50 ms and 16 MB: never call them in a frame.
constexpr int PasswordCost = 14;  // the binary logarithm of scrypt's N
std::string HashPassword(std::string_view password, int cost = PasswordCost);
bool IsPassword(std::string_view password, std::string_view hash);
std::string HashOfNoPassword(int cost = PasswordCost);  // made at once; nothing fits it, and trying takes as long

// AES-256-GCM with a fresh nonce, as Base64 text. The key has 32 bytes. None: another key, or the text was changed.
std::string Seal(std::string_view key, std::string_view plain);
std::optional<std::string> Unseal(std::string_view key, std::string_view sealed);

// AES-CBC with PKCS#7 padding, for formats that ask for it: it does not notice changes. The key has 16, 24 or 32 bytes
// and the IV 16. None: other lengths, or wrong padding.
std::optional<std::string> EncryptCbc(std::string_view key, std::string_view iv, std::string_view plain);
std::optional<std::string> DecryptCbc(std::string_view key, std::string_view iv, std::string_view cipher);

// The 32 random bytes in a file of the current peer's data folder, which only this user can read. The first call makes
// it. None, after an error line, when it cannot be kept. Main thread only.
std::optional<std::string> KeyFile(std::string_view name);
std::optional<std::string> KeyFile(std::string_view name, const std::string& folder);  // instead of the data folder
// The same as 64 hexadecimal digits, for a file that people copy to other machines. A line end that they leave behind does no
// harm.
std::optional<std::string> TextKeyFile(std::string_view name);
std::optional<std::string> ReadTextKey(std::string_view text);  // of such a copy. None: it is damaged

}  // namespace engine::Secrets
