/*
 * Checks hashes, ciphers and encodings against known results, then the sealing of texts and the
 * key files built on files of a peer. What cannot be decoded, opened or matched gives an empty
 * result or false, not an exception. A damaged key file is moved aside under a numbered name and a
 * new key takes its place, so nothing is lost. The last test makes several processes ask for the
 * same new key at once.
 */
#include "engine/base/Log.h"
#include "engine/base/Peer.h"
#include "engine/hosting/Secrets.h"
#include "engine/storage/DataFiles.h"

#include <fmt/core.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>

namespace engine::Secrets {

TEST(Secrets, MatchThePublishedVectors) {
    EXPECT_EQ(ToHex(Sha256("abc")), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
    EXPECT_EQ(ToHex(Pbkdf2Sha1("password", "salt", 2, 20)), "ea600e44311f192490414fa62d3027f05da0c066");
    const std::string zeros(16, 0);
    EXPECT_EQ(ToHex(EncryptCbc(zeros, zeros, zeros)->substr(0, 16)), "66e94bd4ef8a2c3b884cfa59ca342b2e");
    // One byte is padded with two signs, two bytes with one, and whole groups of three with none.
    for (const auto& [bytes, text] : {std::pair{"", ""}, {"f", "Zg=="}, {"fo", "Zm8="}, {"foobar", "Zm9vYmFy"}}) {
        EXPECT_EQ(ToBase64(bytes), text);
        EXPECT_EQ(FromBase64(text), bytes);
    }
    // In turn: a length that is no multiple of four, a single letter that holds only 6 bits,
    // padding in the middle, and signs outside the alphabet.
    for (const char* text : {"Zg=", "Z===", "Zg==Zg==", "Z!==", "Zm9v----"}) EXPECT_FALSE(FromBase64(text)) << text;
}

TEST(Secrets, APasswordFitsOnlyItsOwnSaltedHash) {
    const std::string hash = HashPassword("open sesame", 4);
    // The salt is new each time, so equal passwords give different hashes, and only IsPassword can
    // compare them.
    EXPECT_NE(hash, HashPassword("open sesame", 4));
    EXPECT_TRUE(IsPassword("open sesame", hash));
    EXPECT_FALSE(IsPassword("open sesamE", hash));
    // A stored hash that is empty, has an impossible number or lacks a part fits no password, not
    // even the empty one.
    for (const char* broken : {"", "scrypt$99$00$00", "scrypt$4$00"}) EXPECT_FALSE(IsPassword("", broken));
}

TEST(Secrets, WhatIsSealedOpensOnlyUnchangedAndWithItsKey) {
    const std::string key = RandomBytes(32);
    std::string sealed = Seal(key, "open sesame");
    EXPECT_EQ(Unseal(key, sealed), "open sesame");
    EXPECT_EQ(Unseal(key, Seal(key, "")), "");
    EXPECT_FALSE(Unseal(RandomBytes(32), sealed));
    EXPECT_FALSE(Unseal(key, "open sesame"));
    // Picks a letter that differs from the present one. Always writing 'A' would change nothing
    // whenever an 'A' already stood there.
    sealed[40] = sealed[40] == 'A' ? 'B' : 'A';
    EXPECT_FALSE(Unseal(key, sealed));

    const std::string iv = RandomBytes(16), cipher = EncryptCbc(key, iv, "text").value();
    EXPECT_EQ(DecryptCbc(key, iv, cipher), "text");
    // One byte less is no longer a whole number of blocks. A key of the wrong length, below, is
    // refused as well.
    EXPECT_FALSE(DecryptCbc(key, iv, cipher.substr(1)));
    EXPECT_FALSE(EncryptCbc("short", iv, "text"));
}

TEST(Secrets, AKeyFileIsMadeOnceAndADamagedOneIsKept) {
    Peer peer("Ann");
    const Peer::Scope as(peer);
    const std::optional<std::string> key = KeyFile("keys/one");
    EXPECT_EQ(KeyFile("keys/one"), key);
    EXPECT_NE(KeyFile("keys/other"), key);

    const std::string old(32, 'k');  // from before keys had a checksum
    DataFiles::Write("keys/old", old);
    EXPECT_EQ(KeyFile("keys/old"), old);

    const LogCapture log;
    DataFiles::Write("keys/one", "short");
    // Five bytes are no key, so a new one of 32 is made, and the old content stays under the
    // numbered name.
    EXPECT_EQ(KeyFile("keys/one").value().size(), 32u);
    EXPECT_EQ(DataFiles::Read("keys/one.unreadable-1"), "short");
}

TEST(Secrets, AKeyOfTextOutlivesAnEditorButNoDamage) {
    Peer peer("Ann");
    const Peer::Scope as(peer);
    const std::string key = TextKeyFile("servers.key").value();
    EXPECT_EQ(key.size(), 64u);
    DataFiles::Write("servers.key", key + "\r\n");
    EXPECT_EQ(TextKeyFile("servers.key"), key);
    const LogCapture log;
    int number = 0;
    // Empty files, half a key, and two keys with or without a line break between them. The 64
    // letters or zero bytes have the right length, so length alone must not make a key.
    for (const std::string& damaged : {std::string(), std::string("\n"), key.substr(32), key + key, key + "\n" + key,
                                       std::string(64, 'k'), std::string(64, '\0')}) {
        DataFiles::Write("servers.key", damaged);
        EXPECT_EQ(TextKeyFile("servers.key").value().size(), 64u) << damaged;
        EXPECT_EQ(DataFiles::Read(fmt::format("servers.key.unreadable-{}", ++number)), damaged);
    }
    // One warning for each of the seven files.
    EXPECT_EQ(log.Count(LogLevel::Warning), number);
}

TEST(Secrets, ProgramsThatStartAtOnceShareTheirKey) {
    std::string folder = std::filesystem::temp_directory_path() / "keys-XXXXXX";
    ::mkdtemp(folder.data());
    for (int round = 0; round < 20; ++round) {
        const std::string name = fmt::format("keys/{}", round);
        int pipe[2];
        ASSERT_EQ(::pipe(pipe), 0);
        for (int program = 0; program < 4; ++program) {
            // The parent goes on to start the next. The child never returns into the loop: it
            // leaves by _exit, which skips the rest of the tests and the cleanup that belong to
            // the parent.
            if (::fork() != 0) continue;
            Peer peer("Ann", folder);
            const Peer::Scope as(peer);
            const std::string key = KeyFile(name).value_or("");
            ::_exit(::write(pipe[1], key.data(), key.size()) < 0);
        }
        while (::wait(nullptr) > 0) continue;
        std::string keys(200, 0);
        // The children have ended by now, and their 128 bytes fit into the pipe, so one read gets
        // them all. Writes as short as 32 bytes are not mixed with each other. The room for 200
        // would show a surplus.
        keys.resize(::read(pipe[0], keys.data(), keys.size()));
        ::close(pipe[0]), ::close(pipe[1]);
        ASSERT_EQ(keys.size(), 4 * 32u);
        for (int program = 1; program < 4; ++program) EXPECT_EQ(keys.substr(program * 32, 32), keys.substr(0, 32));
    }
    std::filesystem::remove_all(folder);
}

}  // namespace engine::Secrets
