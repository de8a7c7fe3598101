/*
 * Reads and writes the line by which a player finds a server: a host, perhaps a port, then a code
 * or a whole key. Read does all the parsing, and Parse and WhatIsWrong each take their part of its
 * result. A code is derived from a key and can't be turned back, so IsExpectedKey derives it anew
 * from the key that the server has proven.
 */
#include "engine/net/ServerAddress.h"

#include "engine/hosting/Secrets.h"

#include <arpa/inet.h>
#include <fmt/core.h>

#include <algorithm>
#include <cctype>
#include <charconv>

namespace engine {

namespace {

// Codes. Nobody takes one of these letters for another; who types O, I or L means 0 or 1.
constexpr std::string_view CodeAlphabet = "0123456789ABCDEFGHJKMNPQRSTVWXYZ";
// Fifteen letters carry 75 bits of the hash, and the sixteenth is the check letter.
constexpr size_t CodeLetters = 16, BitsOfALetter = 5, KeyLetters = 64;
constexpr std::string_view Blank = " \t\r\n";

// All weights are odd, so that any single wrong letter changes the sum, and so do nearly all that have changed places.
char CheckLetterOf(std::string_view letters) {
    // "12" gives 1*1 + 2*3 = 7, but "21" gives 2*1 + 1*3 = 5. Neighbours that change places go
    // unnoticed only if their values are 16 apart, like 0 and G. Each letter must be in the
    // alphabet, or find returns npos.
    size_t sum = 0, weight = 1;
    for (const char letter : letters) sum += std::exchange(weight, weight + 2) * CodeAlphabet.find(letter);
    return CodeAlphabet[sum % CodeAlphabet.size()];
}

// A code is short. So that nobody finds another key for it by trying, each try takes thousands of hashes.
std::string CodeOf(std::string_view key) {
    constexpr int Rounds = 5000;
    std::string hash;
    // Every round hashes the last result together with the key. Another number of rounds would
    // change all codes, and those already handed out would match no more.
    for (int round = 0; round < Rounds; ++round) hash = Secrets::Sha256(hash.append(key));
    std::string code;
    for (size_t bit = 0; code.size() < CodeLetters - 1; bit += BitsOfALetter) {
        // Five bits can straddle two bytes, so both are joined first. At bit 5 the shift is 16 - 5
        // - 5 = 6, which leaves bits 5 to 9, counted from the top.
        const int two = static_cast<uint8_t>(hash[bit / 8]) << 8 | static_cast<uint8_t>(hash[bit / 8 + 1]);
        code += CodeAlphabet[two >> (16 - BitsOfALetter - bit % 8) & (CodeAlphabet.size() - 1)];
    }
    return code + CheckLetterOf(code);
}

bool IsCode(std::string_view key) { return key.size() == CodeLetters; }

// Brings typed text into the form that CodeOf produces: "ab-o l" becomes "AB01".
std::string WithoutDashes(std::string_view typed) {
    std::string code;
    for (const char letter : typed) {
        const char large = static_cast<char>(std::toupper(static_cast<uint8_t>(letter)));
        if (letter == '-' || Blank.find(letter) != std::string_view::npos) continue;
        code += large == 'O' ? '0' : large == 'I' || large == 'L' ? '1' : large;
    }
    return code;
}

// Returns an empty string for a good code. Strange letters are looked for first, since
// CheckLetterOf can't weigh them, and the length comes before back(), which needs a letter to be
// there.
std::string WhatIsWrongWithCode(const std::string& code) {
    const size_t stranger = code.find_first_not_of(CodeAlphabet);
    if (stranger != std::string::npos && static_cast<uint8_t>(code[stranger]) < 128)
        return fmt::format("There is no {} in a code.", code[stranger]);
    if (stranger != std::string::npos) return "A code has no accents.";
    if (const int missing = static_cast<int>(CodeLetters) - static_cast<int>(code.size())) {
        const std::string count = std::abs(missing) == 1 ? "a letter" : fmt::format("{} letters", std::abs(missing));
        return fmt::format("The code has {} too {}.", count, missing > 0 ? "few" : "many");
    }
    return code.back() == CheckLetterOf(code.substr(0, CodeLetters - 1)) ? "" : "A letter of the code is mistyped.";
}

// Names are looked up later, so only what can't be one is refused.
bool IsHost(const std::string& host) {
    in_addr address;
    // Digits and dots alone must form a full IPv4 address, so "1.2.3" is refused, and so is an
    // empty host.
    const bool isName = std::ranges::any_of(host, [](uint8_t letter) { return !std::isdigit(letter) && letter != '.'; });
    if (!isName) return ::inet_pton(AF_INET, host.c_str(), &address) == 1;
    return std::ranges::all_of(host, [](uint8_t letter) {
        return letter < 128 && (std::isalnum(letter) || letter == '.' || letter == '-' || letter == '_');
    });
}

struct Reading {
    ServerAddress Address;
    std::string Trouble;  // empty: none
};

Reading Read(std::string_view text) {
    // For blank text both searches find nothing: min removes everything, and npos + 1 wraps to 0.
    text.remove_prefix(std::min(text.find_first_not_of(Blank), text.size()));
    text = text.substr(0, text.find_last_not_of(Blank) + 1);
    if (text.empty()) return {{}, "Type the line that your friend's game shows."};
    const size_t end = std::min(text.find_first_of(fmt::format("{}/", Blank)), text.size());
    const std::string_view place = text.substr(0, end), key = text.substr(std::min(end + 1, text.size()));
    const size_t colon = std::min(place.find(':'), place.size());
    Reading read{.Address = {.Host = std::string(place.substr(0, colon))}, .Trouble = {}};
    // These names are bound to the members in the order of their declaration, so writing to them
    // fills in read.
    auto& [host, port, expected] = read.Address;
    if (key.empty() && WhatIsWrongWithCode(WithoutDashes(place)).empty())
        return {{}, "The address is missing, which comes before the code."};
    if (!IsHost(host)) return {{}, fmt::format("The address {} isn't one.", host)};
    if (colon < place.size()) {
        const std::string_view digits = place.substr(colon + 1);
        const auto [stop, error] = std::from_chars(digits.data(), digits.data() + digits.size(), port);
        // The whole text must be digits, so "80x" is refused. So is 0, which leaves 0 to mean that
        // no port was typed.
        if (error != std::errc() || stop != digits.data() + digits.size() || port < 1 || port > UINT16_MAX)
            return {{}, fmt::format("The port {} isn't one.", digits)};
    }
    if (key.empty()) return {{}, "The code is missing, which comes after the address."};
    const std::string code = WithoutDashes(key), trouble = WhatIsWrongWithCode(code);
    // A program hands on whatever a server has called its key.
    const bool isKey = (text[end] == '/' && key.find('-') == std::string_view::npos) || key.size() == KeyLetters;
    // A valid code is stored without dashes and in capitals, because IsExpectedKey compares
    // exactly. Other text stays as typed, and counts as a mistyped code unless it passes for a
    // key.
    expected = trouble.empty() ? code : std::string(key);
    if (!isKey) read.Trouble = trouble;
    return read;
}

}  // namespace

std::optional<ServerAddress> ServerAddress::Parse(std::string_view text, int usualPort) {
    auto [address, trouble] = Read(text);
    // Without a usual port either, there is no address to return.
    if (address.Port == 0) address.Port = usualPort;
    return trouble.empty() && address.Port != 0 ? std::optional(address) : std::nullopt;
}

std::string ServerAddress::WhatIsWrong(std::string_view text) { return Read(text).Trouble; }

// After a slash, Read accepts a key that is no code, as long as it has no dash.
std::string ServerAddress::Text() const { return fmt::format("{}:{}/{}", Host, Port, Key); }

std::string ServerAddress::Line(int usualPort) const {
    constexpr size_t Group = 4;
    std::string line = Port == usualPort ? Host : fmt::format("{}:{}", Host, Port);
    const std::string code = IsCode(Key) ? Key : CodeOf(Key);
    for (size_t at = 0; at < code.size(); at += Group) line += (at == 0 ? " " : "-") + code.substr(at, Group);
    return line;
}

bool IsExpectedKey(std::string_view proven, std::string_view expected) {
    // An empty proven key matches nothing, not even an empty expected one.
    return !proven.empty() && (IsCode(expected) ? CodeOf(proven) : proven) == expected;
}

}  // namespace engine
