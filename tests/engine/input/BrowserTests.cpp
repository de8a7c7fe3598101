/*
 * Checks that Open takes only plain web addresses, and that TakeWish hands an accepted one over
 * once and then has nothing.
 */
#include "engine/base/Log.h"
#include "engine/base/Peer.h"
#include "engine/input/Browser.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

TEST(Browser, IsHandedNothingButPlainWebAddresses) {
    Peer player("Player");
    const Peer::Scope as(player);
    const LogCapture log;
    // A blank or quote could turn one address into several arguments, and "--help" would be an
    // option. Even a scheme in capitals is refused.
    for (const char* address :
         {"", "https://", "file:///etc/passwd", "javascript:alert(1)", "--help", "https://a.example/ --new",
          "http://a.example/\n", "https://a.example/\"`x`", "HTTPS://A.example"}) {
        EXPECT_FALSE(Browser::Open(address)) << address;
        EXPECT_FALSE(Browser::TakeWish()) << address;
    }
    EXPECT_TRUE(Browser::Open("https://play.example.org/news?from=menu&id=1"));
    EXPECT_EQ(Browser::TakeWish(), "https://play.example.org/news?from=menu&id=1");
    EXPECT_FALSE(Browser::TakeWish());
}

}  // namespace
}  // namespace engine
