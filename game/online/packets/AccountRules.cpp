#include "game/online/AccountRules.h"

#include "engine/hosting/Secrets.h"

#include <algorithm>
#include <charconv>

namespace game::AccountRules {

namespace {

bool IsLower(char letter) { return letter >= 'a' && letter <= 'z'; }
bool IsDigit(char letter) { return letter >= '0' && letter <= '9'; }
// From A to z, with the six signs that stand between the large and the small letters.
bool IsLetterOrDigit(char letter) { return (letter >= 'A' && letter <= 'z') || IsDigit(letter); }

bool Fits(std::string_view text, size_t least, size_t most, bool (*isAllowed)(char)) {
    return text.size() >= least && text.size() <= most && std::ranges::all_of(text, isAllowed);
}

}  // namespace

std::string PBKDF2Hash(std::string_view password, std::string_view salt) {
    std::string hash = Secrets::ToHex(Secrets::Pbkdf2Sha1(password, salt, /*iterations=*/32, /*length=*/20));
    for (char& letter : hash) letter = IsLower(letter) ? static_cast<char>(letter - 'a' + 'A') : letter;
    return hash;
}

bool IsPasswordHash(std::string_view text) {
    return Fits(text, 40, 40, [](char letter) { return IsDigit(letter) || (letter >= 'A' && letter <= 'F'); });
}

bool IsValidUsername(std::string_view name) { return Fits(name, 4, 12, IsLetterOrDigit); }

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

bool IsValidEmail(std::string_view mail, std::span<const std::string> providers) {
    const size_t at = mail.find('@');
    if (at == std::string_view::npos || mail.size() < 6 || mail.size() > 60) return false;
    const std::string_view name = mail.substr(0, at), domain = mail.substr(at + 1);
    const size_t stop = domain.find('.');
    if (stop == std::string_view::npos) return false;
    const auto isInName = [](char letter) {
        return IsLower(letter) || IsDigit(letter) || letter == '.' || letter == '_' || letter == '-';
    };
    return Fits(name, 1, mail.size(), isInName) && Fits(domain.substr(0, stop), 1, mail.size(), IsLower) &&
           Fits(domain.substr(stop + 1), 1, mail.size(), IsLower) &&
           std::ranges::any_of(providers, [&](const std::string& provider) { return domain.starts_with(provider); });
}

std::optional<int32_t> VersionNumber(std::string_view version) {
    std::string digits(version);
    std::erase(digits, '.');
    int32_t number = 0;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
    const bool isWhole = error == std::errc() && end == digits.data() + digits.size() && std::ranges::all_of(digits, IsDigit);
    return isWhole ? std::optional(number) : std::nullopt;
}

}  // namespace game::AccountRules
