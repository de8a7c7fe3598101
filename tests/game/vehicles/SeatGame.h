/*
 * Plays a random but repeatable game around a few cars, then lets it settle and compares what each
 * peer believes with what the server knows. Play comes first; Places and FurthestApart just look,
 * while CanWalk and EverySeatCanBeTaken move players about and change what a later look finds.
 */
#pragma once

#include "engine/base/Random.h"
#include "tests/game/vehicles/Garage.h"

namespace game {

// Players who take seats, pull each other out, jump, die and leave at random.
class SeatGame {
public:
    // Vehicles 0 to 2 take part.
    static constexpr int Cars = 3;

    explicit SeatGame(int players) : players_(players) {
        for (int id = 1; id <= players; ++id) peers[id] = &world.Join(id, "Alpha", {.Delay = 0.03});
    }

    void Play(float seconds) {
        // Sixty frames make a second, and every tenth one brings an action: Play(10) runs 600
        // frames with 60 actions. Keys are released at the end, or people would go on walking and
        // driving while things settle.
        for (long frame = 0; frame < std::lround(seconds * 60); ++frame) {
            if (frame % 10 == 0) Act();
            world.Frame();
        }
        for (auto& [id, peer] : peers) peer->Do([] { Input::Current().ReleaseAll(); });
        world.Run(20);  // until the last ones have been pulled out, or have got up
    }

    // Where everybody is, as a peer sees it: a seat, or a place on foot.
    std::map<int, std::string> Places(TestPeer& peer) const {
        return peer.Do([&] {
            std::map<int, std::string> places;
            // Goes through the list of the asked peer, so a player unknown to it is missing from
            // the result and makes the maps differ. Net ids stand for the cars because they can be
            // compared between peers.
            for (const auto& [id, player] : *NetPlayer::onlinePlayers) {
                const PlayerInteraction& person = *player->Owner().Get<PlayerInteraction>();
                const VehicleSync* car = person.MyVehicle();
                places[id] = car ? fmt::format("{}:{}", car->NetId(), car->GetSeatIDPlayer(person)) : "on foot";
            }
            return places;
        });
    }
    float FurthestApart(TestPeer& peer) {
        float furthest = 0;
        for (const auto& [id, other] : peers) {
            // Asks the server and the peer about the same player with no frame in between, so both
            // answers belong to one moment.
            const Vec3 there = world.Server.Do([&] { return PlaceOf(id); }), here = peer.Do([&] { return PlaceOf(id); });
            furthest = std::max(furthest, Distance(there, here));
        }
        return furthest;
    }
    bool CanWalk(int id) {
        TestPeer& peer = *peers.at(id);
        const Vec3 start = peer.Do([&] { return PlaceOf(id); });
        // Distance is measured from the first start, over all tries so far.
        for (const Key key : {Key::W, Key::D, Key::S}) {  // one of them leads away from all walls
            peer.Do([&] { Input::Current().Press(key); });
            world.Run(0.5f);
            peer.Do([] { Input::Current().ReleaseAll(); });
            if (Distance(start, peer.Do([&] { return PlaceOf(id); })) > 0.3f) return true;
        }
        return false;
    }

    // All get out, and then one after the other sits everywhere.
    bool EverySeatCanBeTaken() {
        for (auto& [id, peer] : peers) peer->Do([&] { Person(id).Send<&PlayerInteraction::CmdRequestExiting>(); });
        world.Run(7);
        TestPeer& peer = *peers.at(1);
        for (int car = 0; car < Cars; ++car) {
            if (!world.Server.Do([&] { return Car(car).Owner().IsActive(); })) continue;  // a wreck
            for (int seat = 0; seat < 4; ++seat) {
                world.Server.Do([&] { PutAtDoor(1, seat, car); });
                world.Run(0.2f);
                peer.Do([&] { AskFor(seat, car); });
                world.Run(1.2f);
                // The server's word counts. The first seat that isn't his ends the check, and a
                // wreck is passed over without failing it.
                if (world.Server.Do([&] { return Car(car).GetSeatIDPlayer(Person(1)); }) != seat) return false;
                peer.Do([&] { Person(1).Send<&PlayerInteraction::CmdRequestExiting>(); });
                world.Run(1.2f);
            }
        }
        return true;
    }

    TestWorld world;
    std::map<int, TestPeer*> peers;

private:
    // Of 100 values, 55 ask for a seat, 20 get out, 20 move, 3 die and 2 leave and rejoin. All
    // four numbers are drawn before the early return, so skipping an absent player doesn't shift
    // the sequence.
    void Act() {
        const int id = random_.NextInt(1, players_ + 1), car = random_.NextInt(0, Cars), seat = random_.NextInt(0, 4);
        TestPeer& peer = *peers.at(id);
        const int what = random_.NextInt(0, 100);
        const bool isThere = world.Server.Do([&] { return (*NetPlayer::onlinePlayers).contains(id); });
        if (!isThere) return;
        if (what < 55) {
            world.Server.Do([&] {
                if (!Person(id).IsInVehicle() && HealthOf(id).CanBeHarmed() && Car(car).Owner().IsActive())
                    PutAtDoor(id, seat, car);
            });
            peer.Do([&] { AskFor(seat, car); });
        } else if (what < 75) {
            peer.Do([&] { Person(id).Send<&PlayerInteraction::CmdRequestExiting>(); });
        } else if (what < 95) {
            peer.Do([&] {
                Input::Current().ReleaseAll();
                // 75 to 87 go forward and 88 to 94 back, odd ones to the left: 90 presses S and D.
                // They stay down until the next release.
                Input::Current().Press(what < 88 ? Key::W : Key::S);
                Input::Current().Press(what % 2 ? Key::A : Key::D);
            });
        } else if (what < 98) {
            world.Server.Do([&] { HealthOf(id).TakeDamage(100, AttackType::Gun, "X"); });
        } else {
            world.Remove(peer);
            world.Run(0.2f);
            // Joining again makes a new peer, so the pointer must be replaced before anybody uses
            // it.
            peers[id] = &world.Join(id, "Alpha", {.Delay = 0.03});
        }
    }

    const int players_;
    // The fixed seed makes every run play the same game.
    RandomGenerator random_{7};
};

}  // namespace game
