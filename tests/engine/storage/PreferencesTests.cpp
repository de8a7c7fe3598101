/*
 * Saves preferences and files in a temporary folder and reads them back after new runs, other
 * programs, damage and kills. A Session makes a peer with a folder current and so stands for one
 * run: what must last is written in one session and read in another. Processes made by fork play
 * the programs that write at once or are killed.
 */
#include "engine/storage/Preferences.h"

#include "engine/base/Log.h"
#include "engine/base/Peer.h"
#include "engine/storage/DataFiles.h"
#include "engine/storage/SavedFiles.h"

#include <gtest/gtest.h>
#include <sys/wait.h>

#include <csignal>
#include <filesystem>
#include <fstream>

namespace engine {
namespace {

using namespace std::string_literals;

struct Storage : testing::Test {
    std::string Folder = std::filesystem::temp_directory_path() / "data-XXXXXX";
    Storage() { Folder = ::mkdtemp(Folder.data()); }
    ~Storage() override { std::filesystem::remove_all(Folder); }

    // One run of the program.
    struct Session {
        explicit Session(const std::string& folder) : Player("Player", folder) {}
        // Stands before the scope, which is made from it and has to end first.
        Peer Player;
        Peer::Scope As{Player};
    };
};

TEST_F(Storage, PreferencesOutliveTheRun) {
    // Tabs, line breaks and backslashes have a meaning in the file, so they must be escaped there.
    // The s at the end keeps what follows the zero, which a plain literal would lose.
    const std::string odd = "a\tb\n\\n\0Жанна\r"s;
    {
        // None of these folders exists, so saving has to make them.
        const Session first(Folder + "/not/there/yet");
        EXPECT_TRUE(Preferences::SetText(odd, odd));
        Preferences::SetInt("Coins", -7);
        Preferences::SetFloat("Volume", 0.1f);
        Preferences::SetInt("Gone", 1);
        Preferences::Remove("Gone");
    }
    const Session second(Folder + "/not/there/yet");
    EXPECT_EQ(Preferences::GetText(odd), odd);
    EXPECT_EQ(Preferences::GetInt("Coins"), -7);
    EXPECT_EQ(Preferences::GetFloat("Volume"), 0.1f);
    // "Coins" is stored as an int, so asking for a float gives the default 5 and not -7.
    EXPECT_EQ(Preferences::GetFloat("Coins", 5), 5) << "another type";
    EXPECT_FALSE(Preferences::Has("Gone"));
}

TEST_F(Storage, TwoProgramsKeepEachOthersKeys) {
    {
        const Session one(Folder);
        Preferences::SetInt("One", 1);
        {
            const Session other(Folder);
            Preferences::SetInt("Other", 2);
        }
        // This session began before "Other" was written. If it saved just the keys it knew, the
        // other program's key would be lost.
        Preferences::SetInt("One", 3);
    }
    const Session later(Folder);
    EXPECT_EQ(Preferences::GetInt("Other"), 2);
}

// Each adds its own keys as fast as it can.
TEST_F(Storage, ProgramsThatWriteAtOnceLoseNothing) {
    constexpr int Programs = 4, Keys = 25;
    for (int program = 0; program < Programs; ++program) {
        // The parent goes on to start the next program. The child writes its keys and leaves with
        // _exit, which skips the fixture's destructor; otherwise it would delete the folder under
        // the others.
        if (::fork() != 0) continue;
        const Session session(Folder);
        for (int key = 0; key < Keys; ++key) Preferences::SetInt(fmt::format("{} {}", program, key), key);
        ::_exit(0);
    }
    while (::wait(nullptr) > 0) continue;
    const Session session(Folder);
    int missing = 0;
    // Counts through all 100 keys: 57 is key 7 of program 2, as 57 / 25 = 2 and 57 % 25 = 7.
    for (int key = 0; key < Programs * Keys; ++key) missing += !Preferences::Has(fmt::format("{} {}", key / Keys, key % Keys));
    EXPECT_EQ(missing, 0);
}

TEST_F(Storage, TheSecondGameInAFolderKeepsWhatItSavesToItself) {
    // Held to the end of the test, so the folder is in use when the second session begins.
    const auto first = std::make_unique<Session>(Folder);
    EXPECT_TRUE(SavedFiles::Save("coins", "12"));
    {
        const LogCapture log;
        const Session second(Folder);
        EXPECT_EQ(SavedFiles::Load("coins"), "12");
        // The second game sees what was saved before, but its own save reaches just itself: it
        // reads 0, and the first still reads 12 at the end.
        EXPECT_TRUE(SavedFiles::IsGuest() && SavedFiles::Save("coins", "0"));
        // A server has to own its files, so a guest cannot claim them.
        EXPECT_THROW(SavedFiles::ClaimForServer(), std::runtime_error);
        EXPECT_EQ(SavedFiles::Load("coins"), "0");
        EXPECT_EQ(log.Count(LogLevel::Warning), 1);
    }
    EXPECT_EQ(SavedFiles::Load("coins"), "12");
}

TEST_F(Storage, AFlippedBitIsNoticedAndAFileWithoutAChecksumIsValid) {
    const Session session(Folder);
    // Written without SavedFiles, so it has no checksum, and Load has to take it as it is.
    DataFiles::Write("old", "12 coins");
    EXPECT_EQ(SavedFiles::Load("old"), "12 coins");

    SavedFiles::Save("new", "12 coins");
    EXPECT_EQ(SavedFiles::Load("new"), "12 coins");
    std::fstream file(Folder + "/new");
    // Overwrites the first character. The codes of 1 and 3 differ in one bit, so "12 coins"
    // becomes "32 coins", which looks valid but no longer fits its checksum.
    file.put('3');
    file.close();
    EXPECT_NE(SavedFiles::Load("new"), "32 coins");
}

TEST_F(Storage, APeerWithoutAFolderBeginsEmpty) {
    for (int run = 0; run < 2; ++run) {
        // Without a folder the data lives as long as the session, so the second run finds nothing
        // of the first.
        const Session session("");
        EXPECT_FALSE(Preferences::Has("Coins") || DataFiles::Exists("save/1"));
        EXPECT_TRUE(Preferences::SetInt("Coins", 3) && DataFiles::Write("save/1", "x"));
        EXPECT_EQ(Preferences::GetInt("Coins"), 3);
        EXPECT_EQ(DataFiles::Read("save/1"), "x");
    }
}

TEST_F(Storage, AnUnreadableFileIsKept) {
    int number = 0;
    // The files are empty, without any known form, cut off before the last line break, with a
    // letter in the number, and with an escape that has no second half.
    for (const std::string broken : {"", "rubbish\n", "int\tCoins\t12", "int\tCoins\t1x\n", "text\tName\t\\\n"}) {
        const Session session(Folder);
        const LogCapture log;
        // Has to come before the first use of Preferences in this session, which is when the file
        // is read.
        DataFiles::Write("preferences", broken);
        EXPECT_TRUE(Preferences::SetInt("Level", 2));
        EXPECT_FALSE(Preferences::Has("Coins"));
        // The broken file is kept under a new name. The folder is the same for all five, so the
        // numbers go up from 1 to 5.
        EXPECT_EQ(DataFiles::Read(fmt::format("preferences.unreadable-{}", ++number)), broken);
        EXPECT_EQ(log.Count(LogLevel::Warning), 1);
    }
}

// Here a folder lies in its place.
TEST_F(Storage, WhatCannotBeReadIsNeitherMissingNorWrittenOver) {
    const LogCapture log;
    // A folder cannot be read as a file by anyone, whereas missing permissions would not stop
    // root.
    for (const char* name : {"preferences", "coins", "list", ".lock"}) std::filesystem::create_directories(Folder + "/" + name);
    const Session session(Folder);
    EXPECT_THROW(DataFiles::Read("list"), std::system_error);
    EXPECT_FALSE(DataFiles::Write("list", "x"));
    EXPECT_FALSE(SavedFiles::Load("coins"));
    // The lock cannot be taken either, so this game counts as a guest.
    EXPECT_TRUE(SavedFiles::IsGuest());
    // The value is not saved but still holds for this run. Writing over a file that could not be
    // read might destroy what it held.
    EXPECT_FALSE(Preferences::SetInt("Coins", 3));
    EXPECT_EQ(Preferences::GetInt("Coins"), 3) << "in this run";
    // Once nothing is in the way, the same session can save again.
    std::filesystem::remove(Folder + "/preferences");
    EXPECT_TRUE(Preferences::SetInt("Level", 2));
    // A missing file gives no value, while one that cannot be read throws.
    EXPECT_EQ(DataFiles::Read("missing"), std::nullopt);
}

TEST_F(Storage, AWriteThatFailsSaysSo) {
    const Session session(Folder + "/data");
    const LogCapture log;
    // Names that climb out of the folder, begin at the root, climb out by way of a subfolder, are
    // empty or name a folder.
    for (const std::string name : {"../outside", "/tmp/outside", "a/../../outside", "", "a/"})
        EXPECT_FALSE(DataFiles::Write(name, "x"));
    EXPECT_EQ(log.Count(LogLevel::Error), 5);
    // The session's own folder lies in this one, and not even that was made.
    EXPECT_TRUE(std::filesystem::is_empty(Folder));

    // Nothing can be made below /dev/null, as it is no folder, and that holds for root too.
    const Session locked("/dev/null/data");
    EXPECT_FALSE(Preferences::SetInt("Coins", 3));
    EXPECT_EQ(Preferences::GetInt("Coins"), 3);
}

TEST_F(Storage, AKilledWriterLeavesTheOldOrTheNew) {
    // All letters are the same, so half of a write, or a mix of two, equals neither text.
    const auto textOf = [](int turn) { return std::string(20'000, turn % 2 ? 'a' : 'b'); };
    // The kill comes 50 microseconds later in each round, from 0 up to about 5 ms, and so meets
    // the writer at different points.
    for (int round = 0; round < 100; ++round) {
        int ready[2];
        ASSERT_EQ(::pipe(ready), 0);
        const pid_t writer = ::fork();
        ASSERT_GE(writer, 0);
        if (writer == 0) {
            const Session session(Folder);
            // Later rounds find the text of the round before; just the first has to store one
            // before the kill may come.
            if (round == 0) Preferences::SetText("Text", textOf(1));
            ::close(ready[1]);
            for (int turn = 0; turn < 1000; ++turn) Preferences::SetText("Text", textOf(turn));
            ::_exit(0);
        }
        ::close(ready[1]);
        char none;
        // Gives 0 when the writer closes its end, which it does once there is a text to find. The
        // parent has closed its own copy of that end, or this would wait on.
        EXPECT_EQ(::read(ready[0], &none, 1), 0);
        ::close(ready[0]);
        ::usleep(round * 50);
        ::kill(writer, SIGKILL);
        ::waitpid(writer, nullptr, 0);

        // A new session has to read the text from the disk, as the killed writer left it.
        const Session session(Folder);
        const std::string text = Preferences::GetText("Text");
        ASSERT_TRUE(text == textOf(0) || text == textOf(1)) << "round " << round;
    }
}

}  // namespace
}  // namespace engine
