/*
 * Checks what a server finds again after a restart, by carrying accounts and the buildings file
 * from one TestWorld to another. DiskOf takes both out of a running world and Restore puts them
 * into a fresh one, before the first player joins and meets them. Other tests write the file by
 * hand: broken, unreadable, with houses in closed worlds, or too full. The file holds one JSON
 * object per line, each for one world with its houses.
 */
#include "engine/storage/DataFiles.h"
#include "tests/game/property/BuildSite.h"

#include <gmock/gmock.h>

#include <filesystem>

namespace game {
namespace {

// What is left of a server when its process has ended.
struct Disk {
    std::map<int, Account> Accounts;
    std::string Buildings;
};

// The cast is unchecked, so it holds only while the manager's accounts really are
// NumberedAccounts.
NumberedAccounts& AccountsOf() { return static_cast<NumberedAccounts&>(*Manager().Accounts()); }

Disk DiskOf(TestWorld& world) {
    // The result is a copy, so it outlives the world it came from. If there is no buildings file
    // yet, the text is empty.
    return world.Server.Do([] { return Disk{AccountsOf().Kept, DataFiles::Read(LandRegister::FileName).value_or("")}; });
}

void Restore(TestWorld& world, const Disk& disk) {
    world.Server.Do([&] {
        AccountsOf().Kept = disk.Accounts;
        DataFiles::Write(LandRegister::FileName, disk.Buildings);
    });
}

// "482$, Wall at 0 208 192", seen from the first player's ground.
std::string Property(TestWorld& world) {
    return world.Server.Do([] {
        std::string all = fmt::format("{}$", *PlayerNumber(1).funds);
        // Positions are taken relative to the ground because the world may lie elsewhere after a
        // restart.
        const Vec3 ground = BuilderOf(1).propertyArea->Owner().Position();
        for (const PlaceableObject* each : PlayerNumber(1).Place()->FindAll<PlaceableObject>()) {
            // Hundredths are rounded before they become whole numbers, so a wall placed at 1 2 3
            // reads as 100 200 300 even if float arithmetic made it 0.9999. The owner is printed
            // rather than filtered by, so a stranger's building would show up in the text.
            const Int3 at(glm::round((each->Owner().Position() - ground) * 100.0f));
            all += fmt::format(", {} of {} at {} {} {}", each->Name(), *each->ownerId, at.x, at.y, at.z);
        }
        return all;
    });
}

TEST(Restart, LeavesBuildingsAndTheirPriceInStep) {
    constexpr float Kept = 11;  // s, in which all is saved once
    const auto build = [] {
        BuilderOf(1).CmdPlace("Wall", BuilderOf(1).propertyArea->Owner().Position() + Vec3(1, 2, 3), AngleAxis(90, Up));
    };
    // Looks the wall up when a deed runs, not when the table is made, as there is no wall then.
    // With nothing standing, at(0) throws.
    const auto number = [] { return PlayerNumber(1).Place()->FindAll<PlaceableObject>().at(0)->NetId(); };
    const auto sell = [=] { BuilderOf(1).CmdEditDelete(number()); };
    const auto move = [=] {
        BuilderOf(1).CmdEdit(number(), BuilderOf(1).propertyArea->Owner().Position() + Vec3(-4, 2, 3), Identity);
    };
    // A step done on the server, and the seconds the world then runs before the next one.
    struct Deed {
        std::function<void()> Do;
        float Wait;
    };
    // Money and walls must be saved together. A kill after 0.1 s loses both the wall and its
    // price, which leaves 500$. A kill right after a sale loses the refund but brings the wall
    // back, which leaves 490$. Stopping the server or leaving must save without the 11 s of
    // waiting.
    const struct {
        std::string_view Name;
        std::vector<Deed> Deeds;
        std::string_view Property;
    } cases[] = {
        {"killed at once", {{build, 0.1f}}, "500$"},
        {"killed later", {{build, Kept}}, "490$, Wall of 1 at 100 200 300"},
        {"killed after a sale", {{build, Kept}, {sell, 0.1f}}, "490$, Wall of 1 at 100 200 300"},
        {"sold", {{build, Kept}, {sell, Kept}}, "497$"},
        {"moved", {{build, Kept}, {move, Kept}}, "490$, Wall of 1 at -400 200 300"},
        {"server stopped", {{build, 0}, {[] { Manager().StopServer(); }, 0}}, "490$, Wall of 1 at 100 200 300"},
        {"left",
         {{build, 0}, {[] { PlayerNumber(1).OwnerConnection()->Close("he leaves"); }, 0.1f}},
         "490$, Wall of 1 at 100 200 300"},
    };
    for (const auto& [name, deeds, property] : cases) {
        Disk disk;
        {
            TestWorld world;
            world.Join(1);
            for (const Deed& deed : deeds) {
                world.Server.Do(deed.Do);
                world.Run(deed.Wait);
            }
            // Read while the world still lives. The inner scope then ends it, so nothing but this
            // copy reaches the next world.
            disk = DiskOf(world);
        }
        TestWorld world;
        Restore(world, disk);
        world.Join(2, "Beta");  // where Alpha lay
        world.Join(1);
        EXPECT_EQ(Property(world), property) << name;
        // Houses are kept under the name of their world, so Beta must stay empty although it now
        // lies on Alpha's old spot.
        EXPECT_EQ(world.Server.Do([] { return PlayerNumber(2).Place()->FindAll<PlaceableObject>().size(); }), 0u);
    }
}

TEST(Restart, PlacesOnlyKnownThingsOnPlots) {
    // The plot is passed as text and goes into the JSON without quotes, so a case can use a number
    // far beyond the real plots. Doubled braces are fmt's way of writing one.
    const auto house = [](std::string_view things, int owner = 1, std::string_view plot = "3") {
        return fmt::format(R"({{"owner":{},"plot":{},"seen":1e9,"things":[{}]}})", owner, plot, things);
    };
    const auto world = [](const std::string& houses, std::string_view accounts = "") {
        return fmt::format("{{\"accounts\":\"{}\",\"world\":\"Alpha\",\"houses\":[{}]}}\n", accounts, houses);
    };
    const std::string wall = R"(["Wall",1,2,3,0])", good = world(house(wall));
    std::string many = wall;
    // The text already holds one wall, so this ends at MostThings + 1, just over the limit.
    for (size_t i = 0; i < LandRegister::MostThings; ++i) many += "," + wall;
    const struct {
        std::string_view Name;
        std::string File;
        // How many buildings player 1 finds in Alpha, whoever owns them. A whole line before a cut
        // one still counts, so "cut" expects 1. So does "two on a plot", where the second house
        // finds the plot taken.
        size_t Standing;
        // Part of the one warning expected, or empty if there must be none. "2 of 3" stands for
        // the unknown palace and the wall at height 2000, while the third thing is still built.
        std::string_view Warning;
    } cases[] = {
        {"good", good, 1, ""},
        {"no text", std::string("\0\xff\n\n", 4), 0, "kept as"},
        {"cut", good + good.substr(0, 50), 1, "kept as"},
        {"a palace, and a wall in the sky", world(house(wall + R"(,["Palace",1,2,3,0],["Wall",1,2000,3,0])")), 1, "2 of 3"},
        {"no numbers", world(house(R"(["Wall",1e300,"2",null,0])") + "," + house(wall, 2)), 1, "kept as"},
        {"too many things", world(house(many)), 0, "kept as"},
        {"no such plot", world(house(wall, 2, "1000000")), 0, ""},
        {"two on a plot", world(house(wall, 2) + "," + house(wall, 3)), 1, ""},
        {"nobody's", world(house(wall, 0)), 0, "kept as"},
        {"of another master server's players", world(house(wall), "another"), 0, ""},
    };
    for (const auto& [name, file, standing, warning] : cases) {
        TestWorld test;
        Restore(test, {.Accounts = {}, .Buildings = file});
        // Begins after Restore, so that it catches what is logged when the first player joins.
        const LogCapture log;
        test.Join(1);
        EXPECT_EQ(test.Server.Do([] { return PlayerNumber(1).Place()->FindAll<PlaceableObject>().size(); }), standing) << name;
        // The bool counts as 0 or 1, so a second warning fails the test as well.
        EXPECT_EQ(log.Count(LogLevel::Warning), !warning.empty()) << name;
        EXPECT_TRUE(log.Contains(warning)) << name;
    }
}

// Else a server would open its worlds with empty ground, and write that down.
TEST(Restart, NeedsAFileThatCanBeRead) {
    // mkdtemp overwrites the six X in place and needs them at the very end, so the string must be
    // writable.
    std::string folder = std::filesystem::temp_directory_path() / "houses-XXXXXX";
    ::mkdtemp(folder.data());
    // A directory under the file's name is there but can't be read as a file. That must throw,
    // while a file that is simply missing, as after the remove below, means no houses.
    std::filesystem::create_directories(folder + "/" + LandRegister::FileName);
    TestWorld world;
    world.Server.Do([&] {
        Peer::Current().SetDataFolder(folder);
        EXPECT_THROW(CustomNetManager::ListHouses(), std::system_error);
        std::filesystem::remove(folder + "/" + LandRegister::FileName);
        EXPECT_TRUE(CustomNetManager::ListHouses().empty());
    });
    std::filesystem::remove_all(folder);
}

TEST(Restart, LeavesWordOfHousesInClosedWorlds) {
    TestWorld world;
    std::string file;
    // Two lines that differ only in their accounts. One entry is expected in the list, so the
    // house kept for another master server's players is left out.
    for (const char* accounts : {"", "another"}) {
        file += fmt::format(
            R"({{"accounts":"{}","world":"Alpha","houses":[{{"owner":2,"plot":0,"seen":50,"things":[["Wall",1,2,3,0]]}}]}})",
            accounts);
        file += "\n";
    }
    Restore(world, {.Accounts = {}, .Buildings = file});
    EXPECT_EQ(world.Server.Do([] { return CustomNetManager::ListHouses(); }), (std::vector<HouseInfo>{{"Alpha", 2, 50}}));
}

TEST(Restart, TakesTheHousesOfWhoHasBeenAwayLongestWhenTheFileIsFull) {
    std::string things = R"(["Wall",1,2,3,0])", file;
    // Fills each house up to exactly MostThings, the most that is still accepted, so that the file
    // is as large as its houses can make it.
    for (size_t i = 1; i < LandRegister::MostThings; ++i) things += R"(,["Wall",1,2,3,0])";
    const auto name = [](int number) { return number == 0 ? "Alpha" : fmt::format("World {}", number); };
    // The number of a world is also the time its owner was last seen. Alpha, number 0, is thus the
    // oldest of all and would be the first to go if it weren't open.
    for (int i = 0; i < 398; ++i) {
        file += fmt::format(R"({{"accounts":"","world":"{}","houses":[{{"owner":2,"plot":0,"seen":{},"things":[{}]}}]}})",
                            name(i), i, things) +
                "\n";
    }
    TestWorld world;
    Restore(world, {.Accounts = {}, .Buildings = file});
    world.Join(1);
    // Gives the server something new to save. The 11 s after it are enough for one save.
    world.Server.Do([] { BuilderOf(1).CmdPlace("Wall", BuilderOf(1).propertyArea->Owner().Position() + Up, Identity); });
    world.Run(11);
    const std::string left = DiskOf(world).Buildings;
    // The quotes belong to the search, else "World 1" would be found in "World 10".
    const auto isLeft = [&](int number) { return left.find("\"" + name(number) + "\"") != std::string::npos; };
    EXPECT_TRUE(isLeft(0)) << "it stands in an open world";
    EXPECT_FALSE(isLeft(1) || isLeft(2));
    EXPECT_TRUE(isLeft(3) && isLeft(397));
}

}  // namespace
}  // namespace game
