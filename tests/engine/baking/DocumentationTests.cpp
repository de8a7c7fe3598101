#include <gtest/gtest.h>

#include <fstream>

namespace {

std::string Read(const char* path) {
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
}

TEST(Documentation, ShowsItsExamplesAsTheyAreCompiled) {
    for (const char* path : {"tests/engine/baking/StreetLampExample.cpp", "tests/engine/baking/StreetLamp.scene",
                             "tests/engine/scene/FireworksExample.cpp"}) {
        const std::string example = Read(path);
        ASSERT_FALSE(example.empty()) << "tests run in the project's folder";
        EXPECT_NE(Read("docs/scene.md").find("\n" + example + "```"), std::string::npos)
            << "copy " << path << " into docs/scene.md";
    }
}

}  // namespace
