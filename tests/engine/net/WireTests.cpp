/*
 * Pins the byte form of values and messages and the hashes that name them, so that a change which
 * breaks agreement with other peers fails here. Good values are written, compared byte for byte
 * and read back with nothing left over; malformed bytes must throw `BadMessage`.
 */
#include "engine/net/Wire.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

struct Request {
    static constexpr std::string_view WireName = "CustomNetAuthenticator+RequestMessage";
    std::string token, instanceName;
};
struct Response {
    static constexpr std::string_view WireName = "CustomNetAuthenticator+ResponseMessage";
    uint8_t code = 0;
};
struct Slot {
    struct Item {
        int32_t hash = 0;
        float shelfLife = 0;
        bool operator==(const Item&) const = default;
    } item;
    int32_t amount = 0;
    bool operator==(const Slot&) const = default;
};
struct Nothing {
    bool operator==(const Nothing&) const = default;
};

template <typename T>
void ExpectForm(const T& value, const Bytes& form) {
    NetWriter out;
    out.Write(value);
    EXPECT_EQ(out.Take(), form);
    NetReader in(form);
    EXPECT_TRUE(in.Read<T>() == value);
    EXPECT_EQ(in.Remaining(), 0u);
}

template <typename T>
void ExpectRefused(const Bytes& form) {
    EXPECT_THROW(NetReader(form).Read<T>(), BadMessage) << testing::PrintToString(form);
}

TEST(Wire, NamesHashAsPeersExpect) {
    // The hash starts at 23 and takes each character as hash * 31 + character: 810, 25208, 781547.
    EXPECT_EQ(StableHash("abc"), 781547);
    // Characters count as UTF-16 units, so the second one goes in as two surrogates.
    EXPECT_EQ(StableHash("é\U0001F600"), ((23 * 31 + 0xE9) * 31 + 0xD83D) * 31 + 0xDE00);
    EXPECT_EQ(static_cast<uint32_t>(FunctionHash("NetPlayer", "CmdSend")), 0xB905B10C);
    EXPECT_EQ(FunctionHash("OutfitManager", "CmdSetOutfit"), -708336457);
    // Two bytes name the message. A string then has its length plus one in two bytes, so "T"
    // begins with 2, 0.
    EXPECT_EQ(Pack(Request{"T", "Alpha"}), (Bytes{0x65, 0xB2, 2, 0, 'T', 6, 0, 'A', 'l', 'p', 'h', 'a'}));
    EXPECT_EQ(Pack(Response{100}), (Bytes{0x39, 0xAA, 0x64}));
}

TEST(Wire, ValuesHaveTheirForms) {
    // Storing the length plus one leaves 0 for an absent string and 1 for an empty one. Lists
    // instead have a four-byte count, with -1 for an absent list.
    ExpectForm(std::optional<std::string>(), {0, 0});
    ExpectForm(std::optional<std::string>(""), {1, 0});
    ExpectForm(std::optional<std::vector<bool>>(), {0xFF, 0xFF, 0xFF, 0xFF});
    ExpectForm(std::vector<uint16_t>{258}, {1, 0, 0, 0, 2, 1});
    ExpectForm(Slot{{5, 1.5f}, 3}, {5, 0, 0, 0, 0, 0, 0xC0, 0x3F, 3, 0, 0, 0});
    ExpectForm(Identity, {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x80, 0x3F});
    ExpectForm(Nothing(), {});
    EXPECT_THROW(NetWriter().Write(std::string(32768, 'a')), std::out_of_range);
}

TEST(Wire, LiesAreRefused) {
    ExpectRefused<int32_t>({1, 2, 3});
    ExpectRefused<bool>({2});
    ExpectRefused<float>({0, 0, 0xC0, 0x7F});
    ExpectRefused<Vec2>({0, 0, 0, 0, 0, 0, 0x80, 0x7F});
    ExpectRefused<std::string>({3, 0, 'a'});
    ExpectRefused<std::string>({3, 0, 0xC0, 0x80});
    // The first count claims 2147483647 elements with one byte left; the next is -2, while only -1
    // has a meaning.
    ExpectRefused<std::vector<uint8_t>>({0xFF, 0xFF, 0xFF, 0x7F, 1});
    ExpectRefused<std::vector<uint8_t>>({0xFE, 0xFF, 0xFF, 0xFF});
}

}  // namespace
}  // namespace engine
