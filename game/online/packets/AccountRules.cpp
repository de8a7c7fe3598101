/*
 * Decides which passwords, mail addresses and password hashes are well formed, whether two names
 * look alike, and which number a version has. The functions keep no state between calls. Fits does
 * the shared check of length and letters byte by byte, and its callers allow ASCII alone, so an
 * accented letter fails.
 */
#include "game/online/AccountRules.h"

#include "engine/hosting/Secrets.h"

#include <algorithm>
#include <charconv>
#include <ranges>

namespace game::AccountRules {

namespace {

bool IsLower(char letter) { return letter >= 'a' && letter <= 'z'; }
bool IsDigit(char letter) { return letter >= '0' && letter <= '9'; }

bool Fits(std::string_view text, size_t least, size_t most, bool (*isAllowed)(char)) {
    return text.size() >= least && text.size() <= most && std::ranges::all_of(text, isAllowed);
}

}  // namespace

// The 20 bytes become 40 hex digits, in upper case because IsPasswordHash refuses a to f.
std::string PBKDF2Hash(std::string_view password, std::string_view salt) {
    std::string hash = Secrets::ToHex(Secrets::Pbkdf2Sha1(password, salt, /*iterations=*/32, /*length=*/20));
    for (char& letter : hash) letter = IsLower(letter) ? static_cast<char>(letter - 'a' + 'A') : letter;
    return hash;
}

bool IsPasswordHash(std::string_view text) {
    return Fits(text, 40, 40, [](char letter) { return IsDigit(letter) || (letter >= 'A' && letter <= 'F'); });
}

bool ReadsAs(std::string_view name, std::string_view other) {
    const auto seen = [](std::string_view text) {
        std::string letters;
        for (const char letter : text) {
            if (letter == '0') letters += 'o';
            else if (letter == '1' || letter == 'I') letters += 'l';
            else if (IsLower(letter)) letters += letter;
            else if (letter >= 'A' && letter <= 'Z') letters += static_cast<char>(letter - 'A' + 'a');
        }
        return letters;
    };
    return seen(name) == seen(other);
}

bool IsValidPassword(std::string_view password) {
    return Fits(password, 6, 24, [](char letter) { return letter > ' ' && letter <= '~'; });
}

// Splits at the first @, so a second one lands in the domain and fails there. Capitals are
// refused. Empty parts fail too, as in "a..b" or after a last dot. A provider is a beginning:
// "post." lets in post.org and post.net.
bool IsValidEmail(std::string_view mail, std::span<const std::string> providers) {
    constexpr size_t Longest = 100;
    const size_t at = mail.find('@');
    if (at == std::string_view::npos || mail.size() > Longest) return false;
    const std::string_view name = mail.substr(0, at), domain = mail.substr(at + 1);
    const auto isInName = [](char letter) {
        return IsLower(letter) || IsDigit(letter) ||
               std::string_view("!#$%&'*+-./=?^_`{|}~").find(letter) != std::string_view::npos;
    };
    const auto isInDomain = [](char letter) { return IsLower(letter) || IsDigit(letter) || letter == '-' || letter == '.'; };
    const auto isPart = [](const auto& part) { return !part.empty() && part.front() != '-' && part.back() != '-'; };
    return Fits(name, 1, Longest, isInName) && Fits(domain, 1, Longest, isInDomain) && domain.find('.') != domain.npos &&
           std::ranges::all_of(std::views::split(domain, '.'), isPart) &&
           (providers.empty() ||
            std::ranges::any_of(providers, [&](const std::string& provider) { return domain.starts_with(provider); }));
}

std::optional<int32_t> VersionNumber(std::string_view version) {
    std::string digits(version);
    std::erase(digits, '.');
    int32_t number = 0;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
    // "1.20.3" gives 1203. from_chars reports empty and overflowing texts, but takes a leading
    // minus, which only the check for digits refuses.
    const bool isWhole = error == std::errc() && end == digits.data() + digits.size() && std::ranges::all_of(digits, IsDigit);
    return isWhole ? std::optional(number) : std::nullopt;
}

}  // namespace game::AccountRules
