/*
 * Wraps OpenSSL for random tokens, password hashes, sealed texts and keys kept in files. Seal and
 * Unseal use AES-256-GCM and notice a changed text or a wrong key; the CBC pair has no such tag
 * and reports at most bad sizes or padding. Check throws when the library fails, while text that
 * cannot be read, opened or matched yields an empty optional or false.
 */
#include "engine/hosting/Secrets.h"

#include "engine/base/Peer.h"
#include "engine/storage/DataFiles.h"

#include <fmt/core.h>
#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/rand.h>

#include <cstdio>
#include <memory>
#include <stdexcept>

namespace engine::Secrets {

namespace {

constexpr size_t KeySize = 32, NonceSize = 12, TagSize = 16, BlockSize = 16;

const unsigned char* In(std::string_view bytes) { return reinterpret_cast<const unsigned char*>(bytes.data()); }
unsigned char* Out(std::string& bytes) { return reinterpret_cast<unsigned char*>(bytes.data()); }
int Length(std::string_view bytes) { return static_cast<int>(bytes.size()); }

void Check(int result) {
    if (result != 1) throw std::runtime_error("The cryptographic library has failed");
}

std::string PasswordHash(std::string_view password, const std::string& salt, int cost) {
    // scrypt takes about 128 * Blocks * 2^cost bytes. At cost 20, the most that IsPassword lets
    // through, that is 1 GiB and fits the limit of 2 GiB; at 21 the library would refuse.
    constexpr uint64_t Blocks = 8, Lanes = 1, MostMemory = uint64_t{2} << 30;
    std::string hash(32, 0);
    Check(EVP_PBE_scrypt(password.data(), password.size(), In(salt), salt.size(), uint64_t{1} << cost, Blocks, Lanes,
                         MostMemory, Out(hash), hash.size()));
    return fmt::format("scrypt${}${}${}", cost, salt, ToHex(hash));
}

enum class Direction { Decrypt, Encrypt };

class Cipher {
public:
    Cipher(const EVP_CIPHER* kind, std::string_view key, std::string_view iv, Direction direction) {
        Check(context_ && EVP_CipherInit_ex(context_.get(), kind, nullptr, In(key), In(iv), direction == Direction::Encrypt));
    }

