/*
 * Tests a database store, the tokens kept in it, and a limit on tries. Statements run through Run,
 * Find and Query, with values handed over apart from the SQL. Failures come as exceptions, and a
 * transaction that fails leaves no rows behind. Times are plain numbers passed in by the caller
 * for tokens and limits, so those tests need not wait.
 */
#include "engine/base/Log.h"
#include "engine/hosting/RateLimit.h"
#include "engine/hosting/Store.h"
#include "engine/hosting/Tokens.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <chrono>
#include <csignal>
#include <filesystem>
#include <fstream>

namespace engine {

TEST(Store, ValuesAreNeverStatements) {
    Store store("");
    store.Define("CREATE TABLE notes (text, number, part, nothing_)");
    // The length is given because the text holds a zero byte: without it the string would end
    // after 24 characters, and nothing would show that "more" survives.
    const std::string hostile("'); DROP TABLE notes; --\0more", 29);
    EXPECT_EQ(store.Run("INSERT INTO notes VALUES (?, ?, ?, ?)", {hostile, 7, 0.5, {}}), 1);
    EXPECT_EQ(store.Find("SELECT * FROM notes WHERE text = ?", {hostile})->Columns,
              (std::vector<Store::Value>{hostile, 7, 0.5, {}}));
}

TEST(Store, AFullDatabaseRefusesTheWholeTransactionAndGoesOn) {
    Store store("", 100'000);
    store.Define("CREATE TABLE notes (text)");
    const auto writeTwo = [&](size_t size) {
        store.Transaction([&] {
            store.Run("INSERT INTO notes VALUES ('first')");
            store.Run("INSERT INTO notes VALUES (?)", {std::string(size, 'x')});
        });
    };
    EXPECT_THROW(writeTwo(200'000), std::runtime_error);
    writeTwo(10);
    // Two rows are those of the second call. A third would be the "first" of the transaction that
    // failed, whose own insert had succeeded.
    EXPECT_EQ(store.Query("SELECT * FROM notes").size(), 2u);
}

TEST(Store, ADamagedFileIsSetAsideWithItsJournalOnlyWhereThatIsWanted) {
    std::string folder = std::filesystem::temp_directory_path() / "store-XXXXXX";
    ::mkdtemp(folder.data());
    const std::string path = folder + "/notes.db";
    // Opens the store, adds a row and counts. So 1 means that the file was new or replaced, and 2
    // that the earlier row was still there. The 10'000 characters need at least three pages of
    // 4096 bytes besides the first page, so cutting the file to three pages below must lose some
    // of them.
    const auto count = [&](Store::Damaged damaged) {
        Store store(path, 1 << 20, damaged);
        store.Define("CREATE TABLE IF NOT EXISTS notes (text)");
        store.Run("INSERT INTO notes VALUES (?)", {std::string(10'000, 'x')});
        return store.Find("SELECT count(*) FROM notes")->Integer(0);
    };
    using enum Store::Damaged;
    EXPECT_EQ(count(IsSetAside), 1);
    EXPECT_EQ(count(IsSetAside), 2) << "a sound file stays";

    const LogCapture log;
    int kept = 0;
    const std::function<void()> accidents[] = {[&] { std::filesystem::resize_file(path, 0); },
                                               [&] { std::ofstream(path) << "no database at all"; },
                                               [&] { std::filesystem::resize_file(path, 3 * 4096); }};
    for (const auto& happen : accidents) {
        happen();
        std::ofstream(path + "-wal") << "journal";
        EXPECT_THROW(count(Throws), std::runtime_error);
        // Written anew, so that the second attempt starts with a journal whatever the first did to
        // it.
        std::ofstream(path + "-wal") << "journal";
        EXPECT_EQ(count(IsSetAside), 1);
        // The journal has to move together with its file. Left behind, it would lie beside the new
        // database, to which it does not belong.
        EXPECT_TRUE(std::filesystem::exists(fmt::format("{}.unreadable-{}-wal", path, ++kept)));
    }
    std::filesystem::remove_all(folder);
}

TEST(Store, AFrameGoesOnWhileAnotherProgramHasTheLock) {
    std::string folder = std::filesystem::temp_directory_path() / "store-XXXXXX";
    ::mkdtemp(folder.data());
    Store store(folder + "/notes.db"), other(folder + "/notes.db");
    store.Define("CREATE TABLE notes (text)");
    int written = 0;
    const auto write = [&] {
        store.Frame([&] {
            for (int i = 0; i < 100; ++i) {
                try {
                    // A statement that throws adds nothing, so this counts only rows that were
                    // written.
                    written += store.Run("INSERT INTO notes VALUES ('text')");
                } catch (const StoreError&) {
                }
            }
        });
    };
    const auto begin = std::chrono::steady_clock::now();
    // The other store holds its transaction for as long as the frame tries its 100 inserts.
    other.Transaction(write);
    // Waiting even 20 ms for the lock at each insert would use up the two seconds.
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(2));
    EXPECT_EQ(written, 0);
    write();
    EXPECT_EQ(written, 100);
    EXPECT_EQ(other.Query("SELECT * FROM notes").size(), 100u);
    std::filesystem::remove_all(folder);
}

// A file may not grow meanwhile, as on a full disk.
TEST(Store, AFirstStartThatFailsIsNotInTheWayOfTheNext) {
    std::string folder = std::filesystem::temp_directory_path() / "store-XXXXXX";
    ::mkdtemp(folder.data());
    rlimit usual;
    ::getrlimit(RLIMIT_FSIZE, &usual);
    // Only the soft limit falls to zero. The hard one stays, since an ordinary process could not
    // raise it again.
    const rlimit none{.rlim_cur = 0, .rlim_max = usual.rlim_max};
    // The signal for exceeding the limit would end the program. Ignored, it leaves a write that
    // fails with an error.
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    ::setrlimit(RLIMIT_FSIZE, &none);
    EXPECT_THROW(Store(folder + "/notes.db"), std::runtime_error);
    ::setrlimit(RLIMIT_FSIZE, &usual);
    std::signal(SIGXFSZ, handler);
    EXPECT_NO_THROW(Store(folder + "/notes.db"));
    std::filesystem::remove_all(folder);
}

TEST(Tokens, RunOutAndAreKeptHashed) {
    Store store("");
    // Tokens last 60 seconds, and an owner may have two codes at a time. Both kinds share one
    // store but do not accept each other's tokens.
    Tokens codes(store, "code", 60, 2), others(store, "other", 60);
    const std::string token = codes.Issue("Ann", 1000);
    // The column holds a hash, so looking for the token itself finds no row.
    EXPECT_FALSE(store.Find("SELECT 1 FROM tokens WHERE hash = ?", {token}));
    EXPECT_EQ(codes.OwnerOf(token, 1059), "Ann");
    // Issued at 1000, it is good until 1059. This late attempt does not use it up: at 1001 it can
    // still be redeemed, but only once.
    EXPECT_FALSE(codes.Redeem(token, 1060));
    EXPECT_FALSE(others.OwnerOf(token, 1000));
    EXPECT_EQ(codes.Redeem(token, 1001), "Ann");
    EXPECT_FALSE(codes.Redeem(token, 1001));

    const std::string three[] = {codes.Issue("Bob", 1000), codes.Issue("Bob", 1000), codes.Issue("Bob", 1000)};
    // The third code has pushed out the oldest of the three.
    EXPECT_FALSE(codes.OwnerOf(three[0], 1000));
    EXPECT_TRUE(codes.OwnerOf(three[1], 1000));
}

TEST(RateLimit, CountsEachSenderInASlidingWindow) {
    RateLimit limit({.Tries = 2, .Seconds = 10});
    EXPECT_TRUE(limit.Take("Ann", 100));
    EXPECT_TRUE(limit.Take("Ann", 105));
    // The tries at 100 and 105 fill the window. This refused one is not counted, so at 110, when
    // the first is 10 seconds old and drops out, another fits. At 111 those of 105 and 110 fill it
    // again.
    EXPECT_FALSE(limit.Take("Ann", 109));
    EXPECT_TRUE(limit.Take("Bob", 109));
    EXPECT_TRUE(limit.Take("Ann", 110));
    EXPECT_FALSE(limit.Take("Ann", 111));
    limit.GiveBack("Ann");
    EXPECT_TRUE(limit.Take("Ann", 111));
    // Tries noted in what is now the future must not lock the sender out until the clock catches
    // up.
    EXPECT_TRUE(limit.Take("Ann", 20)) << "the clock was set back";
}

}  // namespace engine
