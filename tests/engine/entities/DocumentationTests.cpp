/*
 * Requires docs/entities.md to quote the compiled example character for character inside a cpp
 * fence.
 */
#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

namespace {

// A file that cannot be opened gives an empty string, not an error.
std::string Read(const char* path) {
    std::ifstream file(path);
    std::stringstream text;
    text << file.rdbuf();
    return text.str();
}

TEST(Documentation, ShowsTheExampleAsItIsCompiled) {
    const std::string example = Read("tests/engine/entities/FirstSystemExample.cpp");
    ASSERT_FALSE(example.empty()) << "tests run in the project's folder";
    EXPECT_NE(Read("docs/entities.md").find("```cpp\n" + example + "```"), std::string::npos)
        << "copy tests/engine/entities/FirstSystemExample.cpp into docs/entities.md";
}

}  // namespace
