#include "engine/base/Letters.h"

#include <gtest/gtest.h>

namespace engine {

TEST(Letters, TwoNamesNeverLookAlikeByWhatNobodySees) {
    for (const std::u32string_view name : {U"Ann", U"Zoë B/é'", U"Жанна", U"アン", U"😀", U"12345678901234567890123456789012"})
        EXPECT_TRUE(IsName(name)) << name.size();
    for (const std::u32string_view name :
         {U"",          U" ",         U"Ann ",      U" Ann",      U"Ann\u00A0",
          U"A\u00A0n",  U"Ann\u3000", U"Ann\u200B", U"A\u200Dnn", U"A\u00ADnn",
          U"Ann\uFEFF", U"Ann\uFE0F", U"Ann\u2800", U"\u3164",    U"Ann\U000E0041",
          U"\u202EnnA", U"A\nnn",     U"A\u0085n",  U"Ann□",      U"123456789012345678901234567890123"})
        EXPECT_FALSE(IsName(name)) << name.size();
}

}  // namespace engine
