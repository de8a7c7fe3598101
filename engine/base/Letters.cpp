#include "engine/base/Letters.h"

#include <algorithm>
#include <span>

namespace engine {

namespace {

struct Range {
    char32_t First, Last;
};

constexpr Range Controls[] = {{0, 0x1F}, {0x7F, 0x9F}, {0x2028, 0x202E}, {0x2066, 0x2069}};
constexpr Range Blanks[] = {{' ', ' '},       {0xA0, 0xA0},     {0x1680, 0x1680}, {0x2000, 0x200B},
                            {0x202F, 0x202F}, {0x205F, 0x205F}, {0x3000, 0x3000}, {0xFEFF, 0xFEFF}};
// What Unicode calls default ignorable, the empty pattern of Braille, and the box that stands for bad bytes.
constexpr Range Unseen[] = {{0xAD, 0xAD},       {0x34F, 0x34F},    {0x61C, 0x61C},   {0x115F, 0x1160}, {0x17B4, 0x17B5},
                            {0x180B, 0x180F},   {0x200B, 0x200F},  {0x2060, 0x206F}, {0x25A1, 0x25A1}, {0x2800, 0x2800},
                            {0x3164, 0x3164},   {0xFE00, 0xFE0F},  {0xFFA0, 0xFFA0}, {0xFFF0, 0xFFFB}, {0x1BCA0, 0x1BCA3},
                            {0x1D173, 0x1D17A}, {0xE0000, 0xE0FFF}};

bool IsIn(std::span<const Range> ranges, char32_t letter) {
    return std::ranges::any_of(ranges, [=](const Range& range) { return letter >= range.First && letter <= range.Last; });
}

}  // namespace

bool IsPrintable(char32_t letter) { return !IsIn(Controls, letter); }

bool IsBlank(char32_t letter) { return IsIn(Blanks, letter); }

bool IsName(std::u32string_view letters) {
    constexpr size_t Longest = 32;
    const auto isSeen = [](char32_t letter) {
        return letter == ' ' || (IsPrintable(letter) && !IsBlank(letter) && !IsIn(Unseen, letter));
    };
    return !letters.empty() && letters.size() <= Longest && letters.front() != ' ' && letters.back() != ' ' &&
           std::ranges::all_of(letters, isSeen);
}

}  // namespace engine