    // Good for one text, as it finishes the context. When decrypting, a failed finish means wrong
    // padding in CBC or a tag that does not match in GCM, so what was decrypted until then is
    // dropped.
    std::optional<std::string> Run(std::string_view input) {
        // CBC always pads: 16 bytes of plain text become 32, hence the spare block.
        std::string output(input.size() + BlockSize, 0);
        int first = 0, last = 0;
        Check(EVP_CipherUpdate(context_.get(), Out(output), &first, In(input), Length(input)));
        if (EVP_CipherFinal_ex(context_.get(), Out(output) + first, &last) != 1) return std::nullopt;
        return output.substr(0, first + last);
    }
    std::string Tag() {
        std::string tag(TagSize, 0);
        Check(EVP_CIPHER_CTX_ctrl(context_.get(), EVP_CTRL_GCM_GET_TAG, TagSize, tag.data()));
        return tag;
    }
    // Has to come before Run, whose last step compares the tag. Tag, in contrast, has a result
    // only after Run.
    void ExpectTag(std::string tag) { Check(EVP_CIPHER_CTX_ctrl(context_.get(), EVP_CTRL_GCM_SET_TAG, TagSize, tag.data())); }

private:
    std::unique_ptr<EVP_CIPHER_CTX, void (*)(EVP_CIPHER_CTX*)> context_{EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free};
};

std::optional<std::string> RunCbc(std::string_view key, std::string_view iv, std::string_view input, Direction direction) {
    const EVP_CIPHER* kind = key.size() == 16   ? EVP_aes_128_cbc()
                             : key.size() == 24 ? EVP_aes_192_cbc()
                             : key.size() == 32 ? EVP_aes_256_cbc()
                                                : nullptr;
    // The library gets pointers without lengths and reads a whole key and block, so both sizes
    // must be right before it is called.
    if (!kind || iv.size() != BlockSize) return std::nullopt;
    return Cipher(kind, key, iv, direction).Run(input);
}

}  // namespace

std::string RandomBytes(size_t count) {
    std::string bytes(count, 0);
    Check(RAND_bytes(Out(bytes), Length(bytes)));
    return bytes;
}

std::string RandomToken(size_t bytes) { return ToHex(RandomBytes(bytes)); }

// Looks at all the bytes even after a difference, so the time taken does not tell how much of a
// guess was right. Only a different length shows.
bool AreEqual(std::string_view one, std::string_view other) {
    return one.size() == other.size() && CRYPTO_memcmp(one.data(), other.data(), one.size()) == 0;
}

std::string ToHex(std::string_view bytes) {
    constexpr std::string_view Digits = "0123456789abcdef";
    std::string text;
    for (const unsigned char byte : bytes) text += {Digits[byte >> 4], Digits[byte & 15]};
    return text;
}

std::string ToBase64(std::string_view bytes) {
    // Three bytes become four letters, rounded up, and EVP_EncodeBlock adds a zero byte: 5 bytes
    // need 8 + 1. The resize cuts that zero off.
    std::string text((bytes.size() + 2) / 3 * 4 + 1, 0);
    text.resize(EVP_EncodeBlock(Out(text), In(bytes), Length(bytes)));
    return text;
}

std::optional<std::string> FromBase64(std::string_view text) {
    std::string digits(text);
    std::erase_if(digits, [](char letter) { return letter == ' ' || letter == '\t' || letter == '\r' || letter == '\n'; });
    // The library decodes padding as zeros, wherever it stands.
    const size_t padding = digits.ends_with("==") ? 2 : digits.ends_with("=") ? 1 : 0;
    // Equals signs may stand only at the end: "QQ==" has its first at 2 = 4 - 2 and passes, "Q==="
    // has it at 1 and does not. With none, find gives npos, which is not smaller.
    if (digits.size() % 4 != 0 || digits.find('=') < digits.size() - padding) return std::nullopt;
    std::string bytes(digits.size() / 4 * 3, 0);
    if (EVP_DecodeBlock(Out(bytes), In(digits), Length(digits)) != Length(bytes)) return std::nullopt;
    return bytes.substr(0, bytes.size() - padding);
}

std::string Sha256(std::string_view bytes) {
    std::string digest(32, 0);
    Check(EVP_Digest(bytes.data(), bytes.size(), Out(digest), nullptr, EVP_sha256(), nullptr));
    return digest;
}

std::string Pbkdf2Sha1(std::string_view password, std::string_view salt, int iterations, size_t length) {
    std::string key(length, 0);
    Check(PKCS5_PBKDF2_HMAC_SHA1(password.data(), Length(password), In(salt), Length(salt), iterations, Length(key), Out(key)));
    return key;
}

std::string HashPassword(std::string_view password, int cost) { return PasswordHash(password, RandomToken(16), cost); }

// Has the form of a hash but no digest, so IsPassword does its full work on it and then says no,
// in about the time that a wrong password takes.
std::string HashOfNoPassword(int cost) { return fmt::format("scrypt${}${}$", cost, RandomToken(16)); }

bool IsPassword(std::string_view password, std::string_view hash) {
    int cost = 0;
    char salt[33] = "";
    // The cost comes from the stored text, so it is bounded before scrypt spends time and memory
    // on it. The width of 32 leaves the last of the salt's 33 places for the zero.
    if (std::sscanf(std::string(hash).c_str(), "scrypt$%2d$%32[0-9a-f]", &cost, salt) != 2 || cost < 1 || cost > 20)
        return false;
    return AreEqual(PasswordHash(password, salt, cost), hash);
}

std::string Seal(std::string_view key, std::string_view plain) {
    if (key.size() != KeySize) throw std::invalid_argument("A key to seal with has 32 bytes");
    // GCM breaks when a nonce serves twice under one key, so each call draws a new one. It goes in
    // front, then the tag, then the hidden text.
    const std::string nonce = RandomBytes(NonceSize);
    Cipher cipher(EVP_aes_256_gcm(), key, nonce, Direction::Encrypt);
    const std::string hidden = cipher.Run(plain).value();
    return ToBase64(nonce + cipher.Tag() + hidden);
}

std::optional<std::string> Unseal(std::string_view key, std::string_view sealed) {
    const std::optional<std::string> bytes = FromBase64(sealed);
    // Sealing an empty text gives 12 + 16 = 28 bytes, so anything shorter cannot come from Seal.
    if (key.size() != KeySize || !bytes || bytes->size() < NonceSize + TagSize) return std::nullopt;
    Cipher cipher(EVP_aes_256_gcm(), key, bytes->substr(0, NonceSize), Direction::Decrypt);
    cipher.ExpectTag(bytes->substr(NonceSize, TagSize));
    return cipher.Run(bytes->substr(NonceSize + TagSize));
}

std::optional<std::string> EncryptCbc(std::string_view key, std::string_view iv, std::string_view plain) {
    return RunCbc(key, iv, plain, Direction::Encrypt);
}

std::optional<std::string> DecryptCbc(std::string_view key, std::string_view iv, std::string_view cipher) {
    return RunCbc(key, iv, cipher, Direction::Decrypt);
}

// A key that is there is never written over: it may be all that opens somebody's profile.
std::optional<std::string> KeyFile(std::string_view name) {
    std::optional<std::string> key;
    const bool isKept = DataFiles::Edit(name, [&]() -> std::optional<std::string> {
        key = DataFiles::Read(name);
        if (key && key->size() == KeySize) return std::nullopt;
        if (key) DataFiles::SetAside(name);
        return key = RandomBytes(KeySize);
    });
    // A key that could not be stored is not given out: what it seals could not be opened after the
    // next start.
    return isKept ? key : std::nullopt;
}

std::optional<std::string> KeyFile(std::string_view name, const std::string& folder) {
    Peer owner(std::string(name), folder);
    // The scope needs a name, or it would end before the key is read.
    const Peer::Scope as(owner);
    return KeyFile(name);
}

std::optional<std::string> ReadTextKey(std::string_view text) {
    const std::string_view key = text.substr(0, text.find_last_not_of(" \t\r\n") + 1);
    const bool isWhole = key.size() == 2 * KeySize && key.find_first_not_of("0123456789abcdef") == std::string_view::npos;
    return isWhole ? std::optional(std::string(key)) : std::nullopt;
}

std::optional<std::string> TextKeyFile(std::string_view name) {
    if (const std::optional<std::string> text = DataFiles::Read(name)) {
        if (std::optional<std::string> key = ReadTextKey(*text)) return key;
        DataFiles::SetAside(name);
    }
    // 32 random bytes make 64 hex digits, the form that ReadTextKey accepts next time.
    const std::string key = RandomToken(KeySize);
    return DataFiles::Write(name, key) ? std::optional(key) : std::nullopt;
}

}  // namespace engine::Secrets
