#include "engine/base/Commands.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

TEST(Options, TakeApartWhatWasTyped) {
    const std::string typed[] = {"Small", "--lanes", "2", "--fast", "out.png"};
    Options options(typed);
    EXPECT_EQ(options.Number("--lanes", 1, 1, 3), 2);
    EXPECT_EQ(options.Number("--size", 7, 1, 9), 7);
    EXPECT_TRUE(options.Flag("--fast"));
    EXPECT_FALSE(options.Flag("--fast"));
    EXPECT_EQ(options.Next("The city"), "Small");
    EXPECT_EQ(options.Next("The picture"), "out.png");
    options.ExpectNoMore();
}

TEST(Options, SayWhatIsWrong) {
    const auto complaint = [](std::vector<std::string> typed) -> std::string {
        try {
            Options options(typed);
            options.Number("--lanes", 1, 1, 3);
            options.Next("The city");
            options.ExpectNoMore();
        } catch (const UsageError& error) {
            return error.what();
        }
        return "";
    };
    EXPECT_EQ(complaint({"Small", "--lanes", "4"}), "--lanes takes a whole number from 1 to 3, not \"4\"");
    EXPECT_EQ(complaint({"Small", "--lanes", "2x"}), "--lanes takes a whole number from 1 to 3, not \"2x\"");
    EXPECT_EQ(complaint({"Small", "--lanes"}), "--lanes needs a value");
    EXPECT_EQ(complaint({"--lane", "2"}), "\"--lane\" is not known here. --help lists what is");
    EXPECT_EQ(complaint({"Small", "Large"}), "\"Large\" is not known here. --help lists what is");
    EXPECT_EQ(complaint({}), "The city is missing");
}

}  // namespace
}  // namespace engine
