/*
 * Runs two cities in one program by turns and expects each to end with the same hash as when it
 * ran alone, even after the other has gone.
 */
#include "city/run/CityRun.h"
#include "engine/base/Peer.h"
#include "engine/entities/WorldHash.h"

#include <gtest/gtest.h>

namespace city {
namespace {

// Everything done to the city, its making and its end included, happens while its peer is the
// current one.
class CityOfAPeer {
public:
    CityOfAPeer(std::string name, int columns, int seed) : peer_(std::move(name)) {
        const Peer::Scope as(peer_);
        city_.emplace(CityValues{.Roads = {.Columns = columns, .Rows = 2}, .Cars = 30, .Seed = seed});
        EXPECT_TRUE(city_->Start());
    }
    ~CityOfAPeer() {
        const Peer::Scope as(peer_);
        // Done by hand: left to the members, the city would end only after the scope has.
        city_.reset();
    }
    void Frames(int count) {
        const Peer::Scope as(peer_);
        for (int i = 0; i < count; ++i) city_->Frame();
    }
    uint64_t Hash() {
        const Peer::Scope as(peer_);
        return WorldHash::Of(city_->Entities()).Total;
    }

private:
    // Declared before the city, so it is destroyed after it.
    Peer peer_;
    std::optional<CityRun> city_;
};

uint64_t HashAlone(int columns, int seed, int frames) {
    CityOfAPeer city("alone", columns, seed);
    city.Frames(frames);
    return city.Hash();
}

TEST(TwoCities, LiveInTurnAsTheyDoAloneAndEndApart) {
    const uint64_t westAlone = HashAlone(3, 1, 300), eastAlone = HashAlone(4, 2, 600);

    std::optional<CityOfAPeer> west(std::in_place, "west", 3, 1);
    CityOfAPeer east("east", 4, 2);
    for (int frame = 0; frame < 300; ++frame) {
        west->Frames(1);
        east.Frames(1);
    }
    EXPECT_EQ(west->Hash(), westAlone);
    west.reset();
    // East has run 300 frames in turn with west. These 300 make up the 600 it ran alone.
    east.Frames(300);
    EXPECT_EQ(east.Hash(), eastAlone);
}

}  // namespace
}  // namespace city
